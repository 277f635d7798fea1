import type { CoreFeature } from '@providers/features';

/** What the activities of a course take up on the device, with the way to free it. */
export const AddonStorageManagerModule: CoreFeature = {
  pages: {
    AddonStorageManagerCourseStoragePage: () =>
      import('./pages/course-storage/course-storage').then((m) => m.AddonStorageManagerCourseStoragePage),
  },
  handlers: {
    CoreCourseOptionsDelegate: {
      name: 'AddonStorageManager',
      priority: 500,
      isMenuHandler: true,
      isEnabledForCourse: () => true,
      getMenuDisplayData: (_injector, course) => ({
        title: 'addon.storagemanager.managestorage',
        icon: 'pie-chart',
        page: 'AddonStorageManagerCourseStoragePage',
        pageParams: { course },
      }),
    },
  },
};

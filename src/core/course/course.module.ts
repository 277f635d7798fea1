import { inject } from '@angular/core';

import { feedArea } from '@core/tag/feed-area';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreUpdatesProvider } from '@providers/updates';

const helperService = () => lazyService(() => import('./providers/helper').then((m) => m.CoreCourseHelperProvider));

export const CoreCourseModule: CoreFeature = {
  start: () => {
    const owners = [
      lazyService(() => import('./providers/course').then((m) => m.CoreCourseProvider)),
      lazyService(() => import('./classes/module-updates').then((m) => m.CoreCourseModuleUpdates)),
    ];
    inject(CoreUpdatesProvider).prepare((manager) => owners.forEach((owner) => manager.registerTableOwner(owner)));
  },
  pages: {
    CoreCourseSectionPage: () => import('./pages/section/section').then((m) => m.CoreCourseSectionPage),
    CoreCourseSectionSelectorPage: () =>
      import('./pages/section-selector/section-selector').then((m) => m.CoreCourseSectionSelectorPage),
    CoreCourseUnsupportedModulePage: () =>
      import('./pages/unsupported-module/unsupported-module').then((m) => m.CoreCourseUnsupportedModulePage),
    CoreCourseListModTypePage: () =>
      import('./pages/list-mod-type/list-mod-type').then((m) => m.CoreCourseListModTypePage),
    CoreCoursePickerMenuPopoverComponent: () =>
      import('./components/course-picker-menu/course-picker-menu-popover').then(
        (m) => m.CoreCoursePickerMenuPopoverComponent,
      ),
  },
  offline: {
    CoreCourse: () => import('./providers/sync').then((m) => m.CoreCourseSyncProvider),
  },
  handlers: {
    CoreCourseFormatDelegate: {
      name: 'CoreCourseFormatSingleActivity',
      format: 'singleactivity',
      canViewAllSections: () => false,
      displayEnableDownload: () => false,
      displaySectionSelector: () => false,
      getCourseFormatComponent: () =>
        import('./components/single-activity/single-activity').then((m) => m.CoreCourseFormatSingleActivityComponent),
    },
    // Addresses inside an activity are opened by the activity's own feature.
    CoreContentLinksDelegate: () => {
      const helper = helperService();

      return [
        {
          name: 'CoreCourse',
          pattern: /^\/course$/,
          getActions: ({ params: { id, sectionid } }) => [
            {
              message: 'core.view',
              icon: 'eye',
              action: async (siteId, navCtrl) =>
                (await helper()).getAndOpenCourse(navCtrl, Number(id), { sectionId: sectionid }, siteId),
            },
          ],
        },
        {
          name: 'CoreCourseModule',
          pattern: /^\/module$/,
          getActions: ({ params: { id } }) => [
            {
              message: 'core.view',
              icon: 'eye',
              action: async (siteId, navCtrl) => (await helper()).getAndOpenModule(navCtrl, Number(id), siteId),
            },
          ],
        },
      ];
    },
    CoreTagAreaDelegate: [
      {
        name: 'CoreCourse',
        component: 'core',
        itemType: 'course',
        nameKey: 'core.courses.courses',
        parseContent: (courses: { id: number; fullname: string; categoryname?: string }[]) =>
          courses.map(({ id, fullname, categoryname }) => ({
            courseId: id,
            courseName: fullname,
            categoryName: categoryname,
          })),
        getComponent: () => import('./components/tag-area/tag-area').then((m) => m.CoreCourseTagAreaComponent),
      },
      feedArea('core', 'course_modules', 'core.course.activities'),
    ],
    CoreCronDelegate: () => {
      const helper = helperService();

      return [
        {
          name: 'CoreCourseDownloads',
          interval: 0,
          // The other tasks don't wait for a download to end.
          execute: async () => void (await helper()).resumeCourseDownloads().catch(() => undefined),
        },
      ];
    },
  },
};

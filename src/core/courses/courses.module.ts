/*
 * Registers the courses feature: the pages that can be opened by name and its entry in the main
 * menu. Each page is a function that imports its code when called, so that code needn't load at
 * the start. The keys have to match the names used for navigation, such as the `page` of the menu
 * entry.
 */
import type { CoreFeature } from '@providers/features';

export const CoreCoursesModule: CoreFeature = {
  pages: {
    CoreCoursesAvailableCoursesPage: () =>
      import('./pages/available-courses/available-courses').then((m) => m.CoreCoursesAvailableCoursesPage),
    CoreCoursesCategoriesPage: () => import('./pages/categories/categories').then((m) => m.CoreCoursesCategoriesPage),
    // Not a page but a popover; the course card opens it by this key.
    CoreCoursesCourseOptionsMenuComponent: () =>
      import('./components/course-options-menu/course-options-menu').then(
        (m) => m.CoreCoursesCourseOptionsMenuComponent,
      ),
    CoreCoursesCoursePreviewPage: () =>
      import('./pages/course-preview/course-preview').then((m) => m.CoreCoursesCoursePreviewPage),
    CoreCoursesDashboardPage: () => import('./pages/dashboard/dashboard').then((m) => m.CoreCoursesDashboardPage),
    CoreCoursesMyCoursesPage: () => import('./pages/my-courses/my-courses').then((m) => m.CoreCoursesMyCoursesPage),
    CoreCoursesSearchPage: () => import('./pages/search/search').then((m) => m.CoreCoursesSearchPage),
    CoreCoursesSelfEnrolPasswordPage: () =>
      import('./pages/self-enrol-password/self-enrol-password').then((m) => m.CoreCoursesSelfEnrolPasswordPage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'CoreCourses',
      // The dashboard comes first.
      priority: 1100,
      getDisplayData: () => ({
        title: 'core.courses.mytarnel',
        icon: 'home',
        class: 'core-courses-my-tarnel',
        page: 'CoreCoursesDashboardPage',
      }),
    },
  },
};

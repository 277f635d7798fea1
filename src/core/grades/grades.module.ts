/*
 * Makes the grades known to the app: their pages, an entry in the main menu, a tab in courses and
 * an entry in user profiles. Pages, the tab's component and the grades provider are imported on
 * demand, so registering the feature doesn't load them. Each of the three handlers decides by
 * itself whether it is shown.
 */
import { inject } from '@angular/core';

import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

const COMMON = { name: 'CoreGrades', priority: 400 };
const TITLE = 'core.grades.grades';

export const CoreGradesModule: CoreFeature = {
  pages: {
    CoreGradesCoursePage: () => import('./pages/course/course').then((m) => m.CoreGradesCoursePage),
    CoreGradesCourseSplitPage: () =>
      import('./pages/course-split/course-split').then((m) => m.CoreGradesCourseSplitPage),
    CoreGradesCoursesPage: () => import('./pages/courses/courses').then((m) => m.CoreGradesCoursesPage),
    CoreGradesGradePage: () => import('./pages/grade/grade').then((m) => m.CoreGradesGradePage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      ...COMMON,
      isEnabled: (site) => site.wsAvailable('core_grades_get_course_grades'),
      getDisplayData: () => ({ title: TITLE, icon: 'stats', page: 'CoreGradesCoursesPage' }),
    },
    // A function rather than a plain object, because `inject` works only while an injection
    // context is active; the methods below run later and use what it caught.
    CoreCourseOptionsDelegate: () => {
      const sites = inject(CoreSitesProvider);
      const grades = lazyService(() => import('./providers/grades').then((m) => m.CoreGradesProvider));

      return {
        ...COMMON,
        // Missing options count as no, so the tab stays away until the site has said that grades
        // may be seen.
        isEnabledForCourse: (_courseId, { type }, navOptions) => type !== 'guest' && !!navOptions?.['grades'],
        getDisplayData: async () => ({
          title: TITLE,
          component: (await import('./components/course/course')).CoreGradesCourseComponent,
        }),
        prefetch: async ({ id }, siteId) => {
          const site = await sites.getSite(siteId);
          // Skips the cache, so that a download stores fresh grades. Only the user's own table is
          // fetched, not those of other participants.
          await (await grades()).fetchCourseGradesTable(id, site.getUserId(), siteId, { getFromCache: false });
        },
      };
    },
    // Without a course there is no entry. With `gradebook` it appears on every profile; with only
    // `grades`, user 5 sees it on profile 5 but not on profile 6.
    CoreUserDelegate: () => {
      const sites = inject(CoreSitesProvider);

      return {
        ...COMMON,
        type: 'newpage',
        // Whoever may open the gradebook sees the grades of everybody.
        isEnabledForUser: ({ id }, courseId, navOptions, admOptions) =>
          !!courseId &&
          !!(admOptions?.['gradebook'] || (navOptions?.['grades'] && id === sites.getCurrentSiteUserId())),
        getDisplayData: () => ({
          title: TITLE,
          icon: 'stats',
          action: (_event, navCtrl, { id }, courseId) =>
            navCtrl.push('CoreGradesCourseSplitPage', { courseId: courseId!, userId: id }),
        }),
      };
    },
  },
};

import { NgModule, inject } from '@angular/core';

import { CoreCourseOptionsDelegate } from '@core/course/providers/options-delegate';
import { CoreMainMenuDelegate } from '@core/mainmenu/providers/delegate';
import { CoreUserDelegate } from '@core/user/providers/user-delegate';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreSitesProvider } from '@providers/sites';

import { CoreGradesProvider } from './providers/grades';

const TITLE = 'core.grades.grades';

@NgModule()
export class CoreGradesModule {
  constructor() {
    const grades = inject(CoreGradesProvider);
    const sites = inject(CoreSitesProvider);

    inject(CorePagesProvider).register({
      CoreGradesCoursePage: () => import('./pages/course/course').then((m) => m.CoreGradesCoursePage),
      CoreGradesCourseSplitPage: () =>
        import('./pages/course-split/course-split').then((m) => m.CoreGradesCourseSplitPage),
      CoreGradesCoursesPage: () => import('./pages/courses/courses').then((m) => m.CoreGradesCoursesPage),
      CoreGradesGradePage: () => import('./pages/grade/grade').then((m) => m.CoreGradesGradePage),
    });
    inject(CoreMainMenuDelegate).registerHandler({
      name: 'CoreGrades',
      priority: 400,
      isEnabled: async (siteId) => (await sites.getSite(siteId)).wsAvailable('core_grades_get_course_grades'),
      getDisplayData: () => ({ title: TITLE, icon: 'stats', page: 'CoreGradesCoursesPage' }),
    });
    inject(CoreCourseOptionsDelegate).registerHandler({
      name: 'CoreGrades',
      priority: 400,
      isEnabledForCourse: (_courseId, { type }, navOptions) => type !== 'guest' && !!navOptions?.['grades'],
      getDisplayData: async () => ({
        title: TITLE,
        component: (await import('./components/course/course')).CoreGradesCourseComponent,
      }),
      prefetch: async ({ id }, siteId) => {
        const site = await sites.getSite(siteId);
        await grades.fetchCourseGradesTable(id, site.getUserId(), siteId, { getFromCache: false });
      },
    });
    inject(CoreUserDelegate).registerHandler({
      name: 'CoreGrades',
      type: CoreUserDelegate.TYPE_NEW_PAGE,
      priority: 400,
      // Whoever may open the gradebook sees the grades of everybody.
      isEnabledForUser: ({ id }, courseId, navOptions, admOptions) =>
        !!courseId && !!(admOptions?.['gradebook'] || (navOptions?.['grades'] && id === sites.getCurrentSiteUserId())),
      getDisplayData: () => ({
        title: TITLE,
        icon: 'stats',
        action: (_event, navCtrl, { id }, courseId) =>
          navCtrl.push('CoreGradesCourseSplitPage', { courseId: courseId!, userId: id }),
      }),
    });
  }
}

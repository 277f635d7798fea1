import { inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { hasSomething } from '@core/user/profile-list';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

const COURSE = { name: 'AddonCompetency', priority: 300 };
const COURSE_TITLE = 'addon.competency.competencies';
/** Of a course, for those who learn there and for those who see the ratings of others. */
const OPTION = 'competencies';

const isEnabled = (site: CoreSite): boolean => site.wsAvailable('core_competency_get_user_plans');
const service = () => lazyService(() => import('./providers/competency').then((m) => m.AddonCompetencyProvider));

/** What people are good at: in their courses, and in their plans to learn more. */
export const AddonCompetencyModule: CoreFeature = {
  pages: {
    AddonCompetencyCompetenciesPage: () =>
      import('./pages/competencies/competencies').then((m) => m.AddonCompetencyCompetenciesPage),
    AddonCompetencyCompetencyPage: () =>
      import('./pages/competency/competency').then((m) => m.AddonCompetencyCompetencyPage),
    AddonCompetencyCompetencySummaryPage: () =>
      import('./pages/competencysummary/competencysummary').then((m) => m.AddonCompetencyCompetencySummaryPage),
    AddonCompetencyCourseCompetenciesPage: () =>
      import('./pages/coursecompetencies/coursecompetencies').then((m) => m.AddonCompetencyCourseCompetenciesPage),
    AddonCompetencyPlanListPage: () => import('./pages/planlist/planlist').then((m) => m.AddonCompetencyPlanListPage),
    AddonCompetencyPlanPage: () => import('./pages/plan/plan').then((m) => m.AddonCompetencyPlanPage),
  },
  handlers: {
    CoreCourseOptionsDelegate: () => {
      const competencies = service();

      return {
        ...COURSE,
        isEnabled,
        isEnabledForCourse: (_courseId, _access, navOptions) => !!navOptions?.[OPTION],
        getDisplayData: async () => ({
          title: COURSE_TITLE,
          component: (await import('./components/course/course')).AddonCompetencyCourseComponent,
        }),
        prefetch: async ({ id }, siteId) =>
          void (await (await competencies()).getCourseCompetencies(id, undefined, siteId, { getFromCache: false })),
      };
    },
    CoreUserDelegate: () => {
      const competencies = service();
      const sites = inject(CoreSitesProvider);

      return [
        {
          ...COURSE,
          type: 'newpage',
          isEnabled,
          isEnabledForUser: (_user, courseId, _navOptions, admOptions) => !!courseId && !!admOptions?.[OPTION],
          getDisplayData: () => ({
            title: COURSE_TITLE,
            icon: 'ribbon',
            action: (_event, navCtrl, { id }, courseId) =>
              navCtrl.push('AddonCompetencyCourseCompetenciesPage', { courseId: courseId!, userId: id }),
          }),
        },
        {
          name: 'AddonCompetencyPlans',
          priority: 60,
          type: 'newpage',
          isEnabled,
          isEnabledForUser: async ({ id }, _courseId, _navOptions, _admOptions, load) =>
            hasSomething(
              (await competencies()).getLearningPlans(id, load?.siteId, load?.preSets),
              id === sites.getCurrentSiteUserId(),
            ),
          getDisplayData: () => ({
            title: 'addon.competency.userplans',
            icon: 'map',
            action: (_event, navCtrl, { id }) => navCtrl.push('AddonCompetencyPlanListPage', { userId: id }),
          }),
        },
      ];
    },
    CoreContentLinksDelegate: () => {
      const links = inject(CoreContentLinksHelperProvider);

      return [
        {
          name: 'AddonCompetencyPlan',
          pattern: /^\/competency\/plan$/,
          getActions: ({ params: { id } }) => [links.pageAction('AddonCompetencyPlanPage', { planId: Number(id) })],
        },
        {
          name: 'AddonCompetencyPlans',
          pattern: /^\/competency\/plans$/,
          getActions: ({ params: { userid } }) => [
            links.pageAction('AddonCompetencyPlanListPage', { userId: Number(userid) }),
          ],
        },
        {
          name: COURSE.name,
          pattern: /^\/competency\/course$/,
          getActions: ({ params: { courseid, userid } }) => [
            links.pageAction('AddonCompetencyCourseCompetenciesPage', {
              courseId: Number(courseid),
              userId: Number(userid),
            }),
          ],
        },
      ];
    },
  },
};

import { activityFeature } from '@core/course/classes/activity';

/** Learners hand in work, and assess that of others. */
export const AddonModWorkshopModule = activityFeature({
  name: 'AddonModWorkshop',
  modName: 'workshop',
  component: () => import('./components/index/index').then((m) => m.AddonModWorkshopIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModWorkshopPrefetchHandler) },
  pages: {
    AddonModWorkshopAssessmentPage: () =>
      import('./pages/assessment/assessment').then((m) => m.AddonModWorkshopAssessmentPage),
    AddonModWorkshopEditSubmissionPage: () =>
      import('./pages/edit-submission/edit-submission').then((m) => m.AddonModWorkshopEditSubmissionPage),
    AddonModWorkshopPhaseInfoPage: () => import('./pages/phase/phase').then((m) => m.AddonModWorkshopPhaseInfoPage),
    AddonModWorkshopSubmissionPage: () =>
      import('./pages/submission/submission').then((m) => m.AddonModWorkshopSubmissionPage),
  },
  handlers: {
    CoreSitePluginsHelperProvider: {
      name: 'AddonWorkshopAssessmentStrategyDelegate',
      load: async () => (await import('./site-plugins/strategy')).registerWorkshopAssessmentStrategyHandler,
    },
  },
  offline: {
    AddonModWorkshop: () => import('./providers/sync').then((m) => m.AddonModWorkshopSyncProvider),
  },
});

import { activityFeature } from '@core/course/classes/activity';

/** Work that learners hand in, and what their teachers say to it. */
export const AddonModAssignModule = activityFeature({
  name: 'AddonModAssign',
  modName: 'assign',
  component: () => import('./components/index/index').then((m) => m.AddonModAssignIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModAssignPrefetchHandler) },
  pages: {
    AddonModAssignEditFeedbackModalPage: () =>
      import('./pages/edit-feedback-modal/edit-feedback-modal').then((m) => m.AddonModAssignEditFeedbackModalPage),
    AddonModAssignEditPage: () => import('./pages/edit/edit').then((m) => m.AddonModAssignEditPage),
    AddonModAssignSubmissionListPage: () =>
      import('./pages/submission-list/submission-list').then((m) => m.AddonModAssignSubmissionListPage),
    AddonModAssignSubmissionReviewPage: () =>
      import('./pages/submission-review/submission-review').then((m) => m.AddonModAssignSubmissionReviewPage),
  },
  offline: {
    AddonModAssign: () => import('./providers/sync').then((m) => m.AddonModAssignSyncProvider),
  },
  handlers: {
    CoreSitePluginsHelperProvider: [
      {
        name: 'AddonModAssignSubmissionDelegate',
        load: async () => (await import('./site-plugins/handlers')).registerAssignSubmissionHandler,
      },
      {
        name: 'AddonModAssignFeedbackDelegate',
        load: async () => (await import('./site-plugins/handlers')).registerAssignFeedbackHandler,
      },
    ],
  },
});

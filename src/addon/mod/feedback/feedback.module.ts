import { activityFeature } from '@core/course/classes/activity';

/** Questionnaires that a course's teachers write themselves. */
export const AddonModFeedbackModule = activityFeature({
  name: 'AddonModFeedback',
  modName: 'feedback',
  component: () => import('./components/index/index').then((m) => m.AddonModFeedbackIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModFeedbackPrefetchHandler) },
  pages: {
    AddonModFeedbackAttemptPage: () => import('./pages/attempt/attempt').then((m) => m.AddonModFeedbackAttemptPage),
    AddonModFeedbackFormPage: () => import('./pages/form/form').then((m) => m.AddonModFeedbackFormPage),
    AddonModFeedbackNonRespondentsPage: () =>
      import('./pages/non-respondents/non-respondents').then((m) => m.AddonModFeedbackNonRespondentsPage),
    AddonModFeedbackRespondentsPage: () =>
      import('./pages/respondents/respondents').then((m) => m.AddonModFeedbackRespondentsPage),
  },
  offline: {
    AddonModFeedback: () => import('./providers/sync').then((m) => m.AddonModFeedbackSyncProvider),
  },
});

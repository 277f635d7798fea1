import { activityFeature } from '@core/course/classes/activity';

/** Ready-made questionnaires about a course, which everybody answers once. */
export const AddonModSurveyModule = activityFeature({
  name: 'AddonModSurvey',
  modName: 'survey',
  component: () => import('./components/index/index').then((m) => m.AddonModSurveyIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModSurveyPrefetchHandler) },
  offline: {
    AddonModSurvey: () => import('./providers/sync').then((m) => m.AddonModSurveySyncProvider),
  },
});

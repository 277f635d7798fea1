import { activityFeature } from '@core/course/classes/activity';

/** Questions to a course with a few answers to choose from, such as which evening suits most. */
export const AddonModChoiceModule = activityFeature({
  name: 'AddonModChoice',
  modName: 'choice',
  component: () => import('./components/index/index').then((m) => m.AddonModChoiceIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModChoicePrefetchHandler) },
  offline: {
    AddonModChoice: () => import('./providers/sync').then((m) => m.AddonModChoiceSyncProvider),
  },
});

import { activityFeature } from '@core/course/classes/activity';

/** Addresses of the web. */
export const AddonModUrlModule = activityFeature({
  name: 'AddonModUrl',
  modName: 'url',
  component: () => import('./components/index/index').then((m) => m.AddonModUrlIndexComponent),
});

import { activityFeature } from '@core/course/classes/activity';

/** Tools of others, which open in a window of their own. */
export const AddonModLtiModule = activityFeature({
  name: 'AddonModLti',
  modName: 'lti',
  component: () => import('./components/index/index').then((m) => m.AddonModLtiIndexComponent),
});

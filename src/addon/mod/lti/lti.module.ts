import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Tools of others, which open in a window of their own. */
export const AddonModLtiModule: CoreFeature = {
  pages: {
    AddonModLtiIndexPage: () => import('./pages/index/index').then((m) => m.AddonModLtiIndexPage),
  },
  handlers: activityHandlers({
    name: 'AddonModLti',
    modName: 'lti',
    page: 'AddonModLtiIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModLtiIndexComponent),
  }),
};

import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Addresses of the web. */
export const AddonModUrlModule: CoreFeature = {
  pages: {
    AddonModUrlIndexPage: () => import('./pages/index/index').then((m) => m.AddonModUrlIndexPage),
  },
  handlers: activityHandlers({
    name: 'AddonModUrl',
    modName: 'url',
    page: 'AddonModUrlIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModUrlIndexComponent),
  }),
};

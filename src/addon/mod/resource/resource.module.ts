import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Single files, and pages with the files that belong to them. */
export const AddonModResourceModule: CoreFeature = {
  pages: {
    AddonModResourceIndexPage: () => import('./pages/index/index').then((m) => m.AddonModResourceIndexPage),
  },
  handlers: activityHandlers({
    name: 'AddonModResource',
    modName: 'resource',
    page: 'AddonModResourceIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModResourceIndexComponent),
    download: {
      isResource: true,
      load: () => import('./providers/prefetch-handler').then((m) => m.AddonModResourcePrefetchHandler),
    },
  }),
};

import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Texts with pictures, to be read in the application. */
export const AddonModPageModule: CoreFeature = {
  pages: {
    AddonModPageIndexPage: () => import('./pages/index/index').then((m) => m.AddonModPageIndexPage),
  },
  handlers: activityHandlers({
    name: 'AddonModPage',
    modName: 'page',
    page: 'AddonModPageIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModPageIndexComponent),
    download: {
      isResource: true,
      load: () => import('./providers/prefetch-handler').then((m) => m.AddonModPagePrefetchHandler),
    },
  }),
};

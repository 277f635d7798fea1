import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Packages of pages, with a table of contents. */
export const AddonModImscpModule: CoreFeature = {
  pages: {
    AddonModImscpIndexPage: () => import('./pages/index/index').then((m) => m.AddonModImscpIndexPage),
    AddonModImscpTocPage: () => import('./pages/toc/toc').then((m) => m.AddonModImscpTocPage),
  },
  handlers: activityHandlers({
    name: 'AddonModImscp',
    modName: 'imscp',
    page: 'AddonModImscpIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModImscpIndexComponent),
    download: {
      isResource: true,
      load: () => import('./providers/prefetch-handler').then((m) => m.AddonModImscpPrefetchHandler),
    },
  }),
};

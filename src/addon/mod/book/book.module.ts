import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Texts in chapters. */
export const AddonModBookModule: CoreFeature = {
  pages: {
    AddonModBookIndexPage: () => import('./pages/index/index').then((m) => m.AddonModBookIndexPage),
    AddonModBookTocPage: () => import('./pages/toc/toc').then((m) => m.AddonModBookTocPage),
  },
  handlers: activityHandlers({
    name: 'AddonModBook',
    modName: 'book',
    page: 'AddonModBookIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModBookIndexComponent),
    download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModBookPrefetchHandler) },
  }),
};

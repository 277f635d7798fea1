import { activityFeature } from '@core/course/classes/activity';

/** Texts in chapters. */
export const AddonModBookModule = activityFeature({
  name: 'AddonModBook',
  modName: 'book',
  component: () => import('./components/index/index').then((m) => m.AddonModBookIndexComponent),
  download: { load: () => import('./providers/prefetch-handler').then((m) => m.AddonModBookPrefetchHandler) },
  pages: {
    AddonModBookTocPage: () => import('./pages/toc/toc').then((m) => m.AddonModBookTocPage),
  },
});

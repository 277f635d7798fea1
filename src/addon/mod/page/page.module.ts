import { activityFeature } from '@core/course/classes/activity';

/** Texts with pictures, to be read in the application. */
export const AddonModPageModule = activityFeature({
  name: 'AddonModPage',
  modName: 'page',
  component: () => import('./components/index/index').then((m) => m.AddonModPageIndexComponent),
  download: {
    isResource: true,
    load: () => import('./providers/prefetch-handler').then((m) => m.AddonModPagePrefetchHandler),
  },
});

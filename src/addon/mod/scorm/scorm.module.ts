import { activityFeature } from '@core/course/classes/activity';

/** Learning packages that report what became of them. */
export const AddonModScormModule = activityFeature({
  name: 'AddonModScorm',
  modName: 'scorm',
  component: () => import('./components/index/index').then((m) => m.AddonModScormIndexComponent),
  download: {
    isResource: true,
    load: () => import('./providers/prefetch-handler').then((m) => m.AddonModScormPrefetchHandler),
  },
  pages: {
    AddonModScormPlayerPage: () => import('./pages/player/player').then((m) => m.AddonModScormPlayerPage),
    AddonModScormTocPage: () => import('./pages/toc/toc').then((m) => m.AddonModScormTocPage),
  },
  offline: {
    AddonModScorm: () => import('./providers/sync').then((m) => m.AddonModScormSyncProvider),
  },
  packageResults: {
    scorm: () => import('./providers/scorm').then((m) => m.AddonModScormProvider),
  },
});

/*
 * Registers the package activity under the module name `imscp`. Its component, its prefetch
 * handler and its table of contents are dynamic imports, loaded only when their functions are
 * called.
 */
import { activityFeature } from '@core/course/classes/activity';

/** Packages of pages, with a table of contents. */
export const AddonModImscpModule = activityFeature({
  name: 'AddonModImscp',
  modName: 'imscp',
  component: () => import('./components/index/index').then((m) => m.AddonModImscpIndexComponent),
  download: {
    isResource: true,
    load: () => import('./providers/prefetch-handler').then((m) => m.AddonModImscpPrefetchHandler),
  },
  pages: {
    AddonModImscpTocPage: () => import('./pages/toc/toc').then((m) => m.AddonModImscpTocPage),
  },
});

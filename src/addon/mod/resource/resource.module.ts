import { activityFeature } from '@core/course/classes/activity';

/** Single files, and pages with the files that belong to them. */
export const AddonModResourceModule = activityFeature({
  name: 'AddonModResource',
  modName: 'resource',
  component: () => import('./components/index/index').then((m) => m.AddonModResourceIndexComponent),
  download: {
    isResource: true,
    load: () => import('./providers/prefetch-handler').then((m) => m.AddonModResourcePrefetchHandler),
  },
});

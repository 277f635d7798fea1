/*
 * Describes the folder activity to the course, with its component and its download handler behind
 * dynamic imports, so that their code loads on demand.
 */
import { activityFeature } from '@core/course/classes/activity';

/** Files in folders. */
export const AddonModFolderModule = activityFeature({
  name: 'AddonModFolder',
  modName: 'folder',
  component: () => import('./components/index/index').then((m) => m.AddonModFolderIndexComponent),
  download: {
    isResource: true,
    load: () => import('./providers/prefetch-handler').then((m) => m.AddonModFolderPrefetchHandler),
  },
});

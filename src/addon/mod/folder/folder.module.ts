import { activityHandlers } from '@core/course/classes/activity';
import type { CoreFeature } from '@providers/features';

/** Files in folders. */
export const AddonModFolderModule: CoreFeature = {
  pages: {
    AddonModFolderIndexPage: () => import('./pages/index/index').then((m) => m.AddonModFolderIndexPage),
  },
  handlers: activityHandlers({
    name: 'AddonModFolder',
    modName: 'folder',
    page: 'AddonModFolderIndexPage',
    component: () => import('./components/index/index').then((m) => m.AddonModFolderIndexComponent),
    download: {
      isResource: true,
      load: () => import('./providers/prefetch-handler').then((m) => m.AddonModFolderPrefetchHandler),
    },
  }),
};

import type { CoreFeature } from '@providers/features';

export const CoreCommentsModule: CoreFeature = {
  pages: {
    CoreCommentsAddPage: () => import('./pages/add/add').then((m) => m.CoreCommentsAddPage),
    CoreCommentsViewerPage: () => import('./pages/viewer/viewer').then((m) => m.CoreCommentsViewerPage),
  },
  offline: {
    CoreComments: () => import('./providers/sync').then((m) => m.CoreCommentsSyncProvider),
  },
  handlers: {
    CoreCompileProvider: {
      names: ['core-comments'],
      load: () => import('./components/components.module').then((m) => ({ parts: m.CoreCommentsComponentsModule })),
    },
  },
};

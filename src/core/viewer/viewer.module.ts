import type { CoreFeature } from '@providers/features';

/** Pages that show one piece of content on its own. */
export const CoreViewerModule: CoreFeature = {
  pages: {
    CoreViewerIframePage: () => import('./pages/iframe/iframe').then((m) => m.CoreViewerIframePage),
    CoreViewerImagePage: () => import('./pages/image/image').then((m) => m.CoreViewerImagePage),
    CoreViewerTextPage: () => import('./pages/text/text').then((m) => m.CoreViewerTextPage),
  },
};

import type { CoreFeature } from '@providers/features';

export const CoreMainMenuModule: CoreFeature = {
  pages: {
    CoreMainMenuPage: () => import('./pages/menu/menu').then((m) => m.CoreMainMenuPage),
    CoreMainMenuMorePage: () => import('./pages/more/more').then((m) => m.CoreMainMenuMorePage),
    CoreMainMenuUnsentPage: () => import('./pages/unsent/unsent').then((m) => m.CoreMainMenuUnsentPage),
  },
};

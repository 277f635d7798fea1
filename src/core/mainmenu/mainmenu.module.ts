import { inject } from '@angular/core';

import type { CoreFeature } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

const HOUR = 3600000;

export const CoreMainMenuModule: CoreFeature = {
  pages: {
    CoreMainMenuPage: () => import('./pages/menu/menu').then((m) => m.CoreMainMenuPage),
    CoreMainMenuMorePage: () => import('./pages/more/more').then((m) => m.CoreMainMenuMorePage),
    CoreMainMenuUnsentPage: () => import('./pages/unsent/unsent').then((m) => m.CoreMainMenuUnsentPage),
  },
  handlers: {
    CoreCronDelegate: () => {
      const sites = inject(CoreSitesProvider);

      return {
        name: 'CoreSiteInfo',
        // Each start asks by itself. An application that stays open for weeks learns here what the site has changed.
        execute: async (siteId) => performance.now() > HOUR && sites.updateSiteInfo(siteId),
      };
    },
  },
};

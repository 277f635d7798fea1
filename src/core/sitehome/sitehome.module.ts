/*
 * Registers the front page with the application: its page, its place on the dashboard, and the
 * links that lead to it. Pages, components and providers are imported on demand, so registering
 * loads none of their code.
 */
import { inject } from '@angular/core';

import { type CoreFeature, lazyService } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

export const CoreSiteHomeModule: CoreFeature = {
  pages: {
    CoreSiteHomeIndexPage: () => import('./pages/index/index').then((m) => m.CoreSiteHomeIndexPage),
  },
  handlers: {
    CoreCoursesDashboardProvider: () => {
      const siteHome = lazyService(() => import('./providers/sitehome').then((m) => m.CoreSiteHomeProvider));

      return {
        siteHome: {
          isAvailable: async (onNewer) => (await siteHome()).isAvailable(onNewer),
          component: () => import('./components/index/index').then((m) => m.CoreSiteHomeIndexComponent),
        },
      };
    },
    // The site home is stored as a course, which would open like any other.
    CoreContentLinksDelegate: () => {
      const links = lazyService(() =>
        import('@providers/content-links/helper').then((m) => m.CoreContentLinksHelperProvider),
      );
      const sites = inject(CoreSitesProvider);

      return {
        name: 'CoreSiteHome',
        priority: 100,
        pattern: /^\/course$/,
        // The id in a link is text, hence `Number`. With a site home of id 1, "1" gives the action
        // and "5" an empty list. A missing id becomes NaN, which equals nothing.
        getActions: async ({ params: { id } }) =>
          Number(id) === sites.getCurrentSiteHomeId() ? [(await links()).pageAction('CoreSiteHomeIndexPage')] : [],
      };
    },
  },
};

import { NgModule, inject } from '@angular/core';

import { CoreCoursesDashboardProvider } from '@core/courses/providers/dashboard';
import { CoreContentLinksDelegate } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSiteHomeProvider } from './providers/sitehome';

@NgModule()
export class CoreSiteHomeModule {
  constructor() {
    const links = inject(CoreContentLinksHelperProvider);
    const siteHome = inject(CoreSiteHomeProvider);
    const sites = inject(CoreSitesProvider);

    inject(CorePagesProvider).register({
      CoreSiteHomeIndexPage: () => import('./pages/index/index').then((m) => m.CoreSiteHomeIndexPage),
    });
    inject(CoreCoursesDashboardProvider).registerSiteHome({
      isAvailable: () => siteHome.isAvailable(),
      component: () => import('./components/index/index').then((m) => m.CoreSiteHomeIndexComponent),
    });
    // The site home is stored as a course, which would open like any other.
    inject(CoreContentLinksDelegate).registerHandler({
      name: 'CoreSiteHome',
      priority: 100,
      pattern: /^\/course$/,
      getActions: ({ params: { id } }) =>
        Number(id) === sites.getCurrentSiteHomeId() ? [links.pageAction('CoreSiteHomeIndexPage')] : [],
    });
  }
}

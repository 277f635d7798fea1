import { NgModule, inject } from '@angular/core';

import { CoreCoursesDashboardProvider } from '@core/courses/providers/dashboard';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreSiteHomeProvider } from './providers/sitehome';

@NgModule()
export class CoreSiteHomeModule {
  constructor() {
    const siteHome = inject(CoreSiteHomeProvider);

    inject(CorePagesProvider).register({
      CoreSiteHomeIndexPage: () => import('./pages/index/index').then((m) => m.CoreSiteHomeIndexPage),
    });
    inject(CoreCoursesDashboardProvider).registerSiteHome({
      isAvailable: () => siteHome.isAvailable(),
      component: () => import('./components/index/index').then((m) => m.CoreSiteHomeIndexComponent),
    });
  }
}

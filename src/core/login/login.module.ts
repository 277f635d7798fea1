import { NgModule, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

@NgModule()
export class CoreLoginModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreLoginInitPage: () => import('./pages/init/init').then((m) => m.CoreLoginInitPage),
      CoreLoginSitePage: () => import('./pages/site/site').then((m) => m.CoreLoginSitePage),
      CoreLoginSiteHelpPage: () => import('./pages/site-help/site-help').then((m) => m.CoreLoginSiteHelpPage),
      CoreLoginSiteErrorPage: () => import('./pages/site-error/site-error').then((m) => m.CoreLoginSiteErrorPage),
      CoreLoginSitesPage: () => import('./pages/sites/sites').then((m) => m.CoreLoginSitesPage),
      CoreLoginCredentialsPage: () => import('./pages/credentials/credentials').then((m) => m.CoreLoginCredentialsPage),
      CoreLoginReconnectPage: () => import('./pages/reconnect/reconnect').then((m) => m.CoreLoginReconnectPage),
    });
  }
}

import { NgModule, inject } from '@angular/core';

import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreLoginBrowserProvider } from './providers/browser-login';
import { CoreLoginSessionProvider } from './providers/session';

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
      CoreLoginEmailSignupPage: () =>
        import('./pages/email-signup/email-signup').then((m) => m.CoreLoginEmailSignupPage),
      CoreLoginForgottenPasswordPage: () =>
        import('./pages/forgotten-password/forgotten-password').then((m) => m.CoreLoginForgottenPasswordPage),
      CoreLoginChangePasswordPage: () =>
        import('./pages/change-password/change-password').then((m) => m.CoreLoginChangePasswordPage),
      CoreLoginSitePolicyPage: () => import('./pages/site-policy/site-policy').then((m) => m.CoreLoginSitePolicyPage),
      CoreLoginGatePage: () => import('./pages/gate/gate').then((m) => m.CoreLoginGatePage),
    });

    const browserLogin = inject(CoreLoginBrowserProvider);
    inject(CoreCustomURLSchemesProvider).register('login', (params) => browserLogin.complete(params));
    inject(CoreLoginSessionProvider).watch();
  }
}

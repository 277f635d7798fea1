import { inject } from '@angular/core';

import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';

export const CoreLoginModule: CoreFeature = {
  pages: {
    CoreLoginInitPage: () => import('./pages/init/init').then((m) => m.CoreLoginInitPage),
    CoreLoginSitePage: () => import('./pages/site/site').then((m) => m.CoreLoginSitePage),
    CoreLoginSiteHelpPage: () => import('./pages/site-help/site-help').then((m) => m.CoreLoginSiteHelpPage),
    CoreLoginSiteErrorPage: () => import('./pages/site-error/site-error').then((m) => m.CoreLoginSiteErrorPage),
    CoreLoginSitesPage: () => import('./pages/sites/sites').then((m) => m.CoreLoginSitesPage),
    CoreLoginCredentialsPage: () => import('./pages/credentials/credentials').then((m) => m.CoreLoginCredentialsPage),
    CoreLoginReconnectPage: () => import('./pages/reconnect/reconnect').then((m) => m.CoreLoginReconnectPage),
    CoreLoginEmailSignupPage: () => import('./pages/email-signup/email-signup').then((m) => m.CoreLoginEmailSignupPage),
    CoreLoginForgottenPasswordPage: () =>
      import('./pages/forgotten-password/forgotten-password').then((m) => m.CoreLoginForgottenPasswordPage),
    CoreLoginChangePasswordPage: () =>
      import('./pages/change-password/change-password').then((m) => m.CoreLoginChangePasswordPage),
    CoreLoginSitePolicyPage: () => import('./pages/site-policy/site-policy').then((m) => m.CoreLoginSitePolicyPage),
    CoreLoginGatePage: () => import('./pages/gate/gate').then((m) => m.CoreLoginGatePage),
  },
  start: () => {
    const browserLogin = lazyService(() => import('./providers/browser-login').then((m) => m.CoreLoginBrowserProvider));
    inject(CoreCustomURLSchemesProvider).register('login', async (params) => (await browserLogin()).complete(params));

    // It has to be there before an account is: its site may refuse the first call.
    const session = lazyService(() => import('./providers/session').then((m) => m.CoreLoginSessionProvider));
    inject(CoreInitDelegate).registerProcess({
      name: 'CoreLoginSession',
      priority: CoreInitDelegate.MAX_RECOMMENDED_PRIORITY + 250,
      blocking: true,
      load: async () => (await session()).watch(),
    });
  },
};

import { Injectable, inject } from '@angular/core';

import { comparableUrl } from '@classes/site';
import { CoreAppProvider } from '@providers/app';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreWSProvider } from '@providers/ws';

import { CoreLoginHelperProvider } from './helper';
import { CoreLoginLaunchProvider } from './launch';

/** Finishes the logins that come back from a browser. */
@Injectable({ providedIn: 'root' })
export class CoreLoginBrowserProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly launch = inject(CoreLoginLaunchProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly ws = inject(CoreWSProvider);
  /** Some systems hand the same address over twice. */
  private readonly seen = new Set<string>();

  /** @param params What the site has put into the address: the passport of the login, and a code that redeems it. */
  async complete(params: URLSearchParams): Promise<void> {
    const passport = params.get('passport') ?? '';
    const code = params.get('code') ?? '';
    if (this.seen.has(passport)) {
      return;
    }
    this.seen.add(passport);
    const launch = await this.launch.take(passport);
    // A hostile site can send its users on to the login page of another one, and would be given that one's code.
    if (!launch || !code || comparableUrl(params.get('siteurl') ?? '') !== comparableUrl(launch.siteUrl)) {
      this.domUtils.showErrorModal('core.login.unknownlogin', true);

      return;
    }

    const { siteUrl, proof, pageName, pageParams } = launch;
    const loading = this.domUtils.showModalLoading();
    try {
      const { token, privatetoken } = await this.ws.callAjax('core_auth_redeem_login', { code, proof }, { siteUrl });
      const before = this.sites.getCurrentSiteId();
      const siteId = await this.sites.newSite(siteUrl, token, privatetoken);

      // Who has only renewed the session goes on where it had ended.
      if (siteId !== before || !this.app.isMainMenuOpen()) {
        await this.loginHelper.goToSiteInitialPage(undefined, pageName, pageParams);
      }
    } catch (error) {
      this.loginHelper.treatUserTokenError(siteUrl, error);
    } finally {
      loading.dismiss();
    }
  }
}

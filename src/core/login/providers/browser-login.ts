import { Injectable, inject } from '@angular/core';

import { CoreCanceledError } from '@classes/errors';
import type { CorePageName } from '@classes/pages';
import type { CoreSiteInfoRecord } from '@classes/server';
import { comparableUrl, siteNameOf } from '@classes/site';
import { CoreAppProvider } from '@providers/app';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import type { CoreNextStep } from '@providers/restart';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreWSProvider } from '@providers/ws';

import { CoreLoginHelperProvider } from './helper';
import { CoreLoginLaunchProvider } from './launch';

/** Finishes the logins that come back from a browser. */
@Injectable({ providedIn: 'root' })
export class CoreLoginBrowserProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly launch = inject(CoreLoginLaunchProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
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

    const { siteUrl, proof } = launch;
    const next: CoreNextStep = {};
    const loading = this.domUtils.showModalLoading();
    try {
      const { token, privatetoken } = await this.ws.callAjax('core_auth_redeem_login', { code, proof }, { siteUrl });
      const before = this.sites.getCurrentSiteId();
      const mayOpen = async (id: string, info: CoreSiteInfoRecord): Promise<void> => {
        loading.throwIfAbandoned();
        if (!launch.siteId || launch.siteId === id) {
          const { pageName, pageParams, urlToOpen } = launch;
          Object.assign(next, { pageName, pageParams, urlToOpen });
        }
        if (id !== before && this.app.isMainMenuOpen()) {
          loading.dismiss();
          await this.confirmChange(info);
        }
      };
      const siteId = await this.sites.newSite(siteUrl, token, privatetoken, mayOpen, next);

      // Who has only renewed the session goes on where it had ended.
      if (siteId !== before || !this.app.isMainMenuOpen()) {
        const { pageName, pageParams, urlToOpen } = next;
        await this.loginHelper.goToSiteInitialPage(
          undefined,
          pageName as CorePageName,
          pageParams,
          undefined,
          urlToOpen,
        );
      }
    } catch (error) {
      this.loginHelper.treatUserTokenError(siteUrl, error);
    } finally {
      loading.dismiss();
    }
  }

  /** The login may come back long after its start, or be somebody else's: the user has gone on in another account. */
  private async confirmChange(info: CoreSiteInfoRecord): Promise<void> {
    const sitename = this.filter.plain(siteNameOf(info)) || info.siteurl;
    const names = { fullname: info.fullname, sitename };
    const question = this.translate.instant('core.login.confirmchangeaccount', names);
    await this.domUtils.showConfirm(question, undefined, undefined, undefined, true);
    if (!(await this.navigator.canLeave())) {
      throw new CoreCanceledError();
    }
  }
}

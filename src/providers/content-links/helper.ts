import { Injectable, inject } from '@angular/core';

import type { CorePageArguments, CorePageName } from '@classes/pages';
import { comparableUrl, siteContainsUrl } from '@classes/site';

import { CoreEventsProvider } from '../events';
import type { CoreNavController } from '../nav/nav-controller';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider, type CoreStoredSiteRecord } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { type CoreContentLinksAction, CoreContentLinksDelegate } from './delegate';

/** Opens addresses of sites inside the application. */
@Injectable({ providedIn: 'root' })
export class CoreContentLinksHelperProvider {
  private readonly delegate = inject(CoreContentLinksDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** Forgets the address that waits for a new login. */
  private stopWaiting?: () => void;

  /**
   * Opens an address inside the application, if it can.
   *
   * @param mayOpen Throws when the user has done something else meanwhile: for some addresses the site has to say what
   * they lead to.
   * @returns Whether the address was opened. Otherwise nothing has happened, and the caller decides what to do.
   */
  async handleLink(
    url: string,
    username?: string,
    navCtrl?: CoreNavController,
    mayOpen?: () => void,
  ): Promise<boolean> {
    const siteId = this.sites.getCurrentSiteId();
    const [first] = await this.delegate.getActionsFor(url, undefined, username);
    mayOpen?.();
    if (first) {
      const nav = navCtrl ?? this.navigator.getRoot().getInnerStack();
      // Somebody may have changed to another account while the site said what the address leads to.
      if ((await this.navigator.uncover(nav)) && siteId === this.sites.getCurrentSiteId()) {
        await first.action(siteId, nav);
      }

      return true;
    }
    if (this.sites.getCurrentSite()?.containsUrl(url) || !(await this.canOpenElsewhere(url))) {
      return false;
    }
    // The user has an account there, and decides whether to leave this one for it.
    const root = this.navigator.getRoot();
    if (await this.navigator.uncover(root)) {
      await root.push('CoreContentLinksChooseSitePage', { url });
    }

    return true;
  }

  /** Opens an address that the user has tapped in a list. What no feature knows opens in the browser. */
  async openTapped(url: string, navCtrl?: CoreNavController): Promise<void> {
    const site = this.sites.getCurrentSite();
    const loading = this.domUtils.showModalLoading();
    try {
      if (!(await this.handleLink(url, undefined, navCtrl, loading.throwIfAbandoned))) {
        await site?.openInBrowserWithAutoLoginIfSameSite(url);
      }
    } catch (error) {
      // Whoever didn't wait is doing something else by now.
      if (!loading.isAbandoned) {
        this.domUtils.showErrorModal(error);
      }
    } finally {
      loading.dismiss();
    }
  }

  /**
   * Opens an address that nobody has tapped inside the application: it came from outside, or with a notification. What
   * no feature knows is offered in the browser.
   */
  async openReceived(url: string, navCtrl?: CoreNavController): Promise<void> {
    const site = this.sites.getCurrentSite();
    const getShownPage = (): unknown => this.navigator.getRoot().getInnerStack().getActive();
    const before = getShownPage();
    let hasExpired = false;
    const expiry = this.events.on(CoreEventsProvider.SESSION_EXPIRED, () => (hasExpired = true), site?.getId());
    const mustWait = (): boolean => !!site && hasExpired && getShownPage() === before;

    const isOpen = await this.handleLink(url, undefined, navCtrl)
      .catch((error) => {
        if (!mustWait()) {
          throw error;
        }
      })
      .finally(() => expiry.off());

    if (mustWait()) {
      this.openAfterLogin(url, site!.getId());
    } else if (!isOpen && site && !site.isRootUrl(url)) {
      const question = this.translate.instant('core.contentlinks.confirmbrowser');
      await this.domUtils.showConfirm(question, undefined, undefined, undefined, true);
      await site.openInBrowserWithAutoLoginIfSameSite(url);
    }
  }

  /** The site says what an address leads to only once the user has signed in again. Another account never gets it. */
  private openAfterLogin(url: string, siteId: string): void {
    this.stopWaiting?.();
    const stop = (this.stopWaiting = () => observers.forEach((observer) => observer.off()));
    const observers = [
      this.events.on(CoreEventsProvider.LOGOUT, stop, siteId),
      this.events.on(
        CoreEventsProvider.SESSION_RENEWED,
        () => {
          stop();
          this.openReceived(url).catch((error) => this.domUtils.showErrorModal(error));
        },
        siteId,
      ),
    ];
  }

  /** The stored accounts on the site of an address. */
  async getAccountsFor(url: string): Promise<CoreStoredSiteRecord[]> {
    return (await this.sites.getSortedSites()).filter(({ siteUrl }) => siteContainsUrl(siteUrl, url));
  }

  /**
   * Whether another account can show the address. Nobody should have to leave this account for a page that only a
   * browser can show.
   */
  private async canOpenElsewhere(url: string): Promise<boolean> {
    const [account] = await this.getAccountsFor(url);

    return (
      !!account &&
      (comparableUrl(account.siteUrl) === comparableUrl(url) || this.delegate.knowsAddress(url, account.siteUrl))
    );
  }

  /** Opens a page inside the current site, on the given stack or beside the tabs of the main menu. */
  goInSite<N extends CorePageName>(
    navCtrl: CoreNavController | undefined,
    pageName: N,
    ...[pageParams]: CorePageArguments<N>
  ): Promise<void> {
    return this.goInSiteByName(navCtrl, pageName, pageParams);
  }

  /** @param pageName Known at run time only. */
  async goInSiteByName(
    navCtrl: CoreNavController | undefined,
    pageName: string,
    pageParams: object = {},
  ): Promise<void> {
    if (navCtrl) {
      await navCtrl.pushByName(pageName, pageParams);
    } else {
      this.events.trigger(
        CoreEventsProvider.LOAD_PAGE_MAIN_MENU,
        { redirectPage: pageName, redirectParams: pageParams },
        this.sites.getCurrentSiteId(),
      );
    }
  }

  /** The action of a link handler that opens a page. */
  pageAction<N extends CorePageName>(
    pageName: N,
    ...[pageParams, message = 'core.view', icon = 'eye']: CorePageArguments<N, [message?: string, icon?: string]>
  ): CoreContentLinksAction {
    return { message, icon, action: (_siteId, navCtrl) => this.goInSiteByName(navCtrl, pageName, pageParams) };
  }
}

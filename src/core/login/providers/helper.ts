import { Injectable, inject } from '@angular/core';

import { CoreError, CoreWSError } from '@classes/errors';
import type { CorePageName, CorePageParams } from '@classes/pages';
import type { CoreLoginIdentityProviderRecord, CoreSitePublicConfigRecord } from '@classes/server';
import { type CoreSite, isFeatureListed } from '@classes/site';
import { CoreConfigConstants, type CoreFixedSite } from '@configconstants';
import { openExternally } from '@platform/external';
import { CoreAppProvider } from '@providers/app';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import type { CoreNextStep } from '@providers/restart';
import { CoreLoginType } from '@providers/site-checker';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUtilsProvider } from '@providers/utils/utils';
import { CoreWSProvider } from '@providers/ws';

import type { CorePasswordResetRecord } from '../server';
import { CoreLoginLaunchProvider, type CoreLaunchTarget } from './launch';

/** Keys of the messages of a form control, by the name of the rule that fails. */
export type CoreFormErrorMessages = Record<string, string>;

/** A page that can do without the site's public configuration doesn't wait longer for it. */
const CONFIG_PATIENCE_MS = 1500;

/** What the login screens share: the policy of the build and of the site, and the way into a site. */
@Injectable({ providedIn: 'root' })
export class CoreLoginHelperProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly launch = inject(CoreLoginLaunchProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly ws = inject(CoreWSProvider);

  /** The sites that the build fixes, or false when any site may be added. */
  getFixedSites(): string | CoreFixedSite[] | false {
    return CoreConfigConstants.siteurl.length ? CoreConfigConstants.siteurl : false;
  }

  hasSeveralFixedSites(): boolean {
    return Array.isArray(CoreConfigConstants.siteurl) && CoreConfigConstants.siteurl.length > 1;
  }

  /** A list of one site counts as one fixed address. */
  isFixedUrlSet(): boolean {
    return !!CoreConfigConstants.siteurl.length && !this.hasSeveralFixedSites();
  }

  getFixedUrl(): string {
    const [first] = Array.isArray(CoreConfigConstants.siteurl)
      ? CoreConfigConstants.siteurl
      : [CoreConfigConstants.siteurl];

    return typeof first === 'string' ? first : (first?.url ?? '');
  }

  getDisabledFeatures(config?: CoreSitePublicConfigRecord): string {
    return config?.tool_mobile_disabledfeatures ?? '';
  }

  isEmailSignupDisabled(config?: CoreSitePublicConfigRecord, disabledFeatures?: string): boolean {
    return isFeatureListed(disabledFeatures ?? this.getDisabledFeatures(config), 'CoreLoginEmailSignup');
  }

  isForgottenPasswordDisabled(config?: CoreSitePublicConfigRecord, disabledFeatures?: string): boolean {
    return isFeatureListed(disabledFeatures ?? this.getDisabledFeatures(config), 'NoDelegate_ForgottenPassword');
  }

  getValidIdentityProviders(config?: CoreSitePublicConfigRecord): CoreLoginIdentityProviderRecord[] {
    const disabled = this.getDisabledFeatures(config);

    return (config?.identityproviders ?? []).filter(
      ({ name, url }) =>
        name && /^https?:\/\//i.test(url) && !isFeatureListed(disabled, `CoreLoginIdentityProvider_${name}`),
    );
  }

  isSSOLoginNeeded(code: CoreLoginType): boolean {
    return code === CoreLoginType.Browser || code === CoreLoginType.EmbeddedBrowser;
  }

  confirmAndOpenBrowserForSSOLogin(
    siteUrl: string,
    code: CoreLoginType,
    service: string,
    launchUrl?: string,
    target?: CoreLaunchTarget,
  ): void {
    this.domUtils.showConfirm(this.translate.instant('core.login.logininsiterequired')).then(
      () =>
        this.launch.open(
          this.launch.prepare(siteUrl, service, launchUrl, target),
          code === CoreLoginType.EmbeddedBrowser,
        ),
      () => undefined,
    );
  }

  openBrowserForOAuthLogin(
    siteUrl: string,
    provider: CoreLoginIdentityProviderRecord,
    launchUrl?: string,
    target?: CoreLaunchTarget,
  ): boolean {
    if (!provider?.url || !/^https?:\/\//i.test(provider.url)) {
      return false;
    }
    const service = this.sites.determineService(siteUrl);
    this.launch.open(this.launch.prepare(siteUrl, service, launchUrl, target, provider.url));

    return true;
  }

  /** The address at which a login in the browser begins, and comes back from into the application. */
  prepareForSSOLogin(siteUrl: string, service: string, launchUrl?: string): Promise<string> {
    return this.launch.prepare(siteUrl, service, launchUrl);
  }

  /** Opens the main menu of the current site, with a page or an address to show in it. */
  async goToSiteInitialPage(
    navCtrl?: CoreNavController,
    page?: CorePageName,
    params?: object,
    _options?: unknown,
    urlToOpen?: string,
  ): Promise<void> {
    const isOpen = await (navCtrl ?? this.navigator.getRoot()).setRoot(
      'CoreMainMenuPage',
      { redirectPage: page, redirectParams: params, urlToOpen },
      { force: true },
    );
    if (!isOpen) {
      throw new CoreError(this.translate.instant('core.login.errorloadsite'));
    }
  }

  /** Tells the user why a login failed. The caller leaves the login screens when the error says `loggedout`. */
  treatUserTokenError(siteUrl: string, error: unknown, _username?: string, _password?: string): void {
    const errorcode = error instanceof CoreWSError ? error.errorcode : '';

    if (errorcode === 'forcepasswordchange') {
      this.domUtils
        .showConfirm(this.translate.instant('core.login.changepasswordneeded'))
        .then(() => openExternally(this.textUtils.concatenatePaths(siteUrl, 'login/change_password.php')))
        .catch(() => undefined);
    } else if (errorcode === 'usernotconfirmed') {
      this.domUtils.showAlertTranslated('core.login.mustconfirm', 'core.login.mustconfirmdesc');
    } else {
      this.domUtils.showErrorModalDefault(error, 'core.login.logintokenerror', true);
    }
  }

  isSiteLoggedOut(): boolean {
    return !!this.sites.getCurrentSite()?.isLoggedOut();
  }

  /**
   * Opens a stored account at a page, or at its initial page.
   *
   * @param urlToOpen An address of the site to open there.
   */
  async redirect<N extends CorePageName>(
    page: N | '',
    params: NoInfer<CorePageParams[N]>,
    siteId: string,
    urlToOpen?: string,
  ): Promise<void> {
    await this.goOn({ siteId, pageName: page || undefined, pageParams: params, urlToOpen });
  }

  /**
   * The same for a page whose name is known at run time only.
   *
   * @returns False when the user stays where they are: something would be lost there, or they didn't want to wait.
   */
  async goOn(next: CoreNextStep & { siteId: string }): Promise<boolean> {
    const { siteId, pageParams, urlToOpen } = next;
    const pageName = next.pageName as CorePageName | undefined;
    // The page that is open may hold something that the user would lose.
    if (this.app.isMainMenuOpen() && !(await this.navigator.canLeave())) {
      return false;
    }
    const loading = this.domUtils.showModalLoading();

    try {
      if (siteId !== this.sites.getCurrentSiteId()) {
        await this.sites.logout(next);
        await this.sites.getSite(siteId);
        // Whoever didn't wait for that may have opened another account, whose session must not end now.
        loading.throwIfAbandoned();
        await this.sites.loadSite(siteId);
      }
      const site = this.sites.getCurrentSite();
      if (site?.isLoggedOut()) {
        const reconnect = { ...(await this.getReconnectParams(site)), pageName, pageParams, urlToOpen };
        loading.throwIfAbandoned();
        await this.navigator.setRoot('CoreLoginReconnectPage', reconnect, { force: true });
      } else {
        await this.goToSiteInitialPage(undefined, pageName, pageParams, undefined, urlToOpen);
      }
    } catch (error) {
      if (loading.isAbandoned) {
        return false;
      }
      this.domUtils.showErrorModalDefault(error, 'core.login.errorloadsite', true);
      await this.sites.logout();
      await this.navigator.setRoot('CoreLoginSitesPage', {}, { force: true });
    } finally {
      loading.dismiss();
    }

    return true;
  }

  /** Ends the session for a user who wants to, unless an open page holds work that the user would rather keep. */
  async leaveSite(): Promise<void> {
    if (await this.navigator.canLeave()) {
      await this.sites.logout();
    }
  }

  /** What the page needs on which the user of a stored account signs in again. */
  async getReconnectParams(site: CoreSite): Promise<CorePageParams['CoreLoginReconnectPage']> {
    const siteConfig = await Promise.race([
      site.getPublicConfig().catch(() => undefined),
      new Promise<undefined>((resolve) => setTimeout(resolve, CONFIG_PATIENCE_MS)),
    ]);

    return { siteId: site.getId(), siteUrl: site.getURL(), infoSiteUrl: site.getURL(), siteConfig };
  }

  forgottenPasswordClicked(
    navCtrl: CoreNavController,
    siteUrl: string,
    username: string,
    siteConfig?: CoreSitePublicConfigRecord,
  ): void {
    if (siteConfig?.forgottenpasswordurl) {
      this.utils.openInBrowser(siteConfig.forgottenpasswordurl);
    } else {
      void navCtrl.push('CoreLoginForgottenPasswordPage', { siteUrl, username });
    }
  }

  requestPasswordReset(siteUrl: string, username: string, email: string): Promise<CorePasswordResetRecord> {
    return this.ws.callAjax('core_auth_request_password_reset', { username, email }, { siteUrl });
  }

  /**
   * Opens a page of the site on which the user changes something.
   *
   * @param alertKey Text to show before.
   * @param invalidateCache What the application has stored may be out of date afterwards.
   */
  async openInAppForEdit(siteId: string, path: string, alertKey?: string, invalidateCache = false): Promise<void> {
    const site = await this.sites.getSite(siteId);
    if (alertKey) {
      await this.domUtils.showConfirm(this.translate.instant(alertKey));
    }

    const browser = await site.openInAppWithAutoLogin(this.textUtils.concatenatePaths(site.getURL(), path));
    if (invalidateCache) {
      browser.on('exit').subscribe(() => void site.invalidateWsCache().catch(() => undefined));
    }
  }

  /** The address of the policy that the users of a site agree to; empty when only pages of the site show it. */
  async getSitePolicy(site: CoreSite): Promise<string> {
    const config = await site.getConfig().catch(() => site.getStoredConfig());

    return (config && config.sitepolicy) || '';
  }

  async agreeToSitePolicy(site: CoreSite): Promise<void> {
    const { status, warnings } = await site.call('core_user_agree_site_policy');
    // Agreed to already, perhaps in the browser, is agreed to.
    if (!status && warnings?.[0]?.warningcode !== 'alreadyagreed') {
      throw new CoreError(warnings?.[0]?.message);
    }
  }

  getLogoutLabel(_site?: CoreSite): string {
    return 'core.mainmenu.changesite';
  }

  getErrorMessages(
    requiredKey: string,
    emailKey = 'core.login.invalidemail',
    patternKey?: string,
  ): CoreFormErrorMessages {
    return { required: requiredKey, email: emailKey, ...(patternKey && { pattern: patternKey }) };
  }
}

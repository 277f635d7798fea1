import { Component, type OnInit, inject } from '@angular/core';
import { FormBuilder, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError } from '@classes/errors';
import type { CorePageName } from '@classes/pages';
import type { CoreLoginIdentityProviderRecord, CoreSitePublicConfigRecord } from '@classes/server';
import type { CoreSite } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreLoginType } from '@providers/site-checker';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider, type CoreLoadingHandle } from '@providers/utils/dom';

import { CoreLoginIdentityProvidersComponent } from '../../components/identity-providers/identity-providers';
import { CoreLoginSiteTitleComponent } from '../../components/site-title/site-title';
import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginReconnectPage: {
      siteId: string;
      siteUrl: string;
      infoSiteUrl: string;
      siteConfig?: CoreSitePublicConfigRecord;
      pageName?: CorePageName;
      pageParams?: object;
      urlToOpen?: string;
    };
  }
}

/** Where the user of a stored account signs in again, and goes on where the session had ended. */
@Component({
  selector: 'page-core-login-reconnect',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreLoginIdentityProvidersComponent,
    CoreLoginSiteTitleComponent,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'reconnect.html',
  styles: `
    .core-login-picture {
      width: 88px;
      height: 88px;
    }
    .core-login-user {
      font-weight: 700;
    }
  `,
})
export class CoreLoginReconnectPage implements OnInit {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  /** The page stands over the open application, to which the user returns. */
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly nav = inject(CoreNavController);
  private readonly params = inject(CoreNavParams<'CoreLoginReconnectPage'>);
  private readonly sites = inject(CoreSitesProvider);

  readonly siteId: string = this.params.get('siteId');
  readonly infoSiteUrl: string = this.params.get('infoSiteUrl');
  siteConfig?: CoreSitePublicConfigRecord = this.params.get('siteConfig');
  readonly pageName?: CorePageName = this.params.get('pageName');
  readonly pageParams?: object = this.params.get('pageParams');
  readonly urlToOpen?: string = this.params.get('urlToOpen');
  siteUrl: string = this.params.get('siteUrl');

  private readonly target = {
    siteId: this.siteId,
    pageName: this.pageName,
    pageParams: this.pageParams,
    urlToOpen: this.urlToOpen,
  };

  readonly credForm = inject(FormBuilder).nonNullable.group({ password: ['', Validators.required] });
  readonly isLoggedOut = !!this.sites.getCurrentSite()?.isLoggedOut();
  site?: { id: string; fullname: string; avatar: string };
  username = '';
  siteName = '';
  showSiteAvatar = false;
  logoUrl?: string;
  identityProviders: CoreLoginIdentityProviderRecord[] = [];
  showForgottenPassword = true;
  /** The site has no passwords for the application: its users sign in on a page of the site. */
  browserLogin?: CoreLoginType;

  async ngOnInit(): Promise<void> {
    if (this.siteConfig) {
      this.useConfig(this.siteConfig);
    }

    let site: CoreSite;
    try {
      site = await this.sites.getSite(this.siteId);
    } catch {
      return this.cancel();
    }
    const { fullname = '', userpictureurl = '', username = '' } = site.getInfo() ?? {};
    this.site = { id: site.getId(), fullname, avatar: userpictureurl };
    this.username = username;
    this.siteUrl = site.getURL();
    this.siteName = site.getSiteName();
    this.showSiteAvatar = !!userpictureurl && !this.loginHelper.getFixedSites();

    const config = await site.getPublicConfig().catch(() => undefined);
    // The user may have given up by then, and be on another account.
    if (config && this.siteId === this.sites.getCurrentSiteId()) {
      await this.treatPublicConfig(config);
    }
  }

  async login(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.app.closeKeyboard();

    if (this.browserLogin) {
      this.loginInBrowser(this.browserLogin);

      return;
    }
    const { siteUrl, username } = this;
    const { password } = this.credForm.getRawValue();
    const missing = !password ? 'core.login.passwordrequired' : !this.app.isOnline() && 'core.networkerrormsg';
    if (missing) {
      this.domUtils.showErrorModal(missing, true);

      return;
    }

    const loading = this.domUtils.showModalLoading();
    try {
      const { token, privateToken } = await this.sites.getUserToken(siteUrl, username, password);
      await this.sites.updateSiteToken(this.infoSiteUrl, username, token, privateToken);
      await this.openSite(password, loading);
    } catch (error) {
      if (loading.isAbandoned) {
        return;
      }
      this.loginHelper.treatUserTokenError(siteUrl, error, username, password);
      if ((error as { loggedout?: boolean })?.loggedout) {
        await this.cancel();
      }
    } finally {
      loading.dismiss();
    }
  }

  async cancel(event?: Event): Promise<void> {
    event?.preventDefault();
    event?.stopPropagation();
    await (event ? this.loginHelper.leaveSite() : this.sites.logout());
  }

  forgottenPassword(): void {
    this.loginHelper.forgottenPasswordClicked(this.nav, this.siteUrl, this.username, this.siteConfig);
  }

  oauthClicked(provider: CoreLoginIdentityProviderRecord): void {
    if (!this.loginHelper.openBrowserForOAuthLogin(this.siteUrl, provider, this.siteConfig?.launchurl, this.target)) {
      this.domUtils.showErrorModal('Invalid data.');
    }
  }

  private async treatPublicConfig(config: CoreSitePublicConfigRecord): Promise<void> {
    try {
      await this.sites.checkRequiredMinimumVersion(config);
    } catch {
      return this.cancel();
    }
    // The picture that a site shows for users without one says nothing; its logo does.
    if (!this.site!.avatar || this.site!.avatar.startsWith(`${this.siteUrl}/theme/image.php`)) {
      this.showSiteAvatar = false;
      this.logoUrl = config.logourl || config.compactlogourl;
    }
    this.useConfig(config);
  }

  private useConfig(config: CoreSitePublicConfigRecord): void {
    const { typeoflogin = CoreLoginType.Credentials } = config;
    this.siteConfig = config;
    this.identityProviders = this.loginHelper.getValidIdentityProviders(config);
    this.showForgottenPassword = !this.loginHelper.isForgottenPasswordDisabled(config);
    this.browserLogin = this.loginHelper.isSSOLoginNeeded(typeoflogin) ? typeoflogin : undefined;
  }

  /** A connection that breaks now must not cost the user what is open below: the next start asks again. */
  private async updateSiteInfo(): Promise<void> {
    try {
      await this.sites.updateSiteInfoByUrl(this.infoSiteUrl, this.username);
    } catch (error) {
      if (!(error instanceof CoreNetworkError)) {
        throw error;
      }
    }
  }

  private loginInBrowser(type: CoreLoginType): void {
    const service = this.sites.determineService(this.siteUrl);
    this.loginHelper.confirmAndOpenBrowserForSSOLogin(
      this.siteUrl,
      type,
      service,
      this.siteConfig?.launchurl,
      this.target,
    );
  }

  /**
   * The account has its new token by now, so what the site refuses here ends in the list of accounts. Whoever didn't want
   * to wait stays where they are, and is signed in again all the same.
   */
  private async openSite(password: string, loading: CoreLoadingHandle): Promise<void> {
    try {
      await this.updateSiteInfo();
      loading.throwIfAbandoned();
      this.credForm.reset();
      await (this.modal
        ? this.modal.dismiss()
        : this.loginHelper.goToSiteInitialPage(this.nav, this.pageName, this.pageParams, undefined, this.urlToOpen));
    } catch (error) {
      if (loading.isAbandoned) {
        return;
      }
      if ((error as { loggedout?: boolean })?.loggedout) {
        this.loginHelper.treatUserTokenError(this.siteUrl, error, this.username, password);
      } else {
        this.domUtils.showErrorModalDefault(error, 'core.login.errorupdatesite', true);
      }
      await this.cancel();
    }
  }
}

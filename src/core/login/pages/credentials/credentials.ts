import { Component, type OnInit, inject } from '@angular/core';
import { FormBuilder, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreLoginIdentityProviderRecord, CoreSitePublicConfigRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreConfigConstants } from '@configconstants';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreLoginIdentityProvidersComponent } from '../../components/identity-providers/identity-providers';
import { CoreLoginSettingsButtonComponent } from '../../components/settings-button/settings-button';
import { CoreLoginSiteTitleComponent } from '../../components/site-title/site-title';
import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginCredentialsPage: {
      siteUrl: string;
      siteConfig?: CoreSitePublicConfigRecord;
      urlToOpen?: string;
      username?: string;
    };
  }
}

/** Where the user signs in to one site with a user name and a password. */
@Component({
  selector: 'page-core-login-credentials',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreLoginIdentityProvidersComponent,
    CoreLoginSettingsButtonComponent,
    CoreLoginSiteTitleComponent,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'credentials.html',
})
export class CoreLoginCredentialsPage implements OnInit {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly params = inject(CoreNavParams<'CoreLoginCredentialsPage'>);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  siteUrl: string = this.params.get('siteUrl');
  siteConfig?: CoreSitePublicConfigRecord = this.params.get('siteConfig');
  readonly urlToOpen?: string = this.params.get('urlToOpen');
  readonly credForm = inject(FormBuilder).nonNullable.group({
    username: [this.params.get('username') ?? '', Validators.required],
    password: ['', Validators.required],
  });

  siteChecked = false;
  isBrowserSSO = false;
  isFixedUrlSet = false;
  pageLoaded = false;
  siteName?: string;
  logoUrl?: string;
  authInstructions?: string;
  identityProviders: CoreLoginIdentityProviderRecord[] = [];
  canSignup = false;
  showForgottenPassword = true;

  private eventThrown = false;
  private viewLeft = false;
  private siteId?: string;

  async ngOnInit(): Promise<void> {
    this.treatSiteConfig();
    this.isFixedUrlSet = this.loginHelper.isFixedUrlSet();

    if (this.isFixedUrlSet) {
      await this.checkSite(this.siteUrl);
    } else {
      this.siteChecked = true;
      this.pageLoaded = true;
    }
  }

  ionViewDidEnter(): void {
    this.viewLeft = false;
  }

  ionViewDidLeave(): void {
    this.viewLeft = true;
    this.events.trigger(CoreEventsProvider.LOGIN_SITE_UNCHECKED, { config: this.siteConfig }, this.siteId);
  }

  async checkSite(siteUrl: string): Promise<void> {
    this.pageLoaded = false;

    try {
      const result = await this.sites.checkSite(siteUrl, siteUrl.startsWith('http://') ? 'http://' : undefined);
      this.siteChecked = true;
      this.siteUrl = result.siteUrl;
      this.siteConfig = result.config;
      this.treatSiteConfig();

      if (result.warning) {
        this.domUtils.showErrorModal(result.warning, true, 4000);
      }
      this.isBrowserSSO = this.loginHelper.isSSOLoginNeeded(result.code);
      if (this.isBrowserSSO && !this.app.isSSOAuthenticationOngoing() && !this.viewLeft) {
        this.loginHelper.confirmAndOpenBrowserForSSOLogin(
          result.siteUrl,
          result.code,
          result.service,
          result.config?.launchurl,
        );
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      this.pageLoaded = true;
    }
  }

  treatSiteConfig(): void {
    const config = this.siteConfig;

    if (!config) {
      this.siteName = this.logoUrl = this.authInstructions = undefined;
      this.canSignup = false;
      this.identityProviders = [];

      return;
    }

    const disabledFeatures = this.loginHelper.getDisabledFeatures(config);
    this.siteName = CoreConfigConstants.sitename || config.sitename;
    this.logoUrl = config.logourl || config.compactlogourl;
    this.authInstructions = config.authinstructions || this.translate.instant('core.login.loginsteps');
    this.identityProviders = this.loginHelper.getValidIdentityProviders(config);
    this.canSignup =
      config.registerauth === 'email' && !this.loginHelper.isEmailSignupDisabled(config, disabledFeatures);
    this.showForgottenPassword = !this.loginHelper.isForgottenPasswordDisabled(config, disabledFeatures);

    if (!this.eventThrown && !this.viewLeft) {
      this.eventThrown = true;
      this.events.trigger(CoreEventsProvider.LOGIN_SITE_CHECKED, { config });
    }
  }

  async login(event?: Event): Promise<void> {
    event?.preventDefault();
    event?.stopPropagation();
    this.app.closeKeyboard();

    const siteUrl = this.siteUrl;
    const { username, password } = this.credForm.getRawValue();

    if (!this.siteChecked || this.isBrowserSSO) {
      await this.checkSite(siteUrl);
      if (this.siteChecked && !this.isBrowserSSO) {
        await this.login();
      }

      return;
    }

    const missing = !username
      ? 'core.login.usernamerequired'
      : !password
        ? 'core.login.passwordrequired'
        : !this.app.isOnline() && 'core.networkerrormsg';
    if (missing) {
      this.domUtils.showErrorModal(missing, true);

      return;
    }

    const loading = this.domUtils.showModalLoading();
    try {
      const token = await this.sites.getUserToken(siteUrl, username, password);
      this.siteId = await this.sites.newSite(token.siteUrl, token.token, token.privateToken, async () =>
        loading.throwIfAbandoned(),
      );
      this.credForm.setValue({ username: '', password: '' });
      await this.loginHelper.goToSiteInitialPage(undefined, undefined, undefined, undefined, this.urlToOpen);
    } catch (error) {
      if (loading.isAbandoned) {
        return;
      }
      this.loginHelper.treatUserTokenError(siteUrl, error, username, password);
      if ((error as { loggedout?: boolean })?.loggedout) {
        await this.navigator.setRoot('CoreLoginSitesPage');
      }
    } finally {
      loading.dismiss();
    }
  }

  forgottenPassword(): void {
    this.loginHelper.forgottenPasswordClicked(
      this.nav,
      this.siteUrl,
      this.credForm.controls.username.value,
      this.siteConfig,
    );
  }

  oauthClicked(provider: CoreLoginIdentityProviderRecord): void {
    if (!this.loginHelper.openBrowserForOAuthLogin(this.siteUrl, provider, this.siteConfig?.launchurl)) {
      this.domUtils.showErrorModal('Invalid data.');
    }
  }

  signup(): void {
    void this.nav.push('CoreLoginEmailSignupPage', { siteUrl: this.siteUrl });
  }
}

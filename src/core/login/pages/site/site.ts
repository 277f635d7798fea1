import { Component, inject } from '@angular/core';
import { FormBuilder, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreConfigConstants, type CoreDemoSite, type CoreFixedSite } from '@configconstants';
import { hostConfirms } from '@platform/told';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider, type CoreLoadingHandle } from '@providers/utils/dom';

import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginSitePage: { showKeyboard?: boolean };
  }
}

type FixedDisplay = 'list' | 'listnourl' | 'select' | 'buttons';

const FIXED_DISPLAYS = ['list', 'listnourl', 'select', 'buttons'];

/** Where a user adds a site: by its address, from the sites that the build offers, or by the name of a demo site. */
@Component({
  selector: 'page-core-login-site',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'site.html',
})
export class CoreLoginSitePage {
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);

  readonly showKeyboard = !!inject(CoreNavParams<'CoreLoginSitePage'>).get('showKeyboard');
  readonly fixedSites = this.loginHelper.hasSeveralFixedSites()
    ? (this.loginHelper.getFixedSites() as CoreFixedSite[])
    : undefined;
  readonly fixedDisplay = chooseDisplay(CoreConfigConstants.multisitesdisplay, this.fixedSites?.length ?? 0);
  readonly siteForm = inject(FormBuilder).nonNullable.group({
    siteUrl: [this.fixedSites?.[0].url ?? '', Validators.required],
  });
  filteredSites = this.fixedSites ?? [];
  filter = '';

  filterChanged(event: Event): void {
    this.filter = (event.target as HTMLInputElement).value;
    const text = this.filter.trim().toLowerCase();
    this.filteredSites = (this.fixedSites ?? []).filter(
      ({ name, url }) => !text || name.toLowerCase().includes(text) || url.toLowerCase().includes(text),
    );
  }

  async connect(event: Event, url: string): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.app.closeKeyboard();

    if (!url) {
      this.domUtils.showErrorModal('core.login.siteurlrequired', true);

      return;
    }
    if (!this.app.isOnline()) {
      this.domUtils.showErrorModal('core.networkerrormsg', true);

      return;
    }

    const loading = this.domUtils.showModalLoading();
    try {
      const demo = this.sites.getDemoSiteData(url);
      await (demo && (await hostConfirms()) ? this.openDemoSite(demo, loading) : this.checkSite(url, loading));
    } finally {
      loading.dismiss();
    }
  }

  showHelp(): void {
    void this.navigator.openModal('CoreLoginSiteHelpPage');
  }

  showLoginIssue(siteUrl: string, error: unknown): void {
    void this.navigator.openModal('CoreLoginSiteErrorPage', {
      siteUrl,
      issue: this.domUtils.getErrorMessage(error, true),
      // A missing answer may come from a wrong address. Any other error names the reason.
      ...(!(error instanceof CoreNetworkError) && { isReason: true }),
    });
  }

  private async openDemoSite({ url, username, password }: CoreDemoSite, loading: CoreLoadingHandle): Promise<void> {
    try {
      const { siteUrl, token, privateToken } = await this.sites.getUserToken(url, username, password);
      await this.sites.newSite(siteUrl, token, privateToken, async () => loading.throwIfAbandoned());
      await this.loginHelper.goToSiteInitialPage();
    } catch (error) {
      this.loginHelper.treatUserTokenError(url, error, username, password);
      if ((error as { loggedout?: boolean })?.loggedout) {
        await this.navigator.setRoot('CoreLoginSitesPage');
      }
    }
  }

  private async checkSite(url: string, loading: CoreLoadingHandle): Promise<void> {
    let result;
    try {
      result = await this.sites.checkSite(url);
      loading.throwIfAbandoned();
    } catch (error) {
      if (!loading.isAbandoned) {
        this.showLoginIssue(url, error);
      }

      return;
    }
    try {
      await this.sites.checkRequiredMinimumVersion(result.config);
    } catch {
      return;
    }

    if (result.warning) {
      this.domUtils.showErrorModal(result.warning, true, 4000);
    }
    if (this.loginHelper.isSSOLoginNeeded(result.code)) {
      this.loginHelper.confirmAndOpenBrowserForSSOLogin(
        result.siteUrl,
        result.code,
        result.service,
        result.config?.launchurl,
      );
    } else {
      void this.nav.push('CoreLoginCredentialsPage', { siteUrl: result.siteUrl, siteConfig: result.config });
    }
  }
}

function chooseDisplay(configured: string, count: number): FixedDisplay {
  if (count && FIXED_DISPLAYS.includes(configured)) {
    return configured as FixedDisplay;
  }

  return count > 8 ? 'list' : count > 3 ? 'select' : 'buttons';
}

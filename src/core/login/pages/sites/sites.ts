import { Component, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider, type CoreStoredSiteRecord } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreUnreadCounters } from '@providers/unread-counters';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreLoginSettingsButtonComponent } from '../../components/settings-button/settings-button';
import { CoreLoginHelperProvider } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginSitesPage: {};
  }
}

/** The accounts stored on the device. */
@Component({
  selector: 'page-core-login-sites',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreLoginSettingsButtonComponent,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'sites.html',
})
export class CoreLoginSitesPage implements OnInit {
  sites: CoreStoredSiteRecord[] = [];
  showDelete = false;
  /** The list is there so soon that a spinner would only flicker. */
  loaded = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreLoginSitesPage');
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly unread = inject(CoreUnreadCounters);

  async ngOnInit(): Promise<void> {
    try {
      this.sites = await this.filter.formatSiteNames(await this.sitesProvider.getSortedSites());
      this.sites.forEach(async (site) => (site.badge = await this.unread.getTotal(site.id).catch(() => undefined)));
    } catch (error) {
      this.logger.error('The stored accounts could not be read', error);
      this.domUtils.showErrorModalDefault(error, 'core.errordatabase', true);
    }
    this.loaded = true;
  }

  toggleDelete(): void {
    this.showDelete = !this.showDelete;
  }

  /** With one address fixed by the build there is nothing to choose. */
  add(): void {
    void (this.loginHelper.isFixedUrlSet()
      ? this.nav.push('CoreLoginCredentialsPage', { siteUrl: this.loginHelper.getFixedUrl() })
      : this.nav.push('CoreLoginSitePage', { showKeyboard: true }));
  }

  async login(siteId: string): Promise<void> {
    await this.loginHelper.redirect('', {}, siteId);
  }

  async deleteSite(event: Event, index: number): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    const site = this.sites[index];

    try {
      await this.domUtils.showConfirm(
        this.translate.instant('core.login.confirmdeletesite', {
          fullname: site.fullName,
          sitename: site.siteName || site.siteUrl,
        }),
        undefined,
        this.translate.instant('core.delete'),
      );
      await this.sitesProvider.deleteSite(site.id);
      this.sites = this.sites.filter((other) => other !== site);
      this.showDelete &&= this.sites.length > 0;
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }
}

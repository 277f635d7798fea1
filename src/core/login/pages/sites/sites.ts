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
import { CoreSharedFilesProvider } from '@core/sharedfiles/providers/sharedfiles';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreOfflineStore } from '@providers/offline/store';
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
  private readonly sharedFiles = inject(CoreSharedFilesProvider);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly unread = inject(CoreUnreadCounters);

  async ngOnInit(): Promise<void> {
    try {
      this.sites = this.filter.formatSiteNames(await this.sitesProvider.getSortedSites());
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
        await this.describeDeletion(site),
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

  /** Nobody could give back what was never sent, nor files that other programs have shared. */
  private async describeDeletion({ id, fullName, siteName, siteUrl }: CoreStoredSiteRecord): Promise<string> {
    // What can't be read any more mustn't keep a broken account here.
    const [work, files] = await Promise.all([
      this.store.getAll(id).catch(() => []),
      this.sharedFiles.getSiteSharedFiles(id),
    ]);
    const lost = [
      work.length && this.translate.instant('core.login.deletedwork', { $a: work.length }),
      files.length && this.translate.instant('core.login.deletedfiles', { $a: files.length }),
    ].filter(Boolean);

    return [
      this.translate.instant('core.login.confirmdeletesite', { fullname: fullName, sitename: siteName || siteUrl }),
      lost.length && [this.translate.instant('core.login.deletedforever'), ...lost].join('\n'),
    ]
      .filter(Boolean)
      .join('\n\n');
  }
}

/*
 * Lists the stored accounts, starts the synchronisation of a chosen one, and keeps the switch that
 * limits it to Wi-Fi. The helper holds the running synchronisations, so they go on after the page
 * is left and show as running when it is opened again. The list is loaded at the start and again
 * whenever a site is updated, until the page is destroyed.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCanceledError } from '@classes/errors';
import { CoreConstants } from '@core/constants';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { type CoreStoredSiteRecord, CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreSettingsHelper } from '../../providers/helper';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSettingsSynchronizationPage: {};
  }
}

/** When offline work is sent, and the way to send that of an account now. */
@Component({
  selector: 'page-core-settings-synchronization',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  templateUrl: 'synchronization.html',
})
export class CoreSettingsSynchronizationPage implements OnInit, OnDestroy {
  readonly currentSiteId = inject(CoreSitesProvider).getCurrentSiteId();
  /**
   * Handed to the helper with each synchronisation, which therefore follows the switch as it
   * stands at that moment.
   */
  syncOnlyOnWifi = false;

  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly helper = inject(CoreSettingsHelper);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /**
   * A synchronisation can end after the page is gone; this tells `synchronize` to keep quiet then.
   */
  private isDestroyed = false;

  readonly sites = new CoreLoader<CoreStoredSiteRecord[]>({
    fetch: async () => this.filter.formatSiteNames(await this.sitesProvider.getSortedSites()),
    errorMessage: 'core.settings.erroraccounts',
  });
  /**
   * Has to be ended in `ngOnDestroy`, or events would go on reloading the list of a page that is
   * no longer shown.
   */
  private readonly observer = inject(CoreEventsProvider).on(
    CoreEventsProvider.SITE_UPDATED,
    () => void this.sites.reload(),
  );

  ngOnInit(): void {
    void this.sites.load();
    // Stored as 0 or 1, hence the `!!`. Without a stored value the switch is off.
    void this.config
      .get(CoreConstants.SETTINGS_SYNC_ONLY_ON_WIFI, false)
      .then((onlyOnWifi) => (this.syncOnlyOnWifi = !!onlyOnWifi));
  }

  ngOnDestroy(): void {
    this.isDestroyed = true;
    this.observer.off();
  }

  /**
   * The field already holds the new value here, so negating it brings back the old one: switched
   * on, not stored, off again.
   */
  async syncOnlyOnWifiChanged(): Promise<void> {
    try {
      await this.config.set(CoreConstants.SETTINGS_SYNC_ONLY_ON_WIFI, Number(this.syncOnlyOnWifi));
    } catch (error) {
      this.syncOnlyOnWifi = !this.syncOnlyOnWifi;
      this.domUtils.showErrorModal(error);
    }
  }

  /**
   * Asks the helper anew on each call. The helper forgets a synchronisation when it ends, whether
   * it succeeded or failed.
   */
  isSynchronizing(siteId: string): boolean {
    return !!this.helper.getSiteSyncPromise(siteId);
  }

  async synchronize({ id, siteName }: CoreStoredSiteRecord): Promise<void> {
    try {
      // If the account is already being synchronised, this waits for that run instead of starting
      // a second one. With the Wi-Fi limit on and a limited connection, the helper asks first.
      await this.helper.synchronizeSite(this.syncOnlyOnWifi, id);
    } catch (error) {
      // A cancellation is the user's own choice and needs no message.
      if (!this.isDestroyed && !(error instanceof CoreCanceledError)) {
        // An error without a message of its own is dropped by the filter, and the closing
        // paragraph stands alone.
        this.domUtils.showAlert(
          this.translate.instant('core.settings.errorsyncsite', { $a: siteName }),
          [this.domUtils.getErrorMessage(error), this.translate.instant('core.settings.errorsyncsitestays')]
            .filter(Boolean)
            .join('\n\n'),
        );
      }
    }
  }
}

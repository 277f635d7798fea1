import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreCronDelegate } from '@providers/cron';
import { CoreEventsProvider } from '@providers/events';
import { CoreModalRef } from '@providers/nav/navigator';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreMainMenuUnsentPage: {};
  }
}

/** All work of the account that the site doesn't have, also what belongs to courses and activities that are gone. */
@Component({
  selector: 'page-core-mainmenu-unsent',
  imports: [CoreComponentsModule, CorePipesModule, IonButton, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'core.notsent' | translate }}</ion-title>
        <core-close-button slot="end" (click)="modal.dismiss()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="core-narrow core-padding">
        @for (item of items; track item.localId) {
          <core-offline-item [item]="item" whole="true" [waitingText]="waitingText && (waitingText | translate)" />
        }
        @if (canSend) {
          <ion-button expand="block" [disabled]="isSending" (click)="send()">
            {{ 'core.settings.synchronizenow' | translate }}
          </ion-button>
        }
        @if (items && !items.length) {
          <core-empty-box icon="checkmark-circle" [message]="'core.mainmenu.allsent' | translate" />
        }
      </div>
    </ion-content>`,
})
export class CoreMainMenuUnsentPage implements OnInit, OnDestroy {
  /** What the site has refused comes first. */
  protected items?: CoreOfflineItem[];
  protected isSending = false;
  /** Translation key of what the work waits for. */
  protected waitingText = '';
  protected readonly modal = inject(CoreModalRef);

  private readonly app = inject(CoreAppProvider);
  private readonly cron = inject(CoreCronDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly queue = inject(CoreOfflineQueue);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly store = inject(CoreOfflineStore);
  private readonly observer = inject(CoreEventsProvider).on(
    CoreOfflineQueue.CHANGED,
    () => void this.load(),
    this.siteId,
  );
  private readonly connection = this.app.onlineChanges.subscribe(() => void this.findObstacle());

  private isLoading = false;
  private isOutdated = false;

  ngOnInit(): void {
    void this.load();
    void this.findObstacle();
  }

  ngOnDestroy(): void {
    this.connection.unsubscribe();
    this.observer.off();
  }

  protected get canSend(): boolean {
    return !!this.items?.some(isWaiting);
  }

  protected async send(): Promise<void> {
    this.isSending = true;
    try {
      await this.queue.sendAll(this.siteId);
      if ((await this.store.getAll(this.siteId)).some(isWaiting)) {
        // What is open in an editor stays.
        this.domUtils.showErrorModal('core.errorsyncblocked', true);
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      this.isSending = false;
    }
  }

  private async findObstacle(): Promise<void> {
    const waitsForWifi = await this.cron.waitsForWifi();
    this.waitingText = !this.app.isOnline()
      ? 'core.mainmenu.waitsforconnection'
      : waitsForWifi
        ? 'core.mainmenu.waitsforwifi'
        : '';
  }

  /** Much may change at once while the work is being sent. */
  private async load(): Promise<void> {
    this.isOutdated = true;
    if (this.isLoading) {
      return;
    }
    this.isLoading = true;
    while (this.isOutdated) {
      this.isOutdated = false;
      const items = await this.store.getAll(this.siteId);
      this.items = items.sort((a, b) => Number(b.isRefused) - Number(a.isRefused));
    }
    this.isLoading = false;
  }
}

/** What was refused is sent again one by one. */
function isWaiting({ isRefused, isSaved }: CoreOfflineItem): boolean {
  return isSaved && !isRefused;
}

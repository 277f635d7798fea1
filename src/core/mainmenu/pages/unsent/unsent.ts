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
import { isUnfinished, isWaiting } from '@providers/offline/item';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreMainMenuUnsentPage: {};
  }
}

interface Group {
  /** Translation key. */
  title: string;
  items: CoreOfflineItem[];
  canSend?: boolean;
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
        @for (group of groups; track group.title) {
          <h2 class="core-heading">{{ group.title | translate }}</h2>
          @for (item of group.items; track item.localId) {
            <core-offline-item [item]="item" whole="true" [waitingText]="waitingText && (waitingText | translate)" />
          }
          @if (group.canSend) {
            <ion-button expand="block" [disabled]="isSending" (click)="send()">
              {{ 'core.settings.synchronizenow' | translate }}
            </ion-button>
          }
        }
        @if (groups && !groups.length) {
          <core-empty-box icon="checkmark-circle" [message]="'core.mainmenu.allsent' | translate" />
        }
      </div>
    </ion-content>`,
  styles: `
    h2:first-child {
      margin-block-start: 0;
    }
  `,
})
export class CoreMainMenuUnsentPage implements OnInit, OnDestroy {
  /** What needs its writer comes first. */
  protected groups?: Group[];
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

  protected async send(): Promise<void> {
    this.isSending = true;
    try {
      await this.queue.sendNow(this.siteId);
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
      this.groups = [
        { title: 'core.offline.refused', items: items.filter(({ isRefused }) => isRefused) },
        { title: 'core.mainmenu.notfinished', items: items.filter((item) => isUnfinished(item) && !item.isRefused) },
        { title: 'core.notsent', items: items.filter(isWaiting), canSend: true },
      ].filter((group) => group.items.length);
    }
    this.isLoading = false;
  }
}

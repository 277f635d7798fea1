/*
 * Shows the signed-in user's notifications part by part and marks them as read, singly or
 * together. The list loader drives the page: it fetches through the helper, which also prepares
 * the texts, and is told to reload on the provider's change event. Marking goes straight to the
 * provider and leaves the shown records alone, so the list depends on that event to catch up. Both
 * ways of marking use the loader's site id, so they act on the site the list came from.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonNotificationsActionsComponent } from '../../components/actions/actions';
import { AddonNotificationsBadge } from '../../providers/badge';
import { AddonNotificationsHelperProvider } from '../../providers/helper';
import { type AddonNotificationsListPart, AddonNotificationsProvider } from '../../providers/notifications';
import type { AddonNotificationsNotificationRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonNotificationsListPage: {};
  }
}

/** What the site has told the user. */
@Component({
  selector: 'page-addon-notifications-list',
  imports: [
    AddonNotificationsActionsComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'list.html',
  styleUrl: 'list.scss',
})
export class AddonNotificationsListPage implements OnInit {
  private readonly badge = inject(AddonNotificationsBadge);
  private readonly provider = inject(AddonNotificationsProvider);
  private readonly helper = inject(AddonNotificationsHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);

  readonly notifications = new CoreListLoader<AddonNotificationsNotificationRecord, AddonNotificationsListPart>({
    // The helper is asked, not the provider, because it also cuts runs of four or more hyphens out
    // of the text and turns its line ends into breaks.
    fetch: ({ siteId, preSets, from, count }) => this.helper.getNotifications(from, count, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateNotificationsList(siteId),
    id: ({ id }) => id,
    pageSize: AddonNotificationsProvider.LIST_LIMIT,
    reloadOn: [AddonNotificationsProvider.CHANGED],
    errorMessage: 'addon.notifications.errorgetnotifications',
  });

  loadingMarkAllNotificationsAsRead = false;

  ngOnInit(): void {
    void this.notifications.load();
  }

  /** Whoever looks here expects what has happened until this moment. */
  ionViewDidEnter(): void {
    // Ionic calls this each time the page comes to the front, while ngOnInit runs once for the
    // page, so coming back from a notification checks again.
    void this.badge.check();
  }

  /** When that fails, the notification stays unread, and nobody is kept from what it is about. */
  markAsRead({ id, timeread }: AddonNotificationsNotificationRecord): void {
    // A time of 0 means unread. Notifications that have been read already cause no request.
    if (!timeread) {
      this.provider.markNotificationAsRead(id, this.notifications.siteId).catch(() => undefined);
    }
  }

  async markAllNotificationsAsRead(): Promise<void> {
    if (this.loadingMarkAllNotificationsAsRead) {
      return;
    }
    this.loadingMarkAllNotificationsAsRead = true;
    // The highest id of the loaded items, wherever it stands: 12, 15 and 9 give 15. It is taken
    // before the request, so a notification that comes meanwhile with a higher id isn't included.
    const newestId = Math.max(...this.notifications.items.map(({ id }) => id));

    try {
      await this.provider.markAllNotificationsAsRead(newestId, this.notifications.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.notifications.errormarkallread', true);
    } finally {
      // Also runs after a failure, otherwise the guard above would turn down every later try.
      this.loadingMarkAllNotificationsAsRead = false;
    }
  }
}

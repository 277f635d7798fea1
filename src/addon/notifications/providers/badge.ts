import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { AddonNotificationsProvider } from './notifications';

/** Shows how many notifications the user has not read: in the main menu, and on the icon of the application. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsBadge {
  private readonly notifications = inject(AddonNotificationsProvider);
  private readonly push = inject(CorePushNotificationsProvider);
  private readonly sites = inject(CoreSitesProvider);
  /** That of the main menu, which stays the same when the user changes to another account. */
  private entry?: CoreMainMenuHandlerData;
  /** The account that it speaks of. */
  private siteId = '';

  constructor() {
    const events = inject(CoreEventsProvider);
    events.on(AddonNotificationsProvider.CHANGED, ({ siteId }) => void this.count(siteId));
    events.on(CoreEventsProvider.LOGIN, ({ siteId }) => this.follow(this.entry, siteId));
    events.on(CoreEventsProvider.LOGOUT, () => (this.siteId = ''));
    inject(CorePushNotificationsDelegate)
      .getNotificationStream()
      .subscribe(({ siteId }) => void this.check(siteId));
    // Others may have written and the user may have read elsewhere, while the application was in the background.
    document.addEventListener('visibilitychange', () => !document.hidden && void this.check(this.siteId));
  }

  follow(entry: CoreMainMenuHandlerData | undefined, siteId = this.sites.getCurrentSiteId()): void {
    this.entry = entry;
    this.siteId = siteId;
    if (entry) {
      entry.badge = undefined;
    }
    void this.count(siteId, { acceptStale: true }).then(() => this.check(siteId));
  }

  /** A failure changes nothing: the next check comes soon. */
  async check(siteId = this.siteId): Promise<void> {
    if (siteId) {
      await this.notifications.checkForChanges(siteId).catch(() => undefined);
    }
  }

  private async count(siteId: string, preSets?: CoreSiteWSPreSets): Promise<void> {
    const unread = await this.notifications.getUnreadNotificationsCount(siteId, preSets).catch(() => undefined);
    if (unread === undefined) {
      return;
    }
    if (this.entry && siteId === this.siteId) {
      this.entry.badge = unread || undefined;
    }
    await this.push.updateCounter('AddonNotifications', unread, siteId);
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { AddonNotificationsProvider } from './notifications';

/** Shows in the main menu how many notifications the user has not read. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsBadge {
  private readonly notifications = inject(AddonNotificationsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private entry?: CoreMainMenuHandlerData;
  /** Counts are numbered: an older one that comes late must not win. */
  private lastCount = 0;

  constructor() {
    const events = inject(CoreEventsProvider);
    const isCurrent = (siteId: string): boolean => siteId === this.sites.getCurrentSiteId();

    events.on(AddonNotificationsProvider.CHANGED, ({ siteId }) => isCurrent(siteId) && void this.count());
    events.on(CoreEventsProvider.LOGIN, () => this.follow(this.entry));
    inject(CorePushNotificationsDelegate)
      .getNotificationStream()
      .subscribe(({ siteId }) => isCurrent(siteId) && void this.check());
    document.addEventListener('visibilitychange', () => !document.hidden && void this.check());
  }

  follow(entry: CoreMainMenuHandlerData | undefined): void {
    this.entry = entry;
    if (entry) {
      // It may have shown the count of another account.
      entry.badge = undefined;
      void this.count({ acceptStale: true }).then(() => this.check());
    }
  }

  /** A failure changes nothing: the next check comes soon. */
  async check(): Promise<void> {
    const siteId = this.sites.getCurrentSiteId();
    if (siteId) {
      await this.notifications.checkForChanges(siteId).catch(() => undefined);
    }
  }

  private async count(preSets?: CoreSiteWSPreSets): Promise<void> {
    const number = ++this.lastCount;
    const siteId = this.sites.getCurrentSiteId();
    const unread = await this.notifications.getUnreadNotificationsCount(siteId, preSets).catch(() => undefined);

    if (this.entry && unread !== undefined && number === this.lastCount && siteId === this.sites.getCurrentSiteId()) {
      this.entry.badge = unread || undefined;
    }
  }
}

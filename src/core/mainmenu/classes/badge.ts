import { inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreMainMenuHandlerData } from '../providers/delegate';

/**
 * Shows a number on an entry of the main menu, for the current account: base of services that a feature's entry hands
 * itself to with `follow`. The site is asked again after a push message, when the application comes back to the front,
 * and whenever the feature's background task calls `check`.
 */
export abstract class CoreMainMenuBadge {
  private readonly sites = inject(CoreSitesProvider);
  private entry?: CoreMainMenuHandlerData;
  /** The account whose number is shown; none after the user has logged out. */
  private siteId = '';
  /** Counts are numbered: an older one that comes late must not win. */
  private lastCount = 0;

  /** @param changes Events after which there may be another number. */
  constructor(changes: CoreSiteEvent<any>[]) {
    const events = inject(CoreEventsProvider);

    changes.forEach((name) => events.on(name, ({ siteId }) => siteId === this.siteId && void this.update()));
    events.on(CoreEventsProvider.LOGIN, ({ siteId }) => this.follow(this.entry, siteId));
    events.on(CoreEventsProvider.LOGOUT, () => (this.siteId = ''));
    inject(CorePushNotificationsDelegate)
      .getNotificationStream()
      .subscribe(({ siteId }) => siteId === this.siteId && void this.check());
    document.addEventListener('visibilitychange', () => !document.hidden && void this.check());
  }

  /** Asks the site whether something has changed, and triggers the feature's event when it has. */
  protected abstract checkForChanges(siteId: string): Promise<void>;
  protected abstract count(siteId: string, preSets: CoreSiteWSPreSets): Promise<number>;

  follow(entry: CoreMainMenuHandlerData | undefined, siteId = this.sites.getCurrentSiteId()): void {
    this.entry = entry;
    this.siteId = siteId;
    if (entry) {
      // It may have shown the number of another account.
      entry.badge = undefined;
      void this.update({ acceptStale: true }).then(() => this.check());
    }
  }

  /** A failure changes nothing: the next check comes soon. */
  async check(): Promise<void> {
    if (this.siteId) {
      await this.checkForChanges(this.siteId).catch(() => undefined);
    }
  }

  private async update(preSets: CoreSiteWSPreSets = {}): Promise<void> {
    const number = ++this.lastCount;
    const count = await this.count(this.siteId, preSets).catch(() => undefined);

    if (this.entry && count !== undefined && number === this.lastCount) {
      this.entry.badge = count || undefined;
    }
  }
}

import { inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreMainMenuHandlerData } from '../providers/delegate';

/**
 * Shows how much waits for the user in a feature: on its entry of the main menu, and on the icon of the application. Base
 * of the service that the entry is handed to with `follow`. The site is asked after a push message, when the application
 * comes back to the front, and whenever the feature's background task calls `check`.
 */
export abstract class CoreMainMenuBadge {
  private readonly push = inject(CorePushNotificationsProvider);
  private readonly sites = inject(CoreSitesProvider);
  /** It stays the same when the user changes to another account. */
  private entry?: CoreMainMenuHandlerData;
  /** The account that it speaks of. */
  private siteId = '';
  /** Counts are numbered: an older one that comes late must not win. */
  private lastCount = 0;

  /**
   * @param component Name of the feature.
   * @param changes Events after which there may be another number.
   */
  constructor(
    private readonly component: string,
    changes: CoreSiteEvent<any>[],
  ) {
    const events = inject(CoreEventsProvider);
    // What the site wanted of the user first may have kept it from giving any number.
    [...changes, CoreEventsProvider.SESSION_RENEWED].forEach((name) =>
      events.on(name, ({ siteId }) => void this.update(siteId)),
    );
    events.on(CoreEventsProvider.LOGIN, ({ siteId }) => this.follow(this.entry, siteId));
    events.on(CoreEventsProvider.LOGOUT, () => (this.siteId = ''));
    inject(CorePushNotificationsDelegate)
      .getNotificationStream()
      .subscribe(({ siteId }) => void this.check(siteId));
    // Others may have written and the user may have read elsewhere, while the application was in the background.
    document.addEventListener('visibilitychange', () => !document.hidden && void this.check(this.siteId));
  }

  /** Asks the site whether something has changed, and triggers the feature's event when it has. */
  protected abstract checkForChanges(siteId: string): Promise<void>;
  protected abstract count(siteId: string, preSets: CoreSiteWSPreSets): Promise<number>;

  follow(entry: CoreMainMenuHandlerData | undefined, siteId = this.sites.getCurrentSiteId()): void {
    this.entry = entry;
    this.siteId = siteId;
    if (entry) {
      entry.badge = undefined;
    }
    // Where the device knows nothing yet, the site has just been asked.
    let isStored = false;
    void this.update(siteId, { lastKnown: true, onStored: () => (isStored = true) }).then(() =>
      isStored ? this.check(siteId) : undefined,
    );
  }

  /** A failure changes nothing: the next check comes soon. */
  async check(siteId = this.siteId): Promise<void> {
    if (siteId) {
      await this.checkForChanges(siteId).catch(() => undefined);
    }
  }

  private async update(siteId: string, preSets: CoreSiteWSPreSets = {}): Promise<void> {
    const number = ++this.lastCount;
    const count = await this.count(siteId, preSets).catch(() => undefined);
    if (count === undefined || number !== this.lastCount) {
      return;
    }
    if (this.entry && siteId === this.siteId) {
      this.entry.badge = count || undefined;
    }
    await this.push.updateCounter(this.component, count, siteId);
  }
}

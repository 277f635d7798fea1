/*
 * Supplies the menu badge's base class with the unread count and the check for news, both from the
 * notifications provider and for the site it is given.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreMainMenuBadge } from '@core/mainmenu/classes/badge';

import { AddonNotificationsProvider } from './notifications';

/** Shows how many notifications the user has not read. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsBadge extends CoreMainMenuBadge {
  private readonly notifications = inject(AddonNotificationsProvider);

  constructor() {
    // The event makes the badge follow what is read within the app.
    super('AddonNotifications', [AddonNotificationsProvider.CHANGED]);
  }

  protected checkForChanges(siteId: string): Promise<void> {
    return this.notifications.checkForChanges(siteId);
  }

  protected count(siteId: string, preSets: CoreSiteWSPreSets): Promise<number> {
    return this.notifications.getUnreadNotificationsCount(siteId, preSets);
  }
}

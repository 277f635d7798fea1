import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { AddonNotificationsNotificationRecord } from '../server';
import { type AddonNotificationsListPart, AddonNotificationsProvider } from './notifications';

/** Prepares notifications for the screen. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsHelperProvider {
  private readonly notifications = inject(AddonNotificationsProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  async getNotifications(
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonNotificationsListPart> {
    const part = await this.notifications.getNotifications(from, count, siteId, preSets);
    part.items.forEach((notification) => this.formatText(notification));

    return part;
  }

  /** The texts are made for mail too, where lines of hyphens part them. */
  formatText(notification: AddonNotificationsNotificationRecord): void {
    notification.mobiletext = this.textUtils.replaceNewLines(notification.mobiletext.replace(/-{4,}/g, ''), '<br>');
  }
}

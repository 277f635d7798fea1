import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonNotificationsNotificationRecord, AddonNotificationsPreferencesRecord } from '../server';

/** Gives what a site has told the user, and how the user wants to be told. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsProvider {
  static readonly LIST_LIMIT = 20;

  private readonly sites = inject(CoreSitesProvider);

  async getNotifications(
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<AddonNotificationsNotificationRecord>> {
    const site = await this.sites.getSite(siteId);
    const { notifications, total } = await site.read('core_notifications_get_notifications', { from, count }, preSets);

    return { items: notifications, canLoadMore: from + notifications.length < total, total };
  }

  async invalidateNotificationsList(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_notifications_get_notifications');
  }

  async getUnreadNotificationsCount(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<number> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_notifications_get_unread_count', {}, preSets)).count;
  }

  /** @param newestId The newest that the user has seen: what has come since then stays unread. */
  async markAllNotificationsAsRead(newestId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.write('core_notifications_mark_all_read', { newestid: newestId });
    await Promise.all([
      site.invalidate('core_notifications_get_notifications'),
      site.invalidate('core_notifications_get_unread_count'),
    ]);
  }

  isNotificationPreferencesEnabled(): boolean {
    return !!this.sites.getCurrentSite()?.wsAvailable('core_notifications_get_preferences');
  }

  async getNotificationPreferences(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonNotificationsPreferencesRecord> {
    return (await this.sites.getSite(siteId)).read('core_notifications_get_preferences', {}, preSets);
  }

  async invalidateNotificationPreferences(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_notifications_get_preferences');
  }
}

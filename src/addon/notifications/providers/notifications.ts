import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonNotificationsNotificationRecord, AddonNotificationsPreferencesRecord } from '../server';
import { AddonNotificationsOfflineProvider, type AddonNotificationsRead } from './offline';

export interface AddonNotificationsListPart extends CoreListPart<AddonNotificationsNotificationRecord> {
  /** How many of all the user has not read. */
  unread: number;
}

/** Gives what a site has told the user, and how the user wants to be told. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsProvider {
  static readonly LIST_LIMIT = 20;
  /** The site has other notifications than before, or the user has read some. */
  static readonly CHANGED = 'addon_notifications_changed' as CoreSiteEvent;

  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(AddonNotificationsOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);

  async getNotifications(
    from: number,
    count: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonNotificationsListPart> {
    const site = await this.sites.getSite(siteId);
    const answer = await site.read('core_notifications_get_notifications', { from, count }, preSets);
    const { notifications, total, unread } = answer;

    return { items: notifications, canLoadMore: from + notifications.length < total, total, unread };
  }

  async invalidateNotificationsList(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_notifications_get_notifications');
  }

  async getUnreadNotificationsCount(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<number> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_notifications_get_unread_count', {}, preSets)).count;
  }

  /** Asks the site whether something is new, or was read on another device. */
  async checkForChanges(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const read = (preSets: CoreSiteWSPreSets): Promise<string> =>
      site.read('core_notifications_get_unread_count', {}, preSets).then((answer) => JSON.stringify(answer));

    const known = await read({ lastKnown: true });
    if ((await read({ getFromCache: false, emergencyCache: false })) !== known) {
      await site.invalidate('core_notifications_get_notifications');
      this.events.trigger(AddonNotificationsProvider.CHANGED, {}, site.getId());
    }
  }

  /** @param newestId The newest that the user has seen: what has come since then stays unread. */
  async markAllNotificationsAsRead(newestId: number, siteId?: string): Promise<void> {
    await this.markAsRead({ newestid: newestId }, siteId);
  }

  async markNotificationAsRead(id: number, siteId?: string): Promise<void> {
    await this.markAsRead({ notificationid: id }, siteId);
  }

  isNotificationPreferencesEnabled(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_notifications_get_preferences');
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

  private async markAsRead(work: AddonNotificationsRead, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    if (await this.offline.save(work, {}, site.getId())) {
      return;
    }
    // Until the site knows of it, the device does.
    const isMeant = (id: number): boolean => ('newestid' in work ? id <= work.newestid : id === work.notificationid);
    await site.amendWsCache('core_notifications_get_notifications', {}, (answer) => {
      for (const notification of answer.notifications) {
        if (!notification.timeread && isMeant(notification.id)) {
          notification.timeread = Math.floor(site.now() / 1000);
          answer.unread--;
        }
      }
      if ('newestid' in work) {
        answer.unread = answer.notifications.filter(({ timeread }) => !timeread).length;
      }
    });
    await site.amendWsCache('core_notifications_get_unread_count', {}, (answer) => {
      answer.count = 'newestid' in work && isMeant(answer.newestid) ? 0 : Math.max(0, answer.count - 1);
    });
    this.events.trigger(AddonNotificationsProvider.CHANGED, {}, site.getId());
  }

  /** The site knows what was read. */
  async renewUnread(site: CoreSite): Promise<void> {
    await Promise.all([
      site.invalidate('core_notifications_get_notifications'),
      site.invalidate('core_notifications_get_unread_count'),
    ]);
    this.events.trigger(AddonNotificationsProvider.CHANGED, {}, site.getId());
  }
}

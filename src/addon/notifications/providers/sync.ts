import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { AddonNotificationsProvider } from './notifications';
import { AddonNotificationsOfflineProvider, type AddonNotificationsRead } from './offline';

/** Tells the site what the user has read. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsSyncProvider extends CoreSyncBaseProvider<AddonNotificationsRead, string> {
  protected readonly offline = inject(AddonNotificationsOfflineProvider);
  private readonly notifications = inject(AddonNotificationsProvider);

  async send(work: AddonNotificationsRead, { site, write }: CoreOfflineSending): Promise<unknown> {
    const answer = await ('newestid' in work
      ? write('core_notifications_mark_all_read', work)
      : write('core_notifications_mark_read', work));
    await this.notifications.renewUnread(site);

    return answer;
  }

  /** Nobody misses it. */
  describe(): CoreOfflineDescription {
    return {};
  }
}

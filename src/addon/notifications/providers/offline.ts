import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

/** What the user has read: one notification, or all up to the newest that stood there. */
export type AddonNotificationsRead = { notificationid: number } | { newestid: number };

/** Keeps what was read until the site knows it. */
@Injectable({ providedIn: 'root' })
export class AddonNotificationsOfflineProvider extends CoreOfflineBaseProvider<AddonNotificationsRead, string, object> {
  readonly component = 'AddonNotifications';
  protected syncIdOf = (): string => 'read';
  protected override keyOf = (work: AddonNotificationsRead): number | string =>
    'newestid' in work ? 'all' : work.notificationid;
}

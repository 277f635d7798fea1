import { inject } from '@angular/core';

import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';

const badgeService = () => lazyService(() => import('./providers/badge').then((m) => m.AddonNotificationsBadge));

/** What the site tells the user, and how the user wants to be told. */
export const AddonNotificationsModule: CoreFeature = {
  pages: {
    AddonNotificationsListPage: () => import('./pages/list/list').then((m) => m.AddonNotificationsListPage),
    AddonNotificationsSettingsPage: () =>
      import('./pages/settings/settings').then((m) => m.AddonNotificationsSettingsPage),
  },
  offline: {
    AddonNotifications: () => import('./providers/sync').then((m) => m.AddonNotificationsSyncProvider),
  },
  handlers: {
    CoreMainMenuDelegate: () => {
      const badge = badgeService();
      const init = inject(CoreInitDelegate);

      return {
        name: 'AddonNotifications',
        priority: 700,
        isEnabled: (site) => site.wsAvailable('core_notifications_get_notifications'),
        getDisplayData: () => {
          const entry: CoreMainMenuHandlerData = {
            title: 'addon.notifications.notifications',
            icon: 'notifications',
            page: 'AddonNotificationsListPage',
            showBadge: true,
          };
          void init
            .firstScreen()
            .then(badge)
            .then(
              (service) => service.follow(entry),
              () => undefined,
            );

          return entry;
        },
      };
    },
    CoreCronDelegate: () => {
      const badge = badgeService();

      return {
        name: 'AddonNotifications',
        // The background comes back every minute, and is to find this due each time.
        interval: 50000,
        isEnabled: (site) => site.wsAvailable('core_notifications_get_unread_count'),
        execute: async () => (await badge()).check(),
      };
    },
    CorePushNotificationsDelegate: () => {
      const links = lazyService(() =>
        import('@providers/content-links/helper').then((m) => m.CoreContentLinksHelperProvider),
      );

      return {
        name: 'AddonNotifications',
        // Other features know better what to do with theirs.
        priority: -100,
        handles: ({ appurl, contexturl }) => !appurl && !contexturl,
        handleClick: async ({ siteId }) => (await links()).pageAction('AddonNotificationsListPage').action(siteId),
        getPage: () => ({ page: 'AddonNotificationsListPage' }),
      };
    },
    CoreSettingsDelegate: () => {
      const localNotifications = lazyService(() =>
        import('@providers/local-notifications').then((m) => m.CoreLocalNotificationsProvider),
      );

      return {
        name: 'AddonNotifications',
        // Without preferences the page still has the sound.
        isEnabled: async (site) =>
          site.wsAvailable('core_notifications_get_preferences') || (await localNotifications()).canDisableSound(),
        getDisplayData: () => ({
          title: 'addon.notifications.notifications',
          icon: 'notifications',
          page: 'AddonNotificationsSettingsPage',
        }),
      };
    },
  },
};

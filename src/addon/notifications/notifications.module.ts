import type { CoreFeature } from '@providers/features';

/** What the site tells the user, and how the user wants to be told. */
export const AddonNotificationsModule: CoreFeature = {
  pages: {
    AddonNotificationsListPage: () => import('./pages/list/list').then((m) => m.AddonNotificationsListPage),
    AddonNotificationsSettingsPage: () =>
      import('./pages/settings/settings').then((m) => m.AddonNotificationsSettingsPage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'AddonNotifications',
      priority: 700,
      isEnabled: (site) => site.wsAvailable('core_notifications_get_notifications'),
      getDisplayData: () => ({
        title: 'addon.notifications.notifications',
        icon: 'notifications',
        page: 'AddonNotificationsListPage',
      }),
    },
    CoreSettingsDelegate: {
      name: 'AddonNotifications',
      isEnabled: (site) => site.wsAvailable('core_notifications_get_preferences'),
      getDisplayData: () => ({
        title: 'addon.notifications.notifications',
        icon: 'notifications',
        page: 'AddonNotificationsSettingsPage',
      }),
    },
  },
};

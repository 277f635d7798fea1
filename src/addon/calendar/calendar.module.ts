import { inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUpdatesProvider } from '@providers/updates';

import { COMPONENT, DEFAULT_NOTIFICATION_TIME } from './constants';

/** In milliseconds. */
const HOUR = 3600000;

export const AddonCalendarModule: CoreFeature = {
  pages: {
    AddonCalendarDayPage: () => import('./pages/day/day').then((m) => m.AddonCalendarDayPage),
    AddonCalendarEditEventPage: () => import('./pages/edit-event/edit-event').then((m) => m.AddonCalendarEditEventPage),
    AddonCalendarEventPage: () => import('./pages/event/event').then((m) => m.AddonCalendarEventPage),
    AddonCalendarFilterPopoverComponent: () =>
      import('./components/filter/filter').then((m) => m.AddonCalendarFilterPopoverComponent),
    AddonCalendarIndexPage: () => import('./pages/index/index').then((m) => m.AddonCalendarIndexPage),
    AddonCalendarListPage: () => import('./pages/list/list').then((m) => m.AddonCalendarListPage),
    AddonCalendarReminderPopoverComponent: () =>
      import('./components/reminder/reminder').then((m) => m.AddonCalendarReminderPopoverComponent),
    AddonCalendarSettingsPage: () => import('./pages/settings/settings').then((m) => m.AddonCalendarSettingsPage),
  },
  handlers: {
    CoreMainMenuDelegate: {
      name: 'AddonCalendar',
      priority: 900,
      isEnabled: (site) => site.wsAvailable('core_calendar_get_month'),
      getDisplayData: () => ({
        title: 'addon.calendar.calendarevents',
        icon: 'calendar',
        page: 'AddonCalendarIndexPage',
      }),
    },
    // Devices hold few reminders: later ones move up when some were due.
    CoreCronDelegate: () => {
      const calendar = lazyService(() => import('./providers/calendar').then((m) => m.AddonCalendarProvider));
      const notifications = inject(CoreLocalNotificationsProvider);
      const sites = inject(CoreSitesProvider);
      let lastRun = -Infinity;

      return {
        name: 'AddonCalendar',
        usesNetwork: false,
        // The background comes back every minute, and each start needs it once.
        interval: 50000,
        execute: async () => {
          if (performance.now() - lastRun > HOUR && (await notifications.isAllowed())) {
            lastRun = performance.now();
            await (await calendar()).followReminders(await sites.getSitesIds());
          }
        },
      };
    },
    CoreContentLinksDelegate: () => {
      const links = lazyService(() => import('./providers/links').then((m) => m.AddonCalendarLinks));

      return {
        name: 'AddonCalendar',
        pattern: /^\/calendar$/,
        getActions: async ({ params }) => (await links()).getActions(params),
      };
    },
  },
  offline: {
    AddonCalendar: () => import('./providers/sync').then((m) => m.AddonCalendarSyncProvider),
  },
  start: () => {
    const init = inject(CoreInitDelegate);
    const sites = inject(CoreSitesProvider);
    // Whoever first opens the calendar without a connection can write events all the same.
    inject(CoreEventsProvider).on(CoreEventsProvider.LOGIN, async ({ siteId }) => {
      await init.firstScreen();
      const site = await sites.getSite(siteId);
      if (site.wsAvailable('core_calendar_get_access')) {
        await site.read('core_calendar_get_access', {}, { lastKnown: true }).catch(() => undefined);
      }
    });
    const calendar = lazyService(() => import('./providers/calendar').then((m) => m.AddonCalendarProvider));

    inject(CoreUpdatesProvider).prepare((manager) =>
      manager.registerCalendar({
        defaultNotificationTime: DEFAULT_NOTIFICATION_TIME,
        getAllEventsFromLocalDb: async (siteId) => (await calendar()).getAllEventsFromLocalDb(siteId),
        getEventReminders: async (eventId, siteId) => (await calendar()).getEventReminders(eventId, siteId),
        addEventReminder: async (event, time, siteId) => (await calendar()).addEventReminder(event, time, siteId),
      }),
    );
    const loginHelper = lazyService(() =>
      import('@core/login/providers/helper').then((m) => m.CoreLoginHelperProvider),
    );
    const notifications = inject(CoreLocalNotificationsProvider);
    const schemes = inject(CoreCustomURLSchemesProvider);
    // The tap may have started the application.
    notifications.registerTap(COMPONENT, ({ siteId, data }) => {
      void schemes
        .applicationIsOpen()
        .then(async () =>
          (await loginHelper()).redirect('AddonCalendarIndexPage', { eventId: data['eventId'] }, siteId),
        );
    });
  },
};

import type { Injector } from '@angular/core';
import { EMPTY } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreConstants } from '@core/constants';
import { LocalNotificationsMock } from '@core/emulator/providers/local-notifications';

import { LocalNotifications, SQLite } from '@platform/plugins';
import { MemoryDatabases } from '../testing/memory-databases';
import { createServices, useKeysAsTexts } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreEventsProvider } from './events';
import { CoreLocalNotificationsProvider } from './local-notifications';

const MINUTE = 60000;
const NOW = new Date('2026-06-15T10:00:00').getTime();

describe('CoreLocalNotificationsProvider', () => {
  let services: Injector;
  let notifications: CoreLocalNotificationsProvider;
  let shown: { title: string; onclick(): void }[];
  const reminder = (id: number, title = `Event ${id}`) => ({
    id,
    title,
    text: 'Soon',
    at: NOW + 10 * MINUTE,
    data: { eventid: id },
  });
  const pass = async (time: number) => {
    vi.advanceTimersByTime(time);
    await new Promise((resolve) => setImmediate(resolve));
  };

  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: NOW });
    shown = [];
    vi.stubGlobal(
      'Notification',
      class {
        static permission = 'granted';
        constructor(title: string) {
          shown.push(Object.assign(this, { title }) as never);
        }
        close(): void {}
      },
    );
    services = createServices([{ provide: LocalNotifications, useClass: LocalNotificationsMock }]);
    notifications = services.get(CoreLocalNotificationsProvider);
  });

  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  it('keeps notifications of the same id apart by component and site, and replaces the rest', async () => {
    await notifications.schedule(reminder(1, 'Replaced'), 'calendar', 'a');
    await notifications.schedule(reminder(1, 'Calendar of a'), 'calendar', 'a');
    await notifications.schedule(reminder(1, 'Calendar of b'), 'calendar', 'b');
    await notifications.schedule(reminder(1, 'Notes of a'), 'notes', 'a');
    await notifications.schedule(reminder(2, 'Cancelled'), 'notes', 'a');
    await notifications.cancel(2, 'notes', 'a');
    expect(await notifications.isScheduled(2, 'notes', 'a')).toBe(false);

    services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_DELETED, {}, 'b');
    await pass(0);
    await pass(10 * MINUTE);
    expect(shown.map(({ title }) => title).sort()).toEqual(['Calendar of a', 'Notes of a']);
  });

  it('shows nothing twice and nothing too late', async () => {
    await notifications.schedule(reminder(1), 'calendar', 'a');
    await pass(10 * MINUTE);
    await notifications.schedule(reminder(1), 'calendar', 'a');
    await notifications.schedule({ ...reminder(2), at: NOW }, 'calendar', 'a');
    await notifications.rescheduleAll();
    await pass(10 * MINUTE);
    expect(shown).toHaveLength(1);

    await notifications.schedule({ ...reminder(1), at: NOW + 60 * MINUTE }, 'calendar', 'a');
    await notifications.rescheduleAll();
    await pass(60 * MINUTE);
    expect(shown).toHaveLength(2);
  });

  it('gives a tap to its component, also one that came before the component was there and one under its old name', async () => {
    const tapped = vi.fn();
    await notifications.schedule(reminder(5), 'old', 'a');
    await notifications.updateComponentName('old', 'calendar');
    await pass(10 * MINUTE);
    shown[0].onclick();
    await pass(0);
    const observer = notifications.registerTap('calendar', tapped);
    shown[0].onclick();
    await pass(0);
    observer.off();

    expect(tapped.mock.calls).toEqual(Array(2).fill([{ id: 5, siteId: 'a', data: { eventid: 5 } }]));
  });

  it('has a channel without sound on devices, since Android lets no other one fall silent', async () => {
    vi.stubGlobal('window', { cordova: { plugins: { notification: { local: {} } } } });
    const schedule = vi.fn();
    const plugin = { on: () => EMPTY, fireQueuedEvents: vi.fn(), hasPermission: async () => true, schedule };
    const device = createServices([
      { provide: LocalNotifications, useValue: plugin },
      { provide: SQLite, useValue: new MemoryDatabases() },
    ]);
    useKeysAsTexts(device);

    await device.get(CoreLocalNotificationsProvider).schedule(reminder(1), 'calendar', 'a');
    await device.get(CoreConfigProvider).set(CoreConstants.SETTINGS_NOTIFICATION_SOUND, false);
    await device.get(CoreLocalNotificationsProvider).schedule(reminder(1), 'calendar', 'a');
    const [[loud], [silent]] = schedule.mock.calls;
    expect([loud.sound, silent.sound]).toEqual([undefined, '']);
    expect(loud.androidChannelId).not.toBe(silent.androidChannelId);
  });

  it('does nothing where there are no notifications', async () => {
    vi.unstubAllGlobals();
    expect(notifications.isAvailable()).toBe(false);
    await notifications.schedule(reminder(1), 'calendar', 'a');
    await notifications.rescheduleAll();
    expect(await services.get(CoreAppProvider).getDB().countRecords('notification_components')).toBe(0);
  });
});

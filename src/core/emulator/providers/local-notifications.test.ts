/*
 * Runs `LocalNotificationsMock` against a database, with a clock that the tests move by hand and a
 * `Notification` that just records what it is given. `start()` builds the services and writes down
 * the events, while the replaced `Notification` fills `shown`. Calling `start()` again within a
 * test plays a restart: the memory of the mock is gone, but the rows remain because `app` is
 * handed on.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { LocalNotifications } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';

import { createServices } from '../../../testing/services';
import { LocalNotificationsMock } from './local-notifications';

const MINUTE = 60000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Without a zone this is read as local time.
 */
const NOW = new Date('2026-06-15T10:00:00').getTime();

describe('LocalNotificationsMock', () => {
  let app: CoreAppProvider;
  let mock: LocalNotificationsMock;
  let shown: { title: string; body: string; onclick?(): void }[];
  let events: string[];

  /** A new run of the application over the same database. */
  const start = (): void => {
    // The first run of a test has no `app` yet and gets a new one; later runs receive the same one
    // and with it the same database.
    const services = createServices([
      { provide: LocalNotifications, useClass: LocalNotificationsMock },
      ...(app ? [{ provide: CoreAppProvider, useValue: app }] : []),
    ]);
    app = services.get(CoreAppProvider);
    mock = services.get(LocalNotifications) as LocalNotificationsMock;
    for (const name of Object.keys(mock.observers)) {
      // `cancelall` and `clearall` come without a notification, so `trim()` leaves the bare name.
      mock.on(name).subscribe((notification) => events.push(`${name} ${notification?.id ?? ''}`.trim()));
    }
  };
  // `schedule()` doesn't wait for its writes. This gives them a turn to finish before the rows are
  // read.
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  const rows = async () => (await settle(), app.getDB().getRecords('desktop_local_notifications', null, 'id'));

  beforeEach(() => {
    // `setImmediate` has to stay real, or `settle()` would wait for ever.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: NOW });
    [shown, events] = [[], []];
    vi.stubGlobal(
      'Notification',
      class {
        constructor(title: string, { body }: { body: string }) {
          shown.push(Object.assign(this, { title, body }));
        }
        close(): void {}
      },
    );
    // Keeps the database of the test before out of this one.
    app = undefined as never;
    start();
  });

  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  it('shows a notification at its time and tells of it', async () => {
    mock.schedule({
      id: 3,
      title: 'Essay',
      text: 'Due tomorrow',
      trigger: { at: new Date(NOW + HOUR) },
      data: { eventid: 7 },
    });
    expect(await rows()).toEqual([
      { id: 3, title: 'Essay', text: 'Due tomorrow', at: NOW + HOUR, data: '{"eventid":7}', triggered: 0 },
    ]);

    // One millisecond early, nothing may be shown.
    vi.advanceTimersByTime(HOUR - 1);
    expect(shown).toEqual([]);
    vi.advanceTimersByTime(1);
    shown[0].onclick!();
    expect(shown).toMatchObject([{ title: 'Essay', body: 'Due tomorrow' }]);
    expect(events).toEqual(['schedule 3', 'trigger 3', 'click 3']);
    expect(await rows()).toMatchObject([{ id: 3, triggered: 1 }]);
    expect(mock.getNotifications([3], true, true)).toHaveLength(1);
  });

  it('replaces a notification of the same id, whatever its state', async () => {
    mock.schedule([
      { id: 1, title: 'First', at: NOW - MINUTE },
      { id: 2, title: 'Old', at: NOW + MINUTE },
    ]);
    // The first is a minute late, so its timer is due at once and it has been shown before its id
    // is used again.
    vi.advanceTimersByTime(0);
    mock.schedule({ id: 1, title: 'Second', at: NOW + 2 * MINUTE });
    mock.update({ id: 2, title: 'New', at: NOW + 3 * MINUTE });
    expect(await rows()).toMatchObject([
      { title: 'Second', triggered: 0 },
      { title: 'New', triggered: 0 },
    ]);

    // `Old` doesn't appear because the update cleared its timer.
    vi.advanceTimersByTime(5 * MINUTE);
    expect(shown.map(({ title }) => title)).toEqual(['First', 'Second', 'New']);
  });

  it.each([
    ['15 days and 23 hours ahead', 15 * DAY + 23 * HOUR, true],
    ['16 days ahead', 16 * DAY, false],
    ['16 days ago', -16 * DAY, false],
  ])('a time %s gets a timer only within 15 days', async (_, distance, hasTimer) => {
    // 15 days and 23 hours count as 15 whole days. Without a timer there is no event either, but
    // the entry and the row exist.
    mock.schedule({ id: 1, at: NOW + distance });
    expect(events).toEqual(hasTimer ? ['schedule 1'] : []);
    expect(mock.scheduled.get(1)!.timeout !== undefined).toBe(hasTimer);
    expect(await rows()).toHaveLength(1);
  });

  it('schedules again after a restart of the desktop application what is still of use', async () => {
    mock.schedule([
      { id: 1, title: 'Shown', at: NOW },
      { id: 2, title: 'Half an hour late', at: NOW + 30 * MINUTE },
      { id: 3, title: 'To come', at: NOW + 5 * HOUR },
      { id: 4, title: 'Cancelled', at: NOW + 5 * HOUR },
    ]);
    vi.advanceTimersByTime(0);
    await mock.cancel(4);
    await settle();
    // Timers of the old run would otherwise fire in the new one.
    vi.clearAllTimers();
    vi.setSystemTime(NOW + HOUR);
    [shown, events] = [[], []];

    start();
    // The application doesn't count as a desktop one yet, so this loads nothing.
    await mock.load();
    expect(mock.scheduled.size).toBe(0);

    vi.spyOn(app, 'isDesktop').mockReturnValue(true);
    await mock.load();
    // The second is 30 minutes late, within the hour that `load()` allows, and is shown at once.
    // The first was shown in the earlier run and just counts as triggered.
    vi.advanceTimersByTime(0);
    expect(shown.map(({ title }) => title)).toEqual(['Half an hour late']);
    expect((await mock.getAllTriggered()).map(({ id }) => id)).toEqual([1, 2]);
    vi.advanceTimersByTime(4 * HOUR);
    expect(shown.map(({ title }) => title)).toEqual(['Half an hour late', 'To come']);

    vi.clearAllTimers();
    vi.setSystemTime(NOW + 2 * HOUR);
    // Makes the first look as if it had not been shown, now two hours after its time.
    await app.getDB().updateRecords('desktop_local_notifications', { triggered: 0 }, { id: 1 });
    start();
    await mock.load();
    expect(mock.scheduled.has(1), 'two hours late and more').toBe(false);
  });

  it.each([
    [{ priority: 'max' }, { priority: 2 }],
    [{ priority: 'urgent' }, { priority: 0 }],
    [{ priority: 3 }, { priority: 3 }],
    [{ priority: 0, prio: 'low' }, { priority: -1 }],
    [{ priority: -2, foreground: true }, { priority: 1 }],
    [{ priority: 2, foreground: false }, { priority: 0 }],
    [{ actions: [{ id: 7 }, { title: 'None' }] }, { actions: [{ id: '7' }] }],
    [{ progressBar: true }, { progressBar: { enabled: true, value: 0 }, clock: 'chronometer' }],
    [{ progressBar: { value: 0 } }, { progressBar: { enabled: true, value: 0 } }],
    [{ progressBar: { indeterminate: null } }, { progressBar: { enabled: false }, clock: true }],
    [{ ongoing: true }, { sticky: true, autoClear: false }],
    [{}, { sticky: false, autoClear: true, smallIcon: 'res://icon', trigger: { type: 'calendar', count: 1 } }],
    [{ date: new Date(NOW + 0.4) }, { trigger: { at: NOW, type: 'calendar', count: 1 } }],
    [{ trigger: { every: 'week' } }, { trigger: { every: 'week', count: 5 } }],
    [
      { trigger: { center: [1, 2], at: 5.5, every: 'day' } },
      { trigger: { type: 'location', at: 5.5, radius: 5, notifyOnExit: false, single: false } },
    ],
  ])('understands %j', (given, expected) => {
    // Both methods change the record they get, hence the copy. It is shallow: a nested trigger is
    // still the one from the table.
    const converted = mock.convertProperties(mock.mergeWithDefaults({ ...given }));
    expect(converted).toMatchObject(expected);
    expect(converted).not.toHaveProperty('date');
    expect(converted).not.toHaveProperty('badge');
    // It would have gained a count, and perhaps a time, if records shared the trigger of the
    // defaults.
    expect(mock.getDefaults().trigger, 'the defaults stay').toEqual({ type: 'calendar' });
  });

  it('gives a time in milliseconds for a trigger with a date and an interval', () => {
    const notification = mock.convertTrigger({ trigger: { at: new Date(NOW), every: 'day' } });
    // `every` is gone but has left its count of 5. `at` is still a `Date`, because an interval
    // keeps it from being converted.
    expect(notification).toEqual({ trigger: { at: new Date(NOW), type: 'calendar', count: 5 } });
    expect(mock.getNotificationTriggerAt(notification)).toBe(NOW);
  });

  // A bare number counts as minutes, cut to whole ones. `constructor` checks that names which
  // objects inherit aren't taken for intervals.
  it.each([
    ['Week', 7 * DAY],
    ['15', 15 * MINUTE],
    ['2.5', 2 * MINUTE],
    ['soon', 0],
    [undefined, 0],
    ['constructor', 0],
  ])('an interval of %s is %d ms', (every, length) => expect(mock.parseInterval(every)).toBe(length));
});

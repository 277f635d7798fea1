/*
 * Keeps notifications in memory and in a database table, and shows them with timers and the web
 * `Notification`. `scheduleOrUpdate()` brings a record into one form, replaces what has the same
 * id, stores it and sets the timer; when that fires, `timeHasCome()` shows it, marks it as
 * triggered and tells subscribers. An id in `triggered` is in `scheduled` too, and cancelling
 * takes it out of both. The queries read these maps, not the table, so after a restart they know
 * of earlier notifications once `load()` has run.
 */
import { Injectable, inject } from '@angular/core';
import { type Observable, Subject } from 'rxjs';

import type { CoreDbTableSchema } from '@classes/sqlitedb';
import { CoreConstants } from '@core/constants';
import { LocalNotifications } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUtilsProvider } from '@providers/utils/utils';

/** A notification as the plugin takes it, in one of several spellings. */
type LocalNotification = Record<string, any>;

/**
 * `timeout` is missing for a notification too far from now for a timer, and for one read back as
 * already shown.
 */
interface ScheduledNotification {
  notification: LocalNotification;
  timeout?: ReturnType<typeof setTimeout>;
}

const EVENTS = ['schedule', 'trigger', 'click', 'update', 'clear', 'clearall', 'cancel', 'cancelall'] as const;
const PRIORITIES: Record<string, number> = { min: -2, low: -1, high: 1, max: 2 };

const MINUTE = CoreConstants.SECONDS_MINUTE * 1000;
const HOUR = CoreConstants.SECONDS_HOUR * 1000;
const DAY = CoreConstants.SECONDS_DAY * 1000;
/**
 * Fixed lengths, not steps in the calendar: a month is 31 days, and a quarter is 2190 hours or
 * 91.25 days.
 */
const INTERVALS: Record<string, number> = {
  second: 1000,
  minute: MINUTE,
  hour: HOUR,
  day: DAY,
  week: 7 * DAY,
  month: 31 * DAY,
  quarter: 2190 * HOUR,
  year: CoreConstants.SECONDS_YEAR * 1000,
};
/** Timers that run longer than this are left to the next start. */
const MAX_TIMER_DAYS = 15;

/** Shows local notifications off the device, where the web view has to be running for them. */
@Injectable()
export class LocalNotificationsMock extends LocalNotifications {
  readonly DESKTOP_NOTIFS_TABLE = 'desktop_local_notifications';
  /**
   * Uses the field above and has to stay below it, as fields are set in the order they are
   * written.
   */
  readonly tableSchema: CoreDbTableSchema = {
    name: this.DESKTOP_NOTIFS_TABLE,
    columns: [
      { name: 'id', type: 'INTEGER', primaryKey: true },
      { name: 'title', type: 'TEXT' },
      { name: 'text', type: 'TEXT' },
      { name: 'at', type: 'INTEGER' },
      { name: 'data', type: 'TEXT' },
      { name: 'triggered', type: 'INTEGER' },
    ],
  };

  /** Also holds those that have been shown. */
  readonly scheduled = new Map<number, ScheduledNotification>();
  readonly triggered = new Map<number, LocalNotification>();
  /**
   * Plain subjects keep nothing back, so a late subscriber misses earlier events.
   */
  readonly observers = Object.fromEntries(EVENTS.map((name) => [name, new Subject<any>()]));
  readonly defaults: LocalNotification = {
    actions: [],
    attachments: [],
    autoClear: true,
    badge: null,
    channel: null,
    clock: true,
    color: null,
    data: null,
    defaults: 0,
    foreground: null,
    group: null,
    groupSummary: false,
    icon: null,
    id: 0,
    launch: true,
    led: true,
    lockscreen: true,
    mediaSession: null,
    number: 0,
    priority: 0,
    progressBar: false,
    silent: false,
    smallIcon: 'res://icon',
    sound: true,
    sticky: false,
    summary: null,
    text: '',
    timeoutAfter: false,
    title: '',
    trigger: { type: 'calendar' },
    vibrate: false,
    wakeup: true,
  };

  private readonly app = inject(CoreAppProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly db = this.app.getDB();
  /** What the web view is showing, to take it away again. */
  private readonly shown = new Map<number, Notification>();

  constructor() {
    super();
    // Not waited for, and a failure is ignored: notifications then still work from memory.
    this.db.createTableFromSchema(this.tableSchema).catch(() => undefined);
  }

  /** Schedules again what was stored. In a browser the notifications of an earlier visit stay where they are. */
  async load(): Promise<void> {
    if (!this.app.isDesktop()) {
      return;
    }

    // A table that can't be read counts as empty.
    for (const notification of await this.getAllNotifications().catch(() => [])) {
      const { id, at, triggered } = notification;
      // Belongs to the row. Left on the record, it would still be false after the notification is
      // shown.
      delete notification['triggered'];

      if (triggered) {
        // Shown in an earlier run: queries and `clear()` know it again, but it gets no timer and
        // no event.
        this.scheduled.set(id, { notification });
        this.triggered.set(id, notification);
      } else if (at - Date.now() > -HOUR) {
        // Less than an hour late is still of use. At 30 minutes late the difference is -1800000,
        // above -3600000, and the notification is shown at once. At exactly an hour it is passed
        // over, though its row stays.
        this.schedule(notification);
      }
    }
  }

  override schedule(options?: LocalNotification | LocalNotification[]): void {
    this.scheduleOrUpdate(options);
  }

  override update(options?: LocalNotification | LocalNotification[]): void {
    this.scheduleOrUpdate(options, 'update');
  }

  /**
   * Without options the list is empty and nothing happens. The caller's records are changed in
   * place and kept.
   */
  scheduleOrUpdate(options: LocalNotification | LocalNotification[] = [], eventName = 'schedule'): void {
    for (const notification of Array.isArray(options) ? options : [options]) {
      this.convertProperties(this.mergeWithDefaults(notification));
      const id: number = notification['id'];
      // Has to come before the new entry is set, or it would take that one out instead of the old.
      this.cancelNotification(id, true, 'cancel');

      const entry: ScheduledNotification = { notification };
      this.scheduled.set(id, entry);
      // Not waited for: a failed write costs the notification its return after a restart, not its
      // timer in this run.
      void this.storeNotification(notification, false).catch(() => undefined);

      const at = this.getNotificationTriggerAt(notification);
      // Whole days are compared, so 15 days and 23 hours still get a timer. That stays below the
      // 2147483647 ms, about 24.8 days, that a browser's timer can hold. Outside the range the
      // record is kept without a timer or an event, and so is one whose time is NaN.
      if (Math.abs(daysBetween(Date.now(), at)) <= MAX_TIMER_DAYS) {
        // Set on the entry that is already in the map, where `cancelNotification()` finds it. A
        // time in the past gives a negative delay, which fires as soon as possible.
        entry.timeout = setTimeout(() => this.timeHasCome(notification), at - Date.now());
        this.fireEvent(eventName, notification);
      }
    }
  }

  /** Shows the notification. */
  triggerNotification(notification: LocalNotification): void {
    const shown = new Notification(notification['title'], { body: notification['text'] });
    shown.onclick = () => this.notificationClicked(notification);
    this.shown.set(notification['id'], shown);
  }

  notificationClicked(notification: LocalNotification): void {
    globalThis.focus?.();
    this.fireEvent('click', notification);
  }

  /**
   * Being async, it turns an error of `JSON.stringify`, such as for circular data, into a
   * rejection, which its callers ignore.
   */
  async storeNotification(notification: LocalNotification, triggered: boolean): Promise<void> {
    // Writes over the row of the same id, so a second call marks it as triggered. A notification
    // without data is stored with '{}' and comes back with an empty object.
    await this.db.insertRecord(this.DESKTOP_NOTIFS_TABLE, {
      id: notification['id'],
      title: notification['title'],
      text: notification['text'],
      at: this.getNotificationTriggerAt(notification),
      data: notification['data'] ? JSON.stringify(notification['data']) : '{}',
      triggered: triggered ? 1 : 0,
    });
  }

  async getAllNotifications(): Promise<LocalNotification[]> {
    const rows = await this.db.getAllRecords<LocalNotification>(this.DESKTOP_NOTIFS_TABLE);

    // Id, title, text, time and data outlive a restart; the other fields come from the defaults.
    return rows.map((row) =>
      this.mergeWithDefaults({
        ...row,
        trigger: { at: new Date(row['at']) },
        data: this.textUtils.parseJSON(row['data'], null),
        triggered: !!row['triggered'],
      }),
    );
  }

  /** The records themselves, by rising id. */
  getNotifications(ids: number[] | undefined, getScheduled: boolean, getTriggered: boolean): LocalNotification[] {
    // Without ids everything is wanted. Both sides are made numbers, so '3' finds 3.
    const wanted = (id: number): boolean => !ids || ids.some((candidate) => Number(candidate) === Number(id));
    const inOrder = <T>(map: Map<number, T>): [number, T][] =>
      [...map].filter(([id]) => wanted(id)).sort(([a], [b]) => Number(a) - Number(b));

    // Scheduled ones come first. A shown notification is in both maps, and the filter keeps it
    // from coming twice when both are asked for.
    return [
      ...(getScheduled ? inOrder(this.scheduled).map(([, { notification }]) => notification) : []),
      ...(getTriggered
        ? inOrder(this.triggered)
            .filter(([id]) => !getScheduled || !this.scheduled.has(id))
            .map(([, notification]) => notification)
        : []),
    ];
  }

  /**
   * Takes a notification out of memory, so that it is not shown any more.
   *
   * @param isReplaced Another one takes its place at once: its row stays, and nobody is told.
   */
  cancelNotification(id: number, isReplaced: boolean, eventName: string): void {
    // Finds shown notifications as well, since they stay in `scheduled`. An unknown id ends here
    // without an event.
    const entry = this.scheduled.get(id);
    if (!entry) {
      return;
    }
    clearTimeout(entry.timeout);
    this.scheduled.delete(id);
    this.triggered.delete(id);
    this.shown.get(id)?.close();
    this.shown.delete(id);

    if (!isReplaced) {
      void this.db.deleteRecords(this.DESKTOP_NOTIFS_TABLE, { id }).catch(() => undefined);
      this.fireEvent(eventName, entry.notification);
    }
  }

  override async cancel(ids: number | number[]): Promise<void> {
    asList(ids).forEach((id) => this.cancelNotification(id, false, 'cancel'));
  }

  override async cancelAll(): Promise<void> {
    // Goes over a copy of the ids, because each step changes the map and tells subscribers, who
    // may schedule something new meanwhile.
    [...this.scheduled.keys()].forEach((id) => this.cancelNotification(id, false, 'cancel'));
    this.fireEvent('cancelall', undefined);
  }

  /** Takes away what has been shown; what is still to come stays. */
  override async clear(ids: number | number[]): Promise<void> {
    // The filter is what spares those still to come: `cancelNotification()` would remove them too,
    // row included.
    asList(ids)
      .filter((id) => this.triggered.has(id))
      .forEach((id) => this.cancelNotification(id, false, 'clear'));
  }

  override async clearAll(): Promise<void> {
    await this.clear([...this.triggered.keys()]);
    this.fireEvent('clearall', undefined);
  }

  override async isPresent(id: number): Promise<boolean> {
    return this.scheduled.has(id);
  }

  /**
   * Leaves out the shown ones, unlike `getScheduled()`, which lists them too.
   */
  override async isScheduled(id: number): Promise<boolean> {
    return this.scheduled.has(id) && !this.triggered.has(id);
  }

  override async isTriggered(id: number): Promise<boolean> {
    return this.triggered.has(id);
  }

  override async hasType(id: number, type: string): Promise<boolean> {
    return type === 'triggered' ? this.isTriggered(id) : this.isScheduled(id);
  }

  override async getType(id: number): Promise<any> {
    // `triggered` has to be asked first, as a shown notification is in both maps.
    return this.triggered.has(id) ? 'triggered' : this.scheduled.has(id) ? 'scheduled' : 'unknown';
  }

  override async getIds(): Promise<number[]> {
    return idsOf(this.getNotifications(undefined, true, true));
  }

  override async getScheduledIds(): Promise<number[]> {
    return idsOf(await this.getAllScheduled());
  }

  override async getTriggeredIds(): Promise<number[]> {
    return idsOf(await this.getAllTriggered());
  }

  override async get(ids: any): Promise<any> {
    return sameForm(ids, this.getNotifications(asList(ids), true, true));
  }

  override async getAll(): Promise<any[]> {
    return this.getNotifications(undefined, true, true);
  }

  override async getScheduled(ids: any): Promise<any> {
    return sameForm(ids, this.getNotifications(asList(ids), true, false));
  }

  override async getTriggered(ids: any): Promise<any> {
    return sameForm(ids, this.getNotifications(asList(ids), false, true));
  }

  override async getAllScheduled(): Promise<any[]> {
    return this.getNotifications(undefined, true, false);
  }

  override async getAllTriggered(): Promise<any[]> {
    return this.getNotifications(undefined, false, true);
  }

  override async hasPermission(): Promise<boolean> {
    // Also false where the environment has no `Notification`.
    return globalThis.Notification?.permission === 'granted';
  }

  override async requestPermission(): Promise<boolean> {
    return (await globalThis.Notification?.requestPermission()) === 'granted';
  }

  override on(eventName: string): Observable<any> {
    return this.observers[eventName];
  }

  /**
   * The name has to be one of `EVENTS`; others have no subject, and the call throws.
   */
  override fireEvent(eventName: string, notification: any): void {
    this.observers[eventName].next(notification);
  }

  /** Nothing happens while nobody is there to hear of it. */
  override async fireQueuedEvents(): Promise<void> {
    // Events are never queued here.
  }

  override getDefaults(): any {
    // A copy, because records take over its nested values and `convertTrigger()` changes the
    // trigger in place. Otherwise the time of one notification would become the default of the
    // next.
    return this.utils.clone(this.defaults);
  }

  override async setDefaults(defaults: any): Promise<void> {
    // Replaces field by field: a given `trigger` takes the place of the whole default one.
    Object.assign(this.defaults, defaults);
  }

  /**
   * Changes the given record and returns the same one; `scheduleOrUpdate()` relies on that and
   * ignores the result.
   */
  mergeWithDefaults(notification: LocalNotification): LocalNotification {
    const sticky = this.getValueFor(notification, 'sticky', 'ongoing');
    if (sticky !== undefined) {
      notification['sticky'] = sticky;
    }
    // Done before the defaults are merged in, whose `autoClear` of true would look like a wish of
    // the caller. A sticky notification stays when clicked unless the caller set `autoClear` to
    // true.
    if (sticky === true && notification['autoClear'] !== true) {
      notification['autoClear'] = false;
    }

    // Given fields win over the defaults, even with null or undefined: `sound: null` leaves a
    // record without `sound`, not with the default.
    for (const [name, value] of Object.entries({ ...this.getDefaults(), ...notification })) {
      if (value === null || value === undefined) {
        delete notification[name];
      } else {
        notification[name] = value;
      }
    }

    return notification;
  }

  convertProperties(notification: LocalNotification): LocalNotification {
    this.convertPriority(notification);
    this.convertActions(notification);
    this.convertTrigger(notification);

    return this.convertProgressBar(notification);
  }

  convertPriority(notification: LocalNotification): LocalNotification {
    // A priority of 0, which is also the default, gives way to `prio`: 0 with `prio: 'low'`
    // becomes -1. Unknown names count as 0, and numbers aren't limited to the range of the names.
    const given = notification['priority'] || notification['prio'] || 0;
    let priority: number = typeof given === 'string' ? (PRIORITIES[given] ?? 0) : given;

    // Foreground raises the priority to at least 1, so -2 becomes 1; an explicit false lowers it
    // to at most 0, so 2 becomes 0.
    if (notification['foreground'] === true) {
      priority = Math.max(priority, 1);
    } else if (notification['foreground'] === false) {
      priority = Math.min(priority, 0);
    }
    notification['priority'] = priority;

    return notification;
  }

  convertActions(notification: LocalNotification): LocalNotification {
    const actions = notification['actions'];
    if (actions && typeof actions !== 'string') {
      // Drops actions without an id and makes the remaining ids strings, so 7 becomes '7'.
      notification['actions'] = actions.filter(({ id }: LocalNotification) => id);
      notification['actions'].forEach((action: LocalNotification) => (action['id'] = String(action['id'])));
    }

    return notification;
  }

  convertTrigger(notification: LocalNotification): LocalNotification {
    const trigger: LocalNotification | undefined = notification['trigger'];
    if (!trigger) {
      return notification;
    }

    // The time may stand in the trigger or on the notification itself, and the trigger's wins.
    // With the default trigger, `at: 5000` on the notification ends as `{ type: 'calendar', at:
    // 5000, count: 1 }`.
    let date = this.getValueFor(trigger, 'at', 'firstAt', 'date');
    trigger['type'] ||= trigger['center'] ? 'location' : 'calendar';
    const isCalendar = trigger['type'] === 'calendar';

    if (isCalendar) {
      date ||= this.getValueFor(notification, 'at', 'firstAt', 'date');
      if (!trigger['every'] && notification['every']) {
        trigger['every'] = notification['every'];
      }
      // With an interval or an amount, an `at` in the trigger stays as given, perhaps a `Date`,
      // which `getNotificationTriggerAt()` converts later.
      if (date && !trigger['in'] && !trigger['every']) {
        trigger['at'] = toMilliseconds(date);
      }
      for (const name of ['firstAt', 'before', 'after'].filter((time) => trigger[time])) {
        trigger[name] = toMilliseconds(trigger[name]);
      }
    }

    // Has to be set before `every` may be deleted below: a trigger with both `at` and `every`
    // keeps a count of 5 although its interval goes.
    trigger['count'] ||= trigger['every'] ? 5 : 1;

    if (!isCalendar) {
      trigger['notifyOnEntry'] = !!trigger['notifyOnEntry'];
      trigger['notifyOnExit'] = trigger['notifyOnExit'] === true;
      trigger['radius'] ||= 5;
      trigger['single'] = !!trigger['single'];
    }
    if (!isCalendar || trigger['at']) {
      delete trigger['every'];
    }
    // From here on the trigger alone tells the time.
    ['every', 'at', 'firstAt', 'date'].forEach((name) => delete notification[name]);

    return notification;
  }

  convertProgressBar(notification: LocalNotification): LocalNotification {
    let bar = notification['progressBar'];
    if (bar === undefined || bar === null) {
      return notification;
    }

    if (typeof bar === 'boolean') {
      bar = notification['progressBar'] = { enabled: bar };
    }
    if (typeof bar.enabled !== 'boolean') {
      // Just an `indeterminate` of null counts as absent. `{ value: 0 }` leaves it undefined and
      // so enables the bar, while `{ indeterminate: null }` doesn't.
      bar.enabled = !!(bar.value || bar.maxValue || bar.indeterminate !== null);
    }
    bar.value ||= 0;

    // True is also the default, so an enabled bar changes the clock unless the caller chose
    // another value.
    if (bar.enabled && notification['clock'] === true) {
      notification['clock'] = 'chronometer';
    }

    return notification;
  }

  /** The first of these fields that the record has, whatever its value. */
  getValueFor(record: LocalNotification, ...names: string[]): any {
    const name = names.find((candidate) => Object.hasOwn(record, candidate));

    return name && record[name];
  }

  /** When the notification is shown, in milliseconds: at once unless it says when, and 0 for one that waits for a place. */
  getNotificationTriggerAt({ trigger }: LocalNotification): number {
    const { at, firstAt, every, in: amount, unit, type } = trigger ?? {};

    // A fixed time wins over an amount, and an amount over an interval.
    if (at || firstAt) {
      return toMilliseconds(at || firstAt);
    }
    if (amount) {
      // An `in` of 2 with the unit 'hour' gives 7200000 ms from now; without a unit it means 2
      // minutes.
      return Date.now() + amount * this.parseInterval(unit ?? 'minute');
    }

    // The 0 is so far back that `scheduleOrUpdate()` sets no timer. Without an interval,
    // `parseInterval()` adds nothing and the time is now.
    return type === 'location' ? 0 : Date.now() + this.parseInterval(every);
  }

  parseInterval(every: unknown): number {
    const text = String(every ?? '').toLowerCase();

    // Asks for own names, since 'constructor' would otherwise find something inherited. Other text
    // is read as whole minutes: '15' gives 900000, and 'soon' gives 0.
    return Object.hasOwn(INTERVALS, text) ? INTERVALS[text] : (parseInt(text, 10) || 0) * MINUTE;
  }

  private timeHasCome(notification: LocalNotification): void {
    try {
      this.triggerNotification(notification);
    } catch (error) {
      // Some browsers on phones have notifications but don't let a page show them.
      console.warn('A notification could not be shown', error);
    }
    // Also reached when showing has failed, so the notification counts as triggered all the same
    // and subscribers hear of it.
    this.triggered.set(notification['id'], notification);
    void this.storeNotification(notification, true).catch(() => undefined);
    this.fireEvent('trigger', notification);
  }
}

function toMilliseconds(time: Date | number | string): number {
  // Rounds fractions, so 5.5 becomes 6. Text that is no date gives NaN.
  return Math.round(typeof time === 'number' ? time : new Date(time).getTime());
}

/** Whole days between two times on the clock on the wall, which a change to summer time doesn't shorten. */
function daysBetween(from: number, to: number): number {
  // The offset is negative east of Greenwich: at two hours ahead it is -120, which adds 120
  // minutes. If the clocks go forward in between, 16 days last 383 hours, which would count as 15
  // days without this.
  const onTheWall = (time: number): number => time - new Date(time).getTimezoneOffset() * MINUTE;

  // Cuts towards zero, so times behind and ahead are treated alike.
  return Math.trunc((onTheWall(to) - onTheWall(from)) / DAY);
}

function asList(ids: number | number[]): number[] {
  // Makes ids numbers, since the maps are asked with them directly and '3' wouldn't find 3.
  return (Array.isArray(ids) ? ids : [ids]).map(Number);
}

/** One notification for one id, a list for a list. */
function sameForm(ids: unknown, notifications: LocalNotification[]): LocalNotification | LocalNotification[] {
  // For a single unknown id the result is undefined; for a list, unknown ids are left out.
  return Array.isArray(ids) ? notifications : notifications[0];
}

function idsOf(notifications: LocalNotification[]): number[] {
  return notifications.map(({ id }) => id);
}

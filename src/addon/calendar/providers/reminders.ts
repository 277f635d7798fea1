import { Injectable, inject } from '@angular/core';

import type { SQLiteDBStatement } from '@classes/sqlitedb';
import { CoreConfigProvider } from '@providers/config';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import {
  type AddonCalendarPendingEvent,
  type AddonCalendarPendingWork,
  applyPending,
  siteVersionOf,
} from '../classes/pending';
import { COMPONENT, DEFAULT_NOTIFICATION_TIME } from '../constants';
import type { AddonCalendarServerEvent } from '../server';

const EVENTS_TABLE: CoreSiteTableSchema = {
  name: 'addon_calendar_events',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'timestart', type: 'INTEGER', notNull: true },
    // In minutes. Only events of earlier versions have it.
    { name: 'notificationtime', type: 'INTEGER' },
    // It was deleted, so nobody is reminded of it. It may come back. 2 when only the user has deleted it.
    { name: 'gone', type: 'INTEGER', notNull: true, default: 0 },
    // The event as it was seen last, with what the user has done.
    { name: 'data', type: 'TEXT', notNull: true, default: "''" },
  ],
};
const REMINDERS_TABLE: CoreSiteTableSchema = {
  name: 'addon_calendar_reminders',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
    { name: 'eventid', type: 'INTEGER', notNull: true },
    { name: 'time', type: 'INTEGER', notNull: true },
    // What the device was told of it last; empty when it wasn't.
    { name: 'scheduled', type: 'TEXT', notNull: true, default: "''" },
  ],
};
/** Devices hold few notifications, and other features have theirs. */
const MAX_SCHEDULED = 60;

export interface AddonCalendarReminderRecord {
  id: number;
  /** In seconds; -1 for the usual time before the event. */
  time: number;
}

interface StoredEvent {
  id: number;
  timestart: number;
  notificationtime?: number;
  gone: number;
  data: string;
}

interface PlannedReminder extends AddonCalendarReminderRecord {
  siteId: string;
  eventid: number;
  /** In seconds, on the site's clock. */
  at: number;
  isComing: boolean;
  /** The same in milliseconds, on the clock by which the device shows notifications. */
  deviceTime: number;
  data: string;
  scheduled: string;
}

/** Remembers events, and reminds the user of them. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarReminders {
  private readonly config = inject(CoreConfigProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly notifications = inject(CoreLocalNotificationsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('AddonCalendarReminders');
  private planning: Promise<void> = Promise.resolve();

  constructor() {
    this.sites.registerSiteTableSchemas([EVENTS_TABLE, REMINDERS_TABLE]);
  }

  /**
   * Takes in what is known of events. New ones get the usual reminder, once: also those that are over, because they may be
   * put off.
   *
   * @param events As the site has them.
   * @param span The times between which there are no other events.
   * @param items What the user has done. It may concern any event, so all that are known follow it.
   */
  async learn(
    events: AddonCalendarServerEvent[],
    siteId: string,
    span?: [from: number, to: number],
    items?: AddonCalendarPendingWork[],
  ): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    const times = [...events.map(({ timestart }) => timestart), ...(span ?? [])];
    const isInSpan = ({ timestart }: { timestart: number }): boolean =>
      !!span && timestart >= span[0] && timestart < span[1];
    // An event that has come from another time counts as changed.
    const stored = items
      ? await this.getEvents(siteId)
      : await db.getRecordsSelect<StoredEvent>(EVENTS_TABLE.name, 'id < 0 OR timestart BETWEEN ? AND ?', [
          Math.min(...times),
          Math.max(...times),
        ]);
    const known = new Map(stored.map((event) => [event.id, event]));
    const current = items ? applyPending(addOthers(events, stored, isInSpan), items) : events;
    // A new series has one id for all its events until the site gives each its own: the first one counts.
    const first = new Map([...current].reverse().map((event: AddonCalendarPendingEvent) => [event.id, event]));
    const rows = [...first.values()].map((event) => ({
      id: event.id,
      timestart: event.timestart,
      gone: event.deleted ? 2 : 0,
      data: JSON.stringify(event),
    }));
    const changed = rows.filter(({ id, gone, data }) => known.get(id)?.data !== data || known.get(id)?.gone !== gone);
    const ids = new Set(rows.map(({ id }) => id));
    const missing = [...known.values()].filter(
      (event) =>
        event.gone !== 1 &&
        !ids.has(event.id) &&
        // A first id that is no longer among them has been replaced.
        (items ? event.id < 0 || !!event.data : !!span && (event.id < 0 || isInSpan(event))),
    );

    if (changed.length || missing.length) {
      // Together: an event that is known without its reminder would never get one.
      await db.executeBatch([
        ...missing.map(({ id }): SQLiteDBStatement => [`UPDATE ${EVENTS_TABLE.name} SET gone = 1 WHERE id = ?`, [id]]),
        ...changed.flatMap(({ id, timestart, gone, data }): SQLiteDBStatement[] => [
          [
            `INSERT INTO ${REMINDERS_TABLE.name} (eventid, time) SELECT ?, -1
              WHERE NOT EXISTS (SELECT 1 FROM ${EVENTS_TABLE.name} WHERE id = ?)`,
            [id, id],
          ],
          [
            `INSERT OR REPLACE INTO ${EVENTS_TABLE.name} (id, timestart, gone, data) VALUES (?, ?, ?, ?)`,
            [id, timestart, gone, data],
          ],
        ]),
      ]);
      await this.schedule();
    }
  }

  /** The site has given an event its own id: its reminders go with it. */
  async replaceId(localId: number, eventId: number, siteId: string): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    await db.executeBatch([
      [
        `DELETE FROM ${REMINDERS_TABLE.name} WHERE eventid = ? AND EXISTS
        (SELECT 1 FROM ${REMINDERS_TABLE.name} WHERE eventid = ?)`,
        [eventId, localId],
      ],
      [`UPDATE ${REMINDERS_TABLE.name} SET eventid = ? WHERE eventid = ?`, [eventId, localId]],
      [`UPDATE OR REPLACE ${EVENTS_TABLE.name} SET id = ? WHERE id = ?`, [eventId, localId]],
    ]);
  }

  async forget(eventIds: number[], siteId: string): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    for (const eventId of eventIds) {
      for (const { id } of await this.getOf(eventId, siteId)) {
        await this.drop(id, siteId);
      }
      await db.deleteRecords(EVENTS_TABLE.name, { id: eventId });
    }
    if (eventIds.length) {
      await this.schedule();
    }
  }

  async getEvents(siteId: string): Promise<StoredEvent[]> {
    return (await this.sites.getSiteDb(siteId)).getAllRecords(EVENTS_TABLE.name);
  }

  /** As the site had it last. */
  async getEvent(eventId: number, siteId: string): Promise<AddonCalendarServerEvent | undefined> {
    const db = await this.sites.getSiteDb(siteId);
    const [event] = await db.getRecords<StoredEvent>(EVENTS_TABLE.name, { id: eventId });

    const data: AddonCalendarPendingEvent | undefined = event?.data ? JSON.parse(event.data) : undefined;

    return data?.onSite ?? data;
  }

  async getOf(eventId: number, siteId: string): Promise<AddonCalendarReminderRecord[]> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<AddonCalendarReminderRecord>(REMINDERS_TABLE.name, { eventid: eventId })).map(
      ({ id, time }) => ({ id, time }),
    );
  }

  async add({ id, timestart }: { id: number; timestart: number }, time: number, siteId: string): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    await db.executeBatch([
      [`INSERT OR IGNORE INTO ${EVENTS_TABLE.name} (id, timestart) VALUES (?, ?)`, [id, timestart]],
      [`INSERT INTO ${REMINDERS_TABLE.name} (eventid, time) VALUES (?, ?)`, [id, time]],
    ]);
    await this.schedule();
  }

  async remove(id: number, siteId: string): Promise<void> {
    await this.drop(id, siteId);
    await this.schedule();
  }

  getDefaultTime(siteId: string): Promise<number> {
    return this.config.get(`addon_calendar_default_time_${siteId}`, DEFAULT_NOTIFICATION_TIME);
  }

  async setDefaultTime(minutes: number, siteId: string): Promise<void> {
    await this.config.set(`addon_calendar_default_time_${siteId}`, minutes);
    await this.schedule();
  }

  /** Gives the device the next reminders of all accounts. Later ones move up when it is called again. */
  schedule(): Promise<void> {
    const planned = this.planning.catch(() => undefined).then(() => this.plan());
    this.planning = planned;

    return planned;
  }

  private async drop(id: number, siteId: string): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).deleteRecords(REMINDERS_TABLE.name, { id });
    await this.notifications.cancel(id, COMPONENT, siteId);
  }

  private async plan(): Promise<void> {
    if (!this.notifications.isAvailable()) {
      return;
    }
    const siteIds = await this.sites.getSitesIds();
    const accounts = await Promise.all(
      siteIds.map((siteId) => this.getComing(siteId).catch((error) => this.isLost(error, []))),
    );
    const next = chooseNext(accounts);

    // Room is made first: the device may refuse what is too much.
    for (const reminder of accounts.flat().filter(({ scheduled }) => scheduled)) {
      if (!next.has(reminder)) {
        await this.cancel(reminder).catch((error) => this.isLost(error));
      }
    }
    for (const reminder of next) {
      await this.hand(reminder).catch((error) => this.isLost(error));
    }
  }

  /** What one event or one account has brought with it costs the others nothing. */
  private isLost<T>(error: unknown, instead?: T): T {
    this.logger.warn('Some reminders could not be planned', error);

    return instead!;
  }

  private async cancel({ id, siteId }: PlannedReminder): Promise<void> {
    await this.notifications.cancel(id, COMPONENT, siteId);
    await this.note(id, '', siteId);
  }

  private async hand({ id, siteId, eventid, at, deviceTime, data, scheduled }: PlannedReminder): Promise<void> {
    const event: Partial<AddonCalendarServerEvent> = data ? JSON.parse(data) : {};
    const name = typeof event.name === 'string' ? event.name : '';
    const timestart = Number(event.timestart ?? at);
    const wanted = `${eventid} ${deviceTime} ${timestart} ${name}`;
    // A browser forgets them with the page.
    if (scheduled !== wanted || !(await this.notifications.isScheduled(id, COMPONENT, siteId))) {
      await this.notifications.schedule(
        {
          id,
          title: this.filters.plain(name),
          text: this.timeUtils.formatDate(timestart * 1000),
          at: deviceTime,
          data: { eventId: eventid },
        },
        COMPONENT,
        siteId,
      );
      await this.note(id, wanted, siteId);
    }
  }

  /** The next reminders of an account, and those that the device has been told of. */
  private async getComing(siteId: string): Promise<PlannedReminder[]> {
    const minutes = await this.getDefaultTime(siteId);
    const site = await this.sites.getSite(siteId);
    const now = this.timeUtils.timestamp(site);
    const rows = await site.getDb().getRecordsSql<PlannedReminder>(
      `SELECT * FROM (
        SELECT r.id, r.eventid, r.time, r.scheduled, e.data,
          CASE WHEN e.gone THEN 0 WHEN r.time > 0 THEN r.time WHEN ? > 0 THEN e.timestart - ? * 60 ELSE 0 END AS at
        FROM ${REMINDERS_TABLE.name} r JOIN ${EVENTS_TABLE.name} e ON e.id = r.eventid
      ) WHERE scheduled != '' OR at > ? ORDER BY scheduled = '', at LIMIT ?`,
      [minutes, minutes, now, 2 * MAX_SCHEDULED],
    );

    return rows.map((row) => ({
      ...row,
      siteId,
      isComing: row.at > now,
      deviceTime: site.clock.toDevice(row.at * 1000),
    }));
  }

  private async note(id: number, scheduled: string, siteId: string): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).updateRecords(REMINDERS_TABLE.name, { scheduled }, { id });
  }
}

/** Adds the events that the site had when they were seen last, unless it has said since that they are gone. */
function addOthers(
  events: AddonCalendarServerEvent[],
  stored: StoredEvent[],
  isGone: (event: AddonCalendarServerEvent) => boolean,
): AddonCalendarServerEvent[] {
  const ids = new Set(events.map(({ id }) => id));
  const others = stored
    .filter(({ id, gone, data }) => id > 0 && gone !== 1 && data && !ids.has(id))
    .map(({ data }) => siteVersionOf(JSON.parse(data)))
    .filter((event) => event !== null);

  return [...others.filter((event) => !isGone(event)), ...events];
}

/** The next ones, of which each account has its share, however many another one has. */
function chooseNext(accounts: PlannedReminder[][]): Set<PlannedReminder> {
  const byTime = (a: PlannedReminder, b: PlannedReminder): number => a.at - b.at;
  const coming = accounts.map((reminders) => reminders.filter(({ isComing }) => isComing).sort(byTime));
  const share = Math.floor(MAX_SCHEDULED / (2 * accounts.length));
  const first = coming.flatMap((reminders) => reminders.slice(0, share));
  const others = coming.flatMap((reminders) => reminders.slice(share)).sort(byTime);

  return new Set([...first, ...others.slice(0, MAX_SCHEDULED - first.length)].sort(byTime));
}

import { Injectable, inject } from '@angular/core';
import dayjs from 'dayjs';

import { isRefusal } from '@classes/errors';
import type { CoreEvent, CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoggerProvider } from '@providers/logger';
import type { CoreOfflineItem } from '@providers/offline/item';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';

import {
  type AddonCalendarEventRecord,
  type AddonCalendarFilterRecord,
  byTime,
  isWithin,
  toRecord,
  withForm,
} from '../classes/events';
import { toFormData } from '../classes/form';
import { applyPending } from '../classes/pending';
import { COMPONENT, DEFAULT_NOTIFICATION_TIME } from '../constants';
import type { AddonCalendarAccess, AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';
import {
  AddonCalendarOfflineProvider,
  type AddonCalendarSaveWork,
  type AddonCalendarSent,
  type AddonCalendarWork,
} from './offline';
import { type AddonCalendarReminderRecord, AddonCalendarReminders } from './reminders';
import { AddonCalendarSentEvents } from './sent-events';

const DAY = 86400;
/** So many days before an event the device knows of it, at the latest. */
const AHEAD = 60;
/** No series lasts longer. Where an event does, the months behind are only marked stale. */
const LONG = 730 * DAY;

/** What the site says of the months around two times. */
export interface AddonCalendarMonths {
  from: number;
  to: number;
  events: AddonCalendarServerEvent[];
  /** Why one of the months could not be read. */
  failure?: { reason: unknown };
}

/** What lies between two times. */
export interface AddonCalendarEvents {
  events: AddonCalendarEventRecord[];
  /** Something that the user has changed there is not on the site yet. */
  hasOffline: boolean;
  /** There may be others, in a month that could not be read. */
  isPartial: boolean;
}

/** The events of the calendar, as the site has them and as the user has left them. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarProvider {
  static readonly COMPONENT = COMPONENT;
  static readonly TYPE_COURSE = 'course';
  static readonly TYPE_GROUP = 'group';
  static readonly TYPE_CATEGORY = 'category';
  /** How much a list loads in one step. */
  static readonly DAYS_INTERVAL = 30;
  static readonly DEFAULT_NOTIFICATION_TIME = DEFAULT_NOTIFICATION_TIME;

  static readonly NEW_EVENT_EVENT = 'addon_calendar_new_event' as CoreSiteEvent<{ event: AddonCalendarEventRecord }>;
  static readonly EDIT_EVENT_EVENT = 'addon_calendar_edit_event' as CoreSiteEvent<{ event: AddonCalendarEventRecord }>;
  static readonly NEW_EVENT_DISCARDED_EVENT = 'addon_calendar_new_event_discarded' as CoreSiteEvent<object>;
  static readonly DELETE_EVENT_EVENT = 'addon_calendar_delete_event' as CoreSiteEvent<{
    eventId: number;
    /** False while the site doesn't know of it. */
    sent: boolean;
  }>;
  static readonly UNDELETE_EVENT_EVENT = 'addon_calendar_undelete_event' as CoreSiteEvent<{ eventId: number }>;
  static readonly DEFAULT_NOTIFICATION_TIME_CHANGED = 'addon_calendar_default_time_changed' as CoreSiteEvent<{
    /** In minutes. */
    time: number;
  }>;
  static readonly FILTER_CHANGED = 'addon_calendar_filter_changed' as CoreEvent<AddonCalendarFilterRecord>;

  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly logger = inject(CoreLoggerProvider).getInstance('AddonCalendarProvider');
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly reminders = inject(AddonCalendarReminders);
  private readonly sentEvents = inject(AddonCalendarSentEvents);
  private readonly sites = inject(CoreSitesProvider);
  private lastNewId = 0;
  private remembering: Promise<void> = Promise.resolve();

  constructor() {
    // The user may take work back anywhere, and reminders follow though no page reads the events again.
    inject(CoreEventsProvider).on(
      CoreOfflineQueue.CHANGED,
      ({ component, siteId }) =>
        component === COMPONENT &&
        this.rememberInOrder(async () =>
          this.reminders.learn([], siteId, undefined, await this.offline.getItems(undefined, siteId)),
        ),
    );
  }

  canEditEventsInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_calendar_save_event');
  }

  canDeleteEventsInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_calendar_delete_event');
  }

  /**
   * What lies between two times, in their order, each event once, with what the user has done to them.
   */
  async getEvents(
    from: number,
    to: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCalendarEvents> {
    const months = await this.readMonths(from, to, siteId, preSets);

    return this.joinEvents(months, await this.offline.getItems(undefined, siteId), siteId);
  }

  /** All views read the same months, so they agree, and what one has loaded the others have without a connection. */
  async readMonths(
    from: number,
    to: number,
    siteId: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCalendarMonths> {
    const site = await this.sites.getSite(siteId);
    const answers = await Promise.allSettled(
      monthsBetween(from, to).map((month) => site.read('core_calendar_get_month', month, preSets)),
    );
    const failed = answers.find((answer) => answer.status === 'rejected');
    const known = new Map(
      answers
        .flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.events : []))
        .map((event) => [event.id, event]),
    );

    return { from, to, events: [...known.values()], failure: failed };
  }

  /**
   * The events as the user has left them. The site isn't asked.
   *
   * @param withUnsent With earlier ones that wait to be sent, so that the user finds them.
   */
  async joinEvents(
    { from, to, events: known, failure: failed }: AddonCalendarMonths,
    items: CoreOfflineItem<AddonCalendarWork>[],
    siteId: string,
    withUnsent = false,
  ): Promise<AddonCalendarEvents> {
    const site = await this.sites.getSite(siteId);
    const events = applyPending(known, items);
    this.remember(known, siteId, failed ? undefined : [from, to], items);

    const waiting = new Set(events.filter(({ offline, deleted }) => offline || deleted).map(({ id }) => id));
    const shown = events
      .filter((event) => isWithin(event, from, to) || (withUnsent && event.offline && event.timestart < from))
      .sort(byTime);
    // What the user has just written must not seem lost because the device doesn't know the rest of the month.
    if (failed && !shown.length) {
      throw failed.reason;
    }

    return {
      isPartial: !!failed,
      events: shown.map((event) => this.present(event, site)),
      // An event may have left this time.
      hasOffline: [...shown, ...known].some((event) => waiting.has(event.id) && isWithin(event, from, to)),
    };
  }

  /** An event that the site has, with what the user has changed. */
  async getEvent(
    eventId: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonCalendarEventRecord> {
    const event = await this.readEvent(eventId, siteId, preSets);

    return this.joinEvent(event, await this.offline.getItems(undefined, siteId), siteId);
  }

  /** The same without asking the site. */
  async joinEvent(
    event: AddonCalendarServerEvent,
    items: CoreOfflineItem<AddonCalendarWork>[],
    siteId: string,
  ): Promise<AddonCalendarEventRecord> {
    const site = await this.sites.getSite(siteId);
    const current = applyPending([event], items).find(({ id }) => id === event.id);
    if (current) {
      // Nobody may have opened its month.
      this.remember([event], siteId, undefined, items);
    }

    // The page of one that has just gone closes.
    return this.present(current ?? { ...event, deleted: true }, site);
  }

  /**
   * What the form of an event shows and changes.
   *
   * @param eventId Nothing for a new event. May be the one that the event had before it reached the site.
   * @returns With the id of what the user has written, while the site doesn't have it.
   */
  async getWork(
    eventId: number | undefined,
    siteId: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<{ work: AddonCalendarSaveWork; localId?: number; answer?: AddonCalendarSent }> {
    const waiting = eventId ? await this.offline.getForm(eventId, siteId) : undefined;
    if (waiting && waiting.work.eventid < 0) {
      return waiting;
    }
    // It may have reached the site since.
    const eventid = (eventId && (await this.sentEvents.getRealId(eventId, siteId))) || (await this.newId(siteId));
    const original = eventid > 0 ? await this.readEvent(eventid, siteId, preSets) : undefined;
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    const data = toFormData(original ?? { timestart: 0 });

    return { work: { kind: 'save', eventid, data, timezone, original }, localId: waiting?.localId };
  }

  async getAccess(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonCalendarAccess> {
    return (await this.sites.getSite(siteId)).read('core_calendar_get_access', {}, preSets);
  }

  /** Name of the format in which the user wants to read times. */
  async getTimeFormat(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<string> {
    // Times can be read all the same.
    const access = await this.getAccess(siteId, preSets).catch(() => undefined);

    return `strftimetime${access?.timeformat ?? ''}`;
  }

  async invalidateTimeFormat(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_calendar_get_access');
  }

  async invalidateEvent(eventId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_calendar_get_event', { eventid: eventId });
  }

  /** An event may have stood anywhere before, with others of its series, so all months are read again. */
  async invalidateEvents(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('core_calendar_get_month');
    await site.invalidate('core_calendar_get_event');
  }

  /**
   * Saves what the user has written in an event's form, on the device first.
   *
   * @param eventId Nothing for a new event; below 0 for one that was not on the site when its form was opened.
   * @returns Whether the site has it, and the event as it is now.
   */
  async submitEvent(
    eventId: number | undefined,
    data: AddonCalendarSubmitEventData,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<{ sent: boolean; event: AddonCalendarEventRecord }> {
    const { work, localId } = await this.getWork(eventId, siteId, { lastKnown: true });
    const { eventid: id } = work;

    const answer = await this.offline
      .save({ ...work, data }, { localId: id < 0 ? localId : undefined }, siteId)
      .catch(async (error) => {
        if (!eventId) {
          // The form still has it, and will make another one.
          await this.offline.deleteEvent(id, siteId);
        }
        throw error;
      });

    return { sent: !!answer, event: await this.showSaved({ ...work, data }, answer, siteId) };
  }

  /** An event that was saved just now. Without an answer the site doesn't have it. */
  async showSaved(
    { eventid, original, data }: AddonCalendarSaveWork,
    answer: AddonCalendarSent | undefined,
    siteId: string,
  ): Promise<AddonCalendarEventRecord> {
    const site = await this.sites.getSite(siteId);
    if (answer) {
      return toRecord(answer.events![0], site);
    }

    return { ...toRecord(withForm({ ...original, id: eventid }, data), site), offline: true };
  }

  /**
   * @param all With the others of its series.
   * @returns Whether the site knows of it.
   */
  async deleteEvent(eventId: number, all = false, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    let id = await this.sentEvents.getRealId(eventId, siteId);
    if (id < 0) {
      if (await this.offline.deleteEvent(id, siteId)) {
        return true;
      }
      // It has reached the site in this moment.
      id = await this.sentEvents.getRealId(eventId, siteId);
      if (id < 0) {
        return true;
      }
    }
    const original = await this.getStoredEvent(id, siteId).catch((error) => {
      if (isRefusal(error)) {
        throw error;
      }

      return undefined;
    });

    return !!(await this.offline.save({ kind: 'delete', eventid: id, all, original }, {}, siteId));
  }

  /**
   * A series that was deleted as a whole comes back as a whole.
   *
   * @returns False when the site has deleted it already.
   */
  async undeleteEvent(eventId: number, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    const deletions = await this.offline.getDeletions(await this.getStoredEvent(eventId, siteId), siteId);
    const restored = await Promise.all(deletions.map((deletion) => this.offline.remove(deletion)));

    return restored.length > 0 && !restored.includes(false);
  }

  async getEventReminders(
    eventId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonCalendarReminderRecord[]> {
    await this.remembering;

    return this.reminders.getOf(eventId, siteId);
  }

  /** @param time In seconds; -1 for the usual time before the event. */
  addEventReminder(
    event: { id: number; timestart: number },
    time: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    return this.reminders.add(event, time, siteId);
  }

  deleteEventReminder(id: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    return this.reminders.remove(id, siteId);
  }

  /** In minutes; 0 for never. */
  getDefaultNotificationTime(siteId = this.sites.getCurrentSiteId()): Promise<number> {
    return this.reminders.getDefaultTime(siteId);
  }

  setDefaultNotificationTime(time: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    return this.reminders.setDefaultTime(time, siteId);
  }

  /** With the time that earlier versions kept for the reminder of each. */
  getAllEventsFromLocalDb(siteId: string): Promise<{ id: number; timestart: number; notificationtime?: number }[]> {
    return this.reminders.getEvents(siteId);
  }

  /** Takes what the site has accepted into the months that were stored before, so that they are right offline too. */
  async takeIn(site: CoreSite, work: AddonCalendarWork, { events = [], eventids = [] }: AddonCalendarSent) {
    const gone = new Set([...eventids, ...events.map(({ id }) => id)]);
    const places = [...events, ...(work.original ? [work.original] : [])];
    // What a series has left behind is not among them.
    const reach = places.some(({ repeatid }) => repeatid) ? LONG : 0;
    const months = places.flatMap(({ timestart, timeduration }) =>
      monthsBetween(timestart - DAY - reach, timestart + Math.min(timeduration, LONG) + DAY + reach),
    );

    await Promise.all(
      [...new Map(months.map((month) => [`${month.year} ${month.month}`, month])).values()].map((month) => {
        const [start, end] = timesOf(month);

        return site.amendWsCache('core_calendar_get_month', month, (answer) => {
          answer.events = [
            ...answer.events.filter(({ id }) => !gone.has(id)),
            ...events.filter((event) => isWithin(event, start, end)),
          ].sort(byTime);
        });
      }),
    );
    this.rememberInOrder(() =>
      this.reminders.forget(
        eventids.filter((id) => !events.some((event) => event.id === id)),
        site.getId(),
      ),
    );
    this.remember(events, site.getId());
    await Promise.all(
      events.map((event) =>
        site.amendWsCache('core_calendar_get_event', { eventid: event.id }, (stored) => Object.assign(stored, event)),
      ),
    );
  }

  /**
   * Nobody may have opened the calendar: reminders follow what others have added, moved and deleted all the same, and come
   * back in a browser that was closed.
   */
  async followReminders(siteIds: string[]): Promise<void> {
    await this.reminders.schedule();
    await Promise.allSettled(
      siteIds.map(async (siteId) => {
        const from = dayjs((await this.sites.getSite(siteId)).now()).startOf('day');
        await this.getEvents(from.unix(), from.add(AHEAD, 'day').unix(), siteId, { getFromCache: false });
      }),
    );
  }

  /** Nobody waits until the device knows all reminders. */
  private remember(
    events: AddonCalendarServerEvent[],
    siteId: string,
    span?: [from: number, to: number],
    items: CoreOfflineItem<AddonCalendarWork>[] = [],
  ): void {
    this.rememberInOrder(() => this.reminders.learn(events, siteId, span, items.length ? items : undefined));
  }

  /** One after the other, so that the newest counts. */
  private rememberInOrder(work: () => Promise<void>): void {
    this.remembering = this.remembering
      .then(work)
      .catch((error) => this.logger.error('Events could not be remembered', error));
  }

  private present(event: AddonCalendarServerEvent, site: CoreSite): AddonCalendarEventRecord {
    const { modulename } = event;

    return { ...toRecord(event, site), moduleIcon: modulename && this.modules.getIconSrcForType(modulename) };
  }

  /** As the site had it last, which is what a change is measured by. */
  private async getStoredEvent(eventId: number, siteId: string): Promise<AddonCalendarServerEvent> {
    return (await this.reminders.getEvent(eventId, siteId)) ?? this.readEvent(eventId, siteId, { lastKnown: true });
  }

  /** What was seen in a month is there at once, and without a connection. */
  async readEvent(eventId: number, siteId: string, preSets: CoreSiteWSPreSets): Promise<AddonCalendarServerEvent> {
    const site = await this.sites.getSite(siteId);

    return site.readOrFind(
      'core_calendar_get_event',
      { eventid: eventId },
      preSets,
      async () => (await this.reminders.getEvent(eventId, siteId)) ?? this.offline.getMade(eventId, siteId),
    );
  }

  /** For an event that the site doesn't have yet. */
  async newId(siteId: string): Promise<number> {
    const now = (await this.sites.getSite(siteId)).now();
    this.lastNewId = Math.min(-now, this.lastNewId - 1);

    return this.lastNewId;
  }
}

/** The user's months that lie between two times. */
function monthsBetween(from: number, to: number): { year: number; month: number }[] {
  const months = [];
  for (
    let month = dayjs.unix(from).startOf('month');
    month.unix() < to;
    month = month.add(1, 'month').startOf('month')
  ) {
    months.push({ year: month.year(), month: month.month() + 1 });
  }

  return months;
}

/** What the site's answer for a month covers: every time zone's month. */
function timesOf({ year, month }: { year: number; month: number }): [from: number, to: number] {
  return [Date.UTC(year, month - 1, 1) / 1000 - DAY, Date.UTC(year, month, 1) / 1000 + DAY];
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider, type CoreSyncResult } from '@providers/offline/sync-base';

import { type AddonCalendarEventRecord, toRecord } from '../classes/events';
import { toSubmitData } from '../classes/form';
import type { AddonCalendarSubmitEventData } from '../server';
import { AddonCalendarProvider } from './calendar';
import { AddonCalendarOfflineProvider, type AddonCalendarSent, type AddonCalendarWork } from './offline';
import { AddonCalendarReminders } from './reminders';
import { AddonCalendarSentEvents } from './sent-events';

/** The screen on which something was sent, and the day that it shows. */
export interface AddonCalendarSyncSource {
  source: 'index' | 'day' | 'list' | 'event';
  day?: number;
  month?: number;
  year?: number;
}

export interface AddonCalendarSyncResultRecord extends CoreSyncResult, Partial<AddonCalendarSyncSource> {
  /** Those that were new or changed, as the site has them now. */
  events: AddonCalendarEventRecord[];
  deleted: number[];
}

/** Brings to the site what the user has done with events. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarSyncProvider extends CoreSyncBaseProvider<AddonCalendarWork> {
  static readonly AUTO_SYNCED = 'addon_calendar_auto_synced' as CoreSiteEvent<AddonCalendarSyncResultRecord>;
  static readonly MANUAL_SYNCED = 'addon_calendar_manual_synced' as CoreSiteEvent<AddonCalendarSyncResultRecord>;

  protected readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly reminders = inject(AddonCalendarReminders);
  private readonly sentEvents = inject(AddonCalendarSentEvents);

  /** What the site has taken since somebody was told, by account and event. */
  private readonly taken = new Map<string, Pick<AddonCalendarSyncResultRecord, 'events' | 'deleted'>>();

  /** Sends what waits for a screen, says what the site didn't take, and tells the other screens. */
  async syncFrom(source: AddonCalendarSyncSource, isWanted: boolean, siteId: string): Promise<void> {
    const sending = this.syncEvents(siteId).then((result) => {
      if (result.updated) {
        this.events.trigger(AddonCalendarSyncProvider.MANUAL_SYNCED, { ...result, ...source }, siteId);
      }

      return result;
    });
    await this.tellResult(sending, undefined, isWanted, siteId);
  }

  /** Sends what waits, but for events that are being edited. */
  async syncEvents(siteId = this.sites.getCurrentSiteId()): Promise<AddonCalendarSyncResultRecord> {
    const result: AddonCalendarSyncResultRecord = { updated: false, warnings: [], events: [], deleted: [] };
    const eventIds = new Set((await this.offline.getItems(undefined, siteId)).map(({ syncId }) => Number(syncId)));

    for (const eventId of eventIds) {
      if (!this.syncProvider.isBlocked(this.component, eventId, '', siteId)) {
        const { updated, warnings } = await this.sync(eventId, siteId);
        const { events, deleted } = this.takeResult(eventId, siteId);
        result.updated ||= updated;
        result.warnings.push(...warnings);
        result.events.push(...events);
        result.deleted.push(...deleted);
      }
    }

    return result;
  }

  override autoSynced(eventId: number, siteId: string): void {
    const result = { updated: true, warnings: [], ...this.takeResult(eventId, siteId) };
    this.events.trigger(AddonCalendarSyncProvider.AUTO_SYNCED, result, siteId);
  }

  send(work: AddonCalendarWork, sending: CoreOfflineSending): Promise<AddonCalendarSent> {
    return this.deliver(work, sending, work.eventid);
  }

  /** The site has an older version of it: that event is changed, and no second one made. */
  override sendChange(
    work: AddonCalendarWork,
    { events }: AddonCalendarSent,
    sending: CoreOfflineSending,
  ): Promise<AddonCalendarSent> {
    return this.deliver(work, sending, events?.[0].id ?? work.eventid);
  }

  /** A new event that the user has discarded meanwhile. What was changed or deleted on the site stays so. */
  override async withdraw(
    work: AddonCalendarWork,
    { events }: AddonCalendarSent,
    sending: CoreOfflineSending,
  ): Promise<void> {
    if (work.kind === 'save' && work.eventid < 0) {
      const [original] = events!;
      await this.deliver({ kind: 'delete', eventid: original.id, all: true, original }, sending, original.id);
    }
  }

  override toWork = ({ event }: { event: AddonCalendarSubmitEventData }): Partial<AddonCalendarWork> => ({
    data: event,
  });

  describe(work: AddonCalendarWork): CoreOfflineDescription {
    return work.kind === 'save'
      ? { name: work.data.name, text: work.data.description.text || work.data.name || work.data.location }
      : { name: work.original?.name ?? this.translate.instant('addon.calendar.calendarevent') };
  }

  /** Whether an event has gone with what the site has just taken: that of another one may concern the whole series. */
  isDeletedWith(eventId: number, syncId: number | string, siteId: string): boolean {
    return !!this.taken.get(`${siteId} ${syncId}`)?.deleted.includes(eventId);
  }

  private takeResult(eventId: number, siteId: string): Pick<AddonCalendarSyncResultRecord, 'events' | 'deleted'> {
    const result = this.taken.get(`${siteId} ${eventId}`) ?? { events: [], deleted: [] };
    this.taken.delete(`${siteId} ${eventId}`);

    return result;
  }

  private async deliver(
    work: AddonCalendarWork,
    { site, siteId, write }: CoreOfflineSending,
    eventid: number,
  ): Promise<AddonCalendarSent> {
    try {
      const answer: AddonCalendarSent =
        work.kind === 'delete'
          ? await write('core_calendar_delete_event', { eventid, all: work.all })
          : await write('core_calendar_save_event', {
              ...(eventid > 0 && { eventid }),
              event: toSubmitData(work.data),
              timezone: work.timezone,
            });
      if (work.eventid < 0 && answer.events) {
        const [{ id }] = answer.events;
        await this.sentEvents.add(work.eventid, id, siteId);
        await this.reminders.replaceId(work.eventid, id, siteId);
      }
      if (work.kind === 'delete') {
        await this.offline.forgetForms(answer.eventids!, siteId);
      }
      const { events = [], eventids = [] } = answer;
      this.taken.set(`${siteId} ${work.eventid}`, {
        events: events.map((event) => toRecord(event, site)),
        deleted: eventids.filter((id) => !events.some((event) => event.id === id)),
      });
      await this.calendar.takeIn(site, work, answer);

      return answer;
    } finally {
      // A refusal, too, says that something is other than the user knows.
      await this.calendar.invalidateEvents(siteId);
    }
  }
}

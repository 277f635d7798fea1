import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { toPlainText } from '@providers/utils/html';

import { AddonCalendarProvider } from './calendar';
import { AddonCalendarOfflineProvider, type AddonCalendarSent, type AddonCalendarWork } from './offline';
import { AddonCalendarReminders } from './reminders';
import { AddonCalendarSentEvents } from './sent-events';

/** Brings to the site what the user has done with events. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarSyncProvider extends CoreSyncBaseProvider<AddonCalendarWork> {
  protected readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly reminders = inject(AddonCalendarReminders);
  private readonly sentEvents = inject(AddonCalendarSentEvents);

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
  override async takeBack(
    work: AddonCalendarWork,
    { events }: AddonCalendarSent,
    sending: CoreOfflineSending,
  ): Promise<void> {
    if (work.kind === 'save' && work.eventid < 0) {
      const [original] = events!;
      await this.deliver({ kind: 'delete', eventid: original.id, all: true, original }, sending, original.id);
    }
  }

  describe(work: AddonCalendarWork): CoreOfflineDescription {
    return work.kind === 'save'
      ? { name: toPlainText(work.data.name), text: work.data.description.text || work.data.name }
      : { name: toPlainText(work.original.name) };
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
              event: work.data,
              timezone: work.timezone,
            });
      if (work.eventid < 0 && answer.events) {
        const [{ id }] = answer.events;
        await this.sentEvents.add(work.eventid, id, siteId);
        await this.reminders.replaceId(work.eventid, id, siteId);
      }
      await this.calendar.takeIn(site, work, answer);

      return answer;
    } finally {
      // A refusal, too, says that something is other than the user knows.
      await this.calendar.invalidateEvents(siteId);
    }
  }
}

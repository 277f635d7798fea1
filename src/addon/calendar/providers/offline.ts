import { Injectable, inject } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import { idsOf, isMeant, madeOf } from '../classes/pending';
import { COMPONENT } from '../constants';
import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';
import { AddonCalendarReminders } from './reminders';

export interface AddonCalendarSaveWork {
  kind: 'save';
  /** Below 0 for a new event. */
  eventid: number;
  data: AddonCalendarSubmitEventData;
  /** Where the user was: events of a series keep their time of day there. */
  timezone: string;
  /** The event before the change. */
  original?: AddonCalendarServerEvent;
}

export interface AddonCalendarDeleteWork {
  kind: 'delete';
  eventid: number;
  /** With the others of its series. */
  all: boolean;
  /** Nothing when the device no longer knows more than that there is such an event. */
  original?: AddonCalendarServerEvent;
}

export type AddonCalendarWork = AddonCalendarSaveWork | AddonCalendarDeleteWork;

/** What the site answers to it. */
export interface AddonCalendarSent {
  events?: AddonCalendarServerEvent[];
  eventids?: number[];
}

/** Keeps on the device what the user does with events until the site has it. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarOfflineProvider extends CoreOfflineBaseProvider<
  AddonCalendarWork,
  number,
  AddonCalendarSent
> {
  readonly component = COMPONENT;
  private readonly reminders = inject(AddonCalendarReminders);
  // An event that is being edited waits alone.
  protected syncIdOf = ({ eventid }: AddonCalendarWork): number => eventid;
  // The last version counts; but a change of one event says nothing of a change of its series. New events have no key: the
  // site may have an older version, which is changed then.
  protected override keyOf = (work: AddonCalendarWork): string | undefined =>
    work.kind === 'delete'
      ? `delete ${work.eventid}`
      : work.eventid > 0
        ? `save ${work.eventid} ${work.data.repeateditall ? 'series' : 'event'}`
        : undefined;

  /**
   * Forgets what was done with an event. What is on its way to the site is taken back there.
   *
   * @returns False when the site had some of it before, or all of it.
   */
  async deleteEvent(eventId: number, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    const items = await this.getItems(eventId, siteId);
    let isForgotten = items.length > 0;
    for (const item of items) {
      isForgotten = (await this.remove(item)) && isForgotten;
    }
    if (eventId < 0) {
      await this.reminders.forget([eventId], siteId);
    }

    return isForgotten;
  }

  /** The form of an event that has not been sent: what the user has written there. */
  async getForm(
    eventId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<AddonCalendarSaveWork> | undefined> {
    // Who is correcting an event goes on with that, also once the site has the event.
    const begun = (await this.getDrafts(undefined, siteId)).filter(({ isTaken }) => isTaken);

    return [...begun, ...(await this.getItems(undefined, siteId))]
      .filter(isSave)
      .findLast((item) => item.work.eventid === eventId || idsOf(item).includes(eventId));
  }

  /** An event that the site has made of a new one, also where no screen has read it from there yet. */
  async getMade(eventId: number, siteId: string): Promise<AddonCalendarServerEvent | undefined> {
    const items = await this.getItems(undefined, siteId, -performance.timeOrigin);

    return items.flatMap(madeOf).find(({ id }) => id === eventId);
  }

  /** What deletes an event, perhaps with its series. */
  async getDeletions(
    event: Pick<AddonCalendarServerEvent, 'id' | 'repeatid'>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<AddonCalendarWork>[]> {
    return (await this.getItems(undefined, siteId)).filter(
      ({ work, isRefused }) => !isRefused && work.kind === 'delete' && isMeant(event, work, work.all),
    );
  }

  /** The events are gone, and what the site has refused of their changes has no use any more. */
  async forgetForms(eventIds: number[], siteId: string): Promise<void> {
    for (const item of (await this.getItems(undefined, siteId)).filter(isSave)) {
      if (idsOf(item).every((id) => eventIds.includes(id))) {
        await this.queue.forget(item);
      }
    }
  }
}

export function isSave(item: CoreOfflineItem<AddonCalendarWork>): item is CoreOfflineItem<AddonCalendarSaveWork> {
  return item.work.kind === 'save';
}

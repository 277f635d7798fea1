import type { CoreOfflineItem } from '@providers/offline/item';

import type { AddonCalendarSent, AddonCalendarWork } from '../providers/offline';
import type { AddonCalendarServerEvent } from '../server';
import { addWeeks, moveAlong, withForm } from './events';

export type AddonCalendarPendingEvent = AddonCalendarServerEvent & {
  offline?: boolean;
  refused?: boolean;
  deleted?: boolean;
  /** Without what the user has done, where that has changed it. Null when the site isn't known to have the event. */
  onSite?: AddonCalendarServerEvent | null;
};
/** Something that the user has done, whether the site has refused it, and what it has made of it. */
export type AddonCalendarPendingWork = Pick<
  CoreOfflineItem<AddonCalendarWork>,
  'work' | 'isRefused' | 'isTaken' | 'answer'
>;

/** The site refuses longer series; until it does they must not fill the device. */
const MAX_WEEKS = 104;

/** The site's events as they will be with what the user has done meanwhile, in the order in which it was done. */
export function applyPending(
  events: AddonCalendarServerEvent[],
  pending: AddonCalendarPendingWork[],
): AddonCalendarPendingEvent[] {
  return pending.reduce<AddonCalendarPendingEvent[]>(applyOne, events);
}

/** @param all With the others of the series. */
export function isMeant(
  { id, repeatid }: Pick<AddonCalendarServerEvent, 'id' | 'repeatid'>,
  { eventid, original }: AddonCalendarWork,
  all: boolean,
): boolean {
  return id === eventid || (all && !!repeatid && repeatid === original?.repeatid);
}

type Sent = Pick<AddonCalendarPendingWork, 'work' | 'answer'>;

/** What the site has made of a new event, which it may have by now. */
export function madeOf({ work: { eventid }, answer }: Sent): AddonCalendarServerEvent[] {
  return (eventid < 0 && (answer as AddonCalendarSent | undefined)?.events) || [];
}

/** The ids of the event that a piece of work is about. A series has one for each of its events once the site has it. */
export function idsOf(item: Sent): number[] {
  const made = madeOf(item);

  return made.length ? made.map(({ id }) => id) : [item.work.eventid];
}

function applyOne(
  events: AddonCalendarPendingEvent[],
  { work, isRefused: refused, isTaken, answer }: AddonCalendarPendingWork,
): AddonCalendarPendingEvent[] {
  const { eventid, original } = work;
  if (isTaken) {
    const sent: AddonCalendarSent = answer ?? {};
    const changed = sent.events ?? [];
    const gone = new Set([...(sent.eventids ?? []), ...changed.map(({ id }) => id)]);

    return [...events.filter(({ id }) => !gone.has(id)), ...changed];
  }

  if (work.kind === 'delete') {
    // What the site won't delete still stands there.
    return events.map((event) =>
      !refused && isMeant(event, work, work.all) ? { ...event, deleted: true, onSite: siteVersionOf(event) } : event,
    );
  }

  const { data } = work;
  const ids = idsOf({ work, answer });
  const made = madeOf({ work, answer });
  // A list that was read before the site had it doesn't hold it.
  const findKnown = (week: number) => events.find(({ id }) => id === ids[week]) ?? made[week];
  // The user may have moved it alone before: the site moves the others by what is left.
  const before = findKnown(0) ?? original;
  const others = events
    .filter(({ id }) => !ids.includes(id))
    .map((event) =>
      isMeant(event, work, !!data.repeateditall)
        ? {
            ...withForm(event, data),
            timestart: moveAlong(event.timestart, before!.timestart, data.timestart),
            offline: true,
            refused,
            onSite: siteVersionOf(event),
          }
        : event,
    );
  const changed = {
    ...withForm({ ...original, id: eventid }, data),
    offline: true,
    refused,
  };
  // A series that is new has one id until the site gives each of its events their own.
  const count = eventid < 0 && data.repeat ? Math.min(data.repeats!, MAX_WEEKS) : 1;

  return [
    ...others,
    ...Array.from({ length: count }, (_, week) => {
      const known = findKnown(week);

      return {
        ...changed,
        id: ids[week] ?? eventid,
        timestart: addWeeks(data.timestart, week),
        onSite: known ? siteVersionOf(known) : null,
      };
    }),
  ];
}

export function siteVersionOf(event: AddonCalendarPendingEvent): AddonCalendarServerEvent | null {
  return event.onSite === undefined ? event : event.onSite;
}

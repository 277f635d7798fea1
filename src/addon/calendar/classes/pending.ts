import type { AddonCalendarServerEvent } from '../server';
import type { AddonCalendarWork } from '../providers/offline';
import { addWeeks, moveAlong, withForm } from './events';

export type AddonCalendarPendingEvent = AddonCalendarServerEvent & {
  offline?: boolean;
  refused?: boolean;
  deleted?: boolean;
};
/** Something that the user has done, and whether the site has refused it. */
export type AddonCalendarPendingWork = AddonCalendarWork & { isRefused?: boolean };

/** The site's events as they will be with what the user has done meanwhile, in the order in which it was done. */
export function applyPending(
  events: AddonCalendarServerEvent[],
  pending: AddonCalendarPendingWork[],
): AddonCalendarPendingEvent[] {
  return pending.reduce<AddonCalendarPendingEvent[]>(applyOne, events);
}

function applyOne(events: AddonCalendarPendingEvent[], work: AddonCalendarPendingWork): AddonCalendarPendingEvent[] {
  const { eventid, original, isRefused: refused } = work;
  const isMeant = ({ id, repeatid }: AddonCalendarServerEvent, all: boolean): boolean =>
    id === eventid || (all && !!repeatid && repeatid === original?.repeatid);

  if (work.kind === 'delete') {
    return events.map((event) => (isMeant(event, work.all) ? { ...event, deleted: true } : event));
  }

  const { data } = work;
  const others = events
    .filter(({ id }) => id !== eventid)
    .map((event) =>
      isMeant(event, !!data.repeateditall)
        ? {
            ...withForm(event, data),
            timestart: moveAlong(event.timestart, original!.timestart, data.timestart),
            offline: true,
            refused,
          }
        : event,
    );
  const changed = { ...withForm({ ...original, id: eventid }, data), offline: true, refused };
  // A series that is new has one id until the site gives each of its events their own.
  const count = eventid < 0 && data.repeat ? data.repeats! : 1;

  return [
    ...others,
    ...Array.from({ length: count }, (_, week) => ({ ...changed, timestart: addWeeks(data.timestart, week) })),
  ];
}

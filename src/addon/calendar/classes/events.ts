import dayjs from 'dayjs';

import type { CoreSite } from '@classes/site';

import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';
import { toSubmitData } from './form';

const DAY = 86400;

/** An event as the screens show it. Below 0 its id stands for one that the site doesn't have yet. */
export interface AddonCalendarEventRecord extends AddonCalendarServerEvent {
  /** The event, or its last change, has not reached the site yet. */
  offline?: boolean;
  /** The site didn't take the last change. */
  refused?: boolean;
  /** The user has deleted it, but the site doesn't know yet. */
  deleted?: boolean;
  ispast: boolean;
  /** The type under which it is shown: its texts and its mark are called after it. */
  formattedType: string;
  eventIcon: string;
  /** Picture of the activity that the event belongs to. */
  moduleIcon?: string;
  contextLevel: string;
  contextInstanceId: number;

  /** When it is, as a list writes it. */
  formattedtime?: string;
}

/** Which events a screen shows: of one course, and all types but those that are false. */
export interface AddonCalendarFilterRecord {
  filtered: boolean;
  courseId?: string;
  /** The category that the course stands in. */
  categoryId?: string;
  [type: string]: boolean | string | undefined;
}

/** The types that have a look and a switch of their own, with their icons. */
export const EVENT_ICONS: Record<string, string> = {
  site: 'fa-globe',
  category: 'fa-cubes',
  course: 'fa-graduation-cap',
  group: 'fa-group',
  user: 'fa-user',
  due: 'fa-calendar-check-o',
};

export function newFilter(): AddonCalendarFilterRecord {
  return { filtered: false, ...Object.fromEntries(Object.keys(EVENT_ICONS).map((type) => [type, true])) };
}

/** Adds what the screens need. What depends on the time is worked out anew each time: the answer may be old. */
export function toRecord(
  { course, courseid = course?.id, ...event }: AddonCalendarServerEvent,
  site: Pick<CoreSite, 'getSiteHomeId' | 'now'>,
): AddonCalendarEventRecord {
  const { eventtype, modulename, categoryid, timestart, timeduration } = event;
  // What belongs to the site home is for everybody, and of no course.
  const isInCourse = !!courseid && Number(courseid) !== site.getSiteHomeId();
  const formattedType = eventtype in EVENT_ICONS ? eventtype : modulename ? 'due' : 'site';

  return {
    ...event,
    ...(isInCourse && { courseid, course }),
    formattedType,
    eventIcon: EVENT_ICONS[formattedType],
    ispast: timestart + timeduration < site.now() / 1000,
    ...(isInCourse
      ? { contextLevel: 'course', contextInstanceId: courseid }
      : categoryid
        ? { contextLevel: 'coursecat', contextInstanceId: categoryid }
        : { contextLevel: 'system', contextInstanceId: 0 }),
  };
}

/** In seconds. Events of whole days end with a day, also where the clocks change and it has 23 or 25 hours. */
export function endOf({
  timestart,
  timeduration,
}: Pick<AddonCalendarServerEvent, 'timestart' | 'timeduration'>): number {
  const start = dayjs.unix(timestart);
  const days = timeduration / DAY;

  return days && Number.isInteger(days) && start.isSame(start.startOf('day'))
    ? start.add(days, 'day').startOf('day').unix()
    : timestart + timeduration;
}

/** Whether something of the event lies in a time that ends before `to`. One that ends at midnight is over by then. */
export function isWithin(
  event: Pick<AddonCalendarServerEvent, 'timestart' | 'timeduration'>,
  from: number,
  to: number,
): boolean {
  return event.timestart < to && (event.timestart >= from || endOf(event) > from);
}

export function byTime(a: AddonCalendarServerEvent, b: AddonCalendarServerEvent): number {
  return a.timestart - b.timestart || a.id - b.id;
}

export function durationOf(data: AddonCalendarSubmitEventData): number {
  switch (data.duration) {
    case 1:
      return Math.max(0, data.timedurationuntil! - data.timestart);
    case 2:
      return data.timedurationminutes! * 60;
    default:
      return 0;
  }
}

/** How an event looks with what the user has written in its form. */
export function withForm(
  event: Partial<AddonCalendarServerEvent> & { id: number },
  form: AddonCalendarSubmitEventData,
): AddonCalendarServerEvent {
  const data = toSubmitData(form);
  const courseid = data.eventtype === 'group' ? data.groupcourseid : data.courseid;

  return {
    // Whoever has made an event may change it.
    canedit: true,
    candelete: true,
    eventcount: 1,
    ...event,
    name: data.name,
    description: data.description.text,
    location: data.location,
    eventtype: data.eventtype,
    timestart: data.timestart,
    timeduration: durationOf(data),
    courseid,
    groupid: data.groupid,
    categoryid: data.categoryid,
    // The names are those of the old ones.
    course: event.course?.id === courseid ? event.course : undefined,
    groupname: event.groupid === data.groupid ? event.groupname : undefined,
    category: event.category?.id === data.categoryid ? event.category : undefined,
  };
}

/** The same time of day so many weeks later, also when the clocks have changed between. */
export function addWeeks(time: number, weeks: number): number {
  return dayjs.unix(time).add(weeks, 'week').unix();
}

/**
 * Moves an event of a series, which has one a week, as another one of it was moved: by whole days, and to the same time of
 * day. What the site has moved already, though its answer was lost, stays.
 */
export function moveAlong(time: number, from: number, to: number): number {
  const [start, wanted] = [dayjs.unix(time), dayjs.unix(to)];
  const placeOf = (date: dayjs.Dayjs): string => date.format('d HH:mm');
  if (placeOf(start) === placeOf(wanted) && placeOf(dayjs.unix(from)) !== placeOf(wanted)) {
    return time;
  }
  const days = Math.round(wanted.startOf('day').diff(dayjs.unix(from).startOf('day'), 'day', true));

  return start.add(days, 'day').hour(wanted.hour()).minute(wanted.minute()).second(wanted.second()).unix();
}

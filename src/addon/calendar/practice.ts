import dayjs from 'dayjs';
import timezone from 'dayjs/plugin/timezone.js';
import utc from 'dayjs/plugin/utc.js';

import { type PracticeContext, PracticeError, definePractice, may } from '@site/practice';
import type { PracticeCourse, PracticeGroup, PracticeWorld } from '@site/world';

import { toFormData, toSubmitData } from './classes/form';
import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from './server';

dayjs.extend(utc);
dayjs.extend(timezone);

const DAY = 86400;
const MAX_REPEATS = 100;
const WALL = 'YYYY-MM-DDTHH:mm:ss';

type PracticeEvent = Pick<
  AddonCalendarServerEvent,
  'id' | 'name' | 'description' | 'location' | 'eventtype' | 'timestart' | 'timeduration' | 'repeatid'
> & { userid: number; courseid?: number; groupid?: number; categoryid?: number };

const calendars = new WeakMap<PracticeWorld, PracticeEvent[]>();

/** The events of a site. Tests may add some. */
export function calendarOf(world: PracticeWorld): PracticeEvent[] {
  if (!calendars.has(world)) {
    calendars.set(world, []);
  }

  return calendars.get(world)!;
}

export function addEvent(
  world: PracticeWorld,
  username: string,
  event: Partial<PracticeEvent> & Pick<PracticeEvent, 'name' | 'timestart'>,
): PracticeEvent {
  const added = {
    id: world.nextId(),
    userid: world.getUser(username)!.id,
    description: '',
    location: '',
    eventtype: 'user',
    timeduration: 0,
    ...event,
  };
  calendarOf(world).push(added);

  return added;
}

/** The same time of day so many days later, or another time of that day, also when the clocks have changed between. */
function moveDays(time: number, days: number, zone: string, clock = time): number {
  const day = dayjs.unix(time).tz(zone).format('YYYY-MM-DD');
  const wall = dayjs.utc(`${day}T${dayjs.unix(clock).tz(zone).format('HH:mm:ss')}Z`).add(days, 'day');

  return dayjs.tz(wall.format(WALL), zone).unix();
}

function daysBetween(from: number, to: number, zone: string): number {
  const dayOf = (time: number) => dayjs.utc(dayjs.unix(time).tz(zone).format('YYYY-MM-DD'));

  return dayOf(to).diff(dayOf(from), 'day');
}

function findGroup(world: PracticeWorld, groupId?: number): { course?: PracticeCourse; group?: PracticeGroup } {
  const course = world.courses.find(({ groups }) => groups.some(({ id }) => id === groupId));

  return { course, group: course?.groups.find(({ id }) => id === groupId) };
}

/** Whether the user has a right to what is for a course or a group of it. */
function mayInCourse(right: string, event: Pick<PracticeEvent, 'courseid' | 'groupid'>, context: PracticeContext) {
  const { world, user } = context;
  const { course, group } = event.groupid
    ? findGroup(world, event.groupid)
    : { course: world.getCourse(event.courseid!), group: undefined };

  return (
    !!course &&
    (course.visible || may('core:viewhidden', { course }, context)) &&
    may(right, { course }, context) &&
    (!group || group.members.has(user.id) || may('core:allgroups', { course }, context))
  );
}

function maySee(event: PracticeEvent, context: PracticeContext): boolean {
  switch (event.eventtype) {
    case 'user':
      return event.userid === context.user.id;
    case 'course':
    case 'group':
      return mayInCourse('calendar:see', event, context);
    default:
      return true;
  }
}

function mayChange(
  event: Pick<PracticeEvent, 'eventtype' | 'userid' | 'courseid' | 'groupid'>,
  context: PracticeContext,
): boolean {
  switch (event.eventtype) {
    case 'user':
      return event.userid === context.user.id;
    case 'course':
    case 'group':
      return mayInCourse('calendar:manage', event, context);
    default:
      return !!context.user.isAdmin;
  }
}

function show(event: PracticeEvent, context: PracticeContext): AddonCalendarServerEvent {
  const { site, world } = context;
  const { userid: _userid, ...shown } = event;
  const { course: courseOfGroup, group } = findGroup(world, event.groupid);
  const course = courseOfGroup ?? world.getCourse(event.courseid ?? 0);
  const category = world.categories.find(({ id }) => id === event.categoryid);
  const canChange = mayChange(event, context);

  return {
    ...shown,
    ...(course && { courseid: course.id, course: toLink(course.id, course.fullname, site) }),
    ...(group && { groupname: group.name }),
    ...(category && { category: { id: category.id, name: category.name } }),
    eventcount: seriesOf(event, world).length,
    canedit: canChange,
    candelete: canChange,
  };
}

function toLink(id: number, fullname: string, site: PracticeContext['site']) {
  return { id, fullname, url: `${site.url}/course?id=${id}` };
}

function seriesOf({ id, repeatid }: PracticeEvent, world: PracticeWorld): PracticeEvent[] {
  return calendarOf(world).filter((event) => event.id === id || (!!repeatid && event.repeatid === repeatid));
}

/** What the activities of the user's courses ask for. */
async function getDeadlines({ site, user }: PracticeContext): Promise<AddonCalendarServerEvent[]> {
  const { events } = await site.callAs(user.username, 'core_calendar_get_action_events', {
    daysback: 3650,
    limitnum: 1000,
  });

  return events.map(({ id, name, url, timesort, modulename, course }) => ({
    id,
    name,
    url,
    modulename,
    description: '',
    location: '',
    eventtype: 'due',
    timestart: timesort,
    timeduration: 0,
    courseid: course.id,
    course: toLink(course.id, course.fullnamedisplay, site),
    eventcount: 1,
    canedit: false,
    candelete: false,
  }));
}

function findEvent(eventId: number, context: PracticeContext): PracticeEvent {
  const event = calendarOf(context.world).find(({ id }) => id === Number(eventId));
  if (!event || !maySee(event, context)) {
    throw new PracticeError('invalidevent', 'This event is no longer there.');
  }

  return event;
}

/** Direct calls may hold anything, so what the form would not let through is refused here too. */
function readForm(data: AddonCalendarSubmitEventData, context: PracticeContext): Omit<PracticeEvent, 'id'> {
  const { eventtype, timestart, duration } = data;
  const timeduration =
    duration === 1 ? data.timedurationuntil! - timestart : duration === 2 ? data.timedurationminutes! * 60 : 0;
  if (!data.name?.trim() || !Number.isInteger(timestart)) {
    throw new PracticeError('invalidparameter', 'An event needs a name and a time.');
  }
  if (!(timeduration >= 0)) {
    throw new PracticeError('invalidtimedurationuntil', 'The event ends before it begins.');
  }
  if (data.repeat && !(data.repeats! >= 1 && data.repeats! <= MAX_REPEATS)) {
    throw new PracticeError('invalidrepeats', `An event can be repeated ${MAX_REPEATS} times at most.`);
  }
  const { course } = findGroup(context.world, data.groupid);
  const event = {
    userid: context.user.id,
    name: data.name,
    description: data.description?.text ?? '',
    location: data.location ?? '',
    eventtype,
    timestart,
    timeduration,
    courseid: eventtype === 'course' ? data.courseid : eventtype === 'group' ? course?.id : undefined,
    groupid: eventtype === 'group' ? data.groupid : undefined,
    categoryid: eventtype === 'category' ? data.categoryid : undefined,
  };
  const isKnown =
    ['user', 'course', 'site'].includes(eventtype) ||
    (eventtype === 'group' && !!course) ||
    (eventtype === 'category' && context.world.categories.some(({ id }) => id === data.categoryid));
  if (!isKnown || !mayChange(event, context)) {
    throw new PracticeError('nopermissions', 'You may not add such an event.');
  }

  return event;
}

/** @param firstId The id of the first event, where it has one already. */
function addSeries(
  event: Omit<PracticeEvent, 'id'>,
  { repeat, repeats }: AddonCalendarSubmitEventData,
  zone: string,
  { world }: PracticeContext,
  firstId = world.nextId(),
): PracticeEvent[] {
  const count = repeat ? repeats! : 1;
  const repeatid = count > 1 ? world.nextId() : undefined;
  const added = Array.from({ length: count }, (_, week) => ({
    ...event,
    id: week ? world.nextId() : firstId,
    repeatid,
    timestart: moveDays(event.timestart, week * 7, zone),
  }));
  calendarOf(world).push(...added);

  return added;
}

/** The event in the way in which the caller has described it: a length in minutes is also a time at which it ends. */
function describeLike(
  { duration, repeat }: AddonCalendarSubmitEventData,
  event: PracticeEvent,
  context: PracticeContext,
): AddonCalendarSubmitEventData {
  const { repeatid, repeateditall, ...data } = toFormData(show(event, context));

  return toSubmitData({
    ...data,
    ...(duration === 2 && event.timeduration && { duration, timedurationminutes: event.timeduration / 60 }),
    ...(repeat ? { repeat, repeats: seriesOf(event, context.world).length } : { repeatid, repeateditall }),
  });
}

function removeEvents(world: PracticeWorld, eventIds: number[]): void {
  calendars.set(
    world,
    calendarOf(world).filter(({ id }) => !eventIds.includes(id)),
  );
}

export default definePractice({
  rights: {
    'calendar:see': ['student', 'assistant', 'teacher'],
    'calendar:manage': ['teacher'],
  },

  current: {
    core_calendar_save_event: ({ eventid }, context) =>
      eventid ? { event: describeLike(context.original.event, findEvent(eventid, context), context) } : {},
  },

  functions: {
    core_calendar_get_month: async ({ year, month }, context) => {
      const from = Date.UTC(year, month - 1, 1) / 1000 - DAY;
      const to = Date.UTC(year, month, 1) / 1000 + DAY;
      const own = calendarOf(context.world)
        .filter((event) => maySee(event, context))
        .map((event) => show(event, context));

      return {
        events: [...own, ...(await getDeadlines(context))]
          .filter(({ timestart, timeduration }) => timestart < to && timestart + timeduration >= from)
          .sort((a, b) => a.timestart - b.timestart || a.id - b.id),
      };
    },

    core_calendar_get_event: async ({ eventid }, context) =>
      (await getDeadlines(context)).find(({ id }) => id === eventid) ?? show(findEvent(eventid, context), context),

    core_calendar_get_access: (_params, context) => {
      const { world, user } = context;
      const courses = world.courses
        .filter(({ id }) => id !== world.siteCourseId && mayInCourse('calendar:manage', { courseid: id }, context))
        .map(({ id, fullname }) => ({ id, fullname }));

      return {
        types: ['user', ...(courses.length ? ['course', 'group'] : []), ...(user.isAdmin ? ['category', 'site'] : [])],
        courses,
        categories: user.isAdmin ? world.categories.map(({ id, name }) => ({ id, name })) : [],
      };
    },

    core_calendar_save_event: ({ eventid, event: data, timezone: zone }, context) => {
      const { world } = context;
      const wanted = readForm(data, context);

      if (!eventid) {
        const added = addSeries(wanted, data, zone, context);

        return { events: added.map((event) => show(event, context)) };
      }

      const event = findEvent(eventid, context);
      if (!mayChange(event, context)) {
        throw new PracticeError('nopermissions', 'You may not change this event.');
      }
      if (data.repeat) {
        const eventids = seriesOf(event, world).map(({ id }) => id);
        removeEvents(world, eventids);
        const added = addSeries({ ...wanted, userid: event.userid }, data, zone, context, event.id);

        return { events: added.map((changed) => show(changed, context)), eventids };
      }
      const days = daysBetween(event.timestart, wanted.timestart, zone);
      const others = data.repeateditall ? seriesOf(event, world).filter(({ id }) => id !== event.id) : [];
      others.forEach((other) =>
        Object.assign(other, wanted, {
          userid: other.userid,
          timestart: moveDays(other.timestart, days, zone, wanted.timestart),
        }),
      );
      Object.assign(event, wanted, { userid: event.userid });

      return { events: [event, ...others].map((changed) => show(changed, context)) };
    },

    core_calendar_delete_event: ({ eventid, all }, context) => {
      const { world } = context;
      const event = calendarOf(world).find(({ id }) => id === eventid);
      if (!event) {
        return { eventids: [eventid] };
      }
      if (!maySee(event, context) || !mayChange(event, context)) {
        throw new PracticeError('nopermissions', 'You may not delete this event.');
      }
      const eventids = (all ? seriesOf(event, world) : [event]).map(({ id }) => id);
      removeEvents(world, eventids);

      return { eventids };
    },
  },

  content: (world) => {
    const course = world.addCourse({
      fullname: 'Orchestra',
      groups: { Strings: ['mina', 'ada'], Winds: ['omar'] },
    });
    world.addModule(course.id, 1, {
      modname: 'url',
      name: 'All our dates',
      data: { externalurl: `@@SITE@@/calendar?view=list&course=${course.id}` },
    });
    const [strings, winds] = course.groups;
    const at = (days: number, hour: number): number => dayjs().startOf('day').add(days, 'day').hour(hour).unix();
    const inCourse = { eventtype: 'course', courseid: course.id };

    addEvent(world, 'ada', {
      ...inCourse,
      name: 'Rehearsal',
      location: 'Great hall',
      timestart: at(0, 18),
      timeduration: 7200,
    });
    addEvent(world, 'ada', {
      ...inCourse,
      name: 'Concert tour',
      description: '<p>Bring your <b>passport</b> and your instrument.</p>',
      location: 'Trieste',
      timestart: at(5, 9),
      timeduration: 3 * DAY,
    });
    addEvent(world, 'ada', { name: 'Tune the violins', eventtype: 'group', groupid: strings.id, timestart: at(1, 17) });
    addEvent(world, 'ada', {
      name: 'Breathing exercises',
      eventtype: 'group',
      groupid: winds.id,
      timestart: at(1, 17),
    });
    addEvent(world, 'admin', { name: 'تدريب الجوقة', eventtype: 'category', categoryid: 1, timestart: at(2, 10) });
    addEvent(world, 'admin', {
      name: 'Open day',
      eventtype: 'site',
      courseid: world.siteCourseId,
      timestart: at(3, 8),
      timeduration: 36000,
    });
    addEvent(world, 'mina', { name: 'Dentist', timestart: at(-1, 8), timeduration: 1800 });
    addEvent(world, 'mina', { name: '<img src=x onerror=alert(1)>Lunch with Omar', timestart: at(0, 12) });

    // A month that nobody could read as a whole, with one day that is worse.
    for (let number = 1; number <= 1000; number++) {
      const date = dayjs().startOf('month').add(1, 'month');
      const day = number <= 50 ? 14 : number % date.daysInMonth();
      const timestart = date
        .add(day, 'day')
        .hour(8 + (number % 12))
        .unix();
      addEvent(world, 'lea', { name: `Task ${number}`, timestart });
    }

    const repeatid = world.nextId();
    for (let week = 0; week < 30; week++) {
      addEvent(world, 'ada', {
        ...inCourse,
        name: 'Theory',
        repeatid,
        timestart: at(week * 7 + 2, 14),
        timeduration: 5400,
      });
    }
  },
});

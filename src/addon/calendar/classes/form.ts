import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';

/** What stands in an event's form. Times are those of a date-time field, choices are numbers or nothing. */
export interface AddonCalendarForm {
  name: string;
  timestart: string;
  eventtype: string;
  categoryid: number | null;
  courseid: number | null;
  groupcourseid: number | null;
  groupid: number | null;
  description: string;
  location: string;
  duration: 0 | 1 | 2;
  timedurationuntil: string;
  timedurationminutes: string | number;
  repeat: boolean;
  repeats: string | number;
  repeateditall: 0 | 1;
}

/** Times in seconds become what a date-time field holds, and back. */
export interface AddonCalendarTimes {
  toDatetimeFormat(time?: number): string;
  convertToTimestamp(value: string): number;
}

/** @param data What the user has written in the form before, while the site doesn't have it. */
export function formOfEvent(
  event: AddonCalendarServerEvent,
  times: AddonCalendarTimes,
  data?: AddonCalendarSubmitEventData,
): AddonCalendarForm {
  const { eventtype, timestart, timeduration, courseid = null, groupid = null, categoryid = null } = event;

  return {
    name: event.name,
    timestart: times.toDatetimeFormat(timestart * 1000),
    eventtype,
    categoryid,
    courseid: eventtype === 'course' ? courseid : null,
    groupcourseid: eventtype === 'group' ? courseid : null,
    groupid,
    description: event.description,
    location: event.location,
    duration: data?.duration ?? (timeduration ? 1 : 0),
    timedurationuntil: times.toDatetimeFormat((timestart + timeduration) * 1000),
    timedurationminutes: data?.timedurationminutes ?? '',
    repeat: !!data?.repeat,
    repeats: data?.repeats ?? '1',
    repeateditall: data?.repeateditall ?? 1,
  };
}

/** The translation key of what is wrong in a form; nothing when it can be sent. */
export function problemOf(form: AddonCalendarForm, times: AddonCalendarTimes): string | undefined {
  const { eventtype, duration } = form;
  const rules: [isBroken: boolean, key: string][] = [
    [eventtype === 'course' && !form.courseid, 'core.selectacourse'],
    [eventtype === 'group' && !form.groupcourseid, 'core.selectacourse'],
    [eventtype === 'group' && !form.groupid, 'core.selectagroup'],
    [eventtype === 'category' && !form.categoryid, 'core.selectacategory'],
    [
      // The field may be empty.
      duration === 1 && !(times.convertToTimestamp(form.timestart) <= times.convertToTimestamp(form.timedurationuntil)),
      'addon.calendar.invalidtimedurationuntil',
    ],
    [
      duration === 2 && !(parseInt(String(form.timedurationminutes), 10) >= 1),
      'addon.calendar.invalidtimedurationminutes',
    ],
    [form.repeat && !(Number(form.repeats) >= 1), 'addon.calendar.invalidrepeats'],
  ];

  return rules.find(([isBroken]) => isBroken)?.[1];
}

/** Only what belongs to the choices that were made: hidden fields may hold something else. */
export function toSubmitData(
  form: AddonCalendarForm,
  times: AddonCalendarTimes,
  repeatid?: number,
): AddonCalendarSubmitEventData {
  const { eventtype, duration, repeat } = form;

  return {
    name: form.name,
    eventtype,
    timestart: times.convertToTimestamp(form.timestart),
    description: { text: form.description, format: 1 },
    location: form.location,
    duration,
    repeat,
    ...(eventtype === 'course' && { courseid: form.courseid! }),
    ...(eventtype === 'group' && { groupcourseid: form.groupcourseid!, groupid: form.groupid! }),
    ...(eventtype === 'category' && { categoryid: form.categoryid! }),
    ...(duration === 1 && { timedurationuntil: times.convertToTimestamp(form.timedurationuntil) }),
    ...(duration === 2 && { timedurationminutes: Number(form.timedurationminutes) }),
    ...(repeat && { repeats: Number(form.repeats) }),
    ...(repeatid && { repeatid, repeateditall: form.repeateditall }),
  };
}

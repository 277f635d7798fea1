import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';

/** What the form of an event shows. Fields that are hidden hold something, too. */
export function toFormData(
  event: Partial<AddonCalendarServerEvent> & { timestart: number },
): AddonCalendarSubmitEventData {
  const { eventtype = '', timestart, timeduration = 0, course, courseid = course?.id, repeatid } = event;

  return {
    name: event.name ?? '',
    eventtype,
    timestart,
    description: { text: event.description ?? '', format: 1 },
    location: event.location ?? '',
    courseid: eventtype === 'course' ? courseid : undefined,
    groupcourseid: eventtype === 'group' ? courseid : undefined,
    groupid: event.groupid,
    categoryid: event.categoryid,
    duration: timeduration ? 1 : 0,
    timedurationuntil: timestart + timeduration,
    repeat: false,
    repeats: 1,
    ...(repeatid && { repeatid, repeateditall: 1 }),
  };
}

/** Translation keys of what is wrong in a form, by field. */
export function problemsOf(data: AddonCalendarSubmitEventData): Record<string, string | false> {
  const { eventtype, duration, timestart, timedurationuntil, timedurationminutes, repeat, repeats } = data;
  const isGroup = eventtype === 'group';

  return {
    name: !data.name.trim() && 'core.required',
    timestart: !timestart && 'core.required',
    eventtype: !eventtype && 'core.required',
    courseid: eventtype === 'course' && !data.courseid && 'core.selectacourse',
    groupcourseid: isGroup && !data.groupcourseid && 'core.selectacourse',
    groupid: isGroup && !!data.groupcourseid && !data.groupid && 'core.selectagroup',
    categoryid: eventtype === 'category' && !data.categoryid && 'core.selectacategory',
    timedurationuntil:
      duration === 1 && !(timestart <= (timedurationuntil ?? 0)) && 'addon.calendar.invalidtimedurationuntil',
    timedurationminutes:
      duration === 2 && !(Math.floor(timedurationminutes ?? 0) >= 1) && 'addon.calendar.invalidtimedurationminutes',
    repeats: repeat && !((repeats ?? 0) >= 1) && 'addon.calendar.invalidrepeats',
  };
}

/** Only what belongs to the choices that were made. */
export function toSubmitData(data: AddonCalendarSubmitEventData): AddonCalendarSubmitEventData {
  const { eventtype, duration, repeat, repeatid } = data;
  const { courseid, groupcourseid, groupid, categoryid, timedurationuntil, timedurationminutes, ...rest } = data;
  const { repeats, repeateditall, ...always } = rest;

  return {
    ...always,
    ...(eventtype === 'course' && { courseid }),
    ...(eventtype === 'group' && { groupcourseid, groupid }),
    ...(eventtype === 'category' && { categoryid }),
    ...(duration === 1 && { timedurationuntil }),
    ...(duration === 2 && { timedurationminutes: Math.floor(timedurationminutes!) }),
    ...(repeat && { repeats: Math.floor(repeats!) }),
    ...(repeatid && { repeateditall }),
  };
}

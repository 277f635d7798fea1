import { expect, test } from 'vitest';

import type { AddonCalendarServerEvent, AddonCalendarSubmitEventData } from '../server';
import { withForm } from './events';
import { problemsOf, toFormData, toSubmitData } from './form';

const event = {
  id: 1,
  name: 'Choir',
  description: '',
  location: '',
  eventtype: 'group',
  courseid: 7,
  groupid: 8,
  timestart: 1900000000,
  timeduration: 3600,
  repeatid: 3,
} as AddonCalendarServerEvent;
const problemOf = (data: AddonCalendarSubmitEventData) => Object.values(problemsOf(data)).find((problem) => problem);

test('a form that nobody has changed says what the event is, and nothing of fields that are hidden', () => {
  const data = { ...toFormData(event), courseid: 99, timedurationminutes: 5 };
  expect(problemOf(data)).toBeUndefined();
  expect(toSubmitData(data)).toEqual({
    name: 'Choir',
    eventtype: 'group',
    timestart: 1900000000,
    description: { text: '', format: 1 },
    location: '',
    duration: 1,
    repeat: false,
    groupcourseid: 7,
    groupid: 8,
    timedurationuntil: 1900003600,
    repeatid: 3,
    repeateditall: 1,
  });
});

test.each<[Partial<AddonCalendarSubmitEventData>, string | undefined]>([
  [{ name: ' ' }, 'core.required'],
  [{ eventtype: 'course' }, 'core.selectacourse'],
  [{ groupcourseid: undefined, groupid: undefined }, 'core.selectacourse'],
  [{ groupid: undefined }, 'core.selectagroup'],
  [{ eventtype: 'category' }, 'core.selectacategory'],
  [{ timedurationuntil: 1900000000 }, undefined],
  [{ timedurationuntil: 1899999940 }, 'addon.calendar.invalidtimedurationuntil'],
  [{ timedurationuntil: undefined }, 'addon.calendar.invalidtimedurationuntil'],
  [{ duration: 2, timedurationminutes: undefined }, 'addon.calendar.invalidtimedurationminutes'],
  [{ duration: 2, timedurationminutes: -5 }, 'addon.calendar.invalidtimedurationminutes'],
  [{ duration: 2, timedurationminutes: 1.5 }, undefined],
  [{ repeat: true, repeats: undefined }, 'addon.calendar.invalidrepeats'],
])('%o: %s', (change, problem) => {
  expect(problemOf({ ...toFormData(event), ...change })).toBe(problem);
});

test('an event that leaves its course and group leaves their names, too', () => {
  const named = { ...event, course: { id: 7, fullname: 'Orchestra', url: '' }, groupname: 'Strings' };
  const data = toFormData(named);
  // Some sites name the course only by its link.
  expect(toFormData({ ...named, courseid: undefined })).toEqual(data);
  expect(withForm(named, data)).toMatchObject({ course: named.course, groupname: 'Strings' });
  const own = withForm(named, { ...data, eventtype: 'user' });
  expect([own.course, own.groupname, own.courseid]).toEqual([undefined, undefined, undefined]);
});

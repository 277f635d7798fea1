import dayjs from 'dayjs';
import { expect, test } from 'vitest';

import type { AddonCalendarServerEvent } from '../server';
import { withForm } from './events';
import { type AddonCalendarForm, formOfEvent, problemOf, toSubmitData } from './form';

const times = {
  toDatetimeFormat: (time?: number) => dayjs(time).format('YYYY-MM-DDTHH:mm:ss'),
  convertToTimestamp: (value: string) => dayjs(value).unix(),
};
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
} as AddonCalendarServerEvent;

test('a form that nobody has changed says what the event is, and nothing of fields that are hidden', () => {
  const form = { ...formOfEvent(event, times), courseid: 99, timedurationminutes: 5 };
  expect(problemOf(form, times)).toBeUndefined();
  expect(toSubmitData(form, times, 3)).toEqual({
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

test.each<[Partial<AddonCalendarForm>, string | undefined]>([
  [{ eventtype: 'course' }, 'core.selectacourse'],
  [{ groupcourseid: null, groupid: null }, 'core.selectacourse'],
  [{ groupid: null }, 'core.selectagroup'],
  [{ eventtype: 'category' }, 'core.selectacategory'],
  [{ timedurationuntil: times.toDatetimeFormat(1900000000000) }, undefined],
  [{ timedurationuntil: times.toDatetimeFormat(1899999940000) }, 'addon.calendar.invalidtimedurationuntil'],
  [{ timedurationuntil: '' }, 'addon.calendar.invalidtimedurationuntil'],
  [{ duration: 2, timedurationminutes: '' }, 'addon.calendar.invalidtimedurationminutes'],
  [{ duration: 2, timedurationminutes: '-5' }, 'addon.calendar.invalidtimedurationminutes'],
  [{ duration: 2, timedurationminutes: '1.5' }, undefined],
  [{ repeat: true, repeats: '' }, 'addon.calendar.invalidrepeats'],
])('%o: %s', (change, problem) => {
  expect(problemOf({ ...formOfEvent(event, times), ...change }, times)).toBe(problem);
});

test('an event that leaves its course and group leaves their names, too', () => {
  const named = { ...event, course: { id: 7, fullname: 'Orchestra', url: '' }, groupname: 'Strings' };
  const data = toSubmitData(formOfEvent(named, times), times);
  expect(withForm(named, data)).toMatchObject({ course: named.course, groupname: 'Strings' });
  const own = withForm(named, { ...data, eventtype: 'user', groupcourseid: undefined, groupid: undefined });
  expect([own.course, own.groupname]).toEqual([undefined, undefined]);
});

import { expect, test, vi } from 'vitest';
import dayjs from 'dayjs';

import { type AddonCalendarEventRecord, toRecord } from './events';
import { dayNamesOf, weekRuleOf, weeksOf } from './month';

vi.stubEnv('TZ', 'Europe/Berlin');

function event(name: string, start: string, end = start): AddonCalendarEventRecord {
  const timestart = dayjs(start).unix();

  return toRecord({ name, eventtype: 'user', timestart, timeduration: dayjs(end).unix() - timestart } as never, 0);
}

test.each([
  ['de-DE', 'Montag', 5, 0],
  ['en-US', 'Sunday', 6, 6],
])('a month in %s begins its weeks with %s', (locale, name, before, after) => {
  const weeks = weeksOf(2030, 6, [], locale);
  expect(dayNamesOf(locale, weekRuleOf(locale))[0].fullname).toBe(name);
  expect([weeks[0].prepadding.length, weeks.at(-1)!.postpadding.length]).toEqual([before, after]);
});

test('events stand on each of their days, also where the clocks change, and today is today', () => {
  const events = [
    event('night', '2030-03-30 23:00', '2030-03-31 00:00'),
    event('change', '2030-03-30 12:00', '2030-04-01 00:00'),
    event('late', '2030-03-31 23:30'),
  ];
  const days = weeksOf(2030, 3, events, 'de-DE', undefined, dayjs('2030-03-31 23:59')).flatMap((week) => week.days);
  expect(days.slice(28).map((day) => day.filteredEvents.map(({ name }) => name))).toEqual([
    [],
    ['night', 'change'],
    ['change', 'late'],
  ]);
  expect(days.filter(({ istoday }) => istoday).map(({ mday }) => mday)).toEqual([31]);
  expect(days.filter(({ haslastdayofevent }) => haslastdayofevent).map(({ mday }) => mday)).toEqual([31]);
});

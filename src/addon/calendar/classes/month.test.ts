import { expect, test, vi } from 'vitest';
import dayjs from 'dayjs';

import { type AddonCalendarEventRecord, toRecord } from './events';
import { dayNamesOf, weekRuleOf, weeksOf } from './month';

vi.stubEnv('TZ', 'Europe/Berlin');

function event(name: string, start: string, end = start): AddonCalendarEventRecord {
  const timestart = dayjs(start).unix();

  return toRecord({ name, eventtype: 'user', timestart, timeduration: dayjs(end).unix() - timestart } as never, {
    getSiteHomeId: () => 1,
    now: () => 0,
  });
}

test.each([
  ['de-DE', 'Montag', 5, 0],
  ['en-US', 'Sunday', 6, 6],
])('a month in %s begins its weeks with %s', (locale, name, before, after) => {
  const weeks = weeksOf(2030, 6, [], locale, weekRuleOf(locale), dayjs());
  expect(dayNamesOf(locale, weekRuleOf(locale))[0].fullname).toBe(name);
  expect([weeks[0].prepadding.length, weeks.at(-1)!.postpadding.length]).toEqual([before, after]);
});

test.each([
  ['de', 'Montag'],
  ['en', 'Sunday'],
])('the weeks of "%s" without a region begin with %s', (locale, name) => {
  expect(dayNamesOf(locale, weekRuleOf(locale))[0].fullname).toBe(name);
});

test('an event of a whole day stands on one day where the clocks change at midnight', () => {
  vi.stubEnv('TZ', 'Africa/Cairo');
  const whole = (day: number) => ({ ...event(`on ${day}`, `2027-04-${day}`), timeduration: 86400 });
  const days = weeksOf(2027, 4, [29, 30].map(whole), 'ar-EG', weekRuleOf('ar-EG'), dayjs()).flatMap(
    (week) => week.days,
  );
  expect(days.slice(27).map((day) => day.filteredEvents.map(({ name }) => name))).toEqual([[], ['on 29'], ['on 30']]);
  expect(weeksOf(2027, 5, [whole(30)], 'ar-EG', weekRuleOf('ar-EG'), dayjs())[0].days[0].filteredEvents).toEqual([]);
  vi.stubEnv('TZ', 'Europe/Berlin');
});

test('events stand on each of their days, also where the clocks change, and today is today', () => {
  const events = [
    event('night', '2030-03-30 23:00', '2030-03-31 00:00'),
    event('change', '2030-03-30 12:00', '2030-04-01 00:00'),
    event('late', '2030-03-31 23:30'),
  ];
  const days = weeksOf(2030, 3, events, 'de-DE', weekRuleOf('de-DE'), dayjs('2030-03-31 23:59')).flatMap(
    (week) => week.days,
  );
  expect(days.slice(28).map((day) => day.filteredEvents.map(({ name }) => name))).toEqual([
    [],
    ['night', 'change'],
    ['change', 'late'],
  ]);
  expect(days.filter(({ istoday }) => istoday).map(({ mday }) => mday)).toEqual([31]);
  expect(days.filter(({ haslastdayofevent }) => haslastdayofevent).map(({ mday }) => mday)).toEqual([31]);
});

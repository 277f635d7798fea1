import dayjs from 'dayjs';

import { type AddonCalendarEventRecord, endOf, isWithin } from './events';

export interface AddonCalendarDayNameRecord {
  shortname: string;
  fullname: string;
}

export interface AddonCalendarDayRecord {
  mday: number;
  /** In the user's language, for who hears the calendar. */
  label: string;
  hasevents: boolean;
  istoday: boolean;
  isweekend: boolean;
  haslastdayofevent: boolean;
  ispast: boolean;
  /** One mark each, where there is no room for the events. */
  calendareventtypes: string[];
  filteredEvents: AddonCalendarEventRecord[];
}

export interface AddonCalendarWeekRecord {
  /** Blank cells, and whether each stands on a weekend. */
  prepadding: boolean[];
  days: AddonCalendarDayRecord[];
  postpadding: boolean[];
}

/** How a region divides its weeks. Days count from 1, Monday, to 7. */
export interface AddonCalendarWeekRule {
  firstDay: number;
  weekend: number[];
}

/** Browsers without the rule of a region begin with Monday, as the international norm does. */
export function weekRuleOf(locale: string): AddonCalendarWeekRule {
  // A language without a region is that of its own.
  const region = new Intl.Locale(locale).maximize() as Intl.Locale & {
    getWeekInfo?(): AddonCalendarWeekRule;
    weekInfo?: AddonCalendarWeekRule;
  };

  return region.getWeekInfo?.() ?? region.weekInfo ?? { firstDay: 1, weekend: [6, 7] };
}

export function dayNamesOf(locale: string, { firstDay }: AddonCalendarWeekRule): AddonCalendarDayNameRecord[] {
  const nameOf = (day: number, weekday: 'narrow' | 'short' | 'long'): string =>
    // The first of January 2024 was a Monday.
    new Intl.DateTimeFormat(locale, { weekday }).format(new Date(2024, 0, day));

  return Array.from({ length: 7 }, (_, column) => firstDay + column).map((day) => ({
    // Some languages have no short ones.
    shortname: nameOf(day, nameOf(day, 'short').length > 4 ? 'narrow' : 'short'),
    fullname: nameOf(day, 'long'),
  }));
}

/**
 * The weeks of a month, with the events of each day. An event over several days stands on each of them.
 *
 * @param month Counts from 1.
 */
export function weeksOf(
  year: number,
  month: number,
  events: AddonCalendarEventRecord[],
  locale: string,
  rule: AddonCalendarWeekRule,
  now: dayjs.Dayjs,
): AddonCalendarWeekRecord[] {
  const first = dayjs(new Date(year, month - 1, 1));
  const labels = new Intl.DateTimeFormat(locale, { dateStyle: 'full' });
  const before = (isoDay(first) - rule.firstDay + 7) % 7;
  const weekends = Array.from({ length: 7 }, (_, column) =>
    rule.weekend.includes(((rule.firstDay - 1 + column) % 7) + 1),
  );
  const weeks: AddonCalendarWeekRecord[] = [];

  for (let mday = 1; mday <= first.daysInMonth(); mday++) {
    const column = (before + mday - 1) % 7;
    if (mday === 1 || !column) {
      weeks.push({ prepadding: weekends.slice(0, column), days: [], postpadding: [] });
    }
    const date = first.date(mday);
    // Where the clocks change at midnight, a day begins at one.
    const [from, to] = [date, date.add(1, 'day')].map((day) => day.startOf('day').unix());
    const own = events.filter((event) => isWithin(event, from, to));
    weeks.at(-1)!.days.push({
      mday,
      label: labels.format(date.toDate()),
      istoday: date.isSame(now, 'day'),
      ispast: date.isBefore(now, 'day'),
      isweekend: rule.weekend.includes(isoDay(date)),
      haslastdayofevent: own.some((event) => event.timestart < from && endOf(event) <= to),
      filteredEvents: own,
      hasevents: own.length > 0,
      calendareventtypes: [...new Set(own.map(({ formattedType }) => formattedType))],
    });
  }
  const last = weeks.at(-1)!;
  last.postpadding = weekends.slice(last.prepadding.length + last.days.length);

  return weeks;
}

function isoDay(date: dayjs.Dayjs): number {
  return date.day() || 7;
}

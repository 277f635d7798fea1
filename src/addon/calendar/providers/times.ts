import { Injectable, inject } from '@angular/core';
import dayjs from 'dayjs';

import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { endOf } from '../classes/events';
import type { AddonCalendarServerEvent } from '../server';

/** Writes when events are. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarTimes {
  private readonly sites = inject(CoreSitesProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * "Today, 18:00 – 20:00".
   *
   * @param timeFormat Name of the format of a time, as `AddonCalendarProvider.getTimeFormat` gives it.
   * @param day The event stands under this day, which needn't be named again.
   */
  describe(
    { timestart, timeduration }: Pick<AddonCalendarServerEvent, 'timestart' | 'timeduration'>,
    timeFormat?: string,
    day?: dayjs.Dayjs,
    site = this.sites.getCurrentSite(),
  ): string {
    const now = dayjs(this.timeUtils.now(site));
    const start = dayjs.unix(timestart);
    const end = dayjs.unix(endOf({ timestart, timeduration }));
    const timeOf = (date: dayjs.Dayjs): string => this.timeUtils.formatDate(date.valueOf(), timeFormat);
    const wholeOf = (date: dayjs.Dayjs): string => this.writeMoment(date.unix(), timeFormat, now);
    // What ends at midnight ends on the day before.
    const endsSameDay = end.subtract(timeduration ? 1 : 0, 'second').isSame(start, 'day');
    const from = day?.isSame(start, 'day') ? timeOf(start) : wholeOf(start);

    return timeduration ? `${from} – ${endsSameDay ? timeOf(end) : wholeOf(end)}` : from;
  }

  /** @param time In seconds. */
  describeMoment(time: number, timeFormat = 'strftimetime', site = this.sites.getCurrentSite()): string {
    return this.writeMoment(time, timeFormat, dayjs(this.timeUtils.now(site)));
  }

  private writeMoment(time: number, timeFormat: string | undefined, now: dayjs.Dayjs): string {
    return this.translate.instant('addon.calendar.dayandtime', {
      $a: {
        day: this.describeDay(dayjs.unix(time), now),
        time: this.timeUtils.formatDate(time * 1000, timeFormat ?? 'strftimetime'),
      },
    });
  }

  /** "Tomorrow", or the date. */
  private describeDay(date: dayjs.Dayjs, now: dayjs.Dayjs): string {
    const distance = Math.round(date.startOf('day').diff(now.startOf('day'), 'day', true));
    if (Math.abs(distance) > 1) {
      return this.timeUtils.formatDate(
        date.valueOf(),
        date.isSame(now, 'year') ? 'strftimedayshort' : 'strftimedaydate',
      );
    }
    const { locale } = this.translate;
    const [first, ...rest] = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(distance, 'day');

    return first.toLocaleUpperCase(locale) + rest.join('');
  }
}

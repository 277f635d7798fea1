import { Injectable, inject } from '@angular/core';
import dayjs from 'dayjs';
import localizedFormat from 'dayjs/plugin/localizedFormat';

import type { CoreSite } from '@classes/site';

import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';

dayjs.extend(localizedFormat);

/** What the server's codes mean in the notation of the date library. Codes without a counterpart leave no trace. */
const CODES: Record<string, string> = {
  a: 'ddd',
  A: 'dddd',
  b: 'MMM',
  B: 'MMMM',
  c: 'LLLL',
  d: 'DD',
  D: 'MM/DD/YY',
  e: 'D',
  F: 'YYYY-MM-DD',
  h: 'MMM',
  H: 'HH',
  I: 'hh',
  k: 'H',
  l: 'h',
  m: 'MM',
  M: 'mm',
  n: '[\n]',
  p: 'A',
  P: 'a',
  r: 'hh:mm:ss A',
  R: 'HH:mm',
  S: 'ss',
  t: '[\t]',
  T: 'HH:mm:ss',
  w: 'd',
  x: 'L',
  X: 'LTS',
  y: 'YY',
  Y: 'YYYY',
  z: 'ZZ',
};
const PLAIN_FORMATS: Record<string, string> = {
  LTS: 'HH:mm:ss',
  LT: 'HH:mm',
  L: 'YYYY-MM-DD',
  LL: 'D MMMM YYYY',
  LLL: 'D MMMM YYYY HH:mm',
  LLLL: 'D MMMM YYYY HH:mm',
};
const DEFAULT_FORMAT = 'strftimedatetime';
/** What a date-time picker reads and writes: the time on the wall, without an offset. */
const PICKER_FORMAT = 'YYYY-MM-DDTHH:mm:ss';
const DURATIONS: [unit: string, seconds: number][] = [
  ['day', 86400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1],
];

/**
 * Knows what time it is at a site, which is what its times have to be compared with: the device's clock may be wrong.
 * Writes times in the user's language and in the time zone of the device.
 */
@Injectable({ providedIn: 'root' })
export class CoreTimeUtilsProvider {
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Now at the site, in milliseconds. Before anybody has signed in the device's clock has to do. */
  now(site: CoreSite | undefined = this.sites.getCurrentSite()): number {
    return site?.now() ?? Date.now();
  }

  /** Now at the site, in its unit: whole seconds since 1970. */
  timestamp(site: CoreSite | undefined = this.sites.getCurrentSite()): number {
    return Math.floor(this.now(site) / 1000);
  }

  /** A duration in words. Two units say enough: "2 days, 3 hours". */
  formatTime(seconds: number | string): string {
    let rest = Math.floor(Math.abs(Number(seconds) || 0));
    const parts = DURATIONS.map(([unit, length]) => {
      const count = Math.floor(rest / length);
      rest -= count * length;

      return { unit, count };
    });
    const first = parts.findIndex(({ count }) => count > 0);
    const shown = first < 0 ? parts.slice(-1) : parts.slice(first, first + 2).filter(({ count }) => count > 0);
    const locale = this.translate.locale;

    return new Intl.ListFormat(locale, { type: 'unit' }).format(
      shown.map(({ unit, count }) =>
        new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'long' }).format(count),
      ),
    );
  }

  /** Turns a date format of the server, as in "%d %B %Y", into one of the date library. */
  convertStrftimeToDateFormat(format: string): string {
    return (format ?? '').replace(/%([a-z])|((?:%%|[^%]|%(?![a-z%]))+)/gi, (_, code?: string, literal?: string) =>
      // The library knows no way to write "]" as part of a literal, and reads it as itself outside of one.
      code ? (CODES[code] ?? '') : literal!.replace(/%%/g, '%').replace(/[^\]]+/g, '[$&]'),
    );
  }

  /** A format for a picker, which knows neither literals nor the formats that depend on the language. */
  fixFormatForDatetime(format: string): string {
    return (format ?? '')
      .replace(/\[([^\]]*)\]|LTS|LT|L{1,4}/g, (name, literal?: string) => literal ?? PLAIN_FORMATS[name])
      .replace(/[[\]]/g, '');
  }

  /** @param time In milliseconds; now when there is none. */
  toDatetimeFormat(time?: number): string {
    return dayjs(time || undefined).format(PICKER_FORMAT);
  }

  convertToTimestamp(pickerValue: string): number {
    return Math.floor(dayjs(pickerValue).valueOf() / 1000);
  }

  /**
   * @param time In milliseconds.
   * @param format Name of one of the server's formats, such as "strftimedate".
   * @param convert False when `format` is one of the date library's own.
   */
  formatDate(time: number | string, format?: string, convert = true): string {
    const date = dayjs(Number(time));
    const wanted = convert
      ? this.convertStrftimeToDateFormat(this.translate.instant(`core.${format || DEFAULT_FORMAT}`))
      : (format ?? '');

    return date.isValid() ? date.locale(this.translate.language).format(wanted) : '';
  }
}

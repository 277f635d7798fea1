import { readFileSync } from 'node:fs';
import type { Type } from '@angular/core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';

import { CoreTranslateProvider } from '@providers/translate';
import { loadDateNames } from '@providers/utils/date-names';

import { createServices, inServices } from '../testing/services';
import { CoreDateDayOrTimePipe } from './date-day-or-time';
import { CoreFormatDatePipe } from './format-date';
import { CoreSecondsToHMSPipe } from './seconds-to-hms';
import { CoreTimeAgoPipe } from './time-ago';
import { CoreToLocaleStringPipe } from './to-locale-string';

const services = createServices();
const make = <T>(type: Type<T>): T => inServices(services, () => new type());
const seconds = (time: string): number => new Date(time).getTime() / 1000;

function useLanguage(code: string): void {
  const texts = readFileSync(`${import.meta.dirname}/../providers/utils/lang/${code}.json`, 'utf8');
  services.get(CoreTranslateProvider).use(JSON.parse(texts), {}, code);
}

describe('pipes', () => {
  beforeAll(async () => {
    await loadDateNames('de');
    useLanguage('en');
    vi.useFakeTimers({ now: new Date('2026-03-02T00:10:00'), toFake: ['Date'] });
  });
  afterAll(() => {
    vi.useRealTimers();
  });

  it('shows the time of today and the date of other days', () => {
    const pipe = make(CoreDateDayOrTimePipe);
    expect(
      ['2026-03-02T00:05:00', '2026-03-01T23:59:00', '2025-03-02T00:05:00'].map((time) =>
        pipe.transform(seconds(time)),
      ),
    ).toEqual(['00:05', '1 March', '2 Mar 2025']);
  });

  it.each([
    [0, '0:00:00'],
    ['3599', '0:59:59'],
    [360000.9, '100:00:00'],
    [-5, '0:00:00'],
    [null, '0:00:00'],
  ])('shows %s seconds like a clock', (value, text) => expect(make(CoreSecondsToHMSPipe).transform(value)).toBe(text));

  it('says how long ago something was', () => {
    const pipe = make(CoreTimeAgoPipe);
    const now = seconds('2026-03-02T00:10:00');
    expect([now - 20, now - 60, now - 86400, now - 20 * 86400, now + 7200].map((time) => pipe.transform(time))).toEqual(
      ['now', '1 minute ago', '1 day ago', '2 weeks ago', 'in 2 hours'],
    );
  });

  it('shows the hours of the time zone in which the device is', () => {
    const pipe = make(CoreFormatDatePipe);
    const show = (zone: string): string => {
      vi.stubEnv('TZ', zone);

      return pipe.transform(Date.UTC(2026, 11, 31, 11), 'strftimetime24');
    };
    expect([show('America/New_York'), show('Asia/Tokyo')]).toEqual(['06:00', '20:00']);
    vi.unstubAllEnvs();
  });

  it('follows a change of the language, and shows nothing for a time that is not set', () => {
    const date = make(CoreFormatDatePipe);
    const number = make(CoreToLocaleStringPipe);
    const show = (): string[] => [
      date.transform(seconds('2026-03-02T00:10:00') * 1000, 'strftimedate'),
      number.transform('1234.5'),
    ];

    expect(show()).toEqual(['2 March 2026', '1,234.5']);
    useLanguage('de');
    expect(show()).toEqual(['2. März 2026', '1.234,5']);
    expect(date.transform(undefined)).toBe('');
  });
});

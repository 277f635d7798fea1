/*
 * Checks how dates and durations are read and written, with the time zone set to Berlin and the
 * language to English before each test. Tests that need another language switch to it midway. The
 * instants are built in UTC, so the expected texts show the shift to local time: one hour in
 * winter, two in summer.
 */
import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { createServices } from '../../testing/services';
import { CoreTranslateProvider } from '../translate';
import { loadDateNames } from './date-names';
import { CoreTimeUtilsProvider } from './time';

const services = createServices();
const utils = services.get(CoreTimeUtilsProvider);
const timeZone = process.env['TZ'];

async function useLanguage(code: string): Promise<void> {
  // The names of days and months are loaded before the language changes, so they are there for the
  // first date written in it.
  await loadDateNames(code);
  services
    .get(CoreTranslateProvider)
    .use(JSON.parse(readFileSync(`${import.meta.dirname}/lang/${code}.json`, 'utf8')), {}, code);
}

describe('CoreTimeUtilsProvider', () => {
  beforeEach(async () => {
    process.env['TZ'] = 'Europe/Berlin';
    await useLanguage('en');
  });
  afterEach(() => {
    process.env['TZ'] = timeZone;
  });

  it('reads the formats of the server and keeps their words', () => {
    expect(utils.convertStrftimeToDateFormat('%d%m')).toBe('DDMM');
    expect(utils.convertStrftimeToDateFormat('%A at %H:%M')).toBe('dddd[ at ]HH[:]mm');
    // With false the format is taken as it stands: "[at]" loses its brackets, and "%%" isn't read
    // as a server format.
    expect(utils.formatDate(Date.UTC(2026, 11, 23, 9, 5), 'dddd [at] H:mm %%', false)).toBe('Wednesday at 10:05 %%');
    // "%%" is a percent sign, so the "d" after it is a plain letter and not the day.
    expect(utils.convertStrftimeToDateFormat('%%d 100% [x]')).toBe('[%d 100% [x]]');
  });

  it('writes dates in the language of the user', async () => {
    const time = Date.UTC(2026, 11, 23, 9, 5);
    expect(utils.formatDate(time, 'strftimedaydatetime')).toBe('Wednesday, 23 December 2026, 10:05');
    expect(utils.formatDate(time, 'LLL Z', false)).toBe('December 23, 2026 10:05 AM +01:00');
    await useLanguage('de');
    expect(utils.formatDate(time, 'strftimedaydatetime')).toBe('Mittwoch, 23. Dezember 2026, 10:05');
    await useLanguage('ar');
    expect(utils.formatDate(time, 'strftimedate')).toBe('23 ديسمبر 2026');
  });

  // Berlin skips from 02:00 to 03:00 in March, so one minute in UTC moves the wall clock from
  // 01:59 to 03:00. In October the hour from 02:00 comes twice and has no single way back; the
  // rows stay outside it.
  it.each([
    ['before the clocks go forward', Date.UTC(2026, 2, 29, 0, 59), '2026-03-29T01:59:00'],
    ['after the clocks went forward', Date.UTC(2026, 2, 29, 1, 0), '2026-03-29T03:00:00'],
    ['before the clocks go back', Date.UTC(2026, 9, 24, 23, 30), '2026-10-25T01:30:00'],
    ['after the clocks went back', Date.UTC(2026, 9, 25, 2, 0), '2026-10-25T03:00:00'],
  ])('gives a picker the time on the wall %s, and takes it back', (_, time, value) => {
    expect(utils.toDatetimeFormat(time)).toBe(value);
    expect(utils.convertToTimestamp(value)).toBe(time / 1000);
  });

  it('says durations in words, with the forms of the language', async () => {
    // Only the two largest units are said: 90061 is a day, an hour, a minute and a second, and the
    // last two are dropped.
    expect([0, 1, 600, 3600, 3660, 90061].map((seconds) => utils.formatTime(seconds))).toEqual([
      '0 seconds',
      '1 second',
      '10 minutes',
      '1 hour',
      '1 hour, 1 minute',
      '1 day, 1 hour',
    ]);
    await useLanguage('ar');
    // Arabic has a form for exactly two, which says "two hours" in one word without a number.
    expect(utils.formatTime(7200)).toBe('ساعتان');
  });

  it('writes nothing for what is no time', () => {
    expect(utils.formatDate('soon', 'strftimedate')).toBe('');
    expect(utils.formatTime('')).toBe('0 seconds');
  });
});

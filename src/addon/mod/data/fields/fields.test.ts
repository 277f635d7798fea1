// @vitest-environment jsdom
import { afterEach, expect, it, test, vi } from 'vitest';

import { readNumber, writeNumber } from '@classes/numbers';

import { createServices } from '../../../../testing/services';
import { AddonModDataFieldsDelegate } from '../providers/fields-delegate';
import type { AddonModDataContentRecord, AddonModDataFieldRecord } from '../server';
import { dayOf, dayToText, dayToTime, textToDay } from './days';

afterEach(() => vi.unstubAllEnvs());

// The language decides what a lone comma means: "1,500" is 1500 in English but 1.500 in German. A
// lone point with one digit after it stays a decimal point even in German. Text that isn't wholly
// a number gives undefined.
it.each([
  ['1,5', 'en', '1.5'],
  ['1.5', 'de', '1.5'],
  ['1,500', 'en', '1500'],
  ['1,500', 'de', '1.500'],
  ['1.234.567,8', 'de', '1234567.8'],
  ['−122,419416', 'de', '-122.419416'],
  ['١٫٥', 'ar', '1.5'],
  [' 12 ', 'en', '12'],
  ['1.2.3', 'en', undefined],
  ['about 5', 'en', undefined],
  ['', 'en', undefined],
])('"%s" in "%s" is the number %s', (text, language, number) => {
  expect(readNumber(text, language)).toBe(number);
});

// Numbers are compared as strings, so the zeros at the end of "1.50" have to survive, and "1.500"
// must not come back as 1500.
it.each(['0', '1.50', '-122.419416', '1234567.8', '1.500'])('%s is written so that it can be read', (number) => {
  for (const language of ['en', 'de', 'ar']) {
    expect(readNumber(writeNumber(number, language), language)).toBe(number);
  }
});

// The zones lie ahead of UTC, on it and behind it, so a mix-up of local and UTC dates would shift
// the day in one of them.
it.each(['Pacific/Kiritimati', 'UTC', 'America/Los_Angeles'])('a day is the same in %s', (zone) => {
  vi.stubEnv('TZ', zone);
  for (const day of ['1969-12-31', '1970-01-01', '2026-03-29', '2026-12-24']) {
    const seconds = textToDay(day);
    const shown = new Date(dayToTime(seconds));

    expect(Number(seconds)).not.toBe(0);
    expect(dayToText(seconds)).toBe(day);
    expect([shown.getFullYear(), shown.getMonth() + 1, shown.getDate()]).toEqual(day.split('-').map(Number));
    // Unlike textToDay, dayOf doesn't move the first day of 1970 to second 1. It gives "0", which
    // reads as no day.
    expect(dayToText(dayOf(shown.getTime()))).toBe(day === '1970-01-01' ? '' : day);
  }
});

test('what an entry holds goes into a form and comes back as it was', () => {
  const delegate = createServices().get(AddonModDataFieldsDelegate);
  const stored: [type: string, content: string, content1?: string][] = [
    ['text', ' <b>1 < 2</b> '],
    ['textarea', '<p>Ä</p>'],
    ['number', '1.50'],
    ['url', 'www.example.org'],
    ['checkbox', 'Removed since\nRed'],
    ['multimenu', ''],
    ['menu', 'Removed since'],
    ['radiobutton', 'Red'],
    ['date', '1'],
    ['latlong', '37.774929', '-122.419416'],
    ['picture', '', 'A leaf'],
    ['file', ''],
  ];
  // The position in the table serves as the field's id, here and in the contents below. "Removed
  // since" is deliberately not among the options, as a choice must survive that.
  const fields = stored.map(([type], id): AddonModDataFieldRecord => ({
    id,
    type,
    name: type,
    required: false,
    options: 'Red\nGreen',
  }));
  const contents = Object.fromEntries(
    stored.map(([, content, content1], fieldid): [number, AddonModDataContentRecord] => [
      fieldid,
      { fieldid, recordid: 5, content, ...(content1 && { content1 }), files: [] },
    ]),
  );
  const values = delegate.getValues(fields, contents);

  expect(delegate.getContents(fields, values, [], 5)).toEqual(contents);
  // Checks that pass leave false under the control's name, so those are filtered out before
  // comparing.
  expect(Object.values(delegate.getProblems(fields, values, () => [])).filter(Boolean)).toEqual([]);
  const needed = fields.map((field) => ({ ...field, required: true }));
  const empty = delegate.getProblems(needed, delegate.getValues(needed), () => []);
  // One problem is expected for each empty required field, in the order of the fields. A position
  // has two controls and is reported at its first, so here as "f_9_0".
  expect(Object.keys(empty)).toEqual(fields.map(({ id, type }) => `f_${id}${type === 'latlong' ? '_0' : ''}`));
});

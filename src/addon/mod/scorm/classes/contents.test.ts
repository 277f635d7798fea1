/*
 * Checks the rules by which a package is judged, without a site or a screen. The first test runs
 * prerequisites against fixed states; the second takes one attempt from half done to finished and
 * looks at its contents, completeness and grade on the way. The steps of the second share `states`
 * and build on each other, so their order matters.
 */
import { expect, test } from 'vitest';

import type { AddonModScormSco } from '../server';
import { type AddonModScormStates, gradeOf, isComplete, makeToc } from './contents';
import { isMet } from './prerequisites';

test.each([
  ['', true],
  ['a', true],
  ['b', false],
  ['a&b', false],
  ['a|b', true],
  ['~b & (b|a)', true],
  ['a="passed"', true],
  ['a=p', true],
  ['a<>passed', false],
  ['b=incomplete', true],
  ['2*{a,b,c}', true],
  ['3*{a,b,c}', false],
  // Nobody can do what isn't there, or read what an author has mistyped.
  ['missing', true],
  ['a&', true],
  ['(b', true],
])('prerequisites "%s"', (expression, expected) => {
  // Passed and completed both count as done, so `2*{a,b,c}` is met by the first and the last,
  // while `3*` fails at the incomplete one.
  const states: Record<string, string> = { a: 'passed', b: 'incomplete', c: 'completed' };
  expect(isMet(expression, (name) => states[name])).toBe(expected);
});

test('the state of a package follows from its entries', () => {
  const sco = (id: number, more: Partial<AddonModScormSco> = {}): AddonModScormSco => ({
    id,
    organization: 'short',
    identifier: `s${id}`,
    title: '',
    level: 1,
    scormtype: 'sco',
    launch: 'page.html',
    isvisible: true,
    ...more,
  });
  // Entry 1 has no page and is a chapter. It holds 2 and 3 and ends at 4, which is on its own
  // level again and waits for the chapter. Entry 5 belongs to another organisation.
  const scoes = [
    sco(1, { launch: '', level: 0 }),
    sco(2),
    sco(3),
    sco(4, { level: 0, prerequisites: 's1' }),
    sco(5, { organization: 'long' }),
  ];
  const states: AddonModScormStates = {
    2: { tracks: { 'cmi.core.lesson_status': 'completed', 'cmi.core.score.raw': '50' } },
  };
  const icons = (): string[] => makeToc(scoes, 'short', states).map(({ image }) => image.status);

  expect(icons()).toEqual(['', 'completed', 'notattempted', 'locked']);
  expect(isComplete(scoes, states)).toBe(false);
  states[3] = { tracks: { 'cmi.core.lesson_status': 'passed', 'cmi.core.score.raw': '75.5' } };
  expect(icons().at(-1)).toBe('notattempted');
  // A failed entry is finished too, and "long" was never begun, so nothing is left to do.
  states[4] = { tracks: { 'cmi.core.lesson_status': 'failed' } };
  expect(isComplete(scoes, states)).toBe(true);
  // By method: two entries are completed or passed, the highest score is 75.5, the average (50 +
  // 75.5) / 2 = 62.75 and the sum 125.5. The failed entry has no score and is left out of the
  // average.
  expect([0, 1, 2, 3].map((method) => gradeOf(scoes, states, method))).toEqual([2, 75.5, 62.75, 125.5]);
  expect(gradeOf(scoes, {}, 1)).toBe(-1);
});

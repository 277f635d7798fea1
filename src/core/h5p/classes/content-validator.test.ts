/*
 * Runs the validator and the markup filter on small invented libraries and texts and compares the
 * outcome with what is expected. `validatorFor` gives a validator an in-memory source, and
 * `validate` sends a single value through it as a field of the main library. The filter's table
 * calls `filterXss` directly. A validator is built anew for each value, because weights and loaded
 * libraries pile up inside it. The last test compares running times instead of results.
 */
import { expect, it, test } from 'vitest';

import { CoreH5PContentValidator } from './content-validator';
import { filterXss, stripDangerousProtocols } from './html-filter';
import type { CoreH5PField, CoreH5PLibraryRecord } from './types';

/**
 * The version is fixed at 1.0, and `load` below relies on that when it compares names.
 */
const library = (machineName: string, fields: object[], needs: string[] = []): CoreH5PLibraryRecord => ({
  libraryId: 1,
  machineName,
  title: machineName,
  majorVersion: 1,
  minorVersion: 0,
  patchVersion: 0,
  fullscreen: 0,
  dropLibraryCss: '',
  semantics: fields as CoreH5PField[],
  preloadedDependencies: needs.map((name) => ({ machineName: name, majorVersion: 1, minorVersion: 0 })),
});

/** @param fields Of the main library. Another one has a text, and needs nothing. */
function validatorFor(fields: object[]): CoreH5PContentValidator {
  // `Needed` is missing here on purpose of the lookup: it is reached through `addDependencies`
  // only, never through `load`.
  const known = [library('Main', fields, ['Needed']), library('Inner', [{ name: 'text', type: 'text' }])];

  return new CoreH5PContentValidator({
    load: async (text) =>
      known.find(({ machineName }) => text === `${machineName} 1.0`) ?? Promise.reject(new Error(`No ${text}`)),
    // Keeps the contract that `addon` counts on: needs take the weights from `weight` on, and the
    // next free one is returned for the library itself. Main, starting at 2, gives 2 to Needed and
    // gets 3.
    addDependencies: async (dependencies, { preloadedDependencies = [] }, weight) => {
      for (const { machineName } of preloadedDependencies) {
        dependencies.set(`preloaded-${machineName}`, { library: library(machineName, []), type: 'preloaded', weight });
        weight++;
      }

      return weight;
    },
  });
}

/**
 * The validator changes parameters in place, so the result is read from `main` and not from what
 * the call returns.
 */
async function validate(field: object, value: unknown): Promise<unknown> {
  const main = { library: 'Main 1.0', params: { it: value } as Record<string, unknown> };
  await validatorFor([{ name: 'it', ...field }]).validateLibrary(main);

  // A field that was removed reads as undefined here, which is what the rows for empty values
  // expect.
  return JSON.parse(JSON.stringify(main.params)).it;
}

/**
 * The values stand inside a group of options, and one is a number: answers are compared as
 * strings, so '1' finds 1. The first value, 'a', replaces an unknown answer.
 */
const LICENSE = { type: 'select', options: [{ type: 'optgroup', options: [{ value: 'a' }, { value: 1 }] }] };

// Numbers go down to their step: 7 leaves a rest of 2 on step 5 and becomes 5; 4 counted from 1
// leaves 1 on step 2 and becomes 3. For 0.3 on step 0.1 the rest is almost a whole step, within
// the tolerance, so it stays. The film loses its quality because the label is missing.
it.each([
  ['a number on its grid', { type: 'number', min: 0, step: 5 }, 7, 5],
  ['a number that has no exact form', { type: 'number', step: 0.1 }, 0.3, 0.3],
  ['a number near another step', { type: 'number', min: 1, step: 2 }, 4, 3],
  ['a bound as it is written', { type: 'number', max: '9999' }, 12000, '9999'],
  ['decimals', { type: 'number', decimals: 2 }, 3, '3.00'],
  ['no number', { type: 'number' }, '0x10', 0],
  [
    'a plain text, which may have been here before',
    { type: 'text' },
    'Rock &amp; <b>roll</b>',
    'Rock &amp; &lt;b&gt;roll&lt;/b&gt;',
  ],
  ['a text that is cut before it is markup', { type: 'text', tags: ['b'], maxLength: 5 }, '<b>ab</b>', '<b>ab'],
  ['no text', { type: 'text' }, 5, ''],
  ['an answer that nobody offers', LICENSE, 'x', 'a'],
  ['a choice of several', { ...LICENSE, multiple: true }, ['x', '1', 'a'], ['1', 'a']],
  ['the first entries of a list', { type: 'list', max: 2, field: { type: 'text' } }, ['a', 'b', 'c'], ['a', 'b']],
  ['an empty list', { type: 'list', field: { type: 'text' } }, [], undefined],
  ['a group with one field', { type: 'group', fields: [{ name: 'a', type: 'number' }] }, '5', 5],
  [
    'a field that nobody knows',
    {
      type: 'group',
      fields: [
        { name: 'a', type: 'text' },
        { name: 'b', type: 'text' },
      ],
    },
    { a: 'a', z: 1 },
    { a: 'a' },
  ],
  ['an image that was never chosen', { type: 'image' }, {}, undefined],
  [
    'a file of another content',
    { type: 'file' },
    { path: '../../content/12/images/a.png#tmp', secret: 1 },
    { path: 'images/a.png' },
  ],
  [
    'a film',
    { type: 'video' },
    [{ path: 'a.webm', mime: 'video/webm', quality: { level: 1 }, width: '640px' }],
    [{ path: 'a.webm', mime: 'video/webm', width: 640 }],
  ],
  [
    'a content inside',
    { type: 'library' },
    { library: 'Inner 1.0', params: { text: '<i>' }, subContentId: 'X', more: 1 },
    { library: 'Inner 1.0', params: { text: '&lt;i&gt;' } },
  ],
])('cleans %s', async (_, field, value, expected) => expect(await validate(field, value)).toEqual(expected));

test('what a content needs is loaded before it, and an add-on at the end', async () => {
  const validator = validatorFor([{ name: 'it', type: 'library' }]);
  await validator.validateLibrary({ library: 'Main 1.0', params: { it: { library: 'Inner 1.0', params: {} } } });
  await validator.addon(library('Addon', []));
  // The map holds Main before Needed, since `addon` enters a library ahead of its needs. Only the
  // weights tell the order, so they are compared by key.
  const weights = [...validator.getDependencies()].map(([key, { weight }]) => [key, weight]);
  expect(Object.fromEntries(weights)).toEqual({
    'preloaded-Inner': 1,
    'preloaded-Needed': 2,
    'preloaded-Main': 3,
    'preloaded-Addon': 4,
  });
  expect(await validator.validateMetadata({})).toEqual({ license: 'U' });
});

// An unknown type has no entry in `kinds`, so calling it throws; an unknown library makes `load`
// reject. Both surface as a rejected promise.
it.each([{ type: 'oracle' }, { type: 'library' }])('refuses what the libraries can not play', async (field) =>
  expect(validate(field, { library: 'Unknown 1.0', params: {} })).rejects.toBeDefined(),
);

/**
 * Anchored at both ends, because a style is kept or dropped as a whole: one more declaration
 * behind the colour loses the attribute.
 */
const SPAN = /^color: *#[\da-f]{6};?$/i;

// References in an address are decoded before its schemes are stripped, and stripping repeats
// until none is left. Decoding happens once, so `&amp;colon;` never turns into a colon. An
// attribute with something stuck to its closing quote, as in `a="b"c`, is skipped up to the next
// white space. A tag ends at the first `>`, even inside quotes, which leaves `"&gt;a` as text in
// the last row.
it.each([
  ['<p>1 > 0</p>', '<p>1 &gt; 0</p>'],
  ['1 < 2 & <script>alert(1)</script>', '1 &lt; 2 &amp; alert(1)'],
  ['<!-- one\nline --> <!DOCTYPE html>a<!-- > -->', ' a'],
  [
    '<P ONCLICK="x()" onerror=x() title="Figure 2: a &quot;b&quot;">a</P>',
    '<P title="Figure 2: a &quot;b&quot;">a</P>',
  ],
  ['<a href="java&#115;cript:javascript:alert(1)">a</a>', '<a href="alert(1)">a</a>'],
  ['<a href="javascript&amp;colon;alert(1)">a</a>', '<a href="javascript&amp;colon;alert(1)">a</a>'],
  [
    '<a href="HTTPS://a.example/?b=c:d" target=_blank>a</a>',
    '<a href="HTTPS://a.example/?b=c:d" target="_blank">a</a>',
  ],
  [
    '<span style="color:#aabbcc">a</span><span style=\'color:#aabbcc\'>b</span>',
    '<span style="color:#aabbcc">a</span><span>b</span>',
  ],
  ['<span style="color:#aabbcc;position:fixed">a</span>', '<span>a</span>'],
  ['<br/><p a="b"c disabled>', '<br /><p disabled>'],
  ['&#x3b1; &#945; &alpha; &{x}; a & b', '&#x3b1; &#945; &alpha;  a &amp; b'],
  ['<p title="<img src=x onerror=alert(1)>">a', '<p>"&gt;a'],
])('filters %s', (text, expected) => expect(filterXss(text, ['p', 'a', 'br', 'span'], [SPAN])).toBe(expected));

test('ten times the content takes about ten times the work, whatever it holds', async () => {
  // Several of these open what never closes: a comment without `-->`, a brace without `}`, tags
  // without `>`. The order matters, as `texts[4]` is picked by its place.
  const hostile = ['<!-- >', '<a b="', '& { ', '<p a=\'"', ':a', '<a a=b '];
  const measure = async (count: number): Promise<number> => {
    const texts = hostile.map((part) => part.repeat(count * 40));
    const parts = Array.from({ length: count }, (_, index) => ({ library: 'Inner 1.0', params: { text: `${index}` } }));
    // The clock starts once the large inputs exist, so building them isn't counted.
    const start = performance.now();
    texts.forEach((text) => filterXss(text, ['p', 'a']));
    stripDangerousProtocols(texts[4]);
    await validate({ type: 'list', field: { type: 'library' } }, parts);
    // This and the style below fail only at their last character, which is where a pattern that
    // backtracks badly would be slow.
    await validate({ type: 'number' }, `${'1'.repeat(count * 40)}x`);
    const style = `font-family:${' '.repeat(count * 40)}!`;
    await validate({ type: 'text', tags: ['p'], font: { family: true } }, `<p style="${style}">a</p>`);

    return performance.now() - start;
  };
  // A first run whose time is dropped, so that warming up the engine doesn't distort the ratio.
  await measure(1000);
  // Infinity lets the first round begin. One round below 20 ends the loop and passes the test.
  let ratio = Infinity;
  // On a busy machine one of them may be anything. What grows with the square takes a hundred times as long.
  for (let round = 0; round < 10 && ratio >= 20; round++) {
    ratio = (await measure(5000)) / (await measure(500));
  }
  expect(ratio).toBeLessThan(20);
});

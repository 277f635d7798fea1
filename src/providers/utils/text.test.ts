/*
 * Checks the text helpers in two groups: first the methods of the injected service, then the plain
 * functions for markup that several of those methods hand their work to. Many cases are round
 * trips, where text is escaped or made into HTML and must come back unchanged. One service
 * instance serves all tests, so the one that switches the language has to switch it back. The last
 * cases feed about a million characters of broken markup to the parsers and limit the processor
 * time.
 */
import { describe, expect, it, vi } from 'vitest';

import { createServices } from '../../testing/services';
import { CoreTranslateProvider } from '../translate';
import { decodeEntities, linkAddresses, stripTags, toPlainText } from './html';
import { CoreTextUtilsProvider } from './text';

const services = createServices();
const utils = services.get(CoreTextUtilsProvider);

describe('CoreTextUtilsProvider', () => {
  it.each([
    ['', 'folder', 'folder'],
    ['a/', '/b', 'a/b'],
    ['a', 'b', 'a/b'],
  ])('joins "%s" and "%s"', (first, second, joined) => expect(utils.concatenatePaths(first, second)).toBe(joined));

  it('escapes text so that it can stand in markup and comes back unchanged', () => {
    // The text already holds a reference, so escaping has to turn its "&" into "&amp;amp;".
    // Decoding takes off one layer only and must stop at "&amp;".
    const text = `<b title="x">Tom &amp; 'Jerry'</b> 👩‍🏫 \u202eabc`;
    const escaped = utils.escapeHTML(text);

    expect(escaped).not.toMatch(/[<>"']/);
    expect(utils.decodeHTML(escaped)).toBe(text);
    expect(utils.decodeHTMLEntities(escaped)).toBe(text);
  });

  it('makes HTML of typed lines and leaves the work of an editor alone', () => {
    // No tag is found here, so the line counts as typed. The "&" of "AT&T" is escaped because no
    // semicolon ends the word after it, and the two characters of "\r\n" make one break.
    expect(utils.formatHtmlLines('if a<b and c>d\r\nuse AT&T & co')).toBe(
      'if a&lt;b and c&gt;d<br>use AT&amp;T &amp; co',
    );
    expect(utils.formatHtmlLines('<p>One</p>\n<p>Two</p>')).toBe('<p>One</p>\n<p>Two</p>');
  });

  it.each(['Tom & Jerry', 'a<b and c>d', '<b>typed</b> &amp;', 'One\n\nThree'])(
    'gives back what was typed: %j',
    (typed) => {
      expect(utils.htmlToTyped(utils.typedToHtml(typed))).toBe(typed);
      expect(toPlainText(utils.escapeHTML(typed))).toBe(typed);
    },
  );

  it('gives the default for what is no JSON, and only then', () => {
    const onError = vi.fn();
    // The default differs from the parsed value, so a parse that wrongly fell back to it would
    // show.
    expect(utils.parseJSON('[]', false as any, onError)).toEqual([]);
    expect(onError).not.toHaveBeenCalled();
    expect(utils.parseJSON('{', null, onError)).toBeNull();
    expect(onError).toHaveBeenCalledOnce();
  });

  it('makes a pattern that matches one text only', () => {
    // An unescaped "+" would ask for one or more "b" and miss the very text it was made from. An
    // unescaped "." would let the "X" below through.
    const pattern = new RegExp(`^${utils.escapeForRegex('a.b+c@example.org')}$`);
    expect(pattern.test('a.b+c@example.org')).toBe(true);
    expect(pattern.test('aXb+c@example.org')).toBe(false);
  });

  it('puts the addresses of files in place of their names', () => {
    // The text names the first file in its encoded form, "a%20b.png", while the list has it with a
    // space. The "&" in its address must become "&amp;" to stand in an attribute.
    const files = [
      { filename: 'a b.png', filepath: '/', fileurl: 'https://s.example/pluginfile/1/a%20b.png?x=1&y=2' },
      { filename: 'c.png', filepath: '/sub/', fileurl: 'https://s.example/pluginfile/1/sub/c.png' },
    ];
    expect(
      utils.replacePluginfileUrls('<img src="pluginfile:/a%20b.png"><img src="pluginfile:/sub/c.png">', files),
    ).toBe(
      '<img src="https://s.example/pluginfile/1/a%20b.png?x=1&amp;y=2"><img src="https://s.example/pluginfile/1/sub/c.png">',
    );
    expect(utils.replacePluginfileUrls('<img src="pluginfile:/other.png">', files)).toBe(
      '<img src="pluginfile:/other.png">',
    );
  });

  it('rounds halves away from zero, as a teacher does', () => {
    // Each value is paired with its number of decimals. 1.005 * 100 gives 100.49999999999999,
    // which only the added epsilon lifts to 100.5. Math.round takes -2.5 to -2, so the sign is set
    // aside first and -3 comes out.
    expect(
      [66.5, 1.005, -2.5, 66.666].map((value, index) => utils.roundToDecimals(value, [0, 2, 0, 1][index])),
    ).toEqual([67, 1.01, -3, 66.7]);
  });

  it('decodes an address without changing what it means', () => {
    // "%26" stays, since a bare "&" would start a new parameter. The lone "%" in the next case
    // makes the built-in function throw, and the input comes back.
    expect(utils.decodeURI('https://s.example/tag?tag=R%26D%20%C3%BC')).toBe('https://s.example/tag?tag=R%26D ü');
    expect(utils.decodeURI('100%')).toBe('100%');
  });

  it('writes sizes as the language does', () => {
    expect([0, 1, 1536, 5 * 1024 ** 2, -1].map((size) => utils.bytesToSize(size))).toEqual([
      '0 bytes',
      '1 byte',
      '1.5 kB',
      '5 MB',
      '',
    ]);
    services.get(CoreTranslateProvider).use({}, {}, 'de');
    // A format for this size was kept under the earlier locale. The locale is part of the key, so
    // German gets its own format with a comma.
    expect(utils.bytesToSize(1536)).toBe('1,5 kB');
    services.get(CoreTranslateProvider).use({}, {});
  });
});

describe('markup', () => {
  it.each([
    ['<p>One</p><p>Two <b>three</b></p>', 'One\nTwo three'],
    ['a < b, 5<6 and <b>c</b>', 'a < b, 5<6 and c'],
    ['<img alt="a > b" src="x">after', 'after'],
    ['<script>alert("<b>")</script><style>p{}</style>text<!-- <p>no</p> -->!', 'text!'],
    ['an unfinished <a href="x', 'an unfinished <a href="x'],
    ['<a title="never closed>still</a> here', 'still here'],
    ['مرحبا <i>👋🏽</i>', 'مرحبا 👋🏽'],
  ])('finds the words in %s', (html, text) => expect(stripTags(html)).toBe(text));

  it('finds web addresses and leaves the sentence around them', () => {
    // The full stop and the outer bracket belong to the sentence, the bracket pair in "y_(z)" to
    // the address. An address without a scheme gets one in the link but not in the words, and an
    // existing link isn't wrapped again.
    expect(
      linkAddresses(
        'See https://a.example/x?a=1&amp;b=2. (www.b.example/y_(z)) <a href="https://c.example">https://c.example</a>',
      ),
    ).toBe(
      'See <a href="https://a.example/x?a=1&amp;b=2">https://a.example/x?a=1&amp;b=2</a>. ' +
        '(<a href="https://www.b.example/y_(z)">www.b.example/y_(z)</a>) <a href="https://c.example">https://c.example</a>',
    );
  });

  it('reads numeric references in every spelling, and leaves unknown names as they are', () => {
    // "&amp;amp;" is decoded once, not twice. "constructor" is a name that plain objects inherit,
    // so a careless lookup would find something for it.
    expect(decodeEntities('java&#115;cript&#x3A;&#58 &amp;amp; &#0; &unknown; &constructor;')).toBe(
      'javascript:: &amp; \ufffd &unknown; &constructor;',
    );
  });

  it.each([
    '<',
    '<br',
    '<a ',
    '<a ="',
    `<a ='">`,
    '<!--',
    '<script>',
    '<a href="x">',
    'https://a.example/.',
    'http://a).',
    '&#',
    '<!-- > ',
  ])('takes no longer than the length of a hostile text of "%s"', (piece) => {
    // At this length a scan that starts over at each piece needs time that grows with the square
    // of the text and misses the limit.
    const text = piece.repeat(Math.ceil(1e6 / piece.length));
    // The time of this process alone: a busy machine draws the other one out.
    const start = process.cpuUsage();
    stripTags(text);
    linkAddresses(text);
    decodeEntities(text);
    utils.formatHtmlLines(text);
    // The time is in microseconds, so all four calls together have ten seconds.
    expect(process.cpuUsage(start).user).toBeLessThan(10e6);
  });
});

// @vitest-environment jsdom
import { describe, expect, it } from 'vitest';

import { parseMarkup, sanitizeInPieces } from './sanitizer';

/** What comes to the screen, put together as a screen does it. */
function clean(html: string): { html: string; pieces: number } {
  const text = document.createElement('div');
  let pieces = 0;
  // The generator works between two turns of this loop: the next piece is cut only after this one
  // has been placed.
  for (const { content, parent } of sanitizeInPieces(parseMarkup(html))) {
    // Appending moves the nodes and doesn't copy them. A large element arrives empty in one piece
    // and is the parent of later ones, so it must be the same object that now stands in the text.
    (parent ?? text).append(...Array.from(content.childNodes));
    pieces++;
  }

  return { html: text.innerHTML, pieces };
}

describe('the sanitizer', () => {
  // A row without an expected text must come out exactly as it went in, because the default
  // parameter puts the input in its place. Such inputs are therefore spelled as innerHTML writes
  // them, with an empty value on attributes like controls.
  it.each([
    ['<p class="a" data-x="1" style="color: red" dir="rtl">Hi</p>', undefined],
    ['<iframe src="https://v.example/1" width="5" allowfullscreen=""></iframe>', undefined],
    ['<video controls=""><source src="https://s.example/a.mp4" type="video/mp4"></video>', undefined],
    ['<a href="https://a.example">a</a><a href="zoomy://1">b</a><a href="tel:1">c</a>', undefined],
    ['<input name="q1:2_answer" value="x"><select name="s"><option value="1">One</option></select>', undefined],
    ['<script>alert(1)</script>after', 'after'],
    ['<img src="x" onerror="alert(1)">', '<img src="x">'],
    ['<a href="java\nscript:alert(1)">a</a>', '<a>a</a>'],
    ['<iframe srcdoc="<script>alert(1)</script>" src="javascript:alert(1)"></iframe>', '<iframe></iframe>'],
    [
      '<form action="https://evil.example"><button formaction="https://evil.example">Go</button></form>',
      '<button>Go</button>',
    ],
    ['<style>* { display: none }</style><link rel="stylesheet" href="x"><base href="https://evil.example">a', 'a'],
    ['<svg><a xlink:href="javascript:alert(1)"><text>x</text></a></svg>', '<svg><a><text>x</text></a></svg>'],
    [
      '<math><mtext><table><mglyph><style><!--</style><img title="--><img src onerror=alert(1)>">',
      '<math><mtext><table></table></mtext></math>',
    ],
    ['<button popovertarget="a">a</button><div id="a" popover="auto">b</div>', '<button>a</button><div id="a">b</div>'],
    [
      '<button command="show-modal" commandfor="a">a</button><dialog id="a">b</dialog>',
      '<button>a</button><dialog id="a">b</dialog>',
    ],
    ['<h2 id="cordova">a</h2><img name="Capacitor"><h2 id="part">b</h2>', '<h2>a</h2><img><h2 id="part">b</h2>'],
    ['<ion-modal is-open="true">text</ion-modal><core-style css="* {}"></core-style>', 'text'],
    ['<b>never <i>closed', '<b>never <i>closed</i></b>'],
    [' &lt;b&gt; 👩‍🏫 \u202eabc ', ' &lt;b&gt; 👩‍🏫 \u202eabc '],
  ])('treats %s', (html, expected = html) => expect(clean(html).html).toBe(expected));

  it('brings a long text in pieces, with its structure and without its scripts', () => {
    const rows = Array.from({ length: 2000 }, (_, row) => `<tr><td onclick="x()">${row}</td></tr>`).join('');
    // Inside the body, the form, the table and the tbody each weigh more than 150 elements. The
    // form is dropped but its content stays, so the table goes straight into the text. A row
    // counts as 2, the tr and its td, so a piece is full after 75 rows and 2000 rows take 27.
    const { html, pieces } = clean(
      `<script>${'<p>x</p>'.repeat(500)}</script><form><table class="a" onload="x()"><tbody>${rows}</tbody></table></form><p>End</p>`,
    );

    expect(pieces).toBeGreaterThan(10);
    expect(html).toBe(`<table class="a"><tbody>${rows.replaceAll(' onclick="x()"', '')}</tbody></table><p>End</p>`);
  });

  it.each([
    ['a drawing', '<svg viewBox="0 0 9 9"><g>', '<path d="M0 0h9"></path>', '</g></svg>'],
    ['a formula', '<math><mrow>', '<mi>x</mi>', '</mrow></math>'],
  ])('keeps %s of many parts', (_, start, part, end) => {
    // With 400 parts the div is split, yet the drawing or formula in it travels whole, beyond the
    // usual 150. A path cut off from its svg would stand directly in a div, where DOMPurify
    // removes it.
    const whole = `<div><p>Before</p>${start}${part.repeat(400)}${end}<p>After</p></div>`;
    expect(clean(whole).html).toBe(whole);
  });
});

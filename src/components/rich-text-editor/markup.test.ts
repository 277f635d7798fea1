// @vitest-environment jsdom
import { describe, expect, it } from 'vitest';

import { cleanPasted, readArea, replaceFrames, styleOf, textToMarkup, toElements } from './markup';
import { CoreTextSource, cleanSource } from './source';

const WORD_LIST = (level: number, marker: string, text: string): string =>
  `<p class=MsoListParagraph style='mso-list:l0 level${level} lfo1'><![if !supportLists]><span style='font-family:Symbol'>` +
  `<span style='mso-list:Ignore'>${marker}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp; </span></span></span>` +
  `<![endif]>${text}<o:p></o:p></p>`;

describe('a pasted text', () => {
  it.each([
    [
      'of a word processor',
      `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style>p.MsoNormal{margin:0}</style></head><body lang=EN-GB>
       <!--StartFragment--><p class=MsoNormal style='margin-bottom:8pt'><b>Cells</b> are <span style='color:red;font-style:italic'>small</span>.<o:p></o:p></p>
       <p class=MsoNormal><o:p>&nbsp;</o:p></p><h2 style='font-weight:bold'>Energy</h2><!--EndFragment--></body></html>`,
      '<p><strong>Cells</strong> are <em>small</em>.</p><h2>Energy</h2>',
    ],
    [
      'with its lists',
      WORD_LIST(1, '·', 'one') + WORD_LIST(2, '1.', 'inner') + WORD_LIST(1, '·', 'two') + '<p>after</p>',
      '<ul><li>one<ol><li>inner</li></ol></li><li>two</li></ul><p>after</p>',
    ],
    [
      'of an online editor',
      `<meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-1"><p dir="ltr" style="line-height:1.38"><span style="font-weight:700;text-decoration:none">Bold</span><span style="font-weight:400;text-decoration:underline"> under</span></p><ul><li dir="ltr"><p role="presentation"><span style="font-size:11pt">point</span></p></li></ul></b>`,
      '<p><strong>Bold</strong><u> under</u></p><ul><li>point</li></ul>',
    ],
    [
      'with pictures of the disk, scripts and handlers',
      '<p onclick="steal()">Hi<img src="file:///C:/a.png"><img src="https://example.org/b.png" onerror="steal()"><script>steal()</script></p><a href="javascript:steal()">link</a>',
      '<p>Hi<img src="https://example.org/b.png"></p><p><a>link</a></p>',
    ],
    [
      'with a table',
      '<table class="x" style="width:9cm"><tr><td colspan="2" style="color:red"><p>a</p></td></tr></table>',
      '<table><tbody><tr><td colspan="2"><p>a</p></td></tr></tbody></table>',
    ],
    [
      'with remarks, corrections and hidden words',
      `<p>Draft <del>one</del><a class=msocomanchor href="#_msocom_1">[A1]</a> <ins>two</ins><span style='display:none'>old</span></p>
       <div style='mso-element:comment-list'><p class=MsoCommentText>Don't tell the teacher</p></div>`,
      'Draft <del>one</del><ins>two</ins>',
    ],
    [
      'of a program',
      '<div style="white-space: pre;"><div><span>if x:</span></div><div><span>  </span><span>y</span></div></div>',
      '<p>if x:</p><p>&nbsp; y</p>',
    ],
    [
      'with formulas',
      '<p>For <span class="katex"><math><semantics><mi>x</mi><annotation>x</annotation></semantics></math><span class="katex-html">x</span></span></p>',
      'For <math><mi>x</mi></math>',
    ],
    ['with definitions', '<dl><dt>Cell</dt><dd>small</dd></dl>', '<p>Cell</p><p>small</p>'],
    [
      'with pictures of this application',
      `<img src="http://localhost:3000/stored/a.png" data-core-address="https://example.org/a.png"><img src="http://localhost:3000/stored/b.png">
       <img src="https://example.org/c.png?filekey=4f0&amp;after=1"><img src="https://example.org/d.png?after=1&amp;filekey=4f0">`,
      '<img src="https://example.org/a.png"><img src="https://example.org/c.png?after=1"><img src="https://example.org/d.png?after=1">',
    ],
    ['of one paragraph', '<p style="margin:0">one <b>line</b></p>', 'one <strong>line</strong>'],
    ['of a few words', '<span style="font-size:40px">just <i>this</i></span>', 'just <em>this</em>'],
  ])('%s keeps its meaning and loses its looks', (_, html, expected) => {
    expect(cleanPasted(html).replace(/>\s+</g, '><')).toBe(expected);
  });

  it('keeps the names of its files only where these are', () => {
    const address = 'https://example.org/a.png';
    const given = `<img src="${address}#pluginfile:/a.png">`;
    const cut = `<img src="http://localhost:3000/stored/a.png" data-core-address="${address}#pluginfile:/a.png">`;
    expect(cleanPasted(cut, given)).toBe(given);
    expect(cleanPasted(cut)).toBe(`<img src="${address}">`);
  });

  it('without markup keeps its lines', () => {
    expect(textToMarkup('a < b\r\nc\n\nd')).toBe('<p>a &lt; b<br>c</p><p>d</p>');
    expect(textToMarkup('word')).toBe('word');
    expect(textToMarkup('if x:\n\ty')).toBe('if x:<br>&nbsp;&nbsp;&nbsp; y');
  });
});

describe('the edited text', () => {
  const area = document.createElement('div');
  const read = (authored: Element[] = []): string => readArea(area, new Set(authored.map(styleOf)));

  it.each([
    ['an emptied area', '<p><br></p>', ''],
    ['lines without a paragraph', 'one<div>two</div><b>three</b>', '<p>one</p><p>two</p><p><strong>three</strong></p>'],
    ['styles of joined lines', '<p>a<span style="font-size: 1rem">b</span></p>', '<p>ab</p>'],
    ['a word in bold', '<p>a<b>&nbsp;b&nbsp;</b>c d&nbsp;: e</p>', '<p>a<strong> b </strong>c d&nbsp;: e</p>'],
    [
      'a picture shown from its stored copy',
      '<img src="blob:1" data-core-address="https://learn.example.org/a.png">',
      '<p><img src="https://learn.example.org/a.png"></p>',
    ],
  ])('is clean after %s', (_, html, expected) => {
    area.innerHTML = html;
    expect(read()).toBe(expected);
  });

  it('keeps its frames, which are not loaded meanwhile', () => {
    const html = '<p>a<iframe src="https://v.example/1" width="5" title="Film"></iframe></p>';
    const content = toElements(html);
    replaceFrames(content);
    area.replaceChildren(content);

    expect(area.querySelector('iframe')).toBeNull();
    expect(area.textContent).toBe('aFilm');
    expect(read()).toBe(html);
  });

  it('holds no list within a paragraph, as browsers make them', () => {
    area.innerHTML = '<p>before</p><ul><li>a</li></ul>';
    area.firstElementChild!.append(area.lastElementChild!);
    expect(read()).toBe('<p>before</p><ul><li>a</li></ul>');
  });

  it('keeps the colours and icons that its author chose', () => {
    const html = (area.innerHTML = '<p><i class="fa fa-star"></i><span style="color: red;">a</span></p>');
    expect(read([area.querySelector('span')!])).toBe(html);
  });
});

const TEACHERS = `<!-- week 3 --><p>Read <a href="https://learn.example.org/" target="_blank">this</a> <b>now</b></p>
<form action="/send"><p>Your name</p><input name="who"></form>
<style>p { color: red }</style><object data="https://films.example.org/1.swf"></object><p onclick="old()">End<b></b></p>`;

describe('what nobody has touched', () => {
  const area = document.createElement('div');
  let source: CoreTextSource;
  const fill = (html: string): void => {
    source = new CoreTextSource(html);
    area.replaceChildren(source.content);
  };
  const read = (): string =>
    readArea(area, new Set(Array.from(area.querySelectorAll('[style], span'), styleOf)), source);

  it('stays as it was, though the area shows less of it', () => {
    fill(TEACHERS);
    expect(area.innerHTML).not.toMatch(/<(form|style|object)|target=|onclick|<!--/);
    expect(area.textContent).toContain('films.example.org');
    expect(read()).toBe(TEACHERS);

    area.querySelector('a')!.textContent = 'that';
    area.querySelector('p')!.append('!');
    expect(read()).toBe(TEACHERS.replace('>this<', '>that<').replace('<b>now</b>', '<strong>now</strong>!'));
  });

  it('can be seen, so that nobody writes a formula a second time', () => {
    const html = '<p><math><semantics><mi>x</mi><annotation encoding="text">y</annotation></semantics></math> is</p>';
    fill(html);
    expect(area.querySelector('cite:not([hidden])')!.textContent).toContain('x');
    area.querySelector('p')!.append(' 3');
    expect(read()).toBe(html.replace('is', 'is 3'));
  });

  it('goes with the line that is deleted', () => {
    fill(TEACHERS);
    area.querySelector('div')!.remove();
    expect(read()).toBe(TEACHERS.replace(/<form.*<\/form>/, ''));
  });

  it('is nothing that the source field lets in', () => {
    const typed = TEACHERS.replace('End', 'End<script>steal()</script>');
    expect(cleanSource(`${TEACHERS}!`, TEACHERS)).toBe(`${TEACHERS}!`);
    expect(cleanSource(typed, TEACHERS)).toBe(TEACHERS);
  });
});

it('the typed source loses only what may not be shown', () => {
  expect(cleanSource('a < b & <P>x')).toBe('a < b & <P>x');
  expect(cleanSource('<p>a<script>steal()</script></p>')).toBe('<p>a</p>');
});

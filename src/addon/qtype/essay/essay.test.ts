// @vitest-environment jsdom
import { ChangeDetectorRef } from '@angular/core';
import { expect, it, vi } from 'vitest';

import type { CoreQuestionRecord } from '@core/question/server';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { parseMarkup } from '@providers/utils/sanitizer';

import { createServices, inServices } from '../../../testing/services';
import { AddonQtypeEssayComponent } from './essay';

/**
 * Runs the component's own start on a piece of markup and returns the question that it filled in.
 * ngOnInit() is called by hand, since no template is rendered here.
 */
function prepare(html: string): CoreQuestionRecord {
  const services = createServices([
    { provide: ChangeDetectorRef, useValue: {} },
    { provide: CoreDomUtilsProvider, useValue: { convertToElement: parseMarkup, showErrorModal: vi.fn() } },
  ]);
  const component = inServices(services, () => new AddonQtypeEssayComponent());
  component.question = { type: 'essay', html: `<div class="qtext"></div>${html}` } as CoreQuestionRecord;
  component.ngOnInit();

  return component.question;
}

// The hidden field for the sequence check is what tells the two cases apart; the place for files
// is in both.
it.each([
  ['while it is answered', '<input type="hidden" name="q7:1_:sequencecheck" value="1">', true],
  ['but not in a review, where nothing can be added', '', false],
])('an essay that takes files says that the application takes none, %s', (_, check, isSaid) => {
  const files = '<div class="attachments"></div>';

  expect(prepare(`${check}<div class="answer"><div class="response"></div></div>${files}`)).toMatchObject({
    text: '',
    allowsAttachments: isSaid,
  });
  // Some take nothing else.
  expect(prepare(check + files)).toMatchObject({ text: '', allowsAttachments: isSaid });
});

// The first box is of the plain kind, so its "<" is escaped and its line break becomes a tag. The
// second holds markup, which is kept. One is read-only and the other disabled, and both have to
// count as closed.
it.each([
  ['<textarea readonly class="plain">a &lt;b\nc</textarea>', 'a &lt;b<br>c'],
  ['<textarea disabled>&lt;p&gt;a&lt;/p&gt;</textarea>', '<p>a</p>'],
])('a box that takes nothing more is the text of the answer: %s', (area, answer) => {
  expect(prepare(`<div class="answer">${area}</div>`)).toMatchObject({ textarea: undefined, answer });
});

// The two differ in the colon after "pluginfile", and only with it does the file belong to the
// answer.
it.each([
  ['https://learn.example.org/pluginfile/mod_page/cell.png', false],
  ['pluginfile:/cell.png', true],
])('only an answer with files of its own is closed: %s', (address, hasDraftFiles) => {
  // The markup is escaped in the box, as its value is the decoded text.
  const answer = `<div class="answer"><textarea>&lt;img src="${address}"&gt;</textarea></div>`;
  expect(prepare(answer)).toMatchObject({ hasDraftFiles });
});

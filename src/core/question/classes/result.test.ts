// @vitest-environment jsdom
import { expect, it } from 'vitest';

import { parseMarkup } from '@providers/utils/sanitizer';

import { readInput } from './question-input';
import { resultOfField } from './result';

// The climb from a field ends at the first element that also holds another field of the same tag
// and type, so two selects under one "answer" give undefined, while an input and a select there
// can share its result.
it.each([
  ['at the field', '<div class="answer"><input class="correct"></div>', 'correct'],
  [
    'at its row',
    '<div class="answer"><p class="incorrect"><input type="radio"></p><p><input type="radio"></p></div>',
    'incorrect',
  ],
  [
    'at the row of another',
    '<div class="answer"><p><select></select></p><p class="correct"><select></select></p></div>',
    undefined,
  ],
  ['at all of them', '<div class="answer correct"><p><select></select></p><p><select></select></p></div>', undefined],
  [
    'at an answer with its unit',
    '<div class="answer partiallycorrect"><input><select></select></div>',
    'partiallycorrect',
  ],
])('a result that stands %s counts for it alone', (_, html, result) => {
  // Only the first field in document order is tried, so in the third row it is the select whose
  // own row has no result.
  expect(resultOfField(parseMarkup(html).querySelector('input, select')!)).toBe(result);
});

it('the box below the text is the answer, whatever fields the text holds, and has its own feedback', () => {
  const input = readInput(
    parseMarkup(`<div class="qtext"><input type="text" name="example"></div>
      <div class="answer"><input type="text" name="answer"><div class="specificfeedback">Nearly.</div></div>
      <div class="feedback"><div class="specificfeedback">Have another look.</div></div>`),
  );

  // "Have another look." is left out because it stands inside ".feedback", and the example box
  // loses although it comes first in the markup.
  expect(input).toMatchObject({ name: 'answer', isInline: false, feedback: 'Nearly.' });
});

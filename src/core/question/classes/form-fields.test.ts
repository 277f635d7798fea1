// @vitest-environment jsdom
import { expect, it } from 'vitest';

import { readFields } from './form-fields';

it('a field counts for its own question only, with what a submission of the form would send', () => {
  const form = document.createElement('form');
  // The first question's prefix is "q7:1_", cut from the name of its sequence check, so "q7:2_a"
  // is foreign there. The third has no sequence check, and none of its fields count.
  form.innerHTML = `
    <core-question>
      <input type="hidden" name="q7:1_:sequencecheck" value="2">
      <input type="hidden" name="q7:1_a" value="0"><input type="checkbox" name="q7:1_a" value="1" checked>
      <input type="hidden" name="q7:1_b" value=""><input type="radio" name="q7:1_b" value="x"><input type="radio" name="q7:1_b" value="y" checked>
      <select name="q7:1_c"><option value="1">one</option><option value="2" selected>two</option></select>
      <input name="q7:2_a" value="written into the text of another question"><input name="q7:1_d" value="off" disabled>
      <input type="submit" name="q7:1_-submit" value="Check">
    </core-question>
    <core-question>
      <input type="hidden" name="q7:2_:sequencecheck" value="1"><textarea name="q7:2_a">mine</textarea>
    </core-question>
    <core-question><input name="q7:3_a" value="can't be answered any more"></core-question>`;

  // For "q7:1_a" the hidden 0 is read first and the ticked box then overwrites it with 1; an
  // unticked box would leave the 0. Disabled fields and the submit button are left out.
  expect(readFields(form)).toEqual({
    'q7:1_:sequencecheck': '2',
    'q7:1_a': '1',
    'q7:1_b': 'y',
    'q7:1_c': '2',
    'q7:2_:sequencecheck': '1',
    'q7:2_a': 'mine',
  });
});

// @vitest-environment jsdom
import { expect, it } from 'vitest';

import { CoreTextFormulas } from './formulas';

it('brings nothing along that stands in the attributes of a pasted formula', () => {
  const area = document.createElement('div');
  const formulas = new CoreTextFormulas(() => area);
  // Older browsers leave an attribute's signs as they are.
  area.innerHTML = formulas.hideIn('For <math title="</math><form><input></form>"><mi>x</mi></math>');
  expect(area.querySelector('math, form, input')).toBeNull();
  formulas.show();
  expect(area.querySelector('form, input')).toBeNull();
  expect(area.textContent).toBe('For x');
});

// @vitest-environment jsdom
import { ElementRef, Injector, runInInjectionContext } from '@angular/core';
import { expect, test } from 'vitest';

import { CoreLockedDirective } from './locked';

test('locked fields can be read, and are given back as they were', () => {
  const form = document.createElement('form');
  form.innerHTML = '<textarea></textarea><input type="number"><input type="checkbox"><select disabled></select>';
  const injector = Injector.create({ providers: [{ provide: ElementRef, useValue: new ElementRef(form) }] });
  const directive = runInInjectionContext(injector, () => new CoreLockedDirective());
  const states = () =>
    [...form.children].map((field) => [field.hasAttribute('readonly'), (field as HTMLInputElement).disabled]);
  const before = states();

  directive.isLocked = true;
  directive.ngAfterViewChecked();
  directive.ngAfterViewChecked();
  expect(states()).toEqual([
    [true, false],
    [true, false],
    [false, true],
    [false, true],
  ]);

  directive.isLocked = false;
  directive.ngAfterViewChecked();
  expect(states()).toEqual(before);
});

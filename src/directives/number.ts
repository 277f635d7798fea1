import { Directive, ElementRef, Input, forwardRef, inject } from '@angular/core';
import { type ControlValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';

import { readNumber, writeNumber } from '@classes/numbers';
import { CoreTranslateProvider } from '@providers/translate';

/**
 * Lets people write a number as they are used to. The browser's own fields for numbers drop what they can't read, such
 * as a comma or the digits of another language: "1,5" would become 15.
 */
@Directive({
  selector: 'input[core-number]',
  // Phones would offer digits without a minus.
  host: { '(input)': 'typed()', '(blur)': 'onTouched()' },
  providers: [{ provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => CoreNumberDirective), multi: true }],
})
export class CoreNumberDirective implements ControlValueAccessor {
  /** "exact" gives a text such as "1.50", with nothing rounded. */
  @Input('core-number') kind: '' | 'exact' = '';

  private readonly input = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;
  private readonly translate = inject(CoreTranslateProvider);
  private onChange: (value: number | string) => void = () => undefined;
  protected onTouched: () => void = () => undefined;

  /** What is no number, as it was typed. */
  private get value(): number | string {
    const number = readNumber(this.input.value, this.translate.locale);

    return number === undefined ? this.input.value.trim() : this.kind === 'exact' ? number : Number(number);
  }

  writeValue(value: unknown): void {
    const text = String(value ?? '');
    if (text !== String(this.value)) {
      this.input.value = writeNumber(text, this.translate.locale);
    }
  }

  registerOnChange(onChange: (value: number | string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  protected typed(): void {
    this.onChange(this.value);
  }
}

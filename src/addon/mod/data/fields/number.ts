import { Component, Directive, ElementRef, forwardRef, inject } from '@angular/core';
import { type ControlValueAccessor, FormsModule, NG_VALUE_ACCESSOR } from '@angular/forms';

import { readNumber, writeNumber } from '@classes/numbers';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModDataFieldBaseComponent } from './field-base';

/**
 * Lets people write a number as they are used to. The browser's own fields for numbers give nothing for what they can't
 * read, and what was typed would be lost.
 */
@Directive({
  selector: 'input[addonModDataNumber]',
  // Phones would offer digits without a minus.
  host: { '(input)': 'typed()', '(blur)': 'onTouched()' },
  providers: [{ provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => AddonModDataNumberDirective), multi: true }],
})
export class AddonModDataNumberDirective implements ControlValueAccessor {
  private readonly input = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;
  private readonly translate = inject(CoreTranslateProvider);
  private onChange: (value: string) => void = () => undefined;
  protected onTouched: () => void = () => undefined;

  /** What is no number, as it was typed. */
  private get value(): string {
    return readNumber(this.input.value, this.translate.locale) ?? this.input.value.trim();
  }

  writeValue(value: unknown): void {
    const text = String(value ?? '');
    if (text !== this.value) {
      this.input.value = writeNumber(text, this.translate.locale);
    }
  }

  registerOnChange(onChange: (value: string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  protected typed(): void {
    this.onChange(this.value);
  }
}

@Component({
  selector: 'addon-mod-data-field-number',
  imports: [AddonModDataNumberDirective, CoreComponentsModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      <bdi>{{ value?.content }}</bdi>
    } @else {
      <span [core-mark-required]="isRequired"></span>
      <input
        type="text"
        addonModDataNumber
        class="core-input"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [attr.aria-required]="isRequired || null"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
})
export class AddonModDataFieldNumberComponent extends AddonModDataFieldBaseComponent {}

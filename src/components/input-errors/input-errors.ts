import { Component, Input, type OnChanges } from '@angular/core';
import type { AbstractControl } from '@angular/forms';

import { CoreTranslatePipe } from '@pipes/translate';

/** What a field says when one of its rules is broken. The limits have a text of their own, which names them. */
const DEFAULT_MESSAGES: Record<string, string> = {
  required: 'core.required',
  email: 'core.login.invalidemail',
  pattern: 'core.invalidvalue',
  max: '',
  min: '',
};

/** Says under a field what is wrong with its value. */
@Component({
  selector: 'core-input-errors',
  imports: [CoreTranslatePipe],
  templateUrl: 'input-errors.html',
  styleUrl: 'input-errors.scss',
})
export class CoreInputErrorsComponent implements OnChanges {
  @Input('control') formControl?: AbstractControl | null;
  /** Ready texts or translation keys, by the name of the rule. */
  @Input() errorMessages?: Record<string, string> | null;
  /** Ready text of an error that the screen found itself. */
  @Input() errorText?: string | null;

  messages = DEFAULT_MESSAGES;
  errorKeys = Object.keys(DEFAULT_MESSAGES);

  /** The broken rules. A field that the user has not changed yet has none to show. */
  get broken(): string[] {
    const control = this.formControl;

    return control?.dirty && control.invalid ? this.errorKeys.filter((key) => control.hasError(key)) : [];
  }

  ngOnChanges(): void {
    this.messages = { ...DEFAULT_MESSAGES, ...this.errorMessages };
    this.errorKeys = Object.keys(this.messages);
  }

  limitOf(key: string): unknown {
    return this.formControl?.getError(key)?.[key];
  }
}

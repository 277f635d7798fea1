import { Directive, type PipeTransform, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

/**
 * A pipe whose result is in the current language, and follows a change of it. The work is only done again when the
 * language or a value is a new one.
 */
@Directive()
export abstract class CoreLanguagePipe<Value, Args extends unknown[] = []> implements PipeTransform {
  protected readonly translate = inject(CoreTranslateProvider);
  private previous: unknown[] = [];
  private text = '';

  /** What the result depends on beside the value, such as the minute. */
  protected get moment(): unknown {
    return undefined;
  }

  transform(value: Value | '' | null | undefined, ...args: Args): string {
    const inputs = [this.translate.version, this.moment, value, ...args];

    if (inputs.length !== this.previous.length || inputs.some((input, index) => input !== this.previous[index])) {
      this.previous = inputs;
      this.text = value === null || value === undefined || value === '' ? '' : this.format(value as Value, ...args);
    }

    return this.text;
  }

  protected abstract format(value: Value, ...args: Args): string;
}

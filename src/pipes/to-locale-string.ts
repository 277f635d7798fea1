import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

/** Writes a number, or a text that holds one, or a date as the current language does. */
@Pipe({ name: 'coreToLocaleString' })
export class CoreToLocaleStringPipe implements PipeTransform {
  private readonly translate = inject(CoreTranslateProvider);

  transform(value: number | string | Date | null | undefined): string {
    if (value === null || value === undefined || value === '') {
      return '';
    }
    const number = typeof value === 'string' ? Number(value) : value;

    return Number.isNaN(number) ? String(value) : number.toLocaleString(this.translate.locale);
  }
}

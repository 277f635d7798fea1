import { Pipe } from '@angular/core';

import { CoreLanguagePipe } from './language-pipe';

/** Writes a number, or a text that holds one, or a date as the current language does. */
@Pipe({ name: 'coreToLocaleString', pure: false })
export class CoreToLocaleStringPipe extends CoreLanguagePipe<number | string | Date> {
  protected format(value: number | string | Date): string {
    const known = typeof value === 'string' ? Number(value) : value;

    return Number.isNaN(known) ? String(value) : known.toLocaleString(this.translate.locale);
  }
}

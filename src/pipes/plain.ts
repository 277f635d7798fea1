import { Pipe, inject } from '@angular/core';

import { CoreFilterProvider } from '@providers/filter/filter';

import { CoreLanguagePipe } from './language-pipe';

/** Says a text of a site in plain words, where markup can't be shown: in titles, choices and spoken names. */
@Pipe({ name: 'corePlain', pure: false })
export class CorePlainPipe extends CoreLanguagePipe<string> {
  private readonly filters = inject(CoreFilterProvider);

  protected format(text: string): string {
    return this.filters.plain(text);
  }
}

import { Pipe, inject } from '@angular/core';

import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreLanguagePipe } from './language-pipe';

/** Shows a number of bytes in readable units. */
@Pipe({ name: 'coreBytesToSize', pure: false })
export class CoreBytesToSizePipe extends CoreLanguagePipe<number | string> {
  private readonly textUtils = inject(CoreTextUtilsProvider);

  protected format(bytes: number | string): string {
    return this.textUtils.bytesToSize(Number(bytes));
  }
}

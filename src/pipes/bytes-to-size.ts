import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTextUtilsProvider } from '@providers/utils/text';

/** Shows a number of bytes in readable units. */
@Pipe({ name: 'coreBytesToSize' })
export class CoreBytesToSizePipe implements PipeTransform {
  private readonly textUtils = inject(CoreTextUtilsProvider);

  transform(bytes: number | string | null | undefined): string {
    return bytes === null || bytes === undefined || bytes === '' ? '' : this.textUtils.bytesToSize(bytes);
  }
}

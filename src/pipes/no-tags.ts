import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTextUtilsProvider } from '@providers/utils/text';

/** Takes the markup out of a text. */
@Pipe({ name: 'coreNoTags' })
export class CoreNoTagsPipe implements PipeTransform {
  private readonly textUtils = inject(CoreTextUtilsProvider);

  transform(text: string | null | undefined): string {
    return this.textUtils.cleanTags(text);
  }
}

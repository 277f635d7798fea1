import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTextUtilsProvider } from '@providers/utils/text';

/** Takes only the tags out of a text. For what users read, the application has `corePlain`; templates of sites use this. */
@Pipe({ name: 'coreNoTags' })
export class CoreNoTagsPipe implements PipeTransform {
  private readonly textUtils = inject(CoreTextUtilsProvider);

  transform(text: string | null | undefined): string {
    return this.textUtils.cleanTags(text);
  }
}

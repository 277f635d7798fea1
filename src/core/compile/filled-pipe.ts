import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTextUtilsProvider } from '@providers/utils/text';

/** Joins a text in which every second part is a value that somebody has entered. */
@Pipe({ name: 'coreFilled' })
export class CoreFilledPipe implements PipeTransform {
  private readonly textUtils = inject(CoreTextUtilsProvider);

  /** @param isMarkup The text is. The values aren't. */
  transform(parts: unknown[], isMarkup: boolean): string {
    return parts
      .map((part, index) => (index % 2 && isMarkup ? this.textUtils.escapeHTML(String(part ?? '')) : (part ?? '')))
      .join('');
  }
}

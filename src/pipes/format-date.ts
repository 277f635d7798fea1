import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/** Shows a time, in milliseconds, as a date. Formats are those of `CoreTimeUtilsProvider.formatDate`. */
@Pipe({ name: 'coreFormatDate' })
export class CoreFormatDatePipe implements PipeTransform {
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFormatDatePipe');
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  transform(time: number | string | null | undefined, format?: string | null, convert?: boolean | string): string {
    if (time === null || time === undefined || time === '') {
      return '';
    }
    if (Number.isNaN(Number(time))) {
      this.logger.error('This is no time', time);

      return '';
    }

    return this.timeUtils.formatDate(time, format ?? undefined, convert !== false && convert !== 'false');
  }
}

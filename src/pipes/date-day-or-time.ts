import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/** Shows a time, in seconds, as the time of day when it falls on today, and as a date otherwise. */
@Pipe({ name: 'coreDateDayOrTime' })
export class CoreDateDayOrTimePipe implements PipeTransform {
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreDateDayOrTimePipe');
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  transform(seconds: number | string | null | undefined): string {
    if (seconds === null || seconds === undefined || seconds === '') {
      return '';
    }
    const time = Number(seconds) * 1000;
    if (Number.isNaN(time)) {
      this.logger.error('This is no time', seconds);

      return '';
    }
    const now = new Date();
    const date = new Date(time);
    const format =
      date.toDateString() === now.toDateString()
        ? 'strftimetime'
        : date.getFullYear() === now.getFullYear()
          ? 'strftimedateshort'
          : 'strftimedatefullshort';

    return this.timeUtils.formatDate(time, format);
  }
}

import { Pipe, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreLanguagePipe } from './language-pipe';

/** Shows a time, in seconds, as the time of day when it falls on today, and as a date otherwise. */
@Pipe({ name: 'coreDateDayOrTime', pure: false })
export class CoreDateDayOrTimePipe extends CoreLanguagePipe<number | string> {
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreDateDayOrTimePipe');
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  /** What is today's in the evening was yesterday's in the morning. */
  protected override get moment(): number {
    return Math.floor(this.timeUtils.timestamp() / 60);
  }

  protected format(seconds: number | string): string {
    const date = new Date(Number(seconds) * 1000);
    if (Number.isNaN(date.getTime())) {
      this.logger.error('This is no time', seconds);

      return '';
    }
    const now = new Date(this.timeUtils.now());
    const isThisYear = date.getFullYear() === now.getFullYear();
    const format =
      date.toDateString() === now.toDateString()
        ? 'strftimetime'
        : isThisYear
          ? 'strftimedateshort'
          : 'strftimedatefullshort';

    return this.timeUtils.formatDate(date.getTime(), format);
  }
}

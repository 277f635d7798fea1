import { Pipe, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreLanguagePipe } from './language-pipe';

/** Shows a time, in milliseconds, as a date. Formats are those of `CoreTimeUtilsProvider.formatDate`. */
@Pipe({ name: 'coreFormatDate', pure: false })
export class CoreFormatDatePipe extends CoreLanguagePipe<
  number | string,
  [format?: string | null, convert?: boolean | string]
> {
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFormatDatePipe');
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  /** The device may come into another time zone while the screen is open. */
  protected override get moment(): number {
    return new Date(this.timeUtils.now()).getTimezoneOffset();
  }

  protected format(time: number | string, format?: string | null, convert?: boolean | string): string {
    if (Number.isNaN(Number(time))) {
      this.logger.error('This is no time', time);

      return '';
    }

    return this.timeUtils.formatDate(time, format ?? undefined, convert !== false && convert !== 'false');
  }
}

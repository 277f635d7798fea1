import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreLoggerProvider } from '@providers/logger';

/** Shows a number of seconds like a clock: "1:05:09". */
@Pipe({ name: 'coreSecondsToHMS' })
export class CoreSecondsToHMSPipe implements PipeTransform {
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreSecondsToHMSPipe');

  transform(seconds: number | string | null | undefined): string {
    const whole = Math.max(0, Math.floor(Number(seconds ?? 0)));
    if (Number.isNaN(whole)) {
      this.logger.error('This is no number of seconds', seconds);

      return '';
    }
    const twoDigits = (value: number): string => String(value).padStart(2, '0');

    return `${Math.floor(whole / 3600)}:${twoDigits(Math.floor(whole / 60) % 60)}:${twoDigits(whole % 60)}`;
  }
}

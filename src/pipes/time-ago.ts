import { Pipe, inject } from '@angular/core';

import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreLanguagePipe } from './language-pipe';

const UNITS: [unit: Intl.RelativeTimeFormatUnit, seconds: number][] = [
  ['year', 31557600],
  ['month', 2629800],
  ['week', 604800],
  ['day', 86400],
  ['hour', 3600],
  ['minute', 60],
];

/** Says how long ago a time, in seconds, was: "3 days ago". */
@Pipe({ name: 'coreTimeAgo', pure: false })
export class CoreTimeAgoPipe extends CoreLanguagePipe<number | string> {
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  protected override get moment(): number {
    return Math.floor(this.timeUtils.timestamp() / 60);
  }

  protected format(seconds: number | string): string {
    const passed = this.timeUtils.timestamp() - Number(seconds);
    if (Number.isNaN(passed)) {
      return '';
    }
    const [unit, length] = UNITS.find(([, duration]) => Math.abs(passed) >= duration) ?? ['second', Infinity];
    // Seconds would be wrong a moment later: "now". Other words would be wrong, too: 40 hours ago may not be "yesterday".
    const numeric = unit === 'second' ? 'auto' : 'always';

    return new Intl.RelativeTimeFormat(this.translate.locale, { numeric }).format(-Math.trunc(passed / length), unit);
  }
}

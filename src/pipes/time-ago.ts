import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

const UNITS: [unit: Intl.RelativeTimeFormatUnit, seconds: number][] = [
  ['year', 31557600],
  ['month', 2629800],
  ['week', 604800],
  ['day', 86400],
  ['hour', 3600],
  ['minute', 60],
];

/** Says how long ago a time, in seconds, was: "3 days ago". */
@Pipe({ name: 'coreTimeAgo' })
export class CoreTimeAgoPipe implements PipeTransform {
  private readonly translate = inject(CoreTranslateProvider);

  transform(seconds: number | string | null | undefined): string {
    const passed = Date.now() / 1000 - Number(seconds ?? NaN);
    if (Number.isNaN(passed)) {
      return '';
    }
    const [unit, length] = UNITS.find(([, duration]) => Math.abs(passed) >= duration) ?? ['second', Infinity];

    return new Intl.RelativeTimeFormat(this.translate.locale, { numeric: 'auto' }).format(-Math.trunc(passed / length), unit);
  }
}

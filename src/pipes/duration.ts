import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTimeUtilsProvider } from '@providers/utils/time';

/** Shows a number of seconds in words: "2 hours, 5 minutes". */
@Pipe({ name: 'coreDuration' })
export class CoreDurationPipe implements PipeTransform {
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  transform(seconds: number | string): string {
    return this.timeUtils.formatTime(seconds);
  }
}

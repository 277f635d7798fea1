import { Pipe, inject } from '@angular/core';

import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { CoreLanguagePipe } from './language-pipe';

/** Shows a number of seconds in words: "2 hours, 5 minutes". */
@Pipe({ name: 'coreDuration', pure: false })
export class CoreDurationPipe extends CoreLanguagePipe<number | string> {
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  protected format(seconds: number | string): string {
    return this.timeUtils.formatTime(Number(seconds));
  }
}

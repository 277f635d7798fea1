import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { CoreCourseCompletionRecord } from '../server';

/** What the user did to the completion of an activity. */
export interface CoreCourseOfflineCompletion {
  cmid: number;
  courseid: number;
  /** The mark that the user has set; null when the activity was only looked at. */
  completed: boolean | null;
}

/** Keeps completions on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class CoreCourseOfflineProvider extends CoreOfflineBaseProvider<
  CoreCourseOfflineCompletion,
  number,
  { completiondata?: CoreCourseCompletionRecord }
> {
  readonly component = 'CoreCourse';

  protected syncIdOf({ courseid }: CoreCourseOfflineCompletion): number {
    return courseid;
  }

  protected override keyOf({ cmid }: CoreCourseOfflineCompletion): number {
    return cmid;
  }
}

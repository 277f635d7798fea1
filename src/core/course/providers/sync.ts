import { Injectable, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { CoreCourseProvider } from './course';
import { type CoreCourseOfflineCompletion, CoreCourseOfflineProvider } from './offline';

/** Sends completions. */
@Injectable({ providedIn: 'root' })
export class CoreCourseSyncProvider extends CoreSyncBaseProvider<CoreCourseOfflineCompletion> {
  /** Completions of a course were sent in the background; data: {courseId}. */
  static readonly AUTO_SYNCED = 'course_completion_auto_synced';

  protected readonly offline = inject(CoreCourseOfflineProvider);
  private readonly course = inject(CoreCourseProvider);
  private readonly events = inject(CoreEventsProvider);

  async send(
    { cmid, courseid, completed }: CoreCourseOfflineCompletion,
    { siteId, write }: CoreOfflineSending,
  ): Promise<void> {
    const { completiondata } = await (completed === null
      ? write('core_course_view_module', { cmid })
      : write('core_completion_set_module_state', { cmid, completed }));

    // To look at an activity need not have completed it.
    if (completiondata && (completed !== null || completiondata.state)) {
      await this.course.completionChanged({ courseId: courseid, moduleId: cmid, completion: completiondata }, siteId);
    }
  }

  async describe(
    { cmid, courseid, completed }: CoreCourseOfflineCompletion,
    siteId: string,
  ): Promise<CoreOfflineDescription> {
    // That an activity was only looked at is not worth a word when the activity is gone.
    const module =
      completed === null
        ? undefined
        : await this.course.getModule(cmid, courseid, siteId).catch(() => ({ name: String(cmid) }));

    return { name: module?.name };
  }

  override autoSynced(courseId: number, siteId: string): void {
    this.events.trigger(CoreCourseSyncProvider.AUTO_SYNCED, { courseId }, siteId);
  }
}

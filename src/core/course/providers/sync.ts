import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import { CoreEventsProvider } from '@providers/events';
import { CoreSyncBaseProvider, type CoreSyncResult } from '@providers/sync-base';

import { CoreCourseProvider } from './course';
import { type CoreCourseOfflineCompletion, CoreCourseOfflineProvider } from './offline';

/** Sends the completions that had to stay on the device. Its items are courses. */
@Injectable({ providedIn: 'root' })
export class CoreCourseSyncProvider extends CoreSyncBaseProvider {
  /** Completions of a course were sent in the background; data: {courseId, warnings}. */
  static readonly AUTO_SYNCED = 'course_completion_auto_synced';

  protected readonly component = 'CoreCourse';

  private readonly course = inject(CoreCourseProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(CoreCourseOfflineProvider);

  protected async getPendingItems(siteId: string): Promise<number[]> {
    return [...new Set((await this.offline.getCompletions(undefined, siteId)).map(({ courseid }) => courseid))];
  }

  protected async sendItem(courseId: number, siteId: string): Promise<CoreSyncResult> {
    const completions = await this.offline.getCompletions(courseId, siteId);
    const warnings: string[] = [];

    for (const completion of completions) {
      try {
        await this.send(completion, siteId);
      } catch (error) {
        if (error instanceof CoreNetworkError) {
          throw error;
        }
        // That an activity was only looked at is not worth a word when the activity is gone.
        if (completion.completed !== null) {
          const module = await this.course.getModule(completion.cmid, courseId, siteId).catch(() => undefined);
          warnings.push(this.refusedWarning(module?.name ?? String(completion.cmid), error));
        }
      }
      await this.offline.delete(completion.cmid, siteId, completion);
    }
    if (completions.length) {
      await this.course.invalidateSections(courseId, siteId);
    }

    return { updated: completions.length > 0, warnings };
  }

  protected override autoSynced(courseId: number, { updated, warnings }: CoreSyncResult, siteId: string): void {
    if (updated) {
      this.events.trigger(CoreCourseSyncProvider.AUTO_SYNCED, { courseId, warnings }, siteId);
    }
  }

  private async send({ cmid, completed }: CoreCourseOfflineCompletion, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);

    if (completed === null) {
      await site.write('core_course_view_module', { cmid });
    } else {
      await site.write('core_completion_set_module_state', { cmid, completed: !!completed });
    }
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import { CoreSyncBaseProvider, type CoreSyncResult } from '@providers/sync-base';

import { CoreCourseProvider } from './course';
import { type CoreCourseOfflineCompletion, CoreCourseOfflineProvider } from './offline';

/** Sends the completions that had to stay on the device. Its items are courses. */
@Injectable({ providedIn: 'root' })
export class CoreCourseSyncProvider extends CoreSyncBaseProvider {
  /** Completions of a course were sent in the background. */
  static readonly AUTO_SYNCED = 'course_completion_auto_synced' as CoreSiteEvent<{
    courseId: number;
    warnings: string[];
  }>;

  protected readonly component = CoreCourseProvider.SYNC_COMPONENT;

  private readonly course = inject(CoreCourseProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(CoreCourseOfflineProvider);

  constructor() {
    super('CoreCourseSyncProvider');
  }

  protected async getPendingItems(siteId: string): Promise<number[]> {
    return [...new Set((await this.offline.getCompletions(undefined, siteId)).map(({ courseid }) => courseid))];
  }

  protected async sendItem(courseId: number, siteId: string): Promise<{ updated: boolean }> {
    const completions = await this.offline.getCompletions(courseId, siteId);

    try {
      for (const completion of completions) {
        await this.sendCompletion(completion, siteId).catch(async (error) => {
          // That an activity was only looked at is not worth a word when the activity is gone.
          const name = completion.completed === null ? undefined : await this.nameOf(completion, siteId);
          await this.refused(courseId, siteId, error, name);
        });
        await this.offline.delete(completion, siteId);
      }
    } finally {
      // Some may have been sent before the connection broke.
      if (completions.length) {
        await this.course.invalidateSections(courseId, siteId);
      }
    }

    return { updated: completions.length > 0 };
  }

  protected override autoSynced(courseId: number, { updated, warnings }: CoreSyncResult, siteId: string): void {
    if (updated) {
      this.events.trigger(CoreCourseSyncProvider.AUTO_SYNCED, { courseId, warnings }, siteId);
    }
  }

  private async nameOf({ cmid, courseid }: CoreCourseOfflineCompletion, siteId: string): Promise<string> {
    const module = await this.course.getModule(cmid, courseid, siteId).catch(() => undefined);

    return module?.name ?? String(cmid);
  }

  private async sendCompletion(
    { cmid, courseid, completed }: CoreCourseOfflineCompletion,
    siteId: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const { completiondata } = await (completed === null
      ? site.write('core_course_view_module', { cmid })
      : site.write('core_completion_set_module_state', { cmid, completed: !!completed }));

    if (completiondata) {
      await this.course.storeCompletion({ courseId: courseid, moduleId: cmid, completion: completiondata }, siteId);
    }
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { CoreCourseProvider } from './course';
import { type CoreCourseOfflineCompletion, CoreCourseOfflineProvider } from './offline';

/** Sends completions. */
@Injectable({ providedIn: 'root' })
export class CoreCourseSyncProvider extends CoreSyncBaseProvider<CoreCourseOfflineCompletion> {
  /** Completions of a course were sent in the background. */
  static readonly AUTO_SYNCED = 'course_completion_auto_synced' as CoreSiteEvent<{ courseId: number }>;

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
    if (completed === null) {
      return {};
    }
    // The user has set the mark in the course, so its contents are stored.
    const sections = await this.course.getSections(courseid, false, true, siteId, { lastKnown: true }).catch(() => []);
    const module = sections.flatMap(({ modules }) => modules).find(({ id }) => id === cmid);

    return { name: module?.name ?? String(cmid), link: `/course?id=${courseid}` };
  }

  override autoSynced(courseId: number, siteId: string): void {
    this.events.trigger(CoreCourseSyncProvider.AUTO_SYNCED, { courseId }, siteId);
  }
}

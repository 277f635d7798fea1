import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

/** What the user did to an activity's completion while the site could not be reached. */
export interface CoreCourseOfflineCompletion {
  cmid: number;
  courseid: number;
  /** The mark that the user set, 1 or 0; null when the activity was only looked at. */
  completed: number | null;
  /** In milliseconds. */
  timecompleted: number;
}

export const OFFLINE_COMPLETION_TABLE: CoreSiteTableSchema = {
  name: 'course_offline_completion',
  columns: [
    { name: 'cmid', type: 'INTEGER', primaryKey: true },
    { name: 'courseid', type: 'INTEGER', notNull: true },
    { name: 'completed', type: 'INTEGER' },
    { name: 'timecompleted', type: 'INTEGER' },
  ],
};

/** Keeps completions on the device until they can be sent. */
@Injectable({ providedIn: 'root' })
export class CoreCourseOfflineProvider {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([OFFLINE_COMPLETION_TABLE]);
  }

  async keep(
    moduleId: number,
    courseId: number,
    completed: boolean | null,
    siteId?: string,
  ): Promise<CoreCourseOfflineCompletion> {
    const completion = {
      cmid: moduleId,
      courseid: courseId,
      completed: completed === null ? null : Number(completed),
      timecompleted: Date.now(),
    };
    await (await this.sites.getSiteDb(siteId)).insertRecord(OFFLINE_COMPLETION_TABLE.name, completion);

    return completion;
  }

  /** Of one course, or of all courses of the site. */
  async getCompletions(courseId?: number, siteId?: string): Promise<CoreCourseOfflineCompletion[]> {
    const db = await this.sites.getSiteDb(siteId);

    return db.getRecords(OFFLINE_COMPLETION_TABLE.name, courseId ? { courseid: courseId } : {}, 'timecompleted');
  }

  /** Deletes this very change: the user may have made a newer one while it was being sent. */
  async delete({ cmid, timecompleted }: CoreCourseOfflineCompletion, siteId?: string): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).deleteRecords(OFFLINE_COMPLETION_TABLE.name, { cmid, timecompleted });
  }
}

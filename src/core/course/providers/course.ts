import { Injectable, inject } from '@angular/core';

import { canSendLater } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { CoreEventsProvider } from '@providers/events';
import { type CoreSiteTableSchema, CoreSitesProvider } from '@providers/sites';
import { CoreSyncProvider } from '@providers/sync';

import type { CoreCourseCompletionRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../server';
import { CoreCourseOfflineProvider } from './offline';

interface CourseStatusRow {
  id: number;
  status: CoreDownloadStatus;
  previousStatus: CoreDownloadStatus | null;
  /** In milliseconds. */
  downloadTime: number;
  previousDownloadTime: number;
}

export const COURSE_STATUS_TABLE: CoreSiteTableSchema = {
  name: 'course_status',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'status', type: 'TEXT', notNull: true },
    { name: 'previousStatus', type: 'TEXT' },
    { name: 'downloadTime', type: 'INTEGER' },
    { name: 'previousDownloadTime', type: 'INTEGER' },
  ],
};

export interface CoreCourseCompletionChange {
  courseId: number;
  moduleId: number;
  completion: CoreCourseCompletionRecord;
}

/** Fetches the contents of courses, and keeps their download status and the user's completion. */
@Injectable({ providedIn: 'root' })
export class CoreCourseProvider {
  /** Of the section that holds what is available but not shown on the course page. */
  static readonly STEALTH_MODULES_SECTION_ID = -1;
  /** Stands for every course of a site in `CoreEventsProvider.COURSE_STATUS_CHANGED`. */
  static readonly ALL_COURSES_CLEARED = -1;
  /** Under it courses are synchronised: the completions that had to stay on the device. */
  static readonly SYNC_COMPONENT = 'CoreCourse';
  /** The completion of an activity is another one. */
  static readonly COMPLETION_CHANGED = 'course_completion_changed' as CoreSiteEvent<CoreCourseCompletionChange>;

  static readonly COMPLETION_TRACKING_NONE = 0;
  static readonly COMPLETION_TRACKING_MANUAL = 1;
  static readonly COMPLETION_TRACKING_AUTOMATIC = 2;
  static readonly COMPLETION_INCOMPLETE = 0;
  static readonly COMPLETION_COMPLETE = 1;
  static readonly COMPLETION_COMPLETE_PASS = 2;
  static readonly COMPLETION_COMPLETE_FAIL = 3;

  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(CoreCourseOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly syncProvider = inject(CoreSyncProvider);
  /** What is being downloaded now, by site and course. What the database says beyond that was interrupted. */
  private readonly downloading = new Set<string>();

  /**
   * The course's sections in their order. What the user has marked on this device counts, sent or not.
   *
   * @param excludeModules Leaves the sections without their modules.
   * @param excludeContents Leaves the modules without their files.
   */
  async getSections(
    courseId: number,
    excludeModules = false,
    excludeContents = false,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseSectionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const [{ sections }, marks] = await Promise.all([
      site.read('core_course_get_contents', { courseid: courseId }, preSets),
      this.offline.getCompletions(courseId, siteId),
    ]);
    const completed = new Map(
      marks.filter((mark) => mark.completed !== null).map((mark) => [mark.cmid, mark.completed]),
    );

    // Screens add fields of their own, which the next reader of the same answer must not find.
    return sections.map((section) => {
      const modules = section.modules ?? [];

      return {
        ...section,
        hasContent:
          !!section.summary?.trim() || modules.some(({ visibleoncoursepage }) => isShown(visibleoncoursepage)),
        modules: excludeModules
          ? []
          : modules.map((module) => copyOf(module, excludeContents, completed.get(module.id))),
      };
    });
  }

  async invalidateSections(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_course_get_contents', { courseid: courseId });
  }

  /** @param courseId Lets the module be found in its course when the site can't be reached. */
  async getModule(
    moduleId: number,
    courseId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);

    try {
      const { module } = await site.read('core_course_get_module', { cmid: moduleId }, preSets);

      return { ...module };
    } catch (error) {
      const sections =
        courseId && preSets !== ONLY_FROM_SITE
          ? await this.getSections(courseId, false, false, siteId).catch(() => [])
          : [];
      const module = sections.flatMap(({ modules }) => modules).find(({ id }) => id === moduleId);
      if (!module) {
        throw error;
      }

      return module;
    }
  }

  async invalidateModule(moduleId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_course_get_module', { cmid: moduleId });
  }

  /**
   * Fills in the module's files, unless it has them.
   *
   * @param preferCache An old list of files is good enough.
   * @param ignoreCache Fetches them anew, and rejects when the site can't be reached.
   */
  async loadModuleContents(
    module: CoreCourseModuleRecord,
    courseId?: number,
    _sectionId?: number,
    preferCache = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<void> {
    if (ignoreCache || !module.contents) {
      if (!preferCache && !ignoreCache) {
        await this.invalidateModule(module.id, siteId);
      }
      module.contents =
        (await this.getModule(module.id, courseId, siteId, ignoreCache ? ONLY_FROM_SITE : {})).contents ?? [];
    }
  }

  /** The module of an activity, given by the activity's own id. */
  async getModuleBasicInfoByInstance(
    instance: number,
    modname: string,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);
    const { module } = await site.read('core_course_get_module_by_instance', { modname, instance }, preSets);

    return { ...module };
  }

  /** Stores a mark that the user has set by hand. Without a connection it stays on the device and is sent later. */
  async markCompletedManually(
    moduleId: number,
    completed: boolean,
    courseId: number,
    siteId?: string,
  ): Promise<CoreCourseCompletionRecord> {
    const site = await this.sites.getSite(siteId);
    const answer = await this.sendOrKeep(moduleId, courseId, completed, site, () =>
      site.write('core_completion_set_module_state', { cmid: moduleId, completed }),
    );
    const completion = answer?.completiondata ?? manualCompletion(completed);
    await this.completionChanged({ courseId, moduleId, completion }, site);

    return completion;
  }

  /**
   * Tells the site that the user has opened an activity, which may complete it. What was opened without a connection is
   * told later.
   */
  async viewModule({ id, completiondata }: CoreCourseModuleRecord, courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);

    const view = () => site.write('core_course_view_module', { cmid: id });
    const answer = canComplete(completiondata) ? await this.sendOrKeep(id, courseId, null, site, view) : await view();
    const completion = answer?.completiondata;
    if (completion && completion.state !== completiondata?.state) {
      await this.completionChanged({ courseId, moduleId: id, completion }, site);
    }
  }

  /** Asks the site whether what the user has done in an activity has completed it. */
  async checkModuleCompletion(
    { id, completiondata }: CoreCourseModuleRecord,
    courseId: number,
    siteId?: string,
  ): Promise<void> {
    if (canComplete(completiondata)) {
      const { completiondata: completion } = await this.getModule(id, undefined, siteId, ONLY_FROM_SITE);
      if (completion && completion.state !== completiondata!.state) {
        await this.completionChanged({ courseId, moduleId: id, completion }, await this.sites.getSite(siteId));
      }
    }
  }

  /** One of the download statuses of `CoreConstants`. */
  async getCourseStatus(courseId: number, siteId?: string): Promise<CoreDownloadStatus> {
    return (await this.getStatusRow(courseId, siteId))?.status ?? CoreConstants.NOT_DOWNLOADED;
  }

  async setCourseStatus(courseId: number, status: CoreDownloadStatus, siteId?: string): Promise<void> {
    const row = await this.getStatusRow(courseId, siteId);
    const previousStatus = row?.status ?? CoreConstants.NOT_DOWNLOADED;
    const isDownload = status === CoreConstants.DOWNLOADING && previousStatus !== status;

    if (status !== previousStatus || isDownload) {
      await this.storeStatusRow(
        {
          id: courseId,
          status,
          previousStatus,
          downloadTime: isDownload ? Date.now() : (row?.downloadTime ?? 0),
          previousDownloadTime: (isDownload ? row?.downloadTime : row?.previousDownloadTime) ?? 0,
        },
        siteId,
      );
    }
  }

  /** After a download that has failed: the status that the course had before. */
  async setCoursePreviousStatus(courseId: number, siteId?: string): Promise<CoreDownloadStatus> {
    const row = await this.getStatusRow(courseId, siteId);
    const status = row?.previousStatus ?? CoreConstants.NOT_DOWNLOADED;

    if (row) {
      await this.storeStatusRow({ ...row, status, downloadTime: row.previousDownloadTime }, siteId);
    }

    return status;
  }

  /** Courses whose download the end of the application, of the session or of the connection has interrupted. */
  async getInterruptedDownloads(siteId?: string): Promise<number[]> {
    const site = await this.sites.getSite(siteId);
    const rows = await site
      .getDb()
      .getRecords<CourseStatusRow>(COURSE_STATUS_TABLE.name, { status: CoreConstants.DOWNLOADING });

    return rows.map(({ id }) => id).filter((id) => !this.downloading.has(downloadKey(site.getId(), id)));
  }

  /** The download stops for now, and is one of `getInterruptedDownloads`. */
  async interruptDownload(courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    this.downloading.delete(downloadKey(site.getId(), courseId));
    const status = await this.getCourseStatus(courseId, site.getId());
    this.events.trigger(CoreEventsProvider.COURSE_STATUS_CHANGED, { courseId, status }, site.getId());
  }

  async clearAllCoursesStatus(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.getDb().deleteRecords(COURSE_STATUS_TABLE.name);
    this.events.trigger(
      CoreEventsProvider.COURSE_STATUS_CHANGED,
      { courseId: CoreCourseProvider.ALL_COURSES_CLEARED, status: CoreConstants.NOT_DOWNLOADED },
      site.getId(),
    );
  }

  /** The site has taken a completion: it shows also when the contents can't be read again. */
  async storeCompletion(
    { courseId, moduleId, completion }: CoreCourseCompletionChange,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('core_course_get_contents', { courseid: courseId }, ({ sections }) => {
      const module = sections.flatMap(({ modules }) => modules ?? []).find(({ id }) => id === moduleId);
      if (module) {
        module.completiondata = { ...module.completiondata, ...completion };
      }
    });
  }

  /**
   * What may change a completion is stored before it is sent: the site may be slow, and the user gone before it answers.
   * Resolves with nothing when it has to wait.
   */
  private async sendOrKeep<T>(
    moduleId: number,
    courseId: number,
    completed: boolean | null,
    site: CoreSite,
    send: () => Promise<T>,
  ): Promise<T | undefined> {
    return this.syncProvider.whileBlocked(CoreCourseProvider.SYNC_COMPONENT, courseId, async () => {
      const kept = await this.offline.keep(moduleId, courseId, completed, site.getId());
      let answer: T;
      try {
        answer = await send();
      } catch (error) {
        if (canSendLater(error)) {
          return undefined;
        }
        await this.offline.delete(kept, site.getId());
        throw error;
      }
      await this.offline.delete(kept, site.getId());

      return answer;
    });
  }

  private async completionChanged(change: CoreCourseCompletionChange, site: CoreSite): Promise<void> {
    if (!change.completion.offline) {
      await this.storeCompletion(change, site.getId());
    }
    // Progress and restrictions may hang on it.
    await this.invalidateSections(change.courseId, site.getId());
    this.events.trigger(CoreCourseProvider.COMPLETION_CHANGED, change, site.getId());
  }

  private async getStatusRow(courseId: number, siteId?: string): Promise<CourseStatusRow | undefined> {
    const site = await this.sites.getSite(siteId);
    const [row] = await site.getDb().getRecords<CourseStatusRow>(COURSE_STATUS_TABLE.name, { id: courseId });
    const isBroken =
      row?.status === CoreConstants.DOWNLOADING && !this.downloading.has(downloadKey(site.getId(), courseId));

    return isBroken
      ? { ...row, status: row.previousStatus ?? CoreConstants.NOT_DOWNLOADED, downloadTime: row.previousDownloadTime }
      : row;
  }

  private async storeStatusRow(row: CourseStatusRow, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const key = downloadKey(site.getId(), row.id);
    if (row.status === CoreConstants.DOWNLOADING) {
      this.downloading.add(key);
    } else {
      this.downloading.delete(key);
    }
    await site.getDb().insertRecord(COURSE_STATUS_TABLE.name, row);
    this.events.trigger(
      CoreEventsProvider.COURSE_STATUS_CHANGED,
      { courseId: row.id, status: row.status },
      site.getId(),
    );
  }
}

/** Rejects when the site can't be reached. */
export const ONLY_FROM_SITE: CoreSiteWSPreSets = { getFromCache: false, emergencyCache: false };

function downloadKey(siteId: string, courseId: number): string {
  return `${siteId}:${courseId}`;
}

/** The site completes the activity by itself, and has not done so yet. */
function canComplete(completion?: CoreCourseCompletionRecord): boolean {
  return (
    completion?.tracking === CoreCourseProvider.COMPLETION_TRACKING_AUTOMATIC &&
    completion.state === CoreCourseProvider.COMPLETION_INCOMPLETE
  );
}

/** Only 0 hides a module; a server that says nothing shows it. */
export function isShown(flag: unknown): boolean {
  return flag === undefined || flag === null || !!Number(flag);
}

function manualCompletion(completed: boolean): CoreCourseCompletionRecord {
  return {
    tracking: CoreCourseProvider.COMPLETION_TRACKING_MANUAL,
    state: completed ? CoreCourseProvider.COMPLETION_COMPLETE : CoreCourseProvider.COMPLETION_INCOMPLETE,
    offline: true,
  };
}

function copyOf(
  module: CoreCourseModuleRecord,
  excludeContents: boolean,
  completed?: number | null,
): CoreCourseModuleRecord {
  const { contents, ...copy } = module;

  return {
    ...copy,
    ...(contents && !excludeContents && { contents }),
    ...(module.completiondata && {
      completiondata:
        completed === undefined
          ? { ...module.completiondata }
          : { ...module.completiondata, ...manualCompletion(!!completed) },
    }),
  };
}

import { Injectable, inject } from '@angular/core';

import { CoreNetworkError, isRefusal } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { CoreEventsProvider } from '@providers/events';
import { lazyService } from '@providers/features';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { type CoreSiteTableSchema, CoreSitesProvider } from '@providers/sites';

import type { CoreCourseCompletionRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../server';
import { type CoreCourseOfflineCompletion, CoreCourseOfflineProvider } from './offline';

interface CourseStatusRow {
  id: number;
  status: CoreDownloadStatus;
  previousStatus: CoreDownloadStatus | null;
  /** In milliseconds. */
  downloadTime: number;
  previousDownloadTime: number;
}

const COURSE_STATUS_TABLE: CoreSiteTableSchema = {
  name: 'course_status',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'status', type: 'TEXT', notNull: true },
    { name: 'previousStatus', type: 'TEXT' },
    { name: 'downloadTime', type: 'INTEGER' },
    { name: 'previousDownloadTime', type: 'INTEGER' },
  ],
};

/** The modules of a course at the time when they were read. */
export interface CoreCourseContents {
  siteId: string;
  courseId: number;
  modules: CoreCourseModuleRecord[];
}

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
  /** The component for the files that the course page shows beside its activities. */
  static readonly COMPONENT = 'CoreCourse';
  /** Triggered when the completion of an activity has changed. */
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
  private readonly downloads = lazyService(() =>
    import('./module-prefetch-delegate').then((m) => m.CoreCourseModulePrefetchDelegate),
  );
  /**
   * The courses that are being downloaded now, by site and course. Others that the database calls downloading were
   * interrupted.
   */
  private readonly downloading = new Set<string>();

  constructor() {
    this.sites.registerSiteTableSchemas([COURSE_STATUS_TABLE]);
  }

  /**
   * Gives the course's sections in their order, with what the user has marked as completed on this device.
   *
   * @param excludeModules Leaves out the modules of the sections.
   * @param excludeContents Leaves out the files of the modules.
   */
  async getSections(
    courseId: number,
    excludeModules = false,
    excludeContents = false,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseSectionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const [sections, marks] = await Promise.all([
      this.readSections(courseId, site.getId(), preSets),
      this.offline.getItems(courseId, site.getId()),
    ]);

    return this.withMarks(sections, marks, excludeModules, excludeContents);
  }

  /** Reads the sections as the site has them, without the user's own marks. */
  async readSections(
    courseId: number,
    siteId: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseSectionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { sections } = await site.read('core_course_get_contents', { courseid: courseId }, preSets);
    const contents = { siteId, courseId, modules: sections.flatMap(({ modules }) => modules ?? []) };
    // If this fails, it is tried again when the course is next read.
    this.downloads()
      .then((downloads) => downloads.compareCourse(contents))
      .catch(() => undefined);

    return sections;
  }

  /** Adds the user's own marks to the sections. The modules are copied, because screens add fields to them. */
  withMarks(
    sections: CoreCourseSectionRecord[],
    marks: Mark[],
    excludeModules = false,
    excludeContents = false,
  ): CoreCourseSectionRecord[] {
    const counting = new Map(
      marks.filter(({ work, isTaken }) => isTaken || work.completed !== null).map((mark) => [mark.work.cmid, mark]),
    );

    return sections.map((section) => {
      const modules = section.modules ?? [];

      return {
        ...section,
        hasContent:
          !!section.summary?.trim() || modules.some(({ visibleoncoursepage }) => isShown(visibleoncoursepage)),
        modules: excludeModules
          ? []
          : modules.map((module) => copyOf(module, excludeContents, counting.get(module.id))),
      };
    });
  }

  /** Whether the site lets the user into a course, which it may do without an enrolment. */
  canEnter(courseId: number, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<boolean> {
    return this.getSections(courseId, true, true, siteId, preSets).then(
      () => true,
      () => false,
    );
  }

  async invalidateSections(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_course_get_contents', { courseid: courseId });
  }

  /** @param courseId When the site can't be reached, the module is found in its course. Without it all courses are searched. */
  async getModule(
    moduleId: number,
    courseId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);

    const place = { cmid: moduleId };
    const isMeant = ({ id }: CoreCourseModuleRecord): boolean => id === moduleId;
    try {
      const { module } = await site.readOrFind('core_course_get_module', place, preSets, () =>
        findModule(site, isMeant),
      );

      return { ...module };
    } catch (error) {
      // After waiting for a silent site once, the user shouldn't have to wait a second time.
      const lastKnown = preSets.lastKnown || error instanceof CoreNetworkError;
      const sections =
        courseId && preSets.emergencyCache !== false && !isRefusal(error)
          ? await this.getSections(courseId, false, false, site.getId(), { ...preSets, lastKnown }).catch(() => [])
          : [];
      const module = sections.flatMap(({ modules }) => modules).find(isMeant);
      if (!module) {
        throw error;
      }

      return module;
    }
  }

  /** For whoever needs `contents`: a course may leave them out. */
  async getModuleWithFiles(
    moduleId: number,
    courseId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);
    const module = await this.getModule(moduleId, courseId, site.getId(), preSets);
    if (module.contents || module.contentsinfo?.filescount === 0) {
      return module;
    }

    return { ...(await site.read('core_course_get_module', { cmid: moduleId }, preSets)).module };
  }

  async invalidateModule(moduleId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_course_get_module', { cmid: moduleId });
  }

  /**
   * Adds the list of files to a module, unless it has one.
   *
   * @param preferCache A stored list will do, even if it is old.
   * @param ignoreCache Asks the site in any case, and rejects when that fails.
   */
  async loadModuleContents(
    module: CoreCourseModuleRecord,
    courseId?: number,
    _sectionId?: number,
    preferCache = false,
    ignoreCache = false,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    if (ignoreCache || !module.contents) {
      if (!preferCache && !ignoreCache) {
        await this.invalidateModule(module.id, siteId);
      }
      const preSets = ignoreCache ? ONLY_FROM_SITE : { lastKnown: preferCache };
      module.contents = (await this.getModuleWithFiles(module.id, courseId, siteId, preSets)).contents ?? [];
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
    const place = { modname, instance };
    const { module } = await site.readOrFind('core_course_get_module_by_instance', place, preSets, () =>
      findModule(site, (candidate) => candidate.modname === modname && candidate.instance === instance),
    );

    return { ...module };
  }

  /**
   * Stores a mark that the user has set by hand. Without a connection it stays on the device and is sent later.
   *
   * @returns Nothing when the user has set another one meanwhile.
   */
  async markCompletedManually(
    moduleId: number,
    completed: boolean,
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreCourseCompletionRecord | undefined> {
    const answer = await this.offline.save({ cmid: moduleId, courseid: courseId, completed }, {}, siteId);
    if (answer?.completiondata) {
      return answer.completiondata;
    }
    const mark = await this.getMark(moduleId, courseId, siteId);
    if (mark?.work.completed !== completed) {
      return undefined;
    }
    const completion = completionOf(mark);
    this.events.trigger(CoreCourseProvider.COMPLETION_CHANGED, { courseId, moduleId, completion }, siteId);

    return completion;
  }

  /**
   * Tells the site that the user has opened an activity, which may complete it. What was opened without a connection is
   * told later.
   */
  async viewModule(
    { id, completiondata }: CoreCourseModuleRecord,
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    if (canComplete(completiondata)) {
      await this.offline.save({ cmid: id, courseid: courseId, completed: null }, {}, siteId);
    } else {
      await (await this.sites.getSite(siteId)).call('core_course_view_module', { cmid: id });
    }
  }

  /** Asks the site whether what the user has done in an activity has completed it. */
  async checkModuleCompletion(
    { id, completiondata }: CoreCourseModuleRecord,
    courseId: number,
    siteId?: string,
  ): Promise<void> {
    if (canComplete(completiondata)) {
      const site = await this.sites.getSite(siteId);
      const { completiondata: completion } = await this.getModule(id, undefined, site.getId(), ONLY_FROM_SITE);
      if (completion && completion.state !== completiondata!.state) {
        await this.completionChanged({ courseId, moduleId: id, completion }, site.getId());
      }
    }
  }

  /** One of the download statuses of `CoreConstants`. */
  async getCourseStatus(courseId: number, siteId?: string): Promise<CoreDownloadStatus> {
    return (await this.getStatusRow(courseId, siteId))?.status ?? CoreConstants.NOT_DOWNLOADED;
  }

  async setCourseStatus(
    courseId: number,
    status: CoreDownloadStatus,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const row = await this.getStatusRow(courseId, siteId);
    const previousStatus = row?.status ?? CoreConstants.NOT_DOWNLOADED;
    const isDownload = status === CoreConstants.DOWNLOADING && previousStatus !== status;

    if (status !== previousStatus || isDownload) {
      await this.storeStatusRow(
        {
          id: courseId,
          status,
          previousStatus,
          downloadTime: isDownload ? (await this.sites.getSite(siteId)).now() : (row?.downloadTime ?? 0),
          previousDownloadTime: (isDownload ? row?.downloadTime : row?.previousDownloadTime) ?? 0,
        },
        siteId,
      );
    }
  }

  /** Marks the course as incomplete, because something of it was deleted or has changed. */
  async courseIsIncomplete(courseId: number, status: CoreDownloadStatus, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const [row] = await site.getDb().getRecords<CourseStatusRow>(COURSE_STATUS_TABLE.name, { id: courseId });
    if (!row) {
      return;
    }
    const isDownloading = row.status === CoreConstants.DOWNLOADING;
    const known = isDownloading ? row.previousStatus : row.status;
    const left =
      known === CoreConstants.DOWNLOADED || (known === CoreConstants.OUTDATED && status !== known) ? status : known;
    // An interrupted download must not bring back what the user has deleted.
    const goesOn =
      isDownloading &&
      (status !== CoreConstants.NOT_DOWNLOADED || this.downloading.has(downloadKey(site.getId(), courseId)));

    if (goesOn) {
      await site.getDb().updateRecords(COURSE_STATUS_TABLE.name, { previousStatus: left }, { id: courseId });
    } else if (left !== row.status) {
      await this.storeStatusRow({ ...row, status: left ?? CoreConstants.NOT_DOWNLOADED }, siteId);
    }
  }

  /** Gives a course back the status that it had before its download failed. */
  async setCoursePreviousStatus(courseId: number, siteId = this.sites.getCurrentSiteId()): Promise<CoreDownloadStatus> {
    const row = await this.getStatusRow(courseId, siteId);
    const status = row?.previousStatus ?? CoreConstants.NOT_DOWNLOADED;

    if (row) {
      await this.storeStatusRow({ ...row, status, downloadTime: row.previousDownloadTime }, siteId);
    }

    return status;
  }

  /**
   * Gives the courses whose download was interrupted, because the application, the session or the connection has ended.
   */
  async getInterruptedDownloads(siteId?: string): Promise<number[]> {
    const site = await this.sites.getSite(siteId);
    const rows = await site
      .getDb()
      .getRecords<CourseStatusRow>(COURSE_STATUS_TABLE.name, { status: CoreConstants.DOWNLOADING });

    return rows.map(({ id }) => id).filter((id) => !this.downloading.has(downloadKey(site.getId(), id)));
  }

  /** Marks the download of a course as interrupted, so that it is continued later. */
  async interruptDownload(courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    this.downloading.delete(downloadKey(site.getId(), courseId));
    const status = await this.getCourseStatus(courseId, site.getId());
    this.events.trigger(CoreEventsProvider.COURSE_STATUS_CHANGED, { courseId, status }, site.getId());
  }

  async clearAllCoursesStatus(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.getDb().deleteRecords(COURSE_STATUS_TABLE.name);
    this.downloading.forEach((key) => key.startsWith(downloadKey(site.getId(), '')) && this.downloading.delete(key));
    this.events.trigger(
      CoreEventsProvider.COURSE_STATUS_CHANGED,
      { courseId: CoreCourseProvider.ALL_COURSES_CLEARED, status: CoreConstants.NOT_DOWNLOADED },
      site.getId(),
    );
  }

  /** Puts a new completion into the stored contents, so that it is shown even when the site can't be asked again. */
  async completionChanged(change: CoreCourseCompletionChange, siteId?: string): Promise<void> {
    const { courseId, moduleId, completion } = change;
    const site = await this.sites.getSite(siteId);
    await site.amendWsCache('core_course_get_contents', { courseid: courseId }, ({ sections }) => {
      const module = sections.flatMap(({ modules }) => modules ?? []).find(({ id }) => id === moduleId);
      if (module) {
        module.completiondata = { ...module.completiondata, ...completion };
      }
    });
    await site.amendWsCache('core_course_get_module', { cmid: moduleId }, ({ module }) => {
      module.completiondata = { ...module.completiondata, ...completion };
    });
    // The progress of the course and the restrictions of other activities may depend on it.
    await this.invalidateSections(courseId, site.getId());
    const mark = await this.getMark(moduleId, courseId, site.getId());
    if (!mark || mark.work.completed === null || mark.work.completed === !!completion.state) {
      this.events.trigger(CoreCourseProvider.COMPLETION_CHANGED, change, site.getId());
    }
  }

  private async getMark(moduleId: number, courseId: number, siteId: string): Promise<Mark | undefined> {
    const marks = await this.offline.getItems(courseId, siteId);

    return marks.find(({ work, isRefused }) => !isRefused && work.cmid === moduleId);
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

/** Looks for a module in the stored contents of its course. */
async function findModule(
  site: CoreSite,
  isMeant: (module: CoreCourseModuleRecord) => boolean,
): Promise<{ module: CoreCourseModuleRecord } | undefined> {
  const module = await site.findInStoredAnswers('core_course_get_contents', ({ sections }) =>
    sections.flatMap(({ modules = [] }) => modules).find(isMeant),
  );

  return module && { module };
}

type Mark = CoreOfflineItem<CoreCourseOfflineCompletion>;

/** Rejects when the site can't be reached. */
export const ONLY_FROM_SITE: CoreSiteWSPreSets = { getFromCache: false, emergencyCache: false };

function downloadKey(siteId: string, courseId: number | ''): string {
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

function completionOf(mark: Mark): CoreCourseCompletionRecord {
  return {
    tracking: CoreCourseProvider.COMPLETION_TRACKING_MANUAL,
    state: mark.work.completed ? CoreCourseProvider.COMPLETION_COMPLETE : CoreCourseProvider.COMPLETION_INCOMPLETE,
    offline: true,
    offlineItem: mark,
  };
}

function copyOf(module: CoreCourseModuleRecord, excludeContents: boolean, mark?: Mark): CoreCourseModuleRecord {
  const { contents, ...copy } = module;

  return {
    ...copy,
    ...(contents && !excludeContents && { contents }),
    ...(module.completiondata && {
      completiondata: {
        ...module.completiondata,
        ...(mark?.isTaken
          ? mark.answer?.completiondata
          : mark && (mark.isRefused ? { offlineItem: mark } : completionOf(mark))),
      },
    }),
  };
}

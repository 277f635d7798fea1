import { Injectable, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreCourseCompletionRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../server';

/** Fetches the contents of courses and keeps their download status. */
@Injectable({ providedIn: 'root' })
export class CoreCourseProvider {
  /** Of the section that holds what is available but not shown on the course page. */
  static readonly STEALTH_MODULES_SECTION_ID = -1;
  /** Stands for every course of a site in `CoreEventsProvider.COURSE_STATUS_CHANGED`. */
  static readonly ALL_COURSES_CLEARED = -1;

  static readonly COMPLETION_TRACKING_NONE = 0;
  static readonly COMPLETION_TRACKING_MANUAL = 1;
  static readonly COMPLETION_TRACKING_AUTOMATIC = 2;
  static readonly COMPLETION_INCOMPLETE = 0;
  static readonly COMPLETION_COMPLETE = 1;
  static readonly COMPLETION_COMPLETE_PASS = 2;
  static readonly COMPLETION_COMPLETE_FAIL = 3;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);

  /**
   * @param excludeModules Leaves the sections without their modules.
   * @param excludeContents Leaves the modules without their files.
   */
  async getSections(
    courseId: number,
    excludeModules = false,
    excludeContents = false,
    siteId?: string,
  ): Promise<CoreCourseSectionRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { sections } = await site.read('core_course_get_contents', { courseid: courseId }, { cacheKey: sectionsKey(courseId) });

    return sections.map((section) => ({
      ...section,
      modules: excludeModules
        ? []
        : (section.modules ?? []).map((module) => (excludeContents ? { ...module, contents: undefined } : module)),
    }));
  }

  async invalidateSections(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidateWsCacheForKey(sectionsKey(courseId));
  }

  async getModule(moduleId: number, siteId?: string): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_course_get_module', { cmid: moduleId }, { cacheKey: moduleKey(moduleId) })).module;
  }

  async invalidateModule(moduleId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidateWsCacheForKey(moduleKey(moduleId));
  }

  /** Fills in the module's files, unless it has them. */
  async loadModuleContents(
    module: CoreCourseModuleRecord,
    _courseId: number,
    _sectionId?: number,
    _preferCache = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<void> {
    if (!module.contents || ignoreCache) {
      module.contents = (await this.getModule(module.id, siteId)).contents ?? [];
    }
  }

  async getModuleBasicInfoByInstance(instance: number, modname: string, siteId?: string): Promise<CoreCourseModuleRecord> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_course_get_module_by_instance', { modname, instance })).module;
  }

  /** Stores a completion marked by hand; without a connection it is kept and sent later. */
  async markCompletedManually(
    moduleId: number,
    completed: boolean,
    _courseId: number,
    _courseName?: string,
    siteId?: string,
  ): Promise<CoreCourseCompletionRecord> {
    const site = await this.sites.getSite(siteId);

    return (await site.write('core_completion_set_module_state', { cmid: moduleId, completed })).completiondata;
  }

  /** Tells the site that the user has opened an activity, which may complete it. */
  async viewModule(_module: CoreCourseModuleRecord, _courseId: number, _siteId?: string): Promise<void> {
    // Follows.
  }

  /** One of the download statuses of `CoreConstants`. */
  async getCourseStatus(_courseId: number, _siteId?: string): Promise<string> {
    return 'notdownloaded';
  }

  async setCourseStatus(courseId: number, status: string, siteId?: string): Promise<void> {
    this.events.trigger(CoreEventsProvider.COURSE_STATUS_CHANGED, { courseId, status }, siteId ?? this.sites.getCurrentSiteId());
  }

  async clearAllCoursesStatus(siteId?: string): Promise<void> {
    this.events.trigger(
      CoreEventsProvider.COURSE_STATUS_CHANGED,
      { courseId: CoreCourseProvider.ALL_COURSES_CLEARED, status: 'notdownloaded' },
      siteId ?? this.sites.getCurrentSiteId(),
    );
  }
}

function sectionsKey(courseId: number): string {
  return `CoreCourse:sections:${courseId}`;
}

function moduleKey(moduleId: number): string {
  return `CoreCourse:module:${moduleId}`;
}

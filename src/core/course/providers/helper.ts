import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCanceledError, CoreError, CoreNetworkError, CoreWSError, unlessRefused } from '@classes/errors';
import { CoreConstants } from '@core/constants';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreAppProvider } from '@providers/app';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreFileHelperProvider } from '@providers/file-helper';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreGroupsProvider } from '@providers/groups';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePluginFileDelegate } from '@providers/plugin-file-delegate';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { embeddedFiles } from '../classes/embedded-files';
import type { CoreCourseModuleContentRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../server';
import { CoreCourseProvider, ONLY_FROM_SITE } from './course';
import { CoreCourseFormatDelegate } from './format-delegate';
import { CoreCourseModuleDelegate } from './module-delegate';
import { type CoreCourseDownloadSize, CoreCourseModulePrefetchDelegate } from './module-prefetch-delegate';
import { CoreCourseOptionsDelegate } from './options-delegate';
import { CoreCourseUnderWay } from './under-way';

/** Icons and translation keys of a course's download control, by its status. */
const COURSE_STATUS: Record<string, { icon: string; title: string }> = {
  [CoreConstants.NOT_DOWNLOADED]: { icon: 'cloud-download', title: 'core.course.downloadcourse' },
  [CoreConstants.DOWNLOADING]: { icon: 'spinner', title: 'core.course.downloadingcourse' },
  [CoreConstants.DOWNLOADED]: { icon: 'cloud-done', title: 'core.course.refreshcourse' },
  [CoreConstants.OUTDATED]: { icon: 'refresh', title: 'core.course.refreshcourse' },
};

/** The progress of a course's download, in activities. */
export interface CoreCourseDownloadProgress {
  count: number;
  total: number;
}

/** What screens do with courses, sections and modules: opening, downloading and deleting them. */
@Injectable({ providedIn: 'root' })
export class CoreCourseHelperProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly course = inject(CoreCourseProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly fileHelper = inject(CoreFileHelperProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly options = inject(CoreCourseOptionsDelegate);
  private readonly pluginFiles = inject(CorePluginFileDelegate);
  private readonly filters = inject(CoreFilterProvider);
  private readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly underWay = inject(CoreCourseUnderWay);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly running = new Map<string, Promise<void>>();
  /** The section records on which a running download shows its progress. */
  private readonly shownSections = new Map<string, CoreCourseSectionRecord>();
  /** The progress of each course that is being downloaded, by site and course. */
  private readonly progress = new Map<string, CoreCourseDownloadProgress>();

  /** Resolves when the handlers for the types of activities are known. */
  handlersLoaded(): Promise<void> {
    return this.modules.handlersLoaded();
  }

  addHandlerDataForModules(
    sections: CoreCourseSectionRecord[],
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): void {
    for (const section of sections) {
      for (const module of section.modules ?? []) {
        module.handlerData = this.modules.getDataForModule(module.modname, module, courseId, section.id, siteId);
      }
    }
  }

  /** Opens a module as a tap on its row does. */
  async openModule(
    navCtrl: CoreNavController | undefined | null,
    module: CoreCourseModuleRecord,
    courseId: number,
    sectionId?: number,
    modParams?: Record<string, unknown>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    await this.modules.handlersLoaded();
    await this.modules
      .getDataForModule(module.modname, module, courseId, sectionId, siteId)
      .action?.(undefined, navCtrl ?? this.navigator.getRoot().getInnerStack(), module, courseId, modParams);
  }

  /**
   * Opens a module by its id. If it can't be opened, the course is opened at the module's place, which says why. The
   * user is told when there is no such module.
   */
  async getAndOpenModule(
    navCtrl: CoreNavController | undefined | null,
    moduleId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const loading = this.domUtils.showModalLoading();
    try {
      const known = await this.course.getModule(moduleId, undefined, siteId, { lastKnown: true });
      const module =
        known.uservisible === false
          ? // It may have been opened to the user since.
            await this.course.getModule(moduleId, undefined, siteId).catch(() => known)
          : known;
      await this.modules.handlersLoaded();
      const courseId = module.course;

      if (loading.isAbandoned) {
        return;
      }
      if (
        module.uservisible === false ||
        !this.modules.getDataForModule(module.modname, module, courseId, undefined, siteId).action
      ) {
        await this.getAndOpenCourse(navCtrl, courseId, { moduleId }, siteId);
      } else {
        await this.openModule(navCtrl, module, courseId, undefined, undefined, siteId);
      }
    } catch (error) {
      // Whoever didn't wait is doing something else by now.
      if (!loading.isAbandoned) {
        this.domUtils.showErrorModalDefault(error, 'core.course.erroropenmodule', true);
      }
    } finally {
      loading.dismiss();
    }
  }

  /**
   * Opens a course by its id. If the user can't enter it, its summary is shown, with the ways to enrol. The user is
   * told when there is no such course.
   */
  async getAndOpenCourse(
    navCtrl: CoreNavController | undefined | null,
    courseId: number,
    params: Record<string, unknown> = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const loading = this.domUtils.showModalLoading();
    try {
      const stack = navCtrl ?? this.navigator.getRoot().getInnerStack();
      const course = await this.getCourse(courseId, siteId);
      const canEnter =
        (await this.courses.isUserEnrolled(courseId, siteId).catch(() => false)) ||
        (await this.course.canEnter(courseId, siteId, { lastKnown: true }));

      if (loading.isAbandoned) {
        return;
      }
      if (canEnter) {
        await this.formats.openCourse(stack, course, params);
      } else {
        await stack.push('CoreCoursesCoursePreviewPage', { course });
      }
    } catch (error) {
      // Whoever didn't wait is doing something else by now.
      if (!loading.isAbandoned) {
        this.domUtils.showErrorModalDefault(error, 'core.course.errorgetcourse', true);
      }
    } finally {
      loading.dismiss();
    }
  }

  async getModuleCourseIdByInstance(instance: number, modname: string, siteId?: string): Promise<number> {
    return (await this.course.getModuleBasicInfoByInstance(instance, modname, siteId)).course;
  }

  getCourseStatusIconAndTitleFromStatus(status: string): { icon: string; title: string } {
    return COURSE_STATUS[status] ?? COURSE_STATUS[CoreConstants.NOT_DOWNLOADED];
  }

  /** Updates the download fields of a section from the state of its modules. */
  async loadSectionStatus(
    section: CoreCourseSectionRecord,
    modules: CoreCourseModuleRecord[],
    courseId: number,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const { status } = await this.prefetchDelegate.getModulesStatus(modules, courseId, site.getId());
    section.downloadStatus = status;
    section.canCheckUpdates = this.prefetchDelegate.canCheckUpdates(site);
    section.isCalculating = false;
  }

  /** Shows the progress of running downloads on new records of a course's sections. */
  showRunningDownloads(
    sections: CoreCourseSectionRecord[],
    courseId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): void {
    for (const section of sections) {
      const key = sectionKey(section, courseId, siteId);
      const shown = this.shownSections.get(key);
      if (shown) {
        const { isCalculating, isDownloading, count, total } = shown;
        this.shownSections.set(key, Object.assign(section, { isCalculating, isDownloading, count, total }));
      }
    }
  }

  /**
   * Downloads one module, after asking when it is large.
   *
   * @param refresh Downloads it also when a copy is stored.
   */
  async confirmAndPrefetchModule(
    module: CoreCourseModuleRecord,
    courseId: number,
    refresh = false,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    await this.runOnce(`${siteId}:module:${module.id}`, async () => {
      await this.domUtils.confirmDownloadSize(
        await this.prefetchDelegate.getDownloadSize([module], courseId, refresh, siteId),
      );
      await this.prefetchDelegate
        .prefetchModule(module, courseId, true, siteId)
        .catch((error) => this.markAsInterrupted(error, [module], courseId, siteId));
      await this.updateCourseStatus(courseId, siteId);
    });
  }

  /**
   * Downloads modules together, after asking when they are large, and updates the section's download fields meanwhile.
   *
   * @param section The section on which the progress is shown.
   */
  async confirmAndPrefetchSection(
    section: CoreCourseSectionRecord,
    modules: CoreCourseModuleRecord[],
    courseId: number,
    refresh = false,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const key = sectionKey(section, courseId, siteId);
    await this.runOnce(key, async () => {
      const startedAt = performance.now();
      const show = (fields: Partial<CoreCourseSectionRecord>): unknown =>
        Object.assign(this.shownSections.get(key)!, fields);
      this.shownSections.set(key, section);
      show({ isCalculating: true });
      try {
        await this.domUtils.confirmDownloadSize(
          await this.getDownloadSize([{ ...section, modules }], courseId, refresh, siteId),
        );
        // All of them count as interrupted at first, so that the download can be continued if the application is
        // closed.
        await this.prefetchDelegate.interruptDownloads(modules, courseId, siteId);
        show({ isDownloading: true });
        await this.prefetchDelegate.prefetchModules(
          modules,
          courseId,
          (count, total) => show({ count, total }),
          refresh,
          siteId,
          startedAt,
        );
        await this.prefetchSummaries([{ ...section, modules }], courseId, siteId);
        await this.updateCourseStatus(courseId, siteId);
      } catch (error) {
        await this.markAsInterrupted(error, modules, courseId, siteId);
      } finally {
        show({ isDownloading: false, isCalculating: false });
        this.shownSections.delete(key);
      }
    });
  }

  /**
   * Downloads a whole course with everything that its options need, after asking when it is large. Rejects with the
   * cancellation value when the user declines. What the end of the connection, of the session or of the application
   * interrupts goes on by itself later.
   *
   * @param ask Off when the user has agreed to the download already.
   */
  async confirmAndPrefetchCourse(
    course: CoreCourseRecord,
    sections?: CoreCourseSectionRecord[],
    ask = true,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    await this.runOnce(`${siteId}:course:${course.id}`, async () => {
      const site = await this.sites.getSite(siteId);
      const status = await this.course.getCourseStatus(course.id, siteId);
      const known = sections ?? (await this.course.getSections(course.id, false, false, siteId));
      // When the site can tell what has changed, current files aren't downloaded again.
      const refresh = status === CoreConstants.DOWNLOADED && !this.prefetchDelegate.canCheckUpdates(site);
      if (ask) {
        await this.domUtils.confirmDownloadSize(await this.getDownloadSize(known, course.id, refresh, siteId));
      }

      if (!this.app.isOnline()) {
        throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
      }

      await this.course.setCourseStatus(course.id, CoreConstants.DOWNLOADING, siteId);
      try {
        await this.prefetchCourse(course, refresh, siteId);
        await this.course.setCourseStatus(course.id, CoreConstants.DOWNLOADED, siteId);
        await this.updateCourseStatus(course.id, siteId);
      } catch (error) {
        if (siteId !== this.sites.getCurrentSiteId()) {
          await this.course.interruptDownload(course.id, siteId);
          throw new CoreCanceledError();
        }
        if (error instanceof CoreNetworkError) {
          await this.course.interruptDownload(course.id, siteId);
          throw new CoreNetworkError(`${error.message}\n\n${this.translate.instant('core.course.downloadgoeson')}`);
        }
        await this.course.setCoursePreviousStatus(course.id, siteId);
        throw error;
      } finally {
        this.progress.delete(`${siteId}:${course.id}`);
      }
    });
  }

  /** Gives nothing while the course isn't being downloaded. */
  getCourseProgress(courseId: number, siteId = this.sites.getCurrentSiteId()): CoreCourseDownloadProgress | undefined {
    return this.progress.get(`${siteId}:${courseId}`);
  }

  /** Continues interrupted downloads of courses and single activities, unless the user may have to pay for the data. */
  async resumeCourseDownloads(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    if (this.app.isLimitedConnection()) {
      return;
    }
    await this.runOnce(`${siteId}:resume`, async () => {
      for (const courseId of await this.course.getInterruptedDownloads(siteId)) {
        let course: CoreCourseRecord | undefined;
        try {
          course = await this.getCourse(courseId, siteId);
          await this.confirmAndPrefetchCourse(course, undefined, false, siteId);
        } catch (error) {
          if (error instanceof CoreNetworkError || error instanceof CoreCanceledError) {
            return;
          }
          // The user is told once, also when the course can't be entered any more.
          await this.course.setCoursePreviousStatus(courseId, siteId);
          this.domUtils.showAlert(
            this.translate.instant('core.course.downloadofcourse', {
              $a: this.filters.plain(course?.displayname || course?.fullname) || courseId,
            }),
            this.domUtils.getErrorMessage(error) || this.translate.instant('core.errordownloading'),
          );
        }
      }
      // The modules of a section that is being downloaded count as interrupted, too, and need nobody else.
      if (!this.shownSections.size) {
        await this.prefetchDelegate.resumeDownloads(siteId);
      }
    });
  }

  /**
   * Opens the file that a module consists of, from its stored copy where there is a current one.
   *
   * @param mayOpen Throws when the user has gone on meanwhile.
   */
  async downloadModuleAndOpenFile(
    module: CoreCourseModuleRecord,
    courseId: number,
    component?: string,
    componentId?: string | number,
    files?: CoreCourseModuleContentRecord[],
    siteId = this.sites.getCurrentSiteId(),
    mayOpen?: () => void,
  ): Promise<void> {
    const status = await this.prefetchDelegate.getModuleStatus(module, courseId, siteId);
    if (!files?.length) {
      const isCurrent = status === CoreConstants.DOWNLOADED;
      await this.course.loadModuleContents(module, courseId, undefined, isCurrent, false, siteId);
    }
    const [file] = files?.length ? files : (module.contents ?? []);
    if (!file) {
      throw new CoreError(this.translate.instant('core.course.nofile'));
    }
    if (status === CoreConstants.OUTDATED) {
      // The whole module is downloaded again, so that it counts as current afterwards.
      await this.prefetchDelegate.prefetchModule(module, courseId, true, siteId).catch(() => undefined);
    } else if (status === CoreConstants.NOT_DOWNLOADED) {
      await this.confirmAndPrefetchModule(module, courseId, false, siteId).catch((error) => {
        // The main file may have been downloaded even if others have failed.
        if (error instanceof CoreCanceledError) {
          throw error;
        }
      });
    } else if (status === CoreConstants.NOT_DOWNLOADABLE && component) {
      const all = files?.length ? files : module.contents!;
      await this.filepool.downloadFiles(siteId, all, component, componentId ?? module.id).catch(() => undefined);
    }
    const owner = componentId ?? module.id;
    await this.fileHelper.downloadAndOpenFile(file, component, owner, undefined, undefined, siteId, mayOpen);
  }

  /**
   * Asks the user before downloaded files are deleted.
   *
   * @param size The size as a text; empty when only texts are stored, whose size isn't counted.
   */
  async confirmRemoveFiles(
    size: string,
    modules: CoreCourseModuleRecord[],
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const begun = await this.underWay.getNames(siteId, modules);
    await this.domUtils.showConfirm(
      [
        this.translate.instant(size ? 'core.course.confirmremovefiles' : 'core.course.confirmremovedownload', {
          $a: size,
        }),
        begun.length && this.translate.instant('core.course.removefilesunderway', { $a: begun.join(', ') }),
        !this.app.isOnline() && this.translate.instant('core.course.removefilesoffline'),
      ]
        .filter(Boolean)
        .join('\n\n'),
      undefined,
      this.translate.instant('core.delete'),
    );
  }

  /**
   * Marks modules as interrupted when only the connection has ended their download, so that it is continued later.
   * Rejects with the error, which then says so.
   */
  private async markAsInterrupted(
    error: unknown,
    modules: CoreCourseModuleRecord[],
    courseId: number,
    siteId: string,
  ): Promise<never> {
    if (error instanceof CoreNetworkError) {
      await this.prefetchDelegate.interruptDownloads(modules, courseId, siteId);
      throw new CoreNetworkError(`${error.message}\n\n${this.translate.instant('core.course.downloadgoeson')}`);
    }
    throw error;
  }

  private async prefetchCourse(course: CoreCourseRecord, refresh: boolean, siteId: string): Promise<void> {
    const startedAt = performance.now();
    // The list of sections has to be stored as it is now.
    const sections = await this.course.getSections(course.id, false, false, siteId, ONLY_FROM_SITE);
    const modules = sections.flatMap((section) => section.modules);
    await this.prefetchDelegate.checkUpdates(modules, course.id, true, siteId);

    await this.utils.allPromises([
      this.prefetchDelegate.prefetchModules(
        modules,
        course.id,
        (count, total) => this.progress.set(`${siteId}:${course.id}`, { count, total }),
        refresh,
        siteId,
        startedAt,
      ),
      this.options.prefetch(course, siteId),
      this.formats.prefetch(course, siteId),
      this.prefetchSummaries(sections, course.id, siteId),
      // What is written for one of the user's groups, such as an event, needs their names.
      unlessRefused(this.groups.getUserGroupsInCourse(course.id, siteId, ONLY_FROM_SITE)),
    ]);
  }

  /** Gives the size of the activities, and of the packages in the texts of the course page that aren't stored yet. */
  private async getDownloadSize(
    sections: CoreCourseSectionRecord[],
    courseId: number,
    refresh: boolean,
    siteId: string,
  ): Promise<CoreCourseDownloadSize> {
    const modules = sections.flatMap((section) => section.modules);
    const [activities, packages] = await Promise.all([
      this.prefetchDelegate.getDownloadSize(modules, courseId, refresh, siteId),
      // What can't be read now says so when it is downloaded.
      this.getPackages(sections, courseId, siteId).catch(() => []),
    ]);
    const states = await Promise.all(
      packages.map(({ fileurl, timemodified }) => this.filepool.getFileStateByUrl(siteId, fileurl!, timemodified)),
    );
    const missing = packages.filter((_, index) => states[index] !== CoreConstants.DOWNLOADED);
    const { size, total } = await this.pluginFiles.getFilesSize(missing, siteId);

    return { size: activities.size + size, total: activities.total && total };
  }

  /**
   * Gives the packages in the texts of sections, and in the descriptions of activities that have no download of their
   * own.
   */
  private async getPackages(
    sections: CoreCourseSectionRecord[],
    courseId: number,
    siteId: string,
  ): Promise<CoreSiteFile[]> {
    const site = await this.sites.getSite(siteId);
    const texts = sections.flatMap(({ summary, modules }) => [
      summary,
      ...modules.flatMap((module) =>
        this.prefetchDelegate.getHandlerFor(module, courseId, site) ? [] : [module.description],
      ),
    ]);

    return this.pluginFiles.getFilesInText(texts.join('\n'), siteId);
  }

  /** Stores the files in the texts of sections, and in the descriptions that are shown on the course page. */
  private async prefetchSummaries(
    sections: CoreCourseSectionRecord[],
    courseId: number,
    siteId: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const texts = sections.flatMap(({ summary, modules }) => [summary, ...modules.map((module) => module.description)]);
    const files = [
      ...texts.flatMap((text) => embeddedFiles(text, site)),
      ...(await this.getPackages(sections, courseId, siteId)),
    ];
    await this.filepool.downloadFiles(siteId, files, CoreCourseProvider.COMPONENT, courseId).catch((error) => {
      // If a picture is gone from the site, the rest of the course can still be downloaded.
      if (!(error instanceof CoreWSError) || error instanceof CoreNetworkError) {
        throw error;
      }
    });
  }

  /** Updates whether the course counts as downloaded: `getSections` finds that out when it reads the contents. */
  private async updateCourseStatus(courseId: number, siteId: string): Promise<void> {
    await this.course.getSections(courseId, true, true, siteId, { lastKnown: true }).catch(() => undefined);
  }

  private async getCourse(courseId: number, siteId: string): Promise<CoreCourseRecord> {
    const own = await this.courses.getUserCourses(siteId, { lastKnown: true }).catch(() => []);

    return own.find(({ id }) => id === courseId) ?? this.courses.getCourse(courseId, siteId, { lastKnown: true });
  }

  /** Runs a piece of work unless the same one is running. After a second tap the caller waits for the first. */
  private runOnce(key: string, work: () => Promise<void>): Promise<void> {
    const running = this.running.get(key) ?? work().finally(() => this.running.delete(key));
    this.running.set(key, running);

    return running;
  }
}

function sectionKey({ id }: CoreCourseSectionRecord, courseId: number, siteId: string): string {
  return `${siteId}:section:${courseId}:${id}`;
}

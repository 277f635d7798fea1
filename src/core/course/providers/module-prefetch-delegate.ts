import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus, hasStoredCopy } from '@core/constants';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreAppProvider } from '@providers/app';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';
import { CoreEventsProvider } from '@providers/events';
import { type CoreDownloadProgress, CoreFilepoolProvider, type CorePackageStatusChange } from '@providers/filepool';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { answersOf } from '../classes/module-answers';
import { CoreCourseModuleDownloads } from '../classes/module-downloads';
import { CoreCourseModuleUpdates, packageKey } from '../classes/module-updates';
import type { CoreCourseModuleRecord } from '../server';
import { type CoreCourseContents, CoreCourseProvider, ONLY_FROM_SITE } from './course';

export interface CoreCourseDownloadSize {
  /** In bytes. */
  size: number;
  /** Whether the size covers everything. */
  total: boolean;
}

/** Makes the activities of one type usable offline. `CoreCourseModuleBasePrefetchHandler` has what most of them need. */
export interface CoreCourseModulePrefetchHandler extends CoreDelegateHandler {
  /** The type, without "mod_": "quiz". */
  modName: string;
  /** The component name under which the module's files are stored. */
  component: string;
  /** The module's content is its files. */
  isResource?: boolean;
  /** Which of the site's updates make a stored copy outdated; all of them when unset. */
  updatesNames?: RegExp;
  download(
    module: CoreCourseModuleRecord,
    courseId: number,
    dirPath: string | undefined,
    siteId: string,
  ): Promise<void>;
  /** @param single The module is downloaded alone, not with its section. */
  prefetch(
    module: CoreCourseModuleRecord,
    courseId: number,
    single: boolean,
    dirPath: string | undefined,
    siteId: string,
  ): Promise<void>;
  invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void>;
  loadContents?(module: CoreCourseModuleRecord, courseId: number, ignoreCache: boolean, siteId: string): Promise<void>;
  /** Gives the size of a download. */
  getDownloadSize?(
    module: CoreCourseModuleRecord,
    courseId: number,
    siteId: string,
  ): Promise<CoreCourseDownloadSize | undefined>;
  /** What is stored beside the files of the handler's component, in bytes by module. */
  getFurtherDownloadedSizes?(siteId: string): Promise<Map<number, number>>;
  /** Deletes what is stored beside the files of the handler's component. */
  removeFurtherFiles?(module: CoreCourseModuleRecord, courseId: number, siteId: string): Promise<void>;
  /** Whether this very module can be downloaded; only asked where a type has modules that can't. */
  isDownloadable?(module: CoreCourseModuleRecord, courseId: number): boolean;
  /** How far a running download has come. */
  getProgress?(moduleId: number, siteId: string): CoreDownloadProgress | undefined;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseModulePrefetchDelegate: CoreCourseModulePrefetchHandler;
  }
}

/** The state of several modules together. */
export interface CoreCourseModulesStatus {
  status: CoreDownloadStatus;
  /** How many of them can be downloaded. */
  total: number;
  /** How many of them are on the device. */
  stored: number;
}

export interface CoreCourseModuleStatusChange {
  modName: string;
  moduleId: number;
  status: CoreDownloadStatus;
}

/** Knows which modules can be downloaded, downloads and deletes them, and knows the state of each. */
@Injectable({ providedIn: 'root' })
export class CoreCourseModulePrefetchDelegate extends CoreDelegate<CoreCourseModulePrefetchHandler> {
  /** The download of a module is in another state. */
  static readonly MODULE_STATUS_CHANGED = 'course_module_status_changed' as CoreSiteEvent<CoreCourseModuleStatusChange>;

  protected override readonly handlerKey = 'modName';

  private readonly app = inject(CoreAppProvider);
  private readonly course = inject(CoreCourseProvider);
  private readonly downloads = inject(CoreCourseModuleDownloads);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly updates = inject(CoreCourseModuleUpdates);
  private readonly utils = inject(CoreUtilsProvider);
  /** The statuses of all packages of the site that was asked about last. */
  private statuses?: { siteId: string; byPackage: Promise<Map<string, CoreDownloadStatus>> };
  private readonly running = new Map<string, Promise<void>>();
  /** When a module was last deleted here, by site and module: a download that began before doesn't bring it back. */
  private readonly deletedAt = new Map<string, number>();

  constructor() {
    super('CoreCourseModulePrefetchDelegate');
    this.events.on(CoreEventsProvider.PACKAGE_STATUS_CHANGED, (change) => void this.packageChanged(change));
    const forget = (): void => (this.statuses = undefined);
    this.events.on(CoreEventsProvider.SITE_STORAGE_DELETED, forget);
    // An account that is added again gets the same id as before.
    this.events.on(CoreEventsProvider.SITE_DELETED, forget);
    // Another tab may have used the databases, and downloaded or deleted something.
    inject(WebDatabases).state.subscribe(forget);
  }

  getHandlerFor(
    module: CoreCourseModuleRecord,
    courseId = module.course ?? 0,
    site = this.sites.getCurrentSite(),
  ): CoreCourseModulePrefetchHandler | undefined {
    // Which types another account can download is not known: its downloads go on when it is opened again.
    const isClosed =
      module.uservisible === false ||
      site !== this.sites.getCurrentSite() ||
      site?.isFeatureDisabled(`mod_${module.modname}`);
    const handler = isClosed ? undefined : this.getEnabledHandler(module.modname);

    return handler?.isDownloadable?.(module, courseId) === false ? undefined : handler;
  }

  /** One of the download statuses of `CoreConstants`. */
  async getModuleStatus(
    module: CoreCourseModuleRecord,
    courseId: number,
    siteId?: string,
  ): Promise<CoreDownloadStatus> {
    const site = await this.sites.getSite(siteId);
    await this.handlersLoaded();

    return this.findStatus(module, courseId, await this.getStatuses(site.getId()), site);
  }

  /** Gives one status for several modules: the one that leaves most to do. */
  async getModulesStatus(
    modules: CoreCourseModuleRecord[],
    courseId: number,
    siteId?: string,
  ): Promise<CoreCourseModulesStatus> {
    const site = await this.sites.getSite(siteId);
    await this.handlersLoaded();
    const stored = await this.getStatuses(site.getId());
    const statuses = modules.map((module) => this.findStatus(module, courseId, stored, site));
    const order: CoreDownloadStatus[] = [
      CoreConstants.DOWNLOADING,
      CoreConstants.NOT_DOWNLOADED,
      CoreConstants.OUTDATED,
      CoreConstants.DOWNLOADED,
    ];

    return {
      status: order.find((status) => statuses.includes(status)) ?? CoreConstants.NOT_DOWNLOADABLE,
      total: statuses.filter((status) => status !== CoreConstants.NOT_DOWNLOADABLE).length,
      stored: statuses.filter(hasStoredCopy).length,
    };
  }

  /** Whether a stored copy can be trusted: the site tells when something in a module has changed. */
  canCheckUpdates(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_course_check_updates');
  }

  /**
   * Asks the site which of the stored modules have changed since, and marks them outdated. A check holds for some
   * minutes.
   *
   * @param force Asks in any case.
   */
  async checkUpdates(
    modules: CoreCourseModuleRecord[],
    courseId: number,
    force = false,
    siteId?: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    if (!this.canCheckUpdates(site) || !this.app.isOnline()) {
      return;
    }
    const candidates = modules.flatMap((module) => {
      const handler = this.getHandlerFor(module, courseId, site);

      return handler ? [{ module, handler }] : [];
    });
    if (await this.updates.check(candidates, courseId, force, site)) {
      await this.course.courseIsIncomplete(courseId, CoreConstants.OUTDATED, site.getId());
    }
  }

  /**
   * Updates the status of a course. It counts as downloaded when everything in it is stored, in whatever way that has
   * happened.
   */
  async compareCourse({ siteId, courseId, modules }: CoreCourseContents): Promise<void> {
    const before = await this.course.getCourseStatus(courseId, siteId);
    if (before === CoreConstants.DOWNLOADING || siteId !== this.sites.getCurrentSiteId()) {
      return;
    }
    const { status, total } = await this.getModulesStatus(modules, courseId, siteId);
    if (!total || status === before || status === CoreConstants.DOWNLOADING) {
      return;
    }
    const isInterrupted = (await this.course.getInterruptedDownloads(siteId)).includes(courseId);
    // Its download may have begun in the meantime.
    if (!isInterrupted && (await this.course.getCourseStatus(courseId, siteId)) === before) {
      await this.course.setCourseStatus(courseId, status, siteId);
    }
  }

  /** In bytes; 0 for what can't be downloaded. */
  async getModuleDownloadedSize(module: CoreCourseModuleRecord, courseId: number, siteId?: string): Promise<number> {
    return this.getModulesDownloadedSize([module], courseId, siteId);
  }

  /** Gives the size that several modules take up on the device, in bytes. */
  async getModulesDownloadedSize(
    modules: CoreCourseModuleRecord[],
    courseId: number,
    siteId?: string,
  ): Promise<number> {
    return [...(await this.getDownloadedSizes(modules, courseId, siteId)).values()].reduce(
      (sum, size) => sum + size,
      0,
    );
  }

  /** Gives the size of each module that takes up space, by its id. The database is asked once for each type. */
  async getDownloadedSizes(
    modules: CoreCourseModuleRecord[],
    _courseId: number,
    siteId?: string,
  ): Promise<Map<number, number>> {
    const id = (await this.sites.getSite(siteId)).getId();
    await this.handlersLoaded();
    const stored = await this.getStatuses(id);
    const sizes = new Map<number, number>();

    for (const modname of new Set(modules.map((module) => module.modname))) {
      const handler = this.findHandler(modname, id);
      if (handler) {
        const ids = modules.filter((module) => module.modname === modname).map((module) => module.id);
        const files = await this.filepool.getFilesSizesByComponent(id, handler.component);
        // Only a download stores more than files, and only then is the handler's code worth loading.
        const further = ids.some((moduleId) => stored.has(packageKey(handler.component, moduleId)))
          ? await handler.getFurtherDownloadedSizes?.(id)
          : undefined;
        for (const moduleId of ids) {
          const size = (files.get(String(moduleId)) ?? 0) + (further?.get(moduleId) ?? 0);
          if (size) {
            sizes.set(moduleId, size);
          }
        }
      }
    }

    return sizes;
  }

  async removeModuleFiles(module: CoreCourseModuleRecord, courseId: number, siteId?: string): Promise<void> {
    await this.removeModulesFiles([module], courseId, siteId);
  }

  /**
   * Ends the downloads of modules and deletes what is stored of them. An error with one module doesn't stop the others.
   */
  async removeModulesFiles(modules: CoreCourseModuleRecord[], courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const owners = modules.flatMap(({ id, modname }) => {
      const component = this.findHandler(modname, site.getId())?.component;

      return component ? [{ component, componentId: String(id) }] : [];
    });
    await this.filepool.makeRoom(site.getId(), () => this.removeStored(modules, courseId, site), owners);
  }

  private async removeStored(modules: CoreCourseModuleRecord[], courseId: number, site: CoreSite): Promise<void> {
    const id = site.getId();
    await this.endDownloads(modules, id);
    const sizes = await this.getDownloadedSizes(modules, courseId, id);
    const statuses = await this.getStatuses(id);
    const stored = modules.flatMap((module) => {
      const handler = this.findHandler(module.modname, id);
      const status = handler && statuses.get(packageKey(handler.component, module.id));

      return handler &&
        (sizes.has(module.id) || (status ?? CoreConstants.NOT_DOWNLOADED) !== CoreConstants.NOT_DOWNLOADED)
        ? [{ module, handler }]
        : [];
    });
    // From now on the modules don't count as stored, even if some files can't be deleted.
    await this.course.courseIsIncomplete(courseId, CoreConstants.NOT_DOWNLOADED, id);
    await this.utils.allPromises(
      stored.map(({ module, handler }) =>
        this.filepool.storePackageStatus(id, CoreConstants.NOT_DOWNLOADED, handler.component, module.id),
      ),
    );
    await site.deleteFromWsCache(answersOf(modules));

    await this.utils.allPromises(
      stored.map(async ({ module, handler }) => {
        await handler.removeFurtherFiles?.(module, courseId, id);
        await this.filepool.removeFilesByComponent(id, handler.component, module.id);
      }),
    );
  }

  /** Ends the downloads of modules, and keeps those of whole sections and courses from fetching them. */
  async endDownloads(modules: CoreCourseModuleRecord[], siteId: string): Promise<void> {
    const now = performance.now();
    modules.forEach((module) => this.deletedAt.set(`${siteId}:${module.id}`, now));

    for (const modname of new Set(modules.map((module) => module.modname))) {
      const ids = modules.filter((module) => module.modname === modname).map(({ id }) => id);
      const component = this.findHandler(modname, siteId)?.component;
      if (component) {
        await this.filepool.endPackageDownloads(siteId, component, ids);
      }
    }
    // A later download begins anew, and doesn't wait for one that is being ended.
    await Promise.allSettled(modules.map(({ id }) => this.running.get(`${siteId}:${id}`)));
  }

  /** Ends all downloads from a site. */
  async endAllDownloads(siteId: string): Promise<void> {
    this.deletedAt.set(siteId, performance.now());
    await this.filepool.endPackageDownloads(siteId);
  }

  /**
   * Gives the size of a download of modules.
   *
   * @param refresh Also counts modules that are stored already.
   */
  async getDownloadSize(
    modules: CoreCourseModuleRecord[],
    courseId: number,
    refresh = false,
    siteId?: string,
  ): Promise<CoreCourseDownloadSize> {
    const site = await this.sites.getSite(siteId);
    await this.handlersLoaded();
    const stored = await this.getStatuses(site.getId());
    const sizes = await Promise.all(
      modules.map(async (module) => {
        const handler = this.getHandlerFor(module, courseId, site);
        if (!handler || (!refresh && this.findStatus(module, courseId, stored, site) === CoreConstants.DOWNLOADED)) {
          return { size: 0, total: true };
        }

        return (await handler.getDownloadSize?.(module, courseId, site.getId())) ?? { size: 0, total: false };
      }),
    );

    return { size: sizes.reduce((sum, { size }) => sum + size, 0), total: sizes.every(({ total }) => total) };
  }

  /** How far the download of a module has come, while one is running. */
  getProgress(
    module: CoreCourseModuleRecord,
    siteId = this.sites.getCurrentSiteId(),
  ): CoreDownloadProgress | undefined {
    return this.getEnabledHandler(module.modname)?.getProgress?.(module.id, siteId);
  }

  /** Downloads one module. A download that is running already is waited for. */
  prefetchModule(
    module: CoreCourseModuleRecord,
    courseId: number,
    single = true,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const key = `${siteId}:${module.id}`;
    const running =
      this.running.get(key) ??
      this.startDownload(module, courseId, single, siteId).finally(() => this.running.delete(key));
    this.running.set(key, running);

    return running;
  }

  /**
   * Downloads those of the modules that are not stored or have changed. One that fails doesn't keep the others from
   * being downloaded; the error then names what is missing. It ends when the connection or the session does.
   *
   * @param onProgress Called with the number of modules done, among those that can be downloaded.
   * @param startedAt What was deleted since then stays away.
   */
  async prefetchModules(
    modules: CoreCourseModuleRecord[],
    courseId: number,
    onProgress?: (count: number, total: number) => void,
    refresh = false,
    siteId = this.sites.getCurrentSiteId(),
    startedAt = performance.now(),
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await this.handlersLoaded();
    const isDeleted = ({ id }: CoreCourseModuleRecord): boolean =>
      [siteId, `${siteId}:${id}`].some((key) => (this.deletedAt.get(key) ?? 0) > startedAt);

    await this.downloads.run({
      modules: modules.filter((module) => this.getHandlerFor(module, courseId, site)),
      site,
      isDeleted,
      isNeeded: async (module) =>
        refresh || (await this.getModuleStatus(module, courseId, siteId)) !== CoreConstants.DOWNLOADED,
      download: (module) =>
        this.prefetchModule(module, courseId, false, siteId).catch(async (error) => {
          // Without a connection the user may close the application before the other downloads have ended.
          if (!this.app.isOnline()) {
            await this.interruptDownloads([module], courseId, siteId);
          }
          throw error;
        }),
      onProgress,
    });
  }

  /**
   * Marks modules as interrupted before they are downloaded, so that `resumeDownloads` can continue if the connection
   * or the application ends.
   */
  async interruptDownloads(modules: CoreCourseModuleRecord[], courseId: number, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all(
      modules.map(async (module) => {
        const handler = this.getHandlerFor(module, courseId, site);
        if (handler && (await this.getModuleStatus(module, courseId, siteId)) !== CoreConstants.DOWNLOADED) {
          await this.filepool.interruptPackage(siteId, handler.component, module.id);
        }
      }),
    );
  }

  /** Continues the downloads of modules that were interrupted. */
  async resumeDownloads(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.handlersLoaded();
    const components = new Set(Object.values(this.getEnabledHandlers()).map(({ component }) => component));

    for (const { component, componentId } of await this.filepool.getInterruptedPackages(siteId)) {
      if (!components.has(component) || siteId !== this.sites.getCurrentSiteId()) {
        continue;
      }
      try {
        const module = await this.course.getModule(Number(componentId), undefined, siteId, ONLY_FROM_SITE);
        await this.prefetchModule(module, module.course ?? 0, false, siteId);
      } catch (error) {
        if (error instanceof CoreNetworkError) {
          await this.filepool.interruptPackage(siteId, component, componentId);

          return;
        }
        // The row offers the download again.
        this.logger.debug('An interrupted download could not go on', error);
        await this.filepool.setPackagePreviousStatus(siteId, component, componentId);
      }
    }
  }

  /** Also of a type that the site has switched off since: what is stored of it can still be deleted. */
  private findHandler(modname: string, siteId: string): CoreCourseModulePrefetchHandler | undefined {
    const ofSite = siteId === this.sites.getCurrentSiteId() ? this.getEnabledHandler(modname) : undefined;

    return ofSite ?? this.getRegisteredHandler(modname);
  }

  private findStatus(
    module: CoreCourseModuleRecord,
    courseId: number,
    stored: Map<string, CoreDownloadStatus>,
    site: CoreSite,
  ): CoreDownloadStatus {
    const handler = this.getHandlerFor(module, courseId, site);

    return handler
      ? (stored.get(packageKey(handler.component, module.id)) ?? CoreConstants.NOT_DOWNLOADED)
      : CoreConstants.NOT_DOWNLOADABLE;
  }

  private async startDownload(
    module: CoreCourseModuleRecord,
    courseId: number,
    single: boolean,
    siteId: string,
  ): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await this.handlersLoaded();
    const handler = this.getHandlerFor(module, courseId, site);
    if (siteId !== this.sites.getCurrentSiteId()) {
      throw new CoreCanceledError();
    }
    if (!handler) {
      throw new CoreError(this.translate.instant('core.course.notdownloadable'));
    }
    if (!this.app.isOnline()) {
      throw new CoreError(this.translate.instant('core.networkerrormsg'));
    }
    await handler.prefetch(module, courseId, single, undefined, siteId);
  }

  /** All packages of the site are read at once: a course page asks for hundreds of them. */
  private getStatuses(siteId: string): Promise<Map<string, CoreDownloadStatus>> {
    if (this.statuses?.siteId !== siteId) {
      const byPackage = this.filepool
        .getPackages(siteId)
        .then(
          (packages) =>
            new Map(packages.map(({ component, componentId, status }) => [packageKey(component, componentId), status])),
        );
      this.statuses = { siteId, byPackage };
      byPackage.catch(() => (this.statuses = undefined));
    }

    return this.statuses!.byPackage;
  }

  private async packageChanged({
    siteId,
    component,
    componentId,
    status,
  }: CorePackageStatusChange & { siteId: string }): Promise<void> {
    if (siteId !== this.sites.getCurrentSiteId()) {
      this.statuses = this.statuses?.siteId === siteId ? undefined : this.statuses;

      return;
    }
    (await this.getStatuses(siteId)).set(packageKey(component, componentId), status);
    const handler = Object.values(this.getEnabledHandlers()).find((candidate) => candidate.component === component);

    if (handler) {
      const change: CoreCourseModuleStatusChange = { modName: handler.modName, moduleId: Number(componentId), status };
      this.events.trigger(CoreCourseModulePrefetchDelegate.MODULE_STATUS_CHANGED, change, siteId);
    }
  }
}

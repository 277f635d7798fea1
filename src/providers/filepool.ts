import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCanceledError, CoreError, CoreFileErrorCode } from '@classes/errors';
import type { CoreEvent } from '@classes/events';
import { CoreSite } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { WebDatabases } from '@platform/database/web-databases';
import { StoredFilesServer } from '@platform/files/stored-files-server';
import { inParallel } from '@platform/files/web-files';

import { CoreAppProvider } from './app';
import { CoreCronDelegate } from './cron';
import { CoreEventsProvider } from './events';
import { CoreFileProvider } from './file';
import { CoreEarlierFiles } from './filepool/earlier-versions';
import type { CoreDownloadProgress } from './filepool/fetcher';
import { fileEventName } from './filepool/identity';
import { CorePackageStatuses } from './filepool/packages';
import { CoreFilePools, type Pool, isCurrent } from './filepool/pools';
import { CoreDownloadQueue } from './filepool/queue';
import { CoreShownFiles } from './filepool/shown-files';
import { CoreSingleDownload } from './filepool/single-download';
import { moveAddresses } from './filepool/style-sheets';
import { FILES_TABLE, LINKS_TABLE, PACKAGES_TABLE } from './filepool/tables';
import {
  type CoreComponentId,
  type CoreFileDownloadOptions,
  type CoreFileEventData,
  type CoreFileLink,
  type CoreFilepoolFileRecord,
  type CoreFilepoolPackageRecord,
  type CoreOwnerDownloadOptions,
  isSameOwner,
  linkOf,
} from './filepool/types';
import { CoreWantedFiles, DOWNLOAD_PRIORITY, toDownload } from './filepool/wanted-files';
import { CoreLoggerProvider } from './logger';
import { CorePluginFileDelegate } from './plugin-file-delegate';
import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';

export type { CoreDownloadProgress } from './filepool/fetcher';
export type {
  CoreComponentId,
  CoreFileDownloadOptions,
  CoreFileEventData,
  CoreFilepoolFileRecord,
  CoreFilepoolPackageRecord,
  CoreOwnerDownloadOptions,
  CorePackageStatusChange,
} from './filepool/types';

const MEGABYTE = 1048576;
const HOUR = 3600000;
const DAY = 24 * HOUR;
/** Up to these sizes a file is downloaded without asking. */
const BACKGROUND_LIMITED = 2 * MEGABYTE;
const BACKGROUND_UNLIMITED = 20 * MEGABYTE;
/** How long an aborted download may take to end by itself, in milliseconds. */
const ENDING_MS = 1000;
/** After this time, the site is asked for a newer version of a file that is shown. In milliseconds. */
const RECHECK_MS = HOUR;
/** How far the device's idea of the site's time may be off, in milliseconds. */
const TOLERANCE = 5000;

/** How many files are deleted and forgotten at a time. */
const DELETED_TOGETHER = 20;

interface PackageDownload {
  siteId: string;
  component: string;
  componentId: string;
  controller: AbortController;
  isOver?: Promise<void>;
}

/** Keeps the files of each site that were downloaded to the device, by their addresses on the site. */
@Injectable({ providedIn: 'root' })
export class CoreFilepoolProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly databases = inject(WebDatabases);
  private readonly events = inject(CoreEventsProvider);
  private readonly earlierFiles = inject(CoreEarlierFiles);
  private readonly file = inject(CoreFileProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilepoolProvider');
  private readonly packages = inject(CorePackageStatuses);
  private readonly pluginFiles = inject(CorePluginFileDelegate);
  private readonly pools = inject(CoreFilePools);
  private readonly queue = inject(CoreDownloadQueue);
  private readonly server = inject(StoredFilesServer);
  private readonly shown = inject(CoreShownFiles);
  private readonly singleDownload = inject(CoreSingleDownload);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly wanted = inject(CoreWantedFiles);
  private readonly zone = inject(NgZone);
  private readonly packageDownloads = new Set<PackageDownload>();

  constructor() {
    this.sites.registerSiteTableSchemas([FILES_TABLE, LINKS_TABLE, PACKAGES_TABLE]);
    this.queue.setDownloader((job, onProgress) => this.singleDownload.run(job, onProgress));
    inject(CoreCronDelegate).registerHandler({
      name: 'CoreFilepoolParts',
      interval: DAY,
      usesNetwork: false,
      execute: () => this.removeOldParts(),
    });
    this.events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => void this.forgetSite(siteId));
  }

  /** Continues the downloads that were interrupted when the application was closed. */
  resumeDownloads(): Promise<void> {
    return this.queue.resume();
  }

  /** @param timemodified When the file was changed on the site, in seconds: an older copy is outdated. */
  async getFileStateByUrl(siteId: string, fileUrl: string, timemodified = 0): Promise<CoreDownloadStatus> {
    const { pool, id } = await this.pools.find(siteId, fileUrl);
    if (await this.queue.has(pool.siteId, id)) {
      return CoreConstants.DOWNLOADING;
    }
    const record = await pool.records.get(id);
    if (!record) {
      return CoreConstants.NOT_DOWNLOADED;
    }

    return isCurrent(record, { timemodified }) ? CoreConstants.DOWNLOADED : CoreConstants.OUTDATED;
  }

  async getFileEventNameByUrl(siteId: string, fileUrl: string): Promise<CoreEvent<CoreFileEventData>> {
    const { pool, id } = await this.pools.find(siteId, fileUrl);

    return fileEventName(pool.siteId, id);
  }

  /** Puts a file into the queue, which also survives a restart. Resolves when it is in there. */
  async addToQueueByUrl(
    siteId: string,
    fileUrl: string,
    component?: string,
    componentId?: CoreComponentId,
    options: CoreFileDownloadOptions = {},
  ): Promise<void> {
    const { pool, ...file } = await this.pools.find(siteId, fileUrl);
    this.wanted.checkAllowed(pool.site);
    await this.queue.add([toDownload(pool, file, component, componentId, options, DOWNLOAD_PRIORITY.askedFor)]);
  }

  /**
   * Downloads a file at once, unless a copy with the same version is stored.
   *
   * @param ignoreStale A copy that was marked stale is good enough.
   * @returns Address of the stored copy, from which the web view can load it.
   */
  async downloadUrl(
    siteId: string,
    fileUrl: string,
    ignoreStale = false,
    component?: string,
    componentId?: CoreComponentId,
    timemodified = 0,
    onProgress?: (progress: CoreDownloadProgress) => void,
    filePath?: string,
    options: CoreFileDownloadOptions = {},
    version?: string | number,
  ): Promise<string> {
    const wishes = { ...options, timemodified, onProgress, filePath, revision: version };

    return this.wanted.download(siteId, fileUrl, component, componentId, wishes, ignoreStale);
  }

  /** Does the same as `downloadUrl`, with named options. */
  downloadFile(
    siteId: string,
    fileUrl: string,
    component?: string,
    componentId?: CoreComponentId,
    options: CoreFileDownloadOptions = {},
  ): Promise<string> {
    return this.wanted.download(siteId, fileUrl, component, componentId, options);
  }

  /**
   * Gives an address from which a file can be shown: that of the stored copy, or one that the web view loads from the
   * site. It never rejects.
   *
   * @param checkSize Stores a copy in the background only when the file is small enough for that.
   * @param downloadUnknown Stores a copy also when the size isn't known.
   */
  async getSrcByUrl(
    siteId: string,
    fileUrl: string,
    component?: string,
    componentId?: CoreComponentId,
    timemodified = 0,
    checkSize = true,
    downloadUnknown = true,
  ): Promise<string> {
    let site: CoreSite | undefined;
    try {
      const { pool, ...file } = await this.pools.find(siteId, fileUrl);
      site = pool.site;
      const record = await this.shown.find(pool, file.id);
      // A time in the future was written when the clock was wrong.
      const age = record ? site.now() - record.downloadTime : NaN;
      const isOld = record && !isCurrent(record, { timemodified });
      const isFresh = record && !isOld && age >= -TOLERANCE && age < RECHECK_MS;

      if (
        !isFresh &&
        site.canDownloadFiles() &&
        site.containsUrl(file.url) &&
        this.app.isOnline() &&
        !this.app.isLimitedConnection()
      ) {
        const download = toDownload(pool, file, component, componentId, { timemodified }, DOWNLOAD_PRIORITY.byTheWay);
        download.maxsize = checkSize ? BACKGROUND_UNLIMITED : undefined;
        if (downloadUnknown || !checkSize) {
          this.shown.download(download).catch((error) => this.logger.debug('A shown file could not be queued', error));
        }
      }
      if (isOld && !record.stale) {
        // Others who show the file don't know when it was changed.
        await pool.records.setStale([file.id]);
      }
      if (isOld && this.app.isOnline() && !site.isSilent) {
        const address = new URL(fileUrl);
        // The web view may still have the old file under its address.
        address.searchParams.set('after', String(record.downloadTime));

        return site.getFileUrl(address.href);
      }
      if (record && (await this.server.ready())) {
        const link = linkOf(component, componentId);
        if (link) {
          await this.shown.link(pool, file.id, link);
        }

        const address = (await this.file.getFile(record.path)).toURL();

        return this.singleDownload.replaced.has(file.id) ? `${address}?${record.downloadTime}` : address;
      }
    } catch (error) {
      this.logger.debug('A file is shown from the site', error);
    }

    return site?.getFileUrl(fileUrl) ?? fileUrl;
  }

  /** Path of the stored copy, as `CoreFileProvider.getFile` takes it. Rejects when there is none. */
  async getInternalUrlByUrl(siteId: string, fileUrl: string): Promise<string> {
    return (await this.getFileRecordByUrl(siteId, fileUrl)).path;
  }

  /** The record of the stored copy. Rejects when there is none. */
  async getFileRecordByUrl(siteId: string, fileUrl: string): Promise<CoreFilepoolFileRecord> {
    const { pool, id } = await this.pools.find(siteId, fileUrl);
    const record = await pool.records.get(id);
    if (!record) {
      throw new CoreError(this.translate.instant('core.errordatanotdownloaded'));
    }

    return record;
  }

  /** Whether a file of this size may be downloaded without asking the user. */
  shouldDownload(size: number): boolean {
    return size <= (this.app.isLimitedConnection() ? BACKGROUND_LIMITED : BACKGROUND_UNLIMITED);
  }

  async getFilesByComponent(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreFilepoolFileRecord[]> {
    return (await this.pools.open(siteId)).records.getOwned(linkOf(component, componentId)!);
  }

  /** Gives the size of an owner's files in bytes. */
  async getFilesSizeByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<number> {
    const { componentId: id } = linkOf(component, componentId)!;

    return (await this.getFilesSizesByComponent(siteId, component)).get(id) ?? 0;
  }

  /**
   * Gives the sizes for every owner of a component, by component id. What interrupted downloads have stored counts,
   * too.
   */
  async getFilesSizesByComponent(siteId: string, component: string): Promise<Map<string, number>> {
    const { records, siteId: id } = await this.pools.open(siteId);
    const [sizes, parts] = await Promise.all([records.getOwnedSizes(component), this.singleDownload.getParts(id)]);
    for (const link of await records.getLinks([...parts.keys()])) {
      if (link.component === component) {
        sizes.set(link.componentId, (sizes.get(link.componentId) ?? 0) + parts.get(link.fileId)!);
      }
    }

    return sizes;
  }

  async invalidateFilesByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<void> {
    const pool = await this.pools.open(siteId);
    const ids = (await pool.records.getOwned(linkOf(component, componentId)!)).map(({ fileId }) => fileId);
    await pool.records.setStale(ids);
    this.notify(pool, ids, { action: 'outdated' });
  }

  async removeFileByUrl(siteId: string, fileUrl: string): Promise<void> {
    const { pool, id } = await this.pools.find(siteId, fileUrl);
    await this.queue.cancelFile(pool.siteId, id);
    await this.removeFiles(pool, [await this.getFileRecordByUrl(siteId, fileUrl)]);
  }

  /** Deletes the files that only this owner uses. The others stay, and belong to their other owners. */
  async removeFilesByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<void> {
    const pool = await this.pools.open(siteId);
    const link = linkOf(component, componentId)!;
    await this.queue.cancelOwner(pool.siteId, link);
    const parts = await pool.records.getLinks([...(await this.singleDownload.getParts(pool.siteId)).keys()]);
    await this.singleDownload.removeParts(
      pool.siteId,
      parts.filter((part) => isSameOwner(part, link)).map(({ fileId }) => fileId),
    );
    const shared = await this.removeUnshared(pool, await pool.records.getOwned(link), link);
    await pool.records.unlink(link);
    // Their other owners may have been deleted at the same time, so they are checked once more.
    await this.removeUnshared(pool, shared, link);
  }

  /**
   * Runs a deletion that begins with records. A device may have no room even for that, and then the files go first.
   *
   * @param owners Whose files are deleted; without them, all of the site.
   */
  async makeRoom(siteId: string, deletion: () => Promise<void>, owners?: CoreFileLink[]): Promise<void> {
    try {
      await deletion();
    } catch (error) {
      const pool = await this.pools.open(siteId);
      const files = (error as { errorcode?: string })?.errorcode === 'diskfull' ? await this.findOwn(pool, owners) : [];
      if (!files.length) {
        throw error;
      }
      const name = CoreSite.databaseName(pool.siteId);
      try {
        await this.databases.lose(
          name,
          files.map(({ path }) => path),
        );
        await deletion();
      } finally {
        // Also after a failure, no file counts as downloaded that is gone.
        await this.databases.forgetLost(name);
      }
    }
  }

  /** Deletes every stored file of the site. */
  async clearFilepool(siteId: string): Promise<void> {
    const pool = await this.pools.open(siteId);
    await this.queue.cancelSite(pool.siteId);
    await this.singleDownload.removeParts(pool.siteId, [...(await this.singleDownload.getParts(pool.siteId)).keys()]);
    const stored = await pool.records.getAll();
    await pool.records.clear();
    // Files that are still there are deleted one by one. Those that can't be deleted keep their records.
    await pool.site.deleteFolder().catch(() => undefined);
    await this.forgetFiles(pool, stored);
  }

  /**
   * Stores the pictures and fonts that a style sheet names, and puts the addresses of their copies into the stored
   * style sheet, so that it looks the same without a connection.
   *
   * @returns The changed style sheet.
   */
  async treatCSSCode(
    siteId: string,
    fileUrl: string,
    cssCode: string,
    component?: string,
    componentId?: CoreComponentId,
    version?: string | number,
  ): Promise<string> {
    const { pool, id } = await this.pools.find(siteId, fileUrl);
    const treated = await moveAddresses(cssCode, fileUrl, async (url) => {
      const stored = pool.site.containsUrl(url)
        ? await this.downloadFile(siteId, url, component, componentId, { revision: version }).catch(() => undefined)
        : undefined;

      return stored ?? url;
    });
    const record = await pool.records.get(id);
    if (record && treated !== cssCode) {
      await this.file.writeFile(record.path, treated);
    }

    return treated;
  }

  async getPackageStatus(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreDownloadStatus> {
    return (await this.getPackageData(siteId, component, componentId))?.status ?? CoreConstants.NOT_DOWNLOADED;
  }

  /** Gives nothing when the package was never downloaded. */
  getPackageData(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreFilepoolPackageRecord | undefined> {
    return this.packages.get(siteId, linkOf(component, componentId)!);
  }

  /** Gives all packages of a site at once, for lists that show hundreds of statuses. */
  getPackages(siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    return this.packages.getAll(siteId);
  }

  /** Marks a package as interrupted, because its download failed without a connection. It is continued later. */
  interruptPackage(siteId: string, component: string, componentId?: CoreComponentId): Promise<void> {
    return this.packages.interrupt(siteId, linkOf(component, componentId)!);
  }

  /** Gives the packages whose download was interrupted, for those who can continue it. */
  getInterruptedPackages(siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    return this.packages.getInterrupted(siteId);
  }

  /** Triggers `CoreEventsProvider.PACKAGE_STATUS_CHANGED` when the status is a new one. */
  storePackageStatus(
    siteId: string,
    status: CoreDownloadStatus,
    component: string,
    componentId?: CoreComponentId,
    extra?: string,
  ): Promise<void> {
    return this.packages.store(siteId, linkOf(component, componentId)!, status, extra);
  }

  /** Gives a package back the status that it had before its download failed or was cancelled. */
  setPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreDownloadStatus> {
    return this.packages.restore(siteId, linkOf(component, componentId)!);
  }

  /** Marks all packages of a site as not downloaded. */
  clearAllPackagesStatus(siteId: string): Promise<void> {
    return this.packages.clear(siteId);
  }

  /** Downloads the files of an owner and waits for all of them. */
  downloadFiles(
    siteId: string,
    files: CoreSiteFile[],
    component: string,
    componentId?: CoreComponentId,
    options: CoreOwnerDownloadOptions = {},
  ): Promise<void> {
    return this.wanted.downloadAll(siteId, files, component, componentId, options);
  }

  /**
   * Runs the download of a package and updates its status. After a download that fails or is ended, the package has its
   * earlier status.
   *
   * @param download Does the download, and passes the signal on to everything that it fetches. If it resolves with a
   * text, that is stored with the package.
   */
  async downloadPackage(
    siteId: string,
    component: string,
    componentId: CoreComponentId,
    download: (signal: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    const controller = new AbortController();
    const running: PackageDownload = { siteId, component, componentId: String(componentId ?? ''), controller };
    running.isOver = this.keepStatus(running, download);
    this.packageDownloads.add(running);
    try {
      await running.isOver;
    } finally {
      this.packageDownloads.delete(running);
    }
  }

  /**
   * Ends downloads of packages, also interrupted ones. Resolves when nothing of them arrives any more.
   *
   * @param component Only packages of this component. Without it all packages of the site end, and the downloads of
   * single files.
   */
  async endPackageDownloads(siteId: string, component?: string, componentIds?: CoreComponentId[]): Promise<void> {
    const ids = componentIds && new Set(componentIds.map(String));
    const isMeant = (download: { component: string; componentId: string }): boolean =>
      (!component || download.component === component) && (!ids || ids.has(download.componentId));
    const ended = [...this.packageDownloads].filter((download) => download.siteId === siteId && isMeant(download));
    ended.forEach(({ controller }) => controller.abort());
    await Promise.allSettled([...ended.map(({ isOver }) => isOver), !component && this.queue.cancelSite(siteId)]);
    for (const interrupted of (await this.getInterruptedPackages(siteId)).filter(isMeant)) {
      await this.setPackagePreviousStatus(siteId, interrupted.component, interrupted.componentId);
    }
  }

  /** Adds the missing extensions to the names of stored files. */
  fillMissingExtensionInFiles(siteId: string): Promise<void> {
    return this.earlierFiles.fillMissingExtensions(siteId);
  }

  /** Takes over the files whose records the previous generation of the application has left in these tables. */
  takeOverEarlierFiles(siteId: string): Promise<void> {
    return this.earlierFiles.takeOver(siteId);
  }

  /**
   * Does nothing for the queue but continue it: the names of its files are only made when they have been downloaded.
   */
  async treatExtensionInQueue(): Promise<void> {
    await this.queue.resume();
  }

  /** Removes what interrupted downloads have stored long ago. It takes up space and isn't shown anywhere. */
  async removeOldParts(): Promise<void> {
    for (const siteId of await this.sites.getSitesIds()) {
      await this.singleDownload
        .removeOldParts(siteId)
        .catch((error) => this.logger.warn('Parts of downloads could not be removed', error));
    }
  }

  private async keepStatus(
    { siteId, component, componentId, controller: { signal } }: PackageDownload,
    download: (signal: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    // The download may be waiting for a silent site, which doesn't notice the signal.
    const givesUp = new Promise<never>((_, reject) =>
      signal.addEventListener('abort', () => setTimeout(() => reject(new CoreCanceledError()), ENDING_MS)),
    );
    await this.storePackageStatus(siteId, CoreConstants.DOWNLOADING, component, componentId);
    try {
      const extra = await Promise.race([download(signal), givesUp]);
      if (signal.aborted) {
        throw new CoreCanceledError();
      }
      await this.storePackageStatus(
        siteId,
        CoreConstants.DOWNLOADED,
        component,
        componentId,
        typeof extra === 'string' ? extra : undefined,
      );
    } catch (error) {
      await this.setPackagePreviousStatus(siteId, component, componentId);
      throw signal.aborted ? new CoreCanceledError() : error;
    }
  }

  /**
   * Deletes the files that only this owner uses, a few at a time. If the application ends meanwhile, the rest still has
   * its records and can be deleted later.
   *
   * @returns The files that others use, too.
   */
  private async removeUnshared(
    pool: Pool,
    files: CoreFilepoolFileRecord[],
    link: CoreFileLink,
  ): Promise<CoreFilepoolFileRecord[]> {
    const shared: CoreFilepoolFileRecord[] = [];
    let failure: unknown;
    for (let from = 0; from < files.length; from += DELETED_TOGETHER) {
      const some = files.slice(from, from + DELETED_TOGETHER);
      const unshared = await pool.records.getUnshared(some, link);
      shared.push(...some.filter((file) => !unshared.includes(file)));
      await this.removeFiles(pool, unshared, [link]).catch((error) => (failure = error));
    }
    if (failure) {
      throw failure;
    }

    return shared;
  }

  /** The files that nobody else uses. */
  private async findOwn({ records }: Pool, owners?: CoreFileLink[]): Promise<CoreFilepoolFileRecord[]> {
    const files = await records.getAll();
    const links = owners ? await records.getLinks(files.map(({ fileId }) => fileId)) : [];
    const isOwner = (link: CoreFileLink): boolean => !!owners?.some((owner) => isSameOwner(owner, link));
    const owned = new Set(links.filter(isOwner).map(({ fileId }) => fileId));
    links.filter((link) => !isOwner(link)).forEach(({ fileId }) => owned.delete(fileId));

    return files.filter(({ fileId }) => !owners || owned.has(fileId));
  }

  /** @param links The owners that a file keeps when it can't be deleted. */
  private async removeFiles(pool: Pool, records: CoreFilepoolFileRecord[], links: CoreFileLink[] = []): Promise<void> {
    await pool.records.delete(records.map(({ fileId }) => fileId));
    await this.forgetFiles(pool, records, links);
  }

  /** Deletes files whose records are gone. A file that can't be deleted gets its record back. */
  private async forgetFiles(pool: Pool, records: CoreFilepoolFileRecord[], links: CoreFileLink[] = []): Promise<void> {
    const deleted: string[] = [];
    let failure: unknown;
    await inParallel(records, async (record) => {
      try {
        await this.file.removeFile(record.path).catch((error) => {
          if (error?.code !== CoreFileErrorCode.NotFound) {
            throw error;
          }
        });
        deleted.push(record.fileId);
        await this.pluginFiles.fileDeleted(record.url, pool.siteId);
      } catch (error) {
        failure = error;
        await pool.records.store(record, links);
      }
    });
    this.notify(pool, deleted, { action: 'deleted' });
    if (failure) {
      throw failure;
    }
  }

  /** Deletes what was still being written when the account was deleted. */
  private async forgetSite(siteId: string): Promise<void> {
    await this.queue.cancelSite(siteId);
    await this.file.removeDir(CoreSite.folderPath(siteId)).catch(() => undefined);
  }

  private notify({ siteId }: Pool, fileIds: string[], data: CoreFileEventData): void {
    this.zone.run(() => fileIds.forEach((id) => this.events.trigger(fileEventName(siteId, id), data)));
  }
}

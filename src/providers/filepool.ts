import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCanceledError, CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreEvent } from '@classes/events';
import { CoreSite } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { uniqueName } from '@platform/files/addresses';
import { StoredFilesServer } from '@platform/files/stored-files-server';
import { inParallel } from '@platform/files/web-files';

import { CoreAppProvider } from './app';
import { CoreCronDelegate } from './cron';
import { CoreEventsProvider } from './events';
import { CoreFileProvider } from './file';
import { type CoreDownloadProgress, CoreFileFetcher } from './filepool/fetcher';
import { type FileIdentity, fileEventName, identify, nameInUrl } from './filepool/identity';
import { CorePackageStatuses } from './filepool/packages';
import { CoreDownloadQueue, type DownloadJob } from './filepool/queue';
import { StoredFileRecords } from './filepool/records';
import { FILES_TABLE, LINKS_TABLE, PACKAGES_TABLE } from './filepool/tables';
import {
  type CoreComponentId,
  type CoreFileDownloadOptions,
  type CoreFileEventData,
  type CoreFilepoolFileRecord,
  type CoreFilepoolPackageRecord,
  type CoreOwnerDownloadOptions,
  type QueuedDownload,
  linkOf,
} from './filepool/types';
import { CoreLoggerProvider } from './logger';
import { CorePluginFileDelegate } from './plugin-file-delegate';
import { CoreSitesProvider } from './sites';
import { CoreStorageSpaceProvider } from './storage-space';
import { CoreTranslateProvider } from './translate';
import { CoreMimetypeUtilsProvider } from './utils/mimetype';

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
const DAY = 24 * 3600000;
/** Up to these sizes a file is downloaded without asking. */
const BACKGROUND_LIMITED = 2 * MEGABYTE;
const BACKGROUND_UNLIMITED = 20 * MEGABYTE;
/** What is shown again after this time is compared with the site's. */
const RECHECK_MS = DAY;
/** Nobody goes on with a download that broke off so long ago. */
const OLD_PART = 7 * DAY;

const PROGRESS_EVERY_MS = 250;
/** Ends the names of files that are being downloaded. */
const PART = '.part';

const WAITED_FOR = 2;
const ASKED_FOR = 1;
const BY_THE_WAY = 0;

/** A site with what the pool needs of it. */
interface Pool {
  site: CoreSite;
  siteId: string;
  records: StoredFileRecords;
}

/** Keeps the files of each site that were downloaded to the device, by their addresses on the site. */
@Injectable({ providedIn: 'root' })
export class CoreFilepoolProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly fetcher = inject(CoreFileFetcher);
  private readonly file = inject(CoreFileProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreFilepoolProvider');
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly packages = inject(CorePackageStatuses);
  private readonly pluginFiles = inject(CorePluginFileDelegate);
  private readonly queue = inject(CoreDownloadQueue);
  private readonly server = inject(StoredFilesServer);
  private readonly sites = inject(CoreSitesProvider);
  private readonly space = inject(CoreStorageSpaceProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);

  constructor() {
    this.sites.registerSiteTableSchemas([FILES_TABLE, LINKS_TABLE, PACKAGES_TABLE]);
    this.queue.use((job, onProgress) => this.download(job, onProgress));
    inject(CoreCronDelegate).registerHandler({
      name: 'CoreFilepoolParts',
      interval: DAY,
      usesNetwork: false,
      execute: () => this.removeOldParts(),
    });
    this.events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => void this.forgetSite(siteId));
  }

  /** Goes on with the downloads that the end of the application has interrupted. */
  resumeDownloads(): Promise<void> {
    return this.queue.resume();
  }

  /** @param timemodified When the file was changed on the site, in seconds: an older copy is outdated. */
  async getFileStateByUrl(siteId: string, fileUrl: string, timemodified = 0): Promise<CoreDownloadStatus> {
    const { pool, id } = await this.find(siteId, fileUrl);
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
    const { pool, id } = await this.find(siteId, fileUrl);

    return fileEventName(pool.siteId, id);
  }

  /** Resolves when the file stands in the queue. The queue outlives a restart. */
  async addToQueueByUrl(
    siteId: string,
    fileUrl: string,
    component?: string,
    componentId?: CoreComponentId,
    options: CoreFileDownloadOptions = {},
  ): Promise<void> {
    const { pool, ...file } = await this.find(siteId, fileUrl);
    this.checkAllowed(pool.site);
    await this.queue.add([this.toDownload(pool, file, component, componentId, options, ASKED_FOR)]);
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

    return this.fetchFile(siteId, fileUrl, component, componentId, wishes, ignoreStale);
  }

  /** The same with its wishes by name. */
  downloadFile(
    siteId: string,
    fileUrl: string,
    component?: string,
    componentId?: CoreComponentId,
    options: CoreFileDownloadOptions = {},
  ): Promise<string> {
    return this.fetchFile(siteId, fileUrl, component, componentId, options);
  }

  /**
   * Address to show a file from: the stored copy's, or one that the web view loads online. It never rejects.
   *
   * @param checkSize Stores a copy in the background only when it is small enough for that.
   * @param downloadUnknown Stores one too when its size is not known.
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
      const { pool, ...file } = await this.find(siteId, fileUrl);
      site = pool.site;
      const record = await pool.records.get(file.id);
      const isFresh = record && isCurrent(record, { timemodified }) && Date.now() - record.downloadTime < RECHECK_MS;

      if (
        !isFresh &&
        site.canDownloadFiles() &&
        site.containsUrl(file.url) &&
        this.app.isOnline() &&
        !this.app.isLimitedConnection()
      ) {
        const download = this.toDownload(pool, file, component, componentId, { timemodified }, BY_THE_WAY);
        download.maxsize = checkSize ? BACKGROUND_UNLIMITED : undefined;
        if (downloadUnknown || !checkSize) {
          this.queue.add([download]).catch((error) => this.logger.debug('A shown file could not be queued', error));
        }
      }
      if (record && (await this.server.ready())) {
        const link = linkOf(component, componentId);
        if (link) {
          await pool.records.link([file.id], [link]);
        }

        return (await this.file.getFile(record.path)).toURL();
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
    const { pool, id } = await this.find(siteId, fileUrl);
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
    return (await this.open(siteId)).records.getOwned(linkOf(component, componentId)!);
  }

  /** Bytes that the stored copies of an owner take up. */
  async getFilesSizeByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<number> {
    return (await this.open(siteId)).records.getOwnedSize(linkOf(component, componentId)!);
  }

  /** The same for every owner of a component, by component id. */
  async getFilesSizesByComponent(siteId: string, component: string): Promise<Map<string, number>> {
    return (await this.open(siteId)).records.getOwnedSizes(component);
  }

  async invalidateFilesByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<void> {
    const pool = await this.open(siteId);
    const ids = (await pool.records.getOwned(linkOf(component, componentId)!)).map(({ fileId }) => fileId);
    await pool.records.setStale(ids);
    this.notify(pool, ids, { action: 'outdated' });
  }

  async removeFileByUrl(siteId: string, fileUrl: string): Promise<void> {
    const { pool, id } = await this.find(siteId, fileUrl);
    await this.queue.cancelFile(pool.siteId, id);
    await this.removeFiles(pool, [await this.getFileRecordByUrl(siteId, fileUrl)]);
  }

  /** Deletes what only this owner uses; copies that others use too stay theirs. */
  async removeFilesByComponent(siteId: string, component: string, componentId?: CoreComponentId): Promise<void> {
    const pool = await this.open(siteId);
    const link = linkOf(component, componentId)!;
    await this.queue.cancelOwner(pool.siteId, link);
    await this.removeFiles(pool, await pool.records.unlink(link));
  }

  /** Forgets every stored file of the site. */
  async clearFilepool(siteId: string): Promise<void> {
    const pool = await this.open(siteId);
    await this.queue.cancelSite(pool.siteId);
    const stored = await pool.records.getAll();
    await pool.records.clear();
    // Whoever clears the pool has usually deleted the whole folder before.
    await inParallel(stored, ({ path }) => this.file.removeFile(path).catch(() => undefined));
    this.notify(
      pool,
      stored.map(({ fileId }) => fileId),
      { action: 'deleted' },
    );
  }

  /**
   * Stores the pictures and fonts that a style sheet names, and leads its stored copy to theirs, so that it looks the
   * same without a connection.
   *
   * @returns The style sheet as it is stored now.
   */
  async treatCSSCode(
    siteId: string,
    fileUrl: string,
    cssCode: string,
    component?: string,
    componentId?: CoreComponentId,
    version?: string | number,
  ): Promise<string> {
    const { pool, id } = await this.find(siteId, fileUrl);
    const addresses = new Map<string, string>();

    for (const [, , named] of cssCode.matchAll(CSS_URL)) {
      if (!addresses.has(named) && !/^(data|blob|#)/.test(named)) {
        const url = new URL(named, fileUrl).href;
        const stored = pool.site.containsUrl(url)
          ? await this.downloadFile(siteId, url, component, componentId, { revision: version }).catch(() => undefined)
          : undefined;
        addresses.set(named, stored ?? url);
      }
    }
    const treated = cssCode.replace(CSS_URL, (whole, _quote, named: string) =>
      addresses.has(named) ? `url("${addresses.get(named)}")` : whole,
    );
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

  /** Nothing when the package was never downloaded. */
  getPackageData(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreFilepoolPackageRecord | undefined> {
    return this.packages.get(siteId, linkOf(component, componentId)!);
  }

  /** Every package that the site knows of, for lists that show hundreds of statuses at once. */
  getPackages(siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    return this.packages.getAll(siteId);
  }

  /** Packages whose download the end of the application has interrupted. Whoever knows them can go on with them. */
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

  /** After a download that failed or was cancelled: the status that the package had before. */
  setPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: CoreComponentId,
  ): Promise<CoreDownloadStatus> {
    return this.packages.restore(siteId, linkOf(component, componentId)!);
  }

  /** Every package of the site goes back to not downloaded. */
  clearAllPackagesStatus(siteId: string): Promise<void> {
    return this.packages.clear(siteId);
  }

  /** Downloads the files of an owner and waits for all of them. */
  async downloadFiles(
    siteId: string,
    files: CoreSiteFile[],
    component: string,
    componentId?: CoreComponentId,
    { dirPath, onProgress, signal }: CoreOwnerDownloadOptions = {},
  ): Promise<void> {
    const pool = await this.open(siteId);
    this.checkAllowed(pool.site);
    const wanted = new Map<string, { identity: FileIdentity; file: CoreSiteFile; options: CoreFileDownloadOptions }>();
    for (const file of files.filter(({ fileurl }) => fileurl)) {
      const identity = await identify(pool.site, file.fileurl!);
      const filePath = dirPath && `${dirPath}/${file.filepath ?? ''}/${file.filename ?? nameInUrl(identity.url)}`;
      wanted.set(identity.id, {
        identity,
        file,
        options: { filePath, timemodified: file.timemodified, isexternalfile: file.isexternalfile },
      });
    }

    const stored = await pool.records.getMany([...wanted.keys()]);
    const link = linkOf(component, componentId)!;
    const current: string[] = [];
    const missing: QueuedDownload[] = [];
    for (const [id, { identity, options }] of wanted) {
      const record = stored.get(id);
      if (record && isCurrent(record, options) && (await this.isInPlace(pool, record, options.filePath))) {
        current.push(id);
      } else {
        missing.push(this.toDownload(pool, identity, component, componentId, options, ASKED_FOR));
      }
    }
    await pool.records.link(current, [link]);

    const tell = this.tellNow(onProgress);
    const progress = new Map(
      missing.map(({ fileId }) => [fileId, { loaded: 0, total: wanted.get(fileId)!.file.filesize }]),
    );
    const jobs = await this.queue.add(missing);
    const results = await Promise.allSettled(
      jobs.map((job) =>
        this.queue.wait(
          job,
          ({ loaded, total }) => {
            const own = progress.get(job.download.fileId)!;
            own.loaded = loaded;
            own.total ||= total;
            tell(() => sumUp([...progress.values()]));
          },
          signal,
        ),
      ),
    );
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) {
      throw failed.reason;
    }
    if (missing.length) {
      onProgress?.(sumUp([...progress.values()]));
    }
  }

  /**
   * Keeps the status of a package while it is downloaded: a download that fails leaves it as it was, and one that the
   * user has deleted in the meantime leaves nothing.
   *
   * @param download A text that it gives is kept with the package.
   */
  async downloadPackage(
    siteId: string,
    component: string,
    componentId: CoreComponentId,
    download: () => Promise<unknown>,
  ): Promise<void> {
    const isDeleted = async (): Promise<boolean> =>
      (await this.getPackageStatus(siteId, component, componentId)) === CoreConstants.NOT_DOWNLOADED;
    await this.storePackageStatus(siteId, CoreConstants.DOWNLOADING, component, componentId);
    try {
      const extra = await download();
      if (await isDeleted()) {
        await this.removeFilesByComponent(siteId, component, componentId);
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
      if (!(await isDeleted())) {
        await this.setPackagePreviousStatus(siteId, component, componentId);
      }
      throw error;
    }
  }

  /** Gives stored names that lack it the extension of their file. */
  async fillMissingExtensionInFiles(siteId: string): Promise<void> {
    const pool = await this.open(siteId);

    for (const record of await pool.records.getAll()) {
      const extension = this.findExtension(record.url, record.mimetype);
      if (extension && !/\.[^./]+$/.test(record.path)) {
        const path = `${record.path}.${extension}`;
        await this.file.moveFile(record.path, path);
        await pool.records.move(record.fileId, path);
      }
    }
  }

  /** Names of queued files are made when the files are there, so none of them lacks anything. */
  async treatExtensionInQueue(): Promise<void> {
    await this.queue.resume();
  }

  /** What broken downloads have left behind takes up space and shows nowhere. */
  async removeOldParts(): Promise<void> {
    for (const siteId of await this.sites.getSitesIds()) {
      const folder = `${CoreSite.folderPath(siteId)}/filepool`;
      const entries = await this.file.getDirectoryContents(folder).catch(() => []);

      for (const { name } of entries.filter((entry) => entry.name.endsWith(PART))) {
        // It may be finished at this moment.
        const info = await this.file.getFileInfo(`${folder}/${name}`).catch(() => undefined);
        if (info && Date.now() - info.timemodified > OLD_PART) {
          await this.fetcher.removePart(`${folder}/${name}`);
        }
      }
    }
  }

  private async fetchFile(
    siteId: string,
    fileUrl: string,
    component: string | undefined,
    componentId: CoreComponentId,
    options: CoreFileDownloadOptions,
    ignoreStale = false,
  ): Promise<string> {
    const { pool, ...file } = await this.find(siteId, fileUrl);
    const record = await pool.records.get(file.id);
    const link = linkOf(component, componentId);

    if (
      record &&
      !options.force &&
      isCurrent(record, options, ignoreStale) &&
      (await this.isInPlace(pool, record, options.filePath))
    ) {
      await pool.records.link([file.id], link ? [link] : []);

      return this.toAddress(record);
    }
    this.checkAllowed(pool.site);

    try {
      const [job] = await this.queue.add(
        [this.toDownload(pool, file, component, componentId, options, WAITED_FOR)],
        false,
      );

      const tell = this.tellNow(options.onProgress);

      return await this.toAddress(await this.queue.wait(job, (progress) => tell(() => progress), options.signal));
    } catch (error) {
      // An old copy is better than none, unless another version was asked for.
      if (record && !options.force && error instanceof CoreNetworkError && hasRevision(record, options)) {
        return this.toAddress(record);
      }
      throw error;
    }
  }

  /** Fetches one file, puts it where it belongs and only then lets the site's database know of it. */
  private async download(
    job: DownloadJob,
    onProgress: (progress: CoreDownloadProgress) => void,
  ): Promise<CoreFilepoolFileRecord> {
    const { download, controller } = job;
    const pool = await this.open(download.siteId);
    const { site, records, siteId } = pool;
    const folder = `${CoreSite.folderPath(siteId)}/filepool`;
    const partPath = `${folder}/${download.fileId}${PART}`;
    const old = await records.get(download.fileId);
    const isThere =
      !!old &&
      (await this.file.getFileSize(old.path).then(
        (size) => size === old.size,
        () => false,
      ));

    try {
      const fetched = await this.fetcher.fetch({
        site,
        url: download.url,
        partPath,
        storedTag: isThere && !download.force ? old.tag : undefined,
        maxSize: download.maxsize,
        patient: job.isBackground,
        signal: controller.signal,
        onProgress,
      });
      if (controller.signal.aborted) {
        throw new CoreCanceledError();
      }

      const path = download.path ?? old?.path ?? `${folder}/${this.makeName(download, fetched?.mimetype)}`;
      if (fetched) {
        await this.file.moveFile(partPath, path);
      } else if (path !== old!.path) {
        await this.file.moveFile(old!.path, path);
      }
      const record: CoreFilepoolFileRecord = {
        ...old,
        fileId: download.fileId,
        url: download.url,
        path,
        downloadTime: Date.now(),
        stale: 0,
        isexternalfile: Number(download.isexternalfile),
        revision: download.revision ?? old?.revision,
        timemodified: download.timemodified || fetched?.timemodified || old?.timemodified,
        ...(fetched && { size: fetched.size, mimetype: fetched.mimetype, tag: fetched.tag }),
      };
      await records.store(record, download.links);
      if (old && fetched && old.path !== path) {
        await this.file.removeFile(old.path).catch(() => undefined);
      }
      if (fetched) {
        await this.pluginFiles.fileDownloaded(download.url, () => this.file.getFile(path), siteId);
        this.space.filesStored(fetched.size);
      }

      return record;
    } catch (error) {
      // After a broken connection or an interruption the next attempt goes on from here; otherwise it only takes up space.
      if (!(error instanceof CoreNetworkError) && controller === job.controller) {
        await this.fetcher.removePart(partPath);
      }
      throw error;
    }
  }

  private async open(siteId: string): Promise<Pool> {
    const site = await this.sites.getSite(siteId || undefined);

    return { site, siteId: site.getId(), records: new StoredFileRecords(site.getDb()) };
  }

  private async find(siteId: string, fileUrl: string): Promise<FileIdentity & { pool: Pool }> {
    const pool = await this.open(siteId);

    return { pool, ...(await identify(pool.site, fileUrl)) };
  }

  private checkAllowed(site: CoreSite): void {
    if (!site.canDownloadFiles()) {
      throw new CoreError(this.translate.instant('core.errorfilerefused'));
    }
  }

  private toDownload(
    { siteId }: Pool,
    { id, url }: FileIdentity,
    component: string | undefined,
    componentId: CoreComponentId,
    { filePath, revision, timemodified, isexternalfile, force }: CoreFileDownloadOptions,
    priority: number,
  ): QueuedDownload {
    const link = linkOf(component, componentId);

    return {
      siteId,
      fileId: id,
      url,
      links: link ? [link] : [],
      isexternalfile: !!Number(isexternalfile ?? 0),
      added: Date.now(),
      priority,
      revision: revision === undefined ? undefined : String(revision),
      timemodified: timemodified || undefined,
      path: filePath && placeBelow(siteId, filePath),
      force: !!force,
    };
  }

  /** A copy that lies elsewhere is moved, so that links between the files of a folder work. */
  private async isInPlace(
    { siteId, records }: Pool,
    record: CoreFilepoolFileRecord,
    filePath?: string,
  ): Promise<boolean> {
    const path = filePath ? placeBelow(siteId, filePath) : record.path;
    try {
      if (path === record.path) {
        await this.file.getFile(path);
      } else {
        await this.file.moveFile(record.path, path);
        await records.move(record.fileId, path);
        record.path = path;
      }

      return true;
    } catch {
      return false;
    }
  }

  private async toAddress({ path }: CoreFilepoolFileRecord): Promise<string> {
    const [entry] = await Promise.all([this.file.getFile(path), this.server.ready()]);

    return entry.toURL();
  }

  private async removeFiles(pool: Pool, records: CoreFilepoolFileRecord[]): Promise<void> {
    const ids = records.map(({ fileId }) => fileId);
    await pool.records.delete(ids);
    await inParallel(records, async ({ path, url }) => {
      await this.file.removeFile(path).catch(() => undefined);
      await this.pluginFiles.fileDeleted(url, pool.siteId);
    });
    this.notify(pool, ids, { action: 'deleted' });
  }

  /** What was still being written when the account was deleted must not stay behind. */
  private async forgetSite(siteId: string): Promise<void> {
    await this.queue.cancelSite(siteId);
    await this.file.removeDir(CoreSite.folderPath(siteId)).catch(() => undefined);
  }

  /** Tells a screen about the progress, some times a second. */
  private tellNow(
    onProgress?: (progress: CoreDownloadProgress) => void,
  ): (progress: () => CoreDownloadProgress) => void {
    let told = 0;

    return (progress) => {
      if (onProgress && Date.now() - told >= PROGRESS_EVERY_MS) {
        told = Date.now();
        this.zone.run(() => onProgress(progress()));
      }
    };
  }

  private makeName({ url, fileId }: QueuedDownload, mimetype?: string): string {
    const name = nameInUrl(url);
    const extension = /\.[^.]+$/.test(name) ? '' : this.findExtension(url, mimetype);

    return uniqueName(extension ? `${name}.${extension}` : name, fileId);
  }

  private findExtension(url: string, mimetype?: string | null): string {
    return (
      this.mimetypeUtils.getExtension(nameInUrl(url)) || (this.mimetypeUtils.getExtensionsOfMimetype(mimetype)[0] ?? '')
    );
  }

  private notify({ siteId }: Pool, fileIds: string[], data: CoreFileEventData): void {
    this.zone.run(() => fileIds.forEach((id) => this.events.trigger(fileEventName(siteId, id), data)));
  }
}

const CSS_URL = /url\(\s*(["']?)([^"')]+)\1\s*\)/g;

function hasRevision(record: CoreFilepoolFileRecord, { revision }: CoreFileDownloadOptions): boolean {
  return revision === undefined || record.revision === String(revision);
}

function isCurrent(record: CoreFilepoolFileRecord, options: CoreFileDownloadOptions, ignoreStale = false): boolean {
  return (
    (ignoreStale || !record.stale) &&
    hasRevision(record, options) &&
    (options.timemodified ?? 0) <= (record.timemodified ?? 0)
  );
}

/** The place of a file in the folder of its site. */
function placeBelow(siteId: string, path: string): string {
  const parts = path.split('/').filter((part) => part && part !== '.');
  if (parts.includes('..')) {
    throw new CoreError(`Not a path: ${path}`);
  }

  return `${CoreSite.folderPath(siteId)}/${parts.join('/')}`;
}

/** The total is known once it is known of every file. */
function sumUp(files: CoreDownloadProgress[]): CoreDownloadProgress {
  const loaded = files.reduce((sum, file) => sum + file.loaded, 0);
  const total = files.reduce((sum, file) => sum + (file.total ?? NaN), 0);

  return { loaded, total: total ? Math.max(total, loaded) : undefined };
}

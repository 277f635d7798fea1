import { Injectable, NgZone, inject } from '@angular/core';
import { startWith } from 'rxjs';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCanceledError, CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { StoredFilesServer } from '@platform/files/stored-files-server';

import { CoreAppProvider } from '../app';
import { CoreFileProvider } from '../file';
import { CoreTranslateProvider } from '../translate';
import type { CoreDownloadProgress } from './fetcher';
import { type FileIdentity, identify, nameInUrl } from './identity';
import { CoreFilePools, type Pool, hasRevision, isCurrent, placeBelow } from './pools';
import { CoreDownloadQueue, type DownloadJob } from './queue';
import {
  type CoreComponentId,
  type CoreFileDownloadOptions,
  type CoreFilepoolFileRecord,
  type CoreOwnerDownloadOptions,
  type QueuedDownload,
  linkOf,
} from './types';

const PROGRESS_EVERY_MS = 250;

/** Higher comes first. */
export const DOWNLOAD_PRIORITY = { waitedFor: 2, askedFor: 1, byTheWay: 0 };

/** Gives files to those who wait for them: the stored copy when it is current, and otherwise what the site sends. */
@Injectable({ providedIn: 'root' })
export class CoreWantedFiles {
  /**
   * How long to wait for a site when there is an older copy to show, in milliseconds. Some sites take long to begin.
   */
  static patience = 20000;

  private readonly app = inject(CoreAppProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly pools = inject(CoreFilePools);
  private readonly queue = inject(CoreDownloadQueue);
  private readonly server = inject(StoredFilesServer);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);

  /**
   * Downloads a file unless its copy is current.
   *
   * @returns The address of the stored copy.
   */
  async download(
    siteId: string,
    fileUrl: string,
    component: string | undefined,
    componentId: CoreComponentId,
    options: CoreFileDownloadOptions,
    ignoreStale = false,
  ): Promise<string> {
    const { pool, ...file } = await this.pools.find(siteId, fileUrl);
    const record = await pool.records.get(file.id);
    const link = linkOf(component, componentId);

    const isThere = record && !options.force && (await this.isInPlace(pool, record, options.filePath));
    if (isThere && isCurrent(record, options, ignoreStale)) {
      await pool.records.link([file.id], link ? [link] : []);

      return this.toAddress(record);
    }
    this.checkAllowed(pool.site);
    // When the download fails, an old copy is better than none, unless another version was asked for.
    const copy = isThere && hasRevision(record, options) ? record : undefined;

    try {
      const [job] = await this.queue.add(
        [toDownload(pool, file, component, componentId, options, DOWNLOAD_PRIORITY.waitedFor)],
        false,
      );

      return await this.toAddress(await this.waitFor(job, options, !!copy));
    } catch (error) {
      if (copy && error instanceof CoreNetworkError) {
        return this.toAddress(copy);
      }
      throw error;
    }
  }

  /**
   * Waits for a download. In the background it may wait for a connection or for a silent site, but somebody who wants
   * to see the file now waits for neither.
   *
   * @param hasCopy There is an older copy to show instead.
   */
  private async waitFor(
    job: DownloadJob,
    { onProgress, signal }: CoreFileDownloadOptions,
    hasCopy: boolean,
  ): Promise<CoreFilepoolFileRecord> {
    const tell = this.limitReports(onProgress);
    const outOfReach = new AbortController();
    const connection = this.app.onlineChanges
      .pipe(startWith(this.app.isOnline()))
      .subscribe((isOnline) => !isOnline && job.isBackground && outOfReach.abort());
    let silence: ReturnType<typeof setTimeout> | undefined;
    const listen = (): void => {
      clearTimeout(silence);
      silence = hasCopy ? setTimeout(() => outOfReach.abort(), CoreWantedFiles.patience) : undefined;
    };
    listen();

    try {
      return await this.queue.waitFor(
        job,
        (progress) => {
          listen();
          tell(() => progress);
        },
        signal ? AbortSignal.any([signal, outOfReach.signal]) : outOfReach.signal,
      );
    } catch (error) {
      throw outOfReach.signal.aborted
        ? new CoreNetworkError(
            this.translate.instant(this.app.isOnline() ? 'core.cannotconnect' : 'core.networkerrormsg'),
          )
        : error;
    } finally {
      clearTimeout(silence);
      connection.unsubscribe();
    }
  }

  /** Rejects when the site doesn't let its files be downloaded. */
  checkAllowed(site: CoreSite): void {
    if (!site.canDownloadFiles()) {
      throw new CoreError(this.translate.instant('core.errorfilerefused'));
    }
  }

  /** Makes sure that the copy is at the wanted path, so that links between the files of a folder work. */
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

  /** Downloads the files of an owner and waits for all of them. */
  async downloadAll(
    siteId: string,
    files: CoreSiteFile[],
    component: string,
    componentId: CoreComponentId,
    { dirPath, onProgress, signal }: CoreOwnerDownloadOptions,
  ): Promise<void> {
    const pool = await this.pools.open(siteId);
    this.checkAllowed(pool.site);
    const wanted = new Map<string, { identity: FileIdentity; file: CoreSiteFile; options: CoreFileDownloadOptions }>();
    for (const file of files.filter(({ fileurl }) => fileurl)) {
      const identity = await identify(pool.site, file.fileurl!);
      if (!file.timemodified && wanted.has(identity.id)) {
        // The same file may be in the list twice: once with its version, and once because a text shows it.
        continue;
      }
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
        missing.push(toDownload(pool, identity, component, componentId, options, DOWNLOAD_PRIORITY.askedFor));
      }
    }
    await pool.records.link(current, [link]);
    if (signal?.aborted) {
      throw new CoreCanceledError();
    }

    const tell = this.limitReports(onProgress);
    const progress = new Map(
      missing.map(({ fileId }) => [fileId, { loaded: 0, total: wanted.get(fileId)!.file.filesize }]),
    );
    const jobs = await this.queue.add(missing);
    const results = await Promise.allSettled(
      jobs.map((job) =>
        this.queue.waitFor(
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
    if (signal?.aborted) {
      await this.queue.cancelOwner(pool.siteId, link);
    }
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) {
      throw failed.reason;
    }
    if (missing.length) {
      onProgress?.(sumUp([...progress.values()]));
    }
  }

  /** Gives a function that reports progress to a screen, but only a few times a second. */
  private limitReports(
    onProgress?: (progress: CoreDownloadProgress) => void,
  ): (progress: () => CoreDownloadProgress) => void {
    let told = -Infinity;

    return (progress) => {
      if (onProgress && performance.now() - told >= PROGRESS_EVERY_MS) {
        told = performance.now();
        this.zone.run(() => onProgress(progress()));
      }
    };
  }
}

export function toDownload(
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

/** Adds up the progress of several files. The total is unknown until it is known for every file. */
function sumUp(files: CoreDownloadProgress[]): CoreDownloadProgress {
  const loaded = files.reduce((sum, file) => sum + file.loaded, 0);
  const total = files.reduce((sum, file) => sum + (file.total ?? NaN), 0);

  return { loaded, total: total ? Math.max(total, loaded) : undefined };
}

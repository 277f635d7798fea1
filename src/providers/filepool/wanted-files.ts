import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { StoredFilesServer } from '@platform/files/stored-files-server';

import { CoreFileProvider } from '../file';
import { CoreTranslateProvider } from '../translate';
import type { CoreDownloadProgress } from './fetcher';
import { type FileIdentity, identify, nameInUrl } from './identity';
import { CoreFilePools, type Pool, hasRevision, isCurrent, placeBelow } from './pools';
import { CoreDownloadQueue } from './queue';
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

/** Gives files to those who wait for them: their copies where these are current, and what the site sends otherwise. */
@Injectable({ providedIn: 'root' })
export class CoreWantedFiles {
  private readonly file = inject(CoreFileProvider);
  private readonly pools = inject(CoreFilePools);
  private readonly queue = inject(CoreDownloadQueue);
  private readonly server = inject(StoredFilesServer);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);

  /** @returns Address of the stored copy. */
  async get(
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
        [toDownload(pool, file, component, componentId, options, DOWNLOAD_PRIORITY.waitedFor)],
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

  /** Rejects when the site keeps its files to itself. */
  checkAllowed(site: CoreSite): void {
    if (!site.canDownloadFiles()) {
      throw new CoreError(this.translate.instant('core.errorfilerefused'));
    }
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

  /** Downloads the files of an owner and waits for all of them. */
  async getAll(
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

/** The total is known once it is known of every file. */
function sumUp(files: CoreDownloadProgress[]): CoreDownloadProgress {
  const loaded = files.reduce((sum, file) => sum + file.loaded, 0);
  const total = files.reduce((sum, file) => sum + (file.total ?? NaN), 0);

  return { loaded, total: total ? Math.max(total, loaded) : undefined };
}

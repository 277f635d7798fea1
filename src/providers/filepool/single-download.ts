import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreNetworkError } from '@classes/errors';
import { uniqueName } from '@platform/files/addresses';

import { CoreFileProvider } from '../file';
import { CorePluginFileDelegate } from '../plugin-file-delegate';
import { CoreStorageSpaceProvider } from '../storage-space';
import { CoreMimetypeUtilsProvider } from '../utils/mimetype';
import { type CoreDownloadProgress, CoreFileFetcher } from './fetcher';
import { nameInUrl } from './identity';
import { CoreFilePools, partsFolder, poolFolder } from './pools';
import type { DownloadJob } from './queue';
import type { CoreFilepoolFileRecord, QueuedDownload } from './types';
import { DOWNLOAD_PRIORITY } from './wanted-files';

/** Parts that are older than this are deleted, in milliseconds. */
const OLD_PART = 7 * 24 * 3600000;

/** Downloads single files for the queue. */
@Injectable({ providedIn: 'root' })
export class CoreSingleDownload {
  /** Ids of files that were replaced since the start. The web view may still have the old ones under their addresses. */
  readonly replaced = new Set<string>();

  private readonly fetcher = inject(CoreFileFetcher);
  private readonly file = inject(CoreFileProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly pluginFiles = inject(CorePluginFileDelegate);
  private readonly pools = inject(CoreFilePools);
  private readonly space = inject(CoreStorageSpaceProvider);

  /** Fetches a file, moves it to its place, and only then adds it to the database. */
  async run(job: DownloadJob, onProgress: (progress: CoreDownloadProgress) => void): Promise<CoreFilepoolFileRecord> {
    const { download, controller } = job;
    const { site, records, siteId } = await this.pools.open(download.siteId);
    const partPath = `${partsFolder(siteId)}/${download.fileId}`;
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
        isShown: download.priority === DOWNLOAD_PRIORITY.byTheWay,
        signal: controller.signal,
        onProgress,
      });
      if (controller.signal.aborted) {
        throw new CoreCanceledError();
      }

      const path = download.path ?? old?.path ?? `${poolFolder(siteId)}/${this.makeName(download, fetched?.mimetype)}`;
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
        downloadTime: site.now(),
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
      if (old && fetched) {
        this.replaced.add(download.fileId);
      }
      if (fetched) {
        await this.pluginFiles.fileDownloaded(download.url, () => this.file.getFile(path), siteId);
        this.space.filesStored(fetched.size);
      }

      return record;
    } catch (error) {
      // After a broken connection the next attempt continues with this part. Otherwise it would only take up space.
      if (!(error instanceof CoreNetworkError) && controller === job.controller) {
        await this.fetcher.removePart(partPath);
      } else {
        // The part is linked to its owners, so that it is found and deleted with them.
        await records.link([download.fileId], download.links).catch(() => undefined);
      }
      throw error;
    }
  }

  /** Gives the sizes of the stored parts in bytes, by the id of the file. */
  async getParts(siteId: string): Promise<Map<string, number>> {
    return new Map((await this.findParts(siteId)).map(({ fileId, size }) => [fileId, size]));
  }

  async removeParts(siteId: string, fileIds: string[]): Promise<void> {
    await Promise.all(fileIds.map((fileId) => this.fetcher.removePart(`${partsFolder(siteId)}/${fileId}`)));
  }

  async removeOldParts(siteId: string): Promise<void> {
    const old = (await this.findParts(siteId)).filter(({ timemodified }) => Date.now() - timemodified > OLD_PART);
    await this.removeParts(
      siteId,
      old.map(({ fileId }) => fileId),
    );
  }

  findExtension(url: string, mimetype?: string | null): string {
    return (
      this.mimetypeUtils.getExtension(nameInUrl(url)) || (this.mimetypeUtils.getExtensionsOfMimetype(mimetype)[0] ?? '')
    );
  }

  private async findParts(siteId: string): Promise<{ fileId: string; size: number; timemodified: number }[]> {
    const entries = await this.file.getDirectoryContents(partsFolder(siteId)).catch(() => []);
    const parts = await Promise.all(
      entries
        .filter(({ name }) => !this.fetcher.isTag(name))
        // The download may just have been finished.
        .map(async ({ name, fullPath }) => {
          const info = await this.file.getFileInfo(fullPath).catch(() => undefined);

          return info && { fileId: name, ...info };
        }),
    );

    return parts.filter((part) => !!part);
  }

  private makeName({ url, fileId }: QueuedDownload, mimetype?: string): string {
    const name = nameInUrl(url);
    const extension = /\.[^.]+$/.test(name) ? '' : this.findExtension(url, mimetype);

    return uniqueName(extension ? `${name}.${extension}` : name, fileId);
  }
}

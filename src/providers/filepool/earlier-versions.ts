import { Injectable, inject } from '@angular/core';

import { CoreFileErrorCode } from '@classes/errors';

import { CoreFileProvider } from '../file';
import { identify } from './identity';
import { CoreFilePools } from './pools';
import { CoreDownloadQueue } from './queue';
import type { RenamedFile } from './records';
import { CoreSingleDownload } from './single-download';

/** Brings what earlier versions of the application have stored into the form of this one. */
@Injectable({ providedIn: 'root' })
export class CoreEarlierFiles {
  private readonly file = inject(CoreFileProvider);
  private readonly pools = inject(CoreFilePools);
  private readonly queue = inject(CoreDownloadQueue);
  private readonly singleDownload = inject(CoreSingleDownload);

  /** They named the same files by other ids, under which nobody would find them. */
  async takeOver(siteId: string): Promise<void> {
    const { site, records } = await this.pools.open(siteId);
    const rename = async (files: { fileId: string; url: string }[]): Promise<RenamedFile[]> => {
      const renamed: RenamedFile[] = [];
      for (const { fileId, url } of files) {
        const identity = await identify(site, url).catch(() => undefined);
        if (identity && identity.id !== fileId) {
          renamed.push({ fileId, newId: identity.id, url: identity.url });
        }
      }

      return renamed;
    };
    await records.rename(await rename(await records.getAll()));
    await this.queue.takeOver(siteId, rename);
  }

  /** Gives stored names that lack it the extension of their file. */
  async fillMissingExtensions(siteId: string): Promise<void> {
    const { records } = await this.pools.open(siteId);

    for (const { fileId, url, path, mimetype } of await records.getAll()) {
      const extension = this.singleDownload.findExtension(url, mimetype);
      if (extension && !/\.[^./]+$/.test(path) && (await this.move(path, `${path}.${extension}`))) {
        await records.move(fileId, `${path}.${extension}`);
      }
    }
  }

  /** False when there is no such file. A start that was cut short may have moved it already. */
  private async move(from: string, to: string): Promise<boolean> {
    try {
      await this.file.moveFile(from, to);

      return true;
    } catch (error) {
      if ((error as { code?: number })?.code !== CoreFileErrorCode.NotFound) {
        throw error;
      }

      return this.file.getFile(to).then(
        () => true,
        () => false,
      );
    }
  }
}

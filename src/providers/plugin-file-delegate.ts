import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import type { CoreSiteFile } from '@classes/attachment';
import { inParallel } from '@platform/files/web-files';

import { CoreDelegate, type CoreDelegateHandler } from './delegate';
import { CoreFileFetcher } from './filepool/fetcher';
import { identify } from './filepool/identity';

/** Knows the files of one of the site's file areas. */
export interface CorePluginFileHandler extends CoreDelegateHandler {
  /** Whether the handler is responsible for the file. */
  handlesFile(file: CoreSiteFile): boolean;
  /** What belongs to a text although no address in it is that of a file. */
  getFilesInText?(text: string, siteId: string): Promise<CoreSiteFile[]>;
  /** In bytes, for files whose download is larger or smaller than what the address gives. */
  getFileSize?(file: CoreSiteFile, siteId: string): Promise<number>;
  /** A copy has been stored, for the first time or in place of an older one. */
  fileDownloaded?(fileUrl: string, file: FileEntry, siteId: string): Promise<void>;
  fileDeleted?(fileUrl: string, siteId: string): Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CorePluginFileDelegate: CorePluginFileHandler;
  }
}

/** Lets the features that own file areas on the server answer questions about what lies in them. */
@Injectable({ providedIn: 'root' })
export class CorePluginFileDelegate extends CoreDelegate<CorePluginFileHandler> {
  private readonly fetcher = inject(CoreFileFetcher);

  constructor() {
    super('CorePluginFileDelegate');
  }

  /** Size in bytes of a file before it is downloaded. */
  async getFileSize(file: CoreSiteFile, siteId?: string): Promise<number> {
    const site = await this.sites.getSite(siteId);
    const handler = await this.findHandler(file, site.getId());
    if (handler?.getFileSize) {
      return handler.getFileSize(file, site.getId());
    }
    if (file.filesize) {
      return file.filesize;
    }

    return this.fetcher.getSize(site, (await identify(site, file.fileurl!)).url);
  }

  /** @returns `total` tells whether the sizes of all files are known. */
  async getFilesSize(
    files: CoreSiteFile[],
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<{ size: number; total: boolean }> {
    const sizes: (number | undefined)[] = [];
    await inParallel(
      // Two texts may show the same one.
      [...new Map(files.map((file) => [file.fileurl, file])).values()],
      async (file) => {
        sizes.push(await this.getFileSize(file, siteId).catch(() => undefined));
      },
      4,
    );

    return { size: sizes.reduce<number>((sum, size) => sum + (size ?? 0), 0), total: !sizes.includes(undefined) };
  }

  /** Files that a text needs, beside those whose addresses stand in it. */
  async getFilesInText(text: string, siteId: string): Promise<CoreSiteFile[]> {
    await this.handlersLoaded();
    const files = await Promise.all(
      this.getRegisteredHandlers().map((handler) => handler.getFilesInText?.(text, siteId) ?? []),
    );

    return files.flat();
  }

  /** The pool has stored a file. What its owner makes of it must not turn the download into a failure. */
  async fileDownloaded(fileUrl: string, getFile: () => Promise<FileEntry>, siteId: string): Promise<void> {
    await this.tell(fileUrl, siteId, async (handler) => handler.fileDownloaded?.(fileUrl, await getFile(), siteId));
  }

  async fileDeleted(fileUrl: string, siteId: string): Promise<void> {
    await this.tell(fileUrl, siteId, (handler) => handler.fileDeleted?.(fileUrl, siteId));
  }

  private async tell(
    fileurl: string,
    siteId: string,
    work: (handler: CorePluginFileHandler) => Promise<void> | undefined,
  ): Promise<void> {
    const handler = await this.findHandler({ fileurl }, siteId);
    if (handler) {
      try {
        await work(handler);
      } catch (error) {
        this.logger.warn(`"${handler.name}" could not treat a stored file`, error);
      }
    }
  }

  /** Files also come and go while another account is open. Which handlers theirs enables is not known then, so all count. */
  private async findHandler(file: CoreSiteFile, siteId: string): Promise<CorePluginFileHandler | undefined> {
    await this.handlersLoaded();
    const handlers =
      siteId === this.sites.getCurrentSiteId()
        ? Object.values(this.getEnabledHandlers())
        : this.getRegisteredHandlers();

    return handlers.find((handler) => handler.handlesFile(file));
  }
}

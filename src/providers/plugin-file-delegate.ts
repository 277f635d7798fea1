import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import type { CoreSiteFile } from '@classes/attachment';
import { inParallel } from '@platform/files/web-files';

import { CoreDelegate, type CoreDelegateHandler } from './delegate';
import { CoreFileFetcher } from './filepool/fetcher';
import { identify } from './filepool/identity';

/** Handles the files of one of the site's file areas. */
export interface CorePluginFileHandler extends CoreDelegateHandler {
  /** Whether the handler is responsible for the file. */
  handlesFile(file: CoreSiteFile): boolean;
  /** Gives files that a text needs although it doesn't hold their addresses. */
  getFilesInText?(text: string, siteId: string): Promise<CoreSiteFile[]>;
  /** Gives the size of the download in bytes, where that isn't the size of the file itself. */
  getFileSize?(file: CoreSiteFile, siteId: string): Promise<number>;
  /** Called when a copy has been stored or replaced. */
  fileDownloaded?(fileUrl: string, file: FileEntry, siteId: string): Promise<void>;
  fileDeleted?(fileUrl: string, siteId: string): Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CorePluginFileDelegate: CorePluginFileHandler;
  }
}

/** Asks the features that own the site's file areas about the files in them. */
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

  /** Tells the owner that a file was stored. An error there doesn't count as a failed download. */
  async fileDownloaded(fileUrl: string, getFile: () => Promise<FileEntry>, siteId: string): Promise<void> {
    await this.callHandler(fileUrl, siteId, async (handler) =>
      handler.fileDownloaded?.(fileUrl, await getFile(), siteId),
    );
  }

  async fileDeleted(fileUrl: string, siteId: string): Promise<void> {
    await this.callHandler(fileUrl, siteId, (handler) => handler.fileDeleted?.(fileUrl, siteId));
  }

  private async callHandler(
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

  /**
   * Finds the handler of a file. For another account it isn't known which handlers are enabled, so all of them count.
   */
  private async findHandler(file: CoreSiteFile, siteId: string): Promise<CorePluginFileHandler | undefined> {
    await this.handlersLoaded();
    const handlers =
      siteId === this.sites.getCurrentSiteId()
        ? Object.values(this.getEnabledHandlers())
        : this.getRegisteredHandlers();

    return handlers.find((handler) => handler.handlesFile(file));
  }
}

import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import { ARRIVING, INBOX_FOLDER, INBOX_LIFETIME } from '@platform/files/addresses';
import { CoreFileProvider, type CoreFileSystemEntry } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

/** Beside the folders of the sites, which may be deleted to free space: nobody could give these files again. */
const FOLDER = 'sharedfiles';

/** Keeps the files that were shared into the application: those of each account, and those that belong to nobody yet. */
@Injectable({ providedIn: 'root' })
export class CoreSharedFilesProvider {
  private readonly file = inject(CoreFileProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);

  /** @param path Of a folder among them. */
  async getSiteSharedFiles(
    siteId = this.sites.getCurrentSiteId(),
    path = '',
    mimetypes: string[] = [],
  ): Promise<CoreFileSystemEntry[]> {
    const entries = await this.list(`${this.getFolder(siteId)}/${path}`);

    return entries
      .filter(({ isFile, name }) => !isFile || this.mimetypeUtils.isAccepted(mimetypes, name))
      .sort(
        (a, b) =>
          Number(a.isFile) - Number(b.isFile) ||
          a.name.localeCompare(b.name, undefined, { numeric: true, sensitivity: 'base' }),
      );
  }

  /** Whether any account has some. */
  async hasSharedFiles(): Promise<boolean> {
    for (const { fullPath } of await this.list(FOLDER)) {
      if ((await this.list(fullPath)).length) {
        return true;
      }
    }

    return false;
  }

  getFolder(siteId: string): string {
    return `${FOLDER}/${siteId}`;
  }

  /** What has arrived and belongs to no account yet. What nobody has asked for in a day goes. */
  async getInbox(): Promise<FileEntry[]> {
    const files: FileEntry[] = [];
    for (const { fullPath } of await this.list(INBOX_FOLDER)) {
      const [file] = (await this.list(fullPath)) as FileEntry[];
      const info = file && (await this.file.getFileInfo(file.fullPath).catch(() => undefined));
      if (info && Date.now() - info.timemodified >= INBOX_LIFETIME) {
        await this.file.removeDir(fullPath).catch(() => undefined);
      } else if (info && file.name !== ARRIVING) {
        files.push(file);
      }
    }

    return files;
  }

  async removeFromInbox(files: FileEntry[]): Promise<void> {
    // Each has a folder of its own.
    for (const { fullPath } of files) {
      await this.file.removeDir(this.file.getFileAndDirectoryFromPath(fullPath).directory).catch(() => undefined);
    }
  }

  async removeSite(siteId: string): Promise<void> {
    await this.file.removeDir(this.getFolder(siteId)).catch(() => undefined);
  }

  private list(folder: string): Promise<CoreFileSystemEntry[]> {
    return this.file.getDirectoryContents(folder).catch(() => []);
  }
}

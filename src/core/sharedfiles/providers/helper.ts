import { Injectable, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';

import { CoreSharedFilesProvider } from './sharedfiles';

/** Gives shared files to accounts. */
@Injectable({ providedIn: 'root' })
export class CoreSharedFilesHelperProvider {
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly sharedFiles = inject(CoreSharedFilesProvider);

  /**
   * Keeps a file for an account. One that has the same name stays, too.
   *
   * @param isInbox The file only waits for its account, and leaves its place.
   */
  async storeSharedFileInSite(file: FileEntry, siteId: string, isInbox = false): Promise<void> {
    const { name, fullPath } = file;
    const folder = this.sharedFiles.getFolder(siteId);
    const path = `${folder}/${await this.file.getUniqueNameInFolder(folder, name)}`;
    if (isInbox) {
      await this.file.moveFile(fullPath, path);
      await this.sharedFiles.removeFromInbox([file]);
    } else {
      await this.file.copyFile(fullPath, path);
    }
    this.events.trigger(CoreEventsProvider.FILE_SHARED, {}, siteId);
  }
}

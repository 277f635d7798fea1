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
  async storeSharedFileInSite({ name, fullPath }: FileEntry, siteId: string, isInbox = false): Promise<void> {
    const folder = this.sharedFiles.getFolder(siteId);
    const path = `${folder}/${await this.file.getUniqueNameInFolder(folder, name)}`;
    await (isInbox ? this.file.moveFile(fullPath, path) : this.file.copyFile(fullPath, path));
    this.events.trigger(CoreEventsProvider.FILE_SHARED, {}, siteId);
  }
}

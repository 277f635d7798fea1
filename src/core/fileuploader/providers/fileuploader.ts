import { Injectable } from '@angular/core';

import type { CoreAttachment, CoreSiteFile } from '@classes/attachment';

/** What a feature keeps with its offline data of an attachment list. The new files themselves lie in a folder of it. */
export interface CoreStoredAttachments {
  /** Files of the site that stay in the list. */
  online: CoreSiteFile[];
  /** How many new files wait on the device. */
  offline: number;
}

/** Sends, keeps and tidies up the attachment lists of forms. */
@Injectable({ providedIn: 'root' })
export class CoreFileUploaderProvider {
  /** Deletes the copies of the files that the user chose during this edit. Nobody waits for it. */
  clearTmpFiles(_files: CoreAttachment[]): void {
    // Follows with the file service.
  }

  /** Whether the user has added, removed, replaced or renamed a file. */
  haveFilesChanged(before: CoreAttachment[], now: CoreAttachment[]): boolean {
    const key = ({ name, filename, fileurl, fullPath }: CoreAttachment): string =>
      JSON.stringify([name ?? filename, fileurl, fullPath]);

    return before.length !== now.length || before.some((file, index) => key(file) !== key(now[index]));
  }

  /**
   * Brings a whole attachment list to the site: uploads what is new, and keeps what lies there already.
   *
   * @returns The id of the area that holds the files until a function of the site takes them.
   */
  async uploadFiles(_files: CoreAttachment[], _siteId?: string): Promise<number> {
    return 0;
  }

  /** Keeps an attachment list on the device until it can be sent. The folder then holds the list's new files only. */
  async storeFilesToUpload(_folder: string, files: CoreAttachment[]): Promise<CoreStoredAttachments> {
    return { online: files.filter(({ name }) => !name), offline: 0 };
  }

  /** The list that `storeFilesToUpload` has kept, for showing, editing and sending it. */
  async getStoredFiles(_folder: string, stored: CoreStoredAttachments): Promise<CoreAttachment[]> {
    return [...stored.online];
  }
}

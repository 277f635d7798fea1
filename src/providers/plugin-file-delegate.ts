import { Injectable } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';

import type { CoreSiteFile } from '@classes/attachment';

import { CoreDelegate, type CoreDelegateHandler } from './delegate';

/** Knows the files of one of the site's file areas. */
export interface CorePluginFileHandler extends CoreDelegateHandler {
  /** Whether the handler is responsible for the file. */
  handlesFile(file: CoreSiteFile): boolean;
  /** In bytes, for files whose download is larger or smaller than what the address gives. */
  getFileSize?(file: CoreSiteFile, siteId: string): Promise<number>;
  /** A copy has been stored, for the first time or in place of an older one. */
  fileDownloaded?(fileUrl: string, file: FileEntry, siteId: string): Promise<void>;
  fileDeleted?(fileUrl: string, siteId: string): Promise<void>;
}

/** Lets the features that own file areas on the server answer questions about what lies in them. */
@Injectable({ providedIn: 'root' })
export class CorePluginFileDelegate extends CoreDelegate<CorePluginFileHandler> {
  /** Size in bytes of a file before it is downloaded. */
  async getFileSize(file: CoreSiteFile, _siteId?: string): Promise<number> {
    return file.filesize ?? 0;
  }

  async getFilesSize(files: CoreSiteFile[], _siteId?: string): Promise<{ size: number; total: boolean }> {
    return { size: files.reduce((sum, { filesize }) => sum + (filesize ?? 0), 0), total: true };
  }
}

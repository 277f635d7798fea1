import { Injectable } from '@angular/core';

/** Reads and writes the files of the application, by paths relative to its storage root. */
@Injectable({ providedIn: 'root' })
export class CoreFileProvider {
  static readonly TMPFOLDER = 'tmp';
  static readonly FORMATJSON = 'json';

  async getFolderSize(_path: string): Promise<number> {
    return 0;
  }

  async removeDir(_path: string): Promise<void> {
    // Follows with the file service.
  }

  async clearTmpFolder(): Promise<void> {
    // Follows with the file service.
  }
}

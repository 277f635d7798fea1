import { Injectable, inject } from '@angular/core';
import { type Entry, File } from '@awesome-cordova-plugins/file/ngx';
import { Platform } from '@ionic/angular/platform';

import { CoreFileErrorCode } from '@classes/errors';

/** The device's plugin for files. It behaves here as on the other systems, where those differ. */
@Injectable()
export class DeviceFile extends File {
  private readonly platform = inject(Platform);

  /** In bytes: Android counts in kilobytes, and iOS answers with a text. */
  override async getFreeDiskSpace(): Promise<number> {
    return Number(await super.getFreeDiskSpace()) * (this.platform.is('android') ? 1024 : 1);
  }

  /** iOS refuses to copy over a file, though not to move over one. */
  override async copyFile(path: string, fileName: string, newPath: string, newFileName = fileName): Promise<Entry> {
    try {
      return await super.copyFile(path, fileName, newPath, newFileName);
    } catch (error) {
      if ((error as { code?: number }).code !== CoreFileErrorCode.PathExists) {
        throw error;
      }
      await this.removeFile(newPath, newFileName);

      return super.copyFile(path, fileName, newPath, newFileName);
    }
  }
}

import { Injectable, inject } from '@angular/core';

import { isDevice } from '@platform/environment';

import { CoreFileProvider } from './file';
import { CoreDomUtilsProvider } from './utils/dom';

const MEGABYTE = 1024 * 1024;
/** With less free space than this, the next downloads may fail, and a browser may delete stored files. In bytes. */
const LITTLE = 300 * MEGABYTE;
const LOOK_EVERY = 50 * MEGABYTE;
const NOTICE_MS = 8000;

/** Asks the browser to keep stored files, and tells the user when there is little space. */
@Injectable({ providedIn: 'root' })
export class CoreStorageSpaceProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly file = inject(CoreFileProvider);
  private sinceLook = LOOK_EVERY;
  private isTold = false;

  /** Called when files were stored. From the first one on the browser should keep them. */
  filesStored(size: number): void {
    this.sinceLook += size;
    if (this.sinceLook >= LOOK_EVERY) {
      this.sinceLook = 0;
      void this.checkSpace();
    }
  }

  private async checkSpace(): Promise<void> {
    if (!isDevice()) {
      // Browsers decide by themselves or ask the user; once they have agreed, they don't ask again.
      await globalThis.navigator?.storage?.persist?.().catch(() => false);
    }
    const free = await this.file.getFreeSpace().catch(() => LITTLE);
    if (free < LITTLE && !this.isTold) {
      this.isTold = true;
      this.domUtils.showToast('core.littlespace', true, NOTICE_MS, '', false);
    }
  }
}

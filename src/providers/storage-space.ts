import { Injectable, inject } from '@angular/core';

import { isDevice } from '@platform/environment';

import { CoreFileProvider } from './file';
import { CoreDomUtilsProvider } from './utils/dom';

const MEGABYTE = 1024 * 1024;
/** With less, the next downloads may fail, and a browser may delete what it doesn't have to keep. */
const LITTLE = 300 * MEGABYTE;
const LOOK_EVERY = 50 * MEGABYTE;
const NOTICE_MS = 8000;

/** Sees to it that stored files stay, and tells the user when they may not. */
@Injectable({ providedIn: 'root' })
export class CoreStorageSpaceProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly file = inject(CoreFileProvider);
  private sinceLook = LOOK_EVERY;
  private isTold = false;

  /** The pool has stored this many bytes. With the first of them it matters that the browser keeps them. */
  filesStored(size: number): void {
    this.sinceLook += size;
    if (this.sinceLook >= LOOK_EVERY) {
      this.sinceLook = 0;
      void this.look();
    }
  }

  private async look(): Promise<void> {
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

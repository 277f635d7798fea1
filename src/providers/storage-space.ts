import { Injectable, NgZone, inject } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

import { isDevice } from '@platform/environment';

import { CoreFileProvider } from './file';

export interface CoreStorageSpace {
  /** The browser keeps what is stored, also when the disk gets full. Unknown before it was asked. */
  isKept?: boolean;
  /** In bytes. */
  free?: number;
  /** There is so little left that the next downloads may fail, or the browser may delete what it doesn't have to keep. */
  isLow: boolean;
}

const LOW = 300 * 1024 * 1024;
const LOOK_EVERY = 50 * 1024 * 1024;

/** Knows how safe the stored files are, for screens that tell the user. */
@Injectable({ providedIn: 'root' })
export class CoreStorageSpaceProvider {
  readonly state = new BehaviorSubject<CoreStorageSpace>({ isLow: false });

  private readonly file = inject(CoreFileProvider);
  private readonly zone = inject(NgZone);
  private sinceLook = LOOK_EVERY;

  /** The pool has stored this many bytes. With the first of them it matters that the browser keeps them. */
  filesStored(size: number): void {
    this.sinceLook += size;
    if (this.sinceLook >= LOOK_EVERY) {
      this.sinceLook = 0;
      void this.update();
    }
  }

  async update(): Promise<CoreStorageSpace> {
    const [isKept, free] = await Promise.all([
      // Browsers decide by themselves or ask the user; once they have agreed, they don't ask again.
      isDevice() ? true : (globalThis.navigator?.storage?.persist?.().catch(() => false) ?? false),
      this.file.getFreeSpace().catch(() => undefined),
    ]);
    const state = { isKept, free, isLow: free !== undefined && free < LOW };
    this.zone.run(() => this.state.next(state));

    return state;
  }
}

import { DestroyRef, inject } from '@angular/core';

/** How long the user changes nothing more before what is stored is renewed, in milliseconds. */
const DELAY = 5000;

/**
 * Renews what is stored of settings that are saved one by one: once after several changes, and at once when the page
 * closes. Made where `inject` can be called.
 */
export class AddonMessageOutputLaterUpdate {
  private timer?: ReturnType<typeof setTimeout>;
  private isClosed = false;

  /** @param update Its failures are of no interest: the page shows the changes already. */
  constructor(private readonly update: () => Promise<unknown>) {
    inject(DestroyRef).onDestroy(() => {
      this.isClosed = true;
      if (this.timer) {
        this.run();
      }
    });
  }

  get isWaiting(): boolean {
    return !!this.timer;
  }

  /** A change was saved, perhaps after the page was left. */
  start(): void {
    clearTimeout(this.timer);
    if (this.isClosed) {
      this.run();
    } else {
      this.timer = setTimeout(() => this.run(), DELAY);
    }
  }

  private run(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.update().catch(() => undefined);
  }
}

import { DestroyRef, inject } from '@angular/core';

import { CoreLoader, type CoreLoaderOptions } from '@providers/loader/loader';

/** How long the user changes nothing more before what is stored is renewed, in milliseconds. */
const DELAY = 5000;
/** What pages are saving that may be closed by now. Until it is done the site gives what was chosen before. */
const savings = new Set<Promise<unknown>>();

/**
 * Loads settings that are saved one by one, as the user changes them. What is stored is renewed once after several
 * changes, and at once when the page closes.
 */
export class AddonMessageOutputSettingsLoader<T> extends CoreLoader<T> {
  private saving = 0;
  private timer?: ReturnType<typeof setTimeout>;

  constructor(options: Omit<CoreLoaderOptions<T>, 'isEdited'>) {
    super({
      ...options,
      fetch: async (load) => {
        await Promise.allSettled(savings);

        return options.fetch(load);
      },
      isEdited: () => !!this.saving || !!this.timer,
    });
    inject(DestroyRef).onDestroy(() => this.timer && this.renew());
  }

  /** @returns Whether it is saved. The user has been told of a failure; the page puts its switch back. */
  async save(work: () => Promise<unknown>): Promise<boolean> {
    let isSaved = true;
    this.saving++;
    const saving = work();
    savings.add(saving);
    try {
      await saving;
    } catch (error) {
      isSaved = false;
      this.domUtils.showErrorModal(error);
    } finally {
      savings.delete(saving);
    }
    await this.invalidate();
    this.saving--;
    this.changeAnswer(() => undefined);
    clearTimeout(this.timer);
    // After a failure nobody knows what the site holds: it may have saved the change before the connection was lost.
    this.timer = setTimeout(() => this.renew(), isSaved && !this.destroyed ? DELAY : 0);

    return isSaved;
  }

  private renew(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (this.destroyed) {
      this.options.fetch(this.prepareLoad({}, false)).catch(() => undefined);
    } else {
      void this.reload();
    }
  }
}

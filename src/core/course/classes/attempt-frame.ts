import { DestroyRef, inject } from '@angular/core';

import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CoreAppProvider } from '@providers/app';
import { CoreSyncProvider } from '@providers/sync';

/**
 * What a page needs on which an attempt is made: nothing sends the attempt's stored answers behind its back, what the user
 * does happens one after the other, and a phone has room for the questions.
 */
export class CoreCourseAttemptFrame {
  private readonly app = inject(CoreAppProvider);
  private readonly sync = inject(CoreSyncProvider);
  private readonly tabs = inject(CoreMainTabsComponent, { optional: true });
  /** Another page of the same activity may be open above this one. */
  private readonly operation = `player-${crypto.randomUUID()}`;
  private lastWork: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly component: string,
    private readonly activityId: number,
    private readonly siteId: string,
  ) {
    this.sync.blockOperation(component, activityId, this.operation, siteId);
    inject(DestroyRef).onDestroy(() => this.allowSync());
  }

  /** The page comes: on a phone the bar of the main menu makes room for it. */
  hideMainMenu(): void {
    this.tabs?.changeVisibility(this.app.isWide());
  }

  showMainMenu(): void {
    this.tabs?.changeVisibility(true);
  }

  /** Runs this after everything that was asked for before: what is being sent must not change meanwhile. */
  runInOrder<T>(work: () => Promise<T>): Promise<T> {
    const result = this.lastWork.then(work);
    this.lastWork = result.catch(() => undefined);

    return result;
  }

  /** Resolves when nothing that was asked for so far is under way any more. */
  async settled(): Promise<void> {
    await this.lastWork;
  }

  /** The attempt is over for the user, so what waits may be sent. */
  allowSync(): void {
    this.sync.unblockOperation(this.component, this.activityId, this.operation, this.siteId);
  }
}

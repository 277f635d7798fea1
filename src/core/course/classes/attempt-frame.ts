import { DestroyRef, inject } from '@angular/core';
import { Observable } from 'rxjs';

import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineEvents } from '@providers/offline/events';
import { CoreSyncProvider } from '@providers/sync';

/**
 * What the page of an attempt needs: the stored answers aren't sent behind its back, what the user does is carried out
 * in order, and on a phone the main menu makes room for the questions.
 */
export class CoreCourseAttemptFrame {
  /**
   * Emits when the user comes to the page, from another one or another tab, where the attempt may have gone on: with the
   * `readings` of `CoreOfflineChange`.
   */
  readonly returns = new Observable<Promise<unknown>[]>((observer) => {
    const changes = this.visibility.changes.subscribe((isShown) => isShown && observer.next([]));
    const tabs = this.events.on(
      CoreOfflineEvents.CHANGED,
      ({ component, readings = [] }) => component || observer.next(readings),
      this.siteId,
    );

    return () => {
      changes.unsubscribe();
      tabs.off();
    };
  });

  private readonly app = inject(CoreAppProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly sync = inject(CoreSyncProvider);
  private readonly tabs = inject(CoreMainTabsComponent, { optional: true });
  private readonly visibility = inject(CorePageVisibility);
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

  /** Hides the bar of the main menu on a phone, to make room for the page. */
  hideMainMenu(): void {
    this.tabs?.changeVisibility(this.app.isWide());
  }

  showMainMenu(): void {
    this.tabs?.changeVisibility(true);
  }

  /** Runs a piece of work when everything before it has ended, so that nothing changes while it is being sent. */
  runInOrder<T>(work: () => Promise<T>): Promise<T> {
    const result = this.lastWork.then(work);
    this.lastWork = result.catch(() => undefined);

    return result;
  }

  /** Resolves when all work so far has ended. */
  async waitForWork(): Promise<void> {
    await this.lastWork;
  }

  /** Lets the stored answers be sent, because the user has ended the attempt. */
  allowSync(): void {
    this.sync.unblockOperation(this.component, this.activityId, this.operation, this.siteId);
  }
}

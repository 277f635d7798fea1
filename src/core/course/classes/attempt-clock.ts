import { DestroyRef, NgZone, inject } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/**
 * Knows when an attempt with a time limit ends, such as one at a quiz or a lesson. The end can change, because a
 * teacher may grant more time.
 */
export class CoreCourseAttemptClock {
  /** The end that the page shows, in seconds; nothing while the time left isn't shown. */
  endTime?: number;
  /** The end of the attempt, in seconds; 0 when there is none. */
  end = 0;

  private isStopped = false;
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly zone = inject(NgZone);
  private readonly timer = this.zone.runOutsideAngular(() => setInterval(() => this.tick(), 1000));

  /**
   * @param isShown Whether the page shows the time left. That can change while it runs.
   * @param timeUp Called every second once the time is up, until the clock is stopped or the site grants more time.
   */
  constructor(
    private readonly isShown: (end: number, now: number) => boolean,
    private readonly timeUp: () => void,
    private readonly site = inject(CoreSitesProvider).getCurrentSite(),
  ) {
    inject(DestroyRef).onDestroy(() => this.stop());
  }

  /** What time it is at the site, in milliseconds. */
  now(): number {
    return this.time.now(this.site);
  }

  /**
   * Tells the clock that something was done in the attempt at this time, in milliseconds, so that its time can't run a
   * second time.
   */
  ensureNotBefore(time: number): void {
    this.site?.clock.ensureNotBefore(time);
  }

  /**
   * Takes over the end of the attempt from an answer of the site. `timenow` is the site's time, in milliseconds. It is
   * missing in a stored answer, whose end doesn't replace a newer one. `endtime` is in seconds.
   */
  updateEnd({ timenow, endtime }: { timenow?: number; endtime: number }): void {
    this.end = timenow ? endtime : this.end || endtime;
    this.tick();
  }

  stop(): void {
    this.isStopped = true;
    clearInterval(this.timer);
  }

  private tick(): void {
    if (this.isStopped) {
      return;
    }
    const now = this.now() / 1000;
    const endTime = this.end && this.isShown(this.end, now) ? this.end : undefined;
    if (endTime !== this.endTime) {
      this.zone.run(() => (this.endTime = endTime));
    }
    if (this.end && now >= this.end) {
      this.zone.run(() => this.timeUp());
    }
  }
}

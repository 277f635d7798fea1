import { DestroyRef, NgZone, inject } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/**
 * Knows when an attempt ends: at a quiz, a lesson or whatever else has a time limit. That may change, since a teacher may
 * have granted more time.
 */
export class CoreCourseAttemptClock {
  /** In seconds; nothing while the time left isn't to be shown. */
  endTime?: number;
  /** Of the attempt, in seconds; 0 for none. */
  end = 0;

  private isStopped = false;
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly zone = inject(NgZone);
  private readonly timer = this.zone.runOutsideAngular(() => setInterval(() => this.tick(), 1000));

  /**
   * @param isShown Whether the time left is to be shown, which can change as it runs.
   * @param timeUp Called again and again until the clock is stopped or the site grants more time.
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

  /** Something was done in the attempt at this time, in milliseconds: its time doesn't run again. */
  notBefore(time: number): void {
    this.site?.clock.notBefore(time);
  }

  /**
   * @param progress What an answer of the site tells: its time in milliseconds, missing in one that was stored, and the end
   * in seconds.
   */
  take({ timenow, endtime }: { timenow?: number; endtime: number }): void {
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

import { DestroyRef, NgZone, inject } from '@angular/core';

/** In milliseconds: two clocks of a device never run quite alike. */
const TOLERANCE = 1000;

/**
 * Knows when an attempt ends: at a quiz, a lesson or whatever else has a time limit. The site's clock counts, which comes with each of its answers: that of the device may be an
 * hour wrong, and a teacher may have granted more time.
 */
export class CoreCourseAttemptClock {
  /** In seconds on the clock of the device; nothing while the time left isn't to be shown. */
  endTime?: number;
  /** Of the attempt, in seconds on the site's clock; 0 for none. */
  end = 0;

  /** How far the device's clock is ahead of the site's, in milliseconds. */
  private error = 0;
  /** Until the site's clock has been heard nobody knows whether the time is up. */
  private isKnown = false;
  /** Changes when somebody sets the device's clock, and while the device sleeps. */
  private setting = 0;
  private isStopped = false;
  private readonly zone = inject(NgZone);
  private readonly timer = this.zone.runOutsideAngular(() => setInterval(() => this.tick(), 1000));

  /**
   * @param isShown Whether the time left is to be shown, which can change as it runs.
   * @param timeUp Called again and again until the clock is stopped or the site grants more time.
   */
  constructor(
    private readonly isShown: (end: number, now: number) => boolean,
    private readonly timeUp: () => void,
  ) {
    inject(DestroyRef).onDestroy(() => this.stop());
  }

  /** What time it is at the site, in milliseconds. */
  now(): number {
    return Date.now() - this.error;
  }

  /** @param progress What an answer of the site tells: its time in milliseconds, and the end in seconds. */
  take({ timenow, endtime }: { timenow?: number; endtime: number }): void {
    if (timenow) {
      const error = Date.now() - timenow;
      const setting = Date.now() - performance.now();
      const isSame = this.isKnown && Math.abs(setting - this.setting) < TOLERANCE;
      // An answer that was long on its way makes it look larger than it is, and the time left with it.
      this.error = isSame ? Math.min(error, this.error) : error;
      this.setting = setting;
      this.isKnown = true;
      this.end = endtime;
    } else {
      this.end ||= endtime;
    }
    this.tick();
  }

  stop(): void {
    this.isStopped = true;
    clearInterval(this.timer);
  }

  private tick(): void {
    if (!this.isKnown || this.isStopped) {
      return;
    }
    const now = this.now() / 1000;
    const endTime = this.end && this.isShown(this.end, now) ? this.end + Math.round(this.error / 1000) : undefined;
    if (endTime !== this.endTime) {
      this.zone.run(() => (this.endTime = endTime));
    }
    if (this.end && now >= this.end) {
      this.zone.run(() => this.timeUp());
    }
  }
}

import { DestroyRef, NgZone, inject } from '@angular/core';

import { CoreSite } from '@classes/site';

import { CorePageVisibility } from '../nav/page-view';
import { CoreSitesProvider } from '../sites';
import { CoreTimeUtilsProvider } from '../utils/time';

/** When the user comes back to a screen whose content is older than this, it is read again. In milliseconds. */
const OLD = CoreSite.FREQUENCY_ALWAYS;
/** How far the device's idea of the site's time may be off, in milliseconds. */
const TOLERANCE = 1000;

/**
 * Tells a screen when its content may be out of date though nobody has changed anything: because of its age, a time
 * limit or a new day. Some screens stay open for days.
 */
export class CoreAging {
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly zone = inject(NgZone);
  /** When the content was read, by the site's clock; 0 before that. */
  private readAt = 0;
  private times: number[] = [];
  private timer?: ReturnType<typeof setTimeout>;

  /**
   * @param grownOld Called when the content should be read again; with `true` when the site may say something else from
   * now on.
   */
  constructor(
    private readonly grownOld: (isNewHour: boolean) => void,
    private readonly site = inject(CoreSitesProvider).getCurrentSite(),
  ) {
    const comeBack = (): void => this.checkAge();
    globalThis.document?.addEventListener('visibilitychange', comeBack);

    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.timer);
      globalThis.document?.removeEventListener('visibilitychange', comeBack);
    });
  }

  /** Called when the site is asked for the content. */
  markAsRead(): void {
    this.readAt = this.time.now(this.site);
  }

  /** @param times Times of the site, in seconds, at which it may show something else. */
  setTimes(times: (number | null | undefined)[]): void {
    this.times = times.map((time) => (time ?? 0) * 1000);
    this.startTimer();
  }

  /** Waits for the next of these times, or for the end of the day, because "today" means another day then. */
  private startTimer(): void {
    const now = this.time.now(this.site);
    const day = new Date(now);
    const tomorrow = new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime();
    const next = Math.min(tomorrow, ...this.times.filter((time) => time > now));
    clearTimeout(this.timer);
    this.timer = this.zone.runOutsideAngular(() =>
      setTimeout(
        () => {
          this.startTimer();
          this.zone.run(() => this.grownOld(next !== tomorrow));
        },
        next - now + TOLERANCE,
      ),
    );
  }

  /** Called when the user comes back from another page or another application. */
  checkAge(): void {
    if (!this.readAt || globalThis.document?.hidden || this.page?.isShown === false) {
      return;
    }
    const now = this.time.now(this.site);
    if (now - this.readAt > OLD || new Date(now).toDateString() !== new Date(this.readAt).toDateString()) {
      this.grownOld(false);
    }
  }
}

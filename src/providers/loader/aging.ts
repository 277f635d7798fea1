import { DestroyRef, NgZone, inject } from '@angular/core';

import { CoreSite } from '@classes/site';

import { CorePageVisibility } from '../nav/page-view';
import { CoreSitesProvider } from '../sites';
import { CoreTimeUtilsProvider } from '../utils/time';

/** What was read so long ago is read again when the user comes back to it, in milliseconds. */
const OLD = CoreSite.FREQUENCY_USUALLY;
/** By how much the site's clock may be behind what the device knows of it, in milliseconds. */
const TOLERANCE = 1000;

/** Knows when what a screen shows grows old though nobody has changed anything: some screens stay open for days. */
export class CoreAging {
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly zone = inject(NgZone);
  /** On the site's clock; 0 before anything was read. */
  private readAt = 0;
  private times: number[] = [];
  private timer?: ReturnType<typeof setTimeout>;

  /** @param grownOld Told with `true` when the site may say something else from this moment on. */
  constructor(
    private readonly grownOld: (isNewHour: boolean) => void,
    private readonly site = inject(CoreSitesProvider).getCurrentSite(),
  ) {
    const comeBack = (): void => this.comeBack();
    globalThis.document?.addEventListener('visibilitychange', comeBack);

    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.timer);
      globalThis.document?.removeEventListener('visibilitychange', comeBack);
    });
  }

  /** The site has been asked. */
  renew(): void {
    this.readAt = this.time.now(this.site);
  }

  /** @param times Of the site, in seconds, at which something else may be shown. */
  await(times: (number | null | undefined)[]): void {
    this.times = times.map((time) => (time ?? 0) * 1000);
    this.wait();
  }

  /** Until the next of these times, or until the day ends: "today" is another one then. */
  private wait(): void {
    const now = this.time.now(this.site);
    const day = new Date(now);
    const tomorrow = new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime();
    const next = Math.min(tomorrow, ...this.times.filter((time) => time > now));
    clearTimeout(this.timer);
    this.timer = this.zone.runOutsideAngular(() =>
      setTimeout(
        () => {
          this.wait();
          this.zone.run(() => this.grownOld(next !== tomorrow));
        },
        next - now + TOLERANCE,
      ),
    );
  }

  /** The user has come back from another page, or from another application. */
  comeBack(): void {
    if (!this.readAt || globalThis.document?.hidden || this.page?.isShown === false) {
      return;
    }
    const now = this.time.now(this.site);
    if (now - this.readAt > OLD || new Date(now).toDateString() !== new Date(this.readAt).toDateString()) {
      this.grownOld(false);
    }
  }
}

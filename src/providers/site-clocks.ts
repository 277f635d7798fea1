import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';

import { CoreSiteClock } from '@classes/site-clock';

/** In milliseconds. Smaller differences are not worth storing. */
const NOTICEABLE = 1000;

/** The clocks of all sites, which accounts on the same site share. `CoreSite.now` and `CoreTimeUtilsProvider` tell the time. */
@Injectable({ providedIn: 'root' })
export class CoreSiteClocks {
  /** A clock that has been corrected, to be known at the next start. */
  readonly corrections = new Subject<{ siteUrl: string; error: number }>();

  private readonly clocks = new Map<string, CoreSiteClock>();

  /** @param error As it was stored. What the site has said since then counts more. */
  get(siteUrl: string, error = 0): CoreSiteClock {
    const key = keyOf(siteUrl);
    const clock =
      this.clocks.get(key) ??
      new CoreSiteClock(error, (corrected) => this.corrections.next({ siteUrl: key, error: corrected }));
    this.clocks.set(key, clock);

    return clock;
  }

  /** @param time What an answer of the site says; one of another type says nothing. */
  adjustTo(siteUrl: string, time: unknown, askedAt: number): void {
    if (typeof time !== 'number' || !Number.isFinite(time) || time <= 0) {
      return;
    }
    const clock = this.get(siteUrl);
    const { error } = clock;
    clock.adjustTo(time, askedAt);
    if (Math.abs(clock.error - error) > NOTICEABLE) {
      this.corrections.next({ siteUrl: keyOf(siteUrl), error: clock.error });
    }
  }
}

function keyOf(siteUrl: string): string {
  return siteUrl.replace(/\/+$/, '');
}

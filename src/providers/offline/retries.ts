import { Injectable, NgZone, inject } from '@angular/core';

/** In seconds. Most connections come back soon. */
const PAUSES = [5, 15, 30, 60, 120, 300];

/** When a site is tried by itself that doesn't have everything: soon at first, then more rarely. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineRetries {
  private readonly zone = inject(NgZone);
  private readonly plans = new Map<
    string,
    { failures: number; timer?: ReturnType<typeof setTimeout>; go?: () => void }
  >();

  /** @param hasFailed The next pause will be longer. */
  plan(siteId: string, send: () => Promise<unknown>, hasFailed: boolean): void {
    const plan = this.plans.get(siteId) ?? { failures: 0 };
    this.plans.set(siteId, plan);
    if (plan.timer === undefined) {
      const pause = PAUSES[Math.min(plan.failures, PAUSES.length - 1)] * 1000;
      plan.failures += Number(hasFailed);
      const go = (): void => {
        clearTimeout(plan.timer);
        plan.timer = undefined;
        void this.zone.run(send);
      };
      plan.go = go;
      // Screens have nothing to refresh when a timer goes off.
      this.zone.runOutsideAngular(() => (plan.timer = setTimeout(go, pause)));
    }
  }

  /** The site answers again, so what was planned needn't wait for its time. */
  hurry(siteId: string): void {
    const plan = this.plans.get(siteId);
    if (plan?.timer !== undefined) {
      plan.go!();
    }
  }

  /** @returns Whether a try was planned: the site answers again, so there is no need to wait for it. */
  end(siteId: string): boolean {
    const plan = this.plans.get(siteId);
    clearTimeout(plan?.timer);
    this.plans.delete(siteId);

    return plan?.timer !== undefined;
  }
}

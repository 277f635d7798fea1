import { Injectable, NgZone, inject } from '@angular/core';

/** In seconds. Most connections come back soon. */
const PAUSES = [5, 15, 30, 60, 120, 300];

/**
 * When sending is tried again by itself: soon at first, then more rarely. A site has a plan for everything that waits,
 * and a piece of work that doesn't get through to a site has one of its own. The id of such a plan begins with the id of
 * the site.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineRetries {
  private readonly zone = inject(NgZone);
  private readonly plans = new Map<
    string,
    { failures: number; timer?: ReturnType<typeof setTimeout>; pause?: number; go?: () => void }
  >();

  /** @param hasFailed The next pause will be longer. */
  plan(id: string, send: () => Promise<unknown>, hasFailed: boolean): void {
    const plan = this.plans.get(id) ?? { failures: 0 };
    this.plans.set(id, plan);
    if (plan.timer === undefined) {
      const pause = (plan.pause = PAUSES[Math.min(plan.failures, PAUSES.length - 1)] * 1000);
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

  isPlanned(id: string): boolean {
    return this.plans.get(id)?.timer !== undefined;
  }

  /** Ends the pauses of all plans whose ids begin so. The next ones will be longer all the same. */
  skipPauses(start: string): void {
    for (const [id, plan] of this.plans) {
      if (id.startsWith(start)) {
        clearTimeout(plan.timer);
        plan.timer = undefined;
      }
    }
  }

  /**
   * The site answers again, so what was planned needn't wait for its time.
   *
   * @param isSoon It has taken something else, which says less: the first pause begins anew.
   */
  hurry(siteId: string, isSoon = false): void {
    const plan = this.plans.get(siteId);
    const [shortest] = PAUSES.map((seconds) => seconds * 1000);
    if (plan?.timer === undefined) {
      return;
    }
    if (!isSoon) {
      plan.go!();
    } else if (plan.pause! > shortest) {
      clearTimeout(plan.timer);
      Object.assign(plan, { failures: 0, pause: shortest });
      this.zone.runOutsideAngular(() => (plan.timer = setTimeout(plan.go!, shortest)));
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

import { Injectable, NgZone, inject } from '@angular/core';

/** Something that the user can go back from, such as a pushed page, an open modal or another tab. */
export interface CoreHistoryStep {
  /** Removes the step, because what it stood for is gone. */
  remove(): void;
}

interface Step {
  undo(): Promise<boolean> | boolean;
  place?: HTMLElement;
  /** The step ends a dialog that blocks going back. */
  isWayOut?: boolean;
  /** The step is being undone. That can take long, because a page may ask the user first. */
  isBeingUndone?: boolean;
}

/**
 * Ties the browser's history to the application's own: one entry for each step, so that the back button of the browser,
 * of the mouse and of the device undo the latest one.
 */
@Injectable({ providedIn: 'root' })
export class CoreHistoryProvider {
  private steps: Step[] = [];
  /**
   * How many entries the browser's history has after the first one: at least one for each step. It follows `steps` with
   * a delay.
   */
  private depth = 0;
  /** How many entries the browser still has ahead, because the user went back from them. */
  private forwardEntries = 0;
  private blocked = 0;
  private queue: Promise<unknown> = Promise.resolve();
  private onTravelled?: () => void;

  constructor() {
    const zone = inject(NgZone);
    document.addEventListener('backbutton', () => zone.run(() => void this.back()));
    // On Android, listening to the button disables its normal effect, which has to be restored.
    this.enqueue(() => this.synchronise());
    const stale = Number(history.state?.coreStep) || 0;
    if (stale) {
      // After a reload of the page the steps of those entries no longer exist.
      this.enqueue(() => this.travel(-stale));
    } else {
      history.replaceState({ coreStep: 0 }, '');
    }

    addEventListener('popstate', (event) => {
      if (this.onTravelled) {
        this.onTravelled();
        this.onTravelled = undefined;
      } else {
        void this.userWentTo(Number(event.state?.coreStep) || 0);
      }
    });
  }

  get length(): number {
    return this.steps.length;
  }

  /**
   * @param place Where on the screen the step was taken.
   * @param isWayOut The user can go back from it while going back is blocked.
   */
  add(undo: Step['undo'], place?: HTMLElement, isWayOut?: boolean): CoreHistoryStep {
    const step: Step = { undo, place, isWayOut };
    this.steps.push(step);
    this.enqueue(() => this.synchronise());

    return { remove: () => this.remove(step) };
  }

  /** Moves the steps inside an element to the end, because the element has come back to the screen. */
  moveToEnd(element: HTMLElement): void {
    const inside = this.steps.filter(({ place }) => place && element.contains(place));
    this.steps = [...this.steps.filter((step) => !inside.includes(step)), ...inside];
  }

  /** Makes going back do nothing until the returned function is called, because the application is busy. */
  block(): () => void {
    this.blocked++;
    this.enqueue(() => this.synchronise());

    return () => {
      this.blocked--;
      this.enqueue(() => this.synchronise());
    };
  }

  /** Does what the browser's back button does. */
  async back(): Promise<void> {
    await this.undoLast();
  }

  private async synchronise(): Promise<void> {
    // When the history has no entry of ours, going back leaves the application.
    const wanted = Math.max(this.steps.length, this.blocked ? 1 : 0);
    navigator.app?.overrideBackbutton(wanted > 0);

    if (this.depth < wanted && this.forwardEntries) {
      // Uses the entries that the browser still has ahead, so that the history doesn't keep growing.
      const by = Math.min(this.forwardEntries, wanted - this.depth);
      this.depth += by;
      this.forwardEntries = 0;
      await this.travel(by);
    }
    while (this.depth < wanted) {
      history.pushState({ coreStep: ++this.depth }, '');
      this.forwardEntries = 0;
    }
    // Going back in the browser's history takes a moment, and whatever the user does meanwhile is ignored. So entries
    // without a step are kept for later steps. They are only removed when no step is left, because going back must then
    // leave the application.
    if (this.depth && !wanted) {
      const by = -this.depth;
      this.depth = this.forwardEntries = 0;
      await this.travel(by);
    }
  }

  /**
   * Undoes the steps that the user went back from in the browser. A page may ask the user first. The queue doesn't wait
   * for that answer, because the question is a step of its own, from which the user can go back as well.
   */
  private async userWentTo(depth: number): Promise<void> {
    const count = this.depth - depth;
    this.forwardEntries = Math.max(0, this.forwardEntries + count);
    this.depth = depth;

    for (let undone = 0; undone < count && (await this.undoLast()); undone++) {
      // Undoes one step after the other until one refuses.
    }
    this.enqueue(() => this.synchronise());
  }

  private async undoLast(): Promise<boolean> {
    const step = [...this.steps]
      .reverse()
      .find(({ isBeingUndone, isWayOut }) => !isBeingUndone && (isWayOut || !this.blocked));
    if (!step) {
      return false;
    }
    step.isBeingUndone = true;
    try {
      if (!(await step.undo())) {
        // The dialog may have been closing already, by the escape key or by itself. Then the user means the step before
        // it.
        return !this.steps.includes(step) && (await this.undoLast());
      }
      this.remove(step);

      return true;
    } finally {
      step.isBeingUndone = false;
    }
  }

  private remove(step: Step): void {
    const index = this.steps.indexOf(step);
    if (index >= 0) {
      this.steps.splice(index, 1);
      this.enqueue(() => this.synchronise());
    }
  }

  private travel(by: number): Promise<void> {
    return new Promise((resolve) => {
      this.onTravelled = resolve;
      history.go(by);
      // The browser sends no event when it has no such entry.
      setTimeout(() => {
        if (this.onTravelled === resolve) {
          this.onTravelled = undefined;
          resolve();
        }
      }, 500);
    });
  }

  private enqueue(work: () => Promise<void>): void {
    this.queue = this.queue.then(work, work);
  }
}

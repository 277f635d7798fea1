import { Injectable, NgZone, inject } from '@angular/core';

/** Something that the user can go back from: a pushed page, an open modal, another tab. */
export interface CoreHistoryStep {
  /** Forgets the step, because what it stood for is gone. */
  remove(): void;
}

interface Step {
  undo(): Promise<boolean> | boolean;
  place?: HTMLElement;
  /** Leads out of what covers the screen. */
  isWayOut?: boolean;
  /** The user is on the way back from it, which takes as long as a page needs to ask. */
  leaving?: boolean;
}

/**
 * Ties the browser's history to the application's own: one entry for each step, so that the back button of the browser,
 * of the mouse and of the device undo the latest one.
 */
@Injectable({ providedIn: 'root' })
export class CoreHistoryProvider {
  private steps: Step[] = [];
  /** Entries that the browser holds beyond the first: at least one for each step. It follows `steps` with a delay. */
  private depth = 0;
  /** Entries that the user has just gone back from, and that the browser still holds. */
  private ahead = 0;
  private blocked = 0;
  private queue: Promise<unknown> = Promise.resolve();
  private travelled?: () => void;

  constructor() {
    const zone = inject(NgZone);
    document.addEventListener('backbutton', () => zone.run(() => void this.back()));
    // Listening has taken Android's button from the system.
    this.enqueue(() => this.synchronise());
    const stale = Number(history.state?.coreStep) || 0;
    if (stale) {
      // The page was reloaded: what those entries stood for is no longer there.
      this.enqueue(() => this.travel(-stale));
    } else {
      history.replaceState({ coreStep: 0 }, '');
    }

    addEventListener('popstate', (event) => {
      if (this.travelled) {
        this.travelled();
        this.travelled = undefined;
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

  /** Puts the steps that were taken inside an element last, because it has come back to the screen. */
  raise(element: HTMLElement): void {
    const inside = this.steps.filter(({ place }) => place && element.contains(place));
    this.steps = [...this.steps.filter((step) => !inside.includes(step)), ...inside];
  }

  /** Until the returned operation is called, going back does nothing: the application is busy. */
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
    // Without an entry of its own, going back leaves the application.
    const wanted = Math.max(this.steps.length, this.blocked ? 1 : 0);
    navigator.app?.overrideBackbutton(wanted > 0);

    if (this.depth < wanted && this.ahead) {
      // Back to the entries that are still there, so that no new ones pile up.
      const by = Math.min(this.ahead, wanted - this.depth);
      this.depth += by;
      this.ahead = 0;
      await this.travel(by);
    }
    while (this.depth < wanted) {
      history.pushState({ coreStep: ++this.depth }, '');
      this.ahead = 0;
    }
    // The browser needs a moment for a way back, and whoever goes back or reloads meanwhile is ignored. So entries that
    // stand for nothing any more stay for the next steps, until the next way back would leave the application.
    if (this.depth && !wanted) {
      const by = -this.depth;
      this.depth = this.ahead = 0;
      await this.travel(by);
    }
  }

  /**
   * A page may ask before it lets the user go. The queue doesn't wait for the answer: the question is a step of its own,
   * from which the user can go back as well.
   */
  private async userWentTo(depth: number): Promise<void> {
    const count = this.depth - depth;
    this.ahead = Math.max(0, this.ahead + count);
    this.depth = depth;

    for (let undone = 0; undone < count && (await this.undoLast()); undone++) {
      // One step after the other, until one refuses.
    }
    this.enqueue(() => this.synchronise());
  }

  private async undoLast(): Promise<boolean> {
    const step = [...this.steps].reverse().find(({ leaving, isWayOut }) => !leaving && (isWayOut || !this.blocked));
    if (!step) {
      return false;
    }
    step.leaving = true;
    try {
      if (!(await step.undo())) {
        // A dialog may have been closing already, by the escape key or by itself: the user means what was before it.
        return !this.steps.includes(step) && (await this.undoLast());
      }
      this.remove(step);

      return true;
    } finally {
      step.leaving = false;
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
      this.travelled = resolve;
      history.go(by);
      // The browser stays silent when it has no such entry.
      setTimeout(() => {
        if (this.travelled === resolve) {
          this.travelled = undefined;
          resolve();
        }
      }, 500);
    });
  }

  private enqueue(work: () => Promise<void>): void {
    this.queue = this.queue.then(work, work);
  }
}

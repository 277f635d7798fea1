import { Injectable } from '@angular/core';

/** Something that the user can go back from: a pushed page, an open modal, another tab. */
export interface CoreHistoryStep {
  /** Forgets the step, because what it stood for is gone. */
  remove(): void;
}

interface Step {
  undo(): Promise<boolean> | boolean;
}

/**
 * Ties the browser's history to the application's own: one entry for each step, so that the back button of the browser,
 * of the mouse and of the device undo the latest one.
 */
@Injectable({ providedIn: 'root' })
export class CoreHistoryProvider {
  private readonly steps: Step[] = [];
  /** Entries that the browser holds beyond the first; it follows `steps` with a delay. */
  private depth = 0;
  private queue: Promise<unknown> = Promise.resolve();
  private travelled?: () => void;

  constructor() {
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
        this.enqueue(() => this.userWentTo(Number(event.state?.coreStep) || 0));
      }
    });
  }

  get length(): number {
    return this.steps.length;
  }

  add(undo: Step['undo']): CoreHistoryStep {
    const step: Step = { undo };
    this.steps.push(step);
    this.enqueue(() => this.synchronise());

    return {
      remove: () => {
        const index = this.steps.indexOf(step);
        if (index >= 0) {
          this.steps.splice(index, 1);
          this.enqueue(() => this.synchronise());
        }
      },
    };
  }

  /** Does what the browser's back button does. */
  async back(): Promise<void> {
    await this.undoLast();
  }

  private async synchronise(): Promise<void> {
    while (this.depth < this.steps.length) {
      history.pushState({ coreStep: ++this.depth }, '');
    }
    if (this.depth > this.steps.length) {
      await this.travel(this.steps.length - this.depth);
      this.depth = this.steps.length;
    }
  }

  private async userWentTo(depth: number): Promise<void> {
    const wanted = Math.min(depth, this.depth);
    this.depth = depth;

    while (this.steps.length > wanted && (await this.undoLast())) {
      // One step after the other, until one refuses.
    }

    if (this.depth < this.steps.length) {
      // Refused: go forward again to the entry that is still there, so that no new one piles up.
      await this.travel(this.steps.length - this.depth);
      this.depth = this.steps.length;
    } else {
      await this.synchronise();
    }
  }

  private async undoLast(): Promise<boolean> {
    const step = this.steps[this.steps.length - 1];
    if (!step || !(await step.undo())) {
      return false;
    }
    const index = this.steps.indexOf(step);
    if (index >= 0) {
      this.steps.splice(index, 1);
      this.enqueue(() => this.synchronise());
    }

    return true;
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

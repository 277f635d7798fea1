import { Injectable } from '@angular/core';

/** Something that the user can go back from: a pushed page, an open modal, another tab. */
export interface CoreHistoryStep {
  /** Forgets the step, because what it stood for is gone. */
  remove(): void;
}

interface Step {
  undo(): Promise<boolean> | boolean;
  place?: HTMLElement;
}

/**
 * Ties the browser's history to the application's own: one entry for each step, so that the back button of the browser,
 * of the mouse and of the device undo the latest one.
 */
@Injectable({ providedIn: 'root' })
export class CoreHistoryProvider {
  private steps: Step[] = [];
  /** The last entry of ours that the browser knows, also when the user has gone back from it. */
  private last = 0;
  private queue: Promise<unknown> = Promise.resolve();
  private travelled?: () => void;

  constructor() {
    const stale = this.depth;
    if (stale) {
      // The page was reloaded: what those entries stood for is no longer there.
      this.enqueue(() => this.travel(-stale));
    } else {
      history.replaceState({ coreStep: 0 }, '');
    }

    addEventListener('popstate', () => {
      if (this.travelled) {
        this.travelled();
        this.travelled = undefined;
      } else if (closeDialog()) {
        this.enqueue(() => this.returnToLast());
      } else {
        this.enqueue(() => this.userWentBack());
      }
    });
  }

  get length(): number {
    return this.steps.length;
  }

  /** @param place Where on the screen the step was taken. */
  add(undo: Step['undo'], place?: HTMLElement): CoreHistoryStep {
    const step: Step = { undo, place };
    this.steps.push(step);
    this.enqueue(() => this.synchronise());

    return { remove: () => this.remove(step) };
  }

  /** Puts the steps that were taken inside an element last, because it has come back to the screen. */
  raise(element: HTMLElement): void {
    const inside = this.steps.filter(({ place }) => place && element.contains(place));
    this.steps = [...this.steps.filter((step) => !inside.includes(step)), ...inside];
  }

  /** Does what the browser's back button does. */
  async back(): Promise<void> {
    await this.undoLast();
  }

  /** The browser's entry on which the user stands. */
  private get depth(): number {
    return Number(history.state?.coreStep) || 0;
  }

  private remove(step: Step): void {
    const index = this.steps.indexOf(step);
    if (index >= 0) {
      this.steps.splice(index, 1);
      this.enqueue(() => this.synchronise());
    }
  }

  private async synchronise(): Promise<void> {
    if (this.depth > this.steps.length) {
      await this.travel(this.steps.length - this.depth);
    }
    while (this.depth < this.steps.length) {
      this.last = this.depth + 1;
      history.pushState({ coreStep: this.last }, '');
    }
  }

  private async userWentBack(): Promise<void> {
    while (this.steps.length > this.depth && (await this.undoLast())) {
      // One step after the other, until one refuses.
    }
    await this.returnToLast();
  }

  /** Goes forward again to the entries of steps that are still there, so that no new ones pile up. */
  private async returnToLast(): Promise<void> {
    const missing = Math.min(this.steps.length, this.last) - this.depth;
    if (missing > 0) {
      await this.travel(missing);
    }
    await this.synchronise();
  }

  private async undoLast(): Promise<boolean> {
    const step = this.steps[this.steps.length - 1];
    if (!step || !(await step.undo())) {
      return false;
    }
    this.remove(step);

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

/** Going back answers an open question with no, and waits for what covers the screen for a moment. */
function closeDialog(): boolean {
  const dialogs = document.querySelectorAll<HTMLIonAlertElement | HTMLIonActionSheetElement | HTMLIonLoadingElement>(
    'ion-alert:not(.overlay-hidden), ion-action-sheet:not(.overlay-hidden), ion-loading:not(.overlay-hidden)',
  );
  const dialog = dialogs[dialogs.length - 1];
  if (dialog && dialog.tagName !== 'ION-LOADING') {
    void dialog.dismiss(undefined, 'cancel');
  }

  return !!dialog;
}

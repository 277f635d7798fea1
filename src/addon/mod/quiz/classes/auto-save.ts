import type { NgZone } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

import type { CoreLoggerProvider } from '@providers/logger';
import type { CoreNavigatorProvider } from '@providers/nav/navigator';
import { isCovered } from '@providers/nav/screen-lock';

import type { AddonModQuizRecord } from '../server';

/** What the player lets the auto-save do. */
export interface AddonModQuizAutoSaveActions {
  /** Stores what has changed in these questions on the device, by slot. Answers whether anything has. */
  store(slots: Set<number>): Promise<boolean>;
  /** Sends what the site doesn't have. Answers whether it has everything now. */
  save(): Promise<boolean>;
  /** So close to the end nothing is saved in between any more. */
  isNearlyOver(): boolean;
  /** The user is here again, and may have gone on elsewhere meanwhile. */
  comeBack(): void;
}

/** In milliseconds: how often questions that the user is working on are looked at, and for how long after the last key. */
const CHECK_CHANGES_INTERVAL = 300;
const SETTLING = 700;
const EVENTS = ['input', 'change', 'click', 'keyup'];
const SIGNS = ['keydown', 'pointerdown', 'pointermove'];
/** In milliseconds: nobody goes on with an attempt on another device, and comes back to this one, in less. */
const PAUSE = 30000;
export const QUESTION_ID = 'addon-mod_quiz-question-';

/**
 * Watches the questions on a page: every answer is on the device within a second, and on the site some time after it was
 * given. Only the question that the user works on is looked at.
 */
export class AddonModQuizAutoSave {
  private readonly failed = new BehaviorSubject(false);
  private readonly logger;
  /** Questions that the user has touched, with the time of the last event. */
  private readonly touched = new Map<number, number>();
  private checkChangesInterval?: ReturnType<typeof setInterval>;
  private autoSaveTimeout?: ReturnType<typeof setTimeout>;
  private quiz?: AddonModQuizRecord;
  private popoverShown = false;
  private lastSign = 0;
  private saving = Promise.resolve();
  private hidePopover = (): void => undefined;

  /**
   * @param page The player's own element: another player may be open in the same document.
   * @param buttonSelector The button beside which a failure is told.
   */
  constructor(
    private readonly page: HTMLElement,
    private readonly buttonSelector: string,
    private readonly actions: AddonModQuizAutoSaveActions,
    logger: CoreLoggerProvider,
    private readonly navigator: CoreNavigatorProvider,
    private readonly zone: NgZone,
  ) {
    this.logger = logger.getInstance('AddonModQuizAutoSave');
  }

  /** Whether the last save has failed. */
  onError(): Observable<boolean> {
    return this.failed;
  }

  startCheckChangesProcess(quiz: AddonModQuizRecord): void {
    if (!this.quiz) {
      this.quiz = quiz;
      this.zone.runOutsideAngular(() => {
        EVENTS.forEach((name) => this.page.addEventListener(name, this.touch));
        this.lastSign = performance.now();
        SIGNS.forEach((name) => this.page.addEventListener(name, this.noteSign));
        document.addEventListener('visibilitychange', this.leave);
      });
    }
  }

  /** Schedules nothing more either. */
  stopCheckChangesProcess(): void {
    this.quiz = undefined;
    EVENTS.forEach((name) => this.page.removeEventListener(name, this.touch));
    SIGNS.forEach((name) => this.page.removeEventListener(name, this.noteSign));
    document.removeEventListener('visibilitychange', this.leave);
    clearInterval(this.checkChangesInterval);
    this.checkChangesInterval = undefined;
    this.cancelAutoSave();
  }

  cancelAutoSave(): void {
    clearTimeout(this.autoSaveTimeout);
    this.autoSaveTimeout = undefined;
  }

  setAutoSaveTimer(): void {
    const period = this.quiz?.autosaveperiod;
    if (period && !this.autoSaveTimeout && !this.actions.isNearlyOver()) {
      this.autoSaveTimeout = setTimeout(() => void this.save(), period * 1000);
    }
  }

  showAutoSaveError(event?: Event): void {
    if (this.popoverShown) {
      return;
    }
    this.popoverShown = true;
    const button = this.page.querySelector(this.buttonSelector);
    void this.zone.run(async () => {
      this.hidePopover = () => void this.navigator.closeModal();
      await this.navigator.openPopover(
        'AddonModQuizConnectionErrorComponent',
        {},
        event ?? ({ target: button } as unknown as Event),
      );
      this.popoverShown = false;
      this.hidePopover = () => undefined;
    });
  }

  hideAutoSaveError(): void {
    if (this.failed.value) {
      this.zone.run(() => this.failed.next(false));
    }
    this.hidePopover();
  }

  /** Stores on the device what the user has just done. */
  async checkChanges(): Promise<void> {
    const now = performance.now();
    const slots = new Set(this.touched.keys());
    this.touched.forEach((time, slot) => now - time > SETTLING && this.touched.delete(slot));
    if (!this.touched.size) {
      clearInterval(this.checkChangesInterval);
      this.checkChangesInterval = undefined;
    }
    if (slots.size && (await this.actions.store(slots))) {
      this.setAutoSaveTimer();
    }
  }

  /**
   * A popover takes the focus, and nobody who is typing may lose a word to it. Over a dialog it would take the first tap,
   * and say "Go on" where that says why the user can't. The button is there meanwhile.
   */
  private async tellOnce(): Promise<void> {
    // One dialog may make room for the next, as that of a page that loads does for its error.
    for (let free = 0; free < 2; free = this.isBusy() ? 0 : free + 1) {
      await new Promise((resolve) => setTimeout(resolve, CHECK_CHANGES_INTERVAL / 2));
      if (!this.quiz || !this.failed.value) {
        return;
      }
    }
    this.showAutoSaveError();
  }

  private isBusy(): boolean {
    const focused = document.activeElement;
    const isField = focused?.matches('input, textarea, select, [contenteditable="true"]');

    return (isField && this.page.contains(focused)) || isCovered(this.page) || !!document.querySelector('ion-loading');
  }

  private readonly touch = ({ target }: Event): void => {
    const id = (target as Element).closest?.(`[id^="${QUESTION_ID}"]`)?.id;
    if (id) {
      this.touched.set(Number(id.slice(QUESTION_ID.length)), performance.now());
      this.checkChangesInterval ??= setInterval(() => void this.checkChanges(), CHECK_CHANGES_INTERVAL);
    }
  };

  /** A computer may stay in front while its user writes on a phone. */
  private readonly noteSign = (): void => {
    const now = performance.now();
    if (now - this.lastSign > PAUSE) {
      this.zone.run(() => this.actions.comeBack());
    }
    this.lastSign = now;
  };

  /** A phone may stop the timers of an application that nobody looks at, or end it. */
  private readonly leave = (): void => {
    if (document.hidden) {
      void this.checkChanges().then(() => this.save());
    }
  };

  /** Saves now, because the site can be reached again. What is being sent already needn't go twice. */
  save(): Promise<void> {
    this.saving = this.saving.then(() => this.saveNow());

    return this.saving;
  }

  private async saveNow(): Promise<void> {
    this.cancelAutoSave();
    let isSaved = false;
    try {
      isSaved = await this.actions.save();
    } catch (error) {
      this.logger.warn('Error auto-saving data.', error);
    }
    if (isSaved) {
      this.hideAutoSaveError();
    } else if (this.quiz) {
      if (!this.failed.value) {
        this.zone.run(() => this.failed.next(true));
        void this.zone.runOutsideAngular(() => this.tellOnce());
      }
      this.setAutoSaveTimer();
    }
  }
}

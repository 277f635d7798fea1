import { DestroyRef, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { type CoreWSError, isRefusal } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreAging } from '@providers/loader/aging';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import { type CoreOfflineItem, type CoreOfflineProblem, CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type CoreFormContent, CoreFormRecord, type CoreFormStart, flatten } from './form-record';

/** How long after a key the form stores what was typed, in milliseconds. */
const DRAFT_DELAY = 150;
/** How close the second press of "Save" may follow, by somebody who can't have read yet what the first has led to. */
const DOUBLE_CLICK = 500;
/** How long before the end nothing that was saved is kept back any more, in seconds. */
const LAST_CALL = 120;
/** How long the form waits before it asks again whether the user has more time, in seconds. */
const NEXT_QUESTION = 15;
/** How long the form waits before it tries again to store what the device could not keep, in milliseconds. */
const RETRY_DELAY = 2000;

export interface CoreFormOptions<Work extends object, Answer = any> extends Partial<CoreFormStart<Work>> {
  offline: { inForm(first: Work, about?: unknown, siteId?: string): CoreOfflineFormAccess<any> };
  /** What is wrong with each field: translation keys, or texts for the user. */
  check?(value: Work): Partial<Record<string, string | false>>;
  /**
   * Called once the work is stored, in place of closing the page or dialog. `answer` is missing while the work is still
   * on its way to the site. Afterwards the form goes on with what was saved, unless this closes it or begins something
   * else. `localId` is the id of the offline item, which the site may have by now.
   */
  saved?(answer: Answer | undefined, work: Work, localId: number): unknown;
  /**
   * Used with `saved`: called when the user has given up work that was waiting. Without it the form begins again,
   * empty.
   */
  removed?(): void;
  /**
   * Asked after a refusal and after the end (`until`): whether the site takes this work at all any more. The fields are
   * locked when it doesn't, and when the site refuses to answer even this.
   */
  canStillSave?(asked: { work: Work; siteId: string; preSets: CoreSiteWSPreSets }): Promise<boolean>;
  /** Gives the text for a value that somebody else has chosen meanwhile, where the value isn't a text itself. */
  describe?(path: string, theirs: any): string | undefined;
  /** How long the form stays open while it waits for the site's answer, in milliseconds. */
  patience?: number;
  /** No toast says that the work was saved, because what the page shows next says it. */
  isQuiet?: boolean;
  /**
   * The user is asked before leaving, and then gives up what isn't saved. Otherwise it is kept, and there the next
   * time.
   */
  asksBeforeLeaving?: boolean;
}

/** What a form is doing, and so what may happen next. */
export type CoreFormPhase =
  /** The form has no fields to show: it hasn't begun yet, or has ended. */
  | 'empty'
  /**
   * A newer version of the application has stored something that this one can't read, and the form must not replace it.
   */
  | 'unreadable'
  /** The user can write. */
  | 'editing'
  /** The device stores what was written. If that fails, the user goes on writing. */
  | 'storing'
  /** The work is stored, and the form waits for the site's answer. */
  | 'sending'
  /** The page's own `saved` is running. */
  | 'saved'
  /** The form is done, and its fields stay on the screen until the page closes or begins something else. */
  | 'left'
  /** The page doesn't exist any more. */
  | 'gone';

/**
 * Edits one item of the offline queue, on a page, in a dialog or in the middle of something else. What the user writes
 * is stored from the first letter on; saving only changes the state of the item. A form is made while its component is
 * constructed.
 */
export class CoreForm<Work extends object, Answer = any> {
  value = {} as Work;
  /** The form shows what the user wrote another time and never saved. */
  isRecovered = false;
  /**
   * The site takes no more changes, for example after a deadline: the fields can be read and copied, but not changed. A
   * page that knows this from the start says so in `begin`.
   */
  isLocked = false;
  /** How often saving has failed. Each time the reason is brought into view. */
  refusals = 0;
  /**
   * Why the work isn't saved: a message for all of it, messages for single fields, or what somebody else has changed.
   */
  problem?: Partial<CoreOfflineProblem>;
  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly page = inject(CoreNavParams, { optional: true });
  private readonly queue = inject(CoreOfflineQueue);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly visibility = inject(CorePageVisibility, { optional: true });
  private readonly zone = inject(NgZone);

  private phase: CoreFormPhase = 'empty';
  private readonly waitForSaving: (() => void)[] = [];
  /**
   * The offline item that the form edits. `begin` may replace it at any time, so whoever has waited for something
   * checks afterwards that it is still the same one.
   */
  private record?: CoreFormRecord<Work>;
  private lists: Record<string, CoreAttachment[]> = {};
  private beginning?: Promise<void>;
  private preparing?: Promise<unknown>;
  /** The whole content of the form when `noticeChanges` last looked at it. */
  private noticedContent = '';
  /** `noticedContent` is stored on the device, or needn't be. */
  private isDraftStored = true;
  /** The messages for single fields, and the value of the form when they came. */
  private problemFields?: { fields: Record<string, string>; value: Work };
  /** What the user has agreed to lose, because the device couldn't store it. */
  private givenUpContent?: string;
  private timer?: ReturnType<typeof setTimeout>;
  /** See `CoreFormStart`. */
  private until = 0;
  /** An end that doesn't count for this user, as the site has said. A page that is read again may give it once more. */
  private pastEnd = 0;
  private readonly aging = new CoreAging(() => void this.lockWhenLate());
  private releaseItem?: () => void;

  constructor(private readonly options: CoreFormOptions<Work, Answer>) {
    if (options.value) {
      this.fill({ work: options.value, files: flatten(options.files) });
    }
    const storeAndHold = (): void => {
      // Change detection may not have run since the last letter was typed.
      this.noticeChanges();
      void this.storeDraft();
      this.holdItem();
    };
    const warnOfLoss = (event: Event): void => {
      storeAndHold();
      if (!this.isDraftStored) {
        event.preventDefault();
      }
    };
    const guard = (): Promise<boolean> => this.mayLeave();
    const queueChanges = inject(CoreEventsProvider).on(
      CoreOfflineQueue.CHANGED,
      ({ component, readings = [] }) => {
        // The page may show an item as waiting that has been sent or refused meanwhile. While it is being saved, the
        // result comes with that.
        if (this.is('editing') && this.record?.isWaiting) {
          void this.showResult();
          if (!component) {
            // Whoever waits for this doesn't wait for the site.
            readings.push(this.returnToPage());
          }
        } else if (this.is('editing') && (this.record?.localId || !component)) {
          // In a dialog over the page the user may have given up or finished what stands here, and in another tab of the
          // browser also begun it.
          readings.push(this.returnToPage());
        }
      },
      this.siteId,
    );
    const { forms } = inject(CoreOfflineStore);
    const showsItem = (siteId: string, localId: number): boolean =>
      siteId === this.siteId && localId === this.record?.localId && this.is('editing') && this.isOnScreen;
    forms.add(showsItem);
    const changes = this.visibility?.changes.subscribe((isShown) => {
      if (isShown) {
        void this.returnToPage();
        // The user may have read in a message that there is more time.
        this.aging.checkAge();
      } else {
        storeAndHold();
      }
    });
    // Not every page is read again while somebody writes in it, and the user may have got more time.
    const connections = this.app.onlineChanges.subscribe((isOnline) => isOnline && void this.lockWhenLate());
    this.visibility?.guards.add(guard);
    this.zone.runOutsideAngular(() => {
      // A phone may end an application in the background without telling it.
      document.addEventListener('visibilitychange', storeAndHold);
      addEventListener('beforeunload', warnOfLoss);
    });
    inject(DestroyRef).onDestroy(() => {
      document.removeEventListener('visibilitychange', storeAndHold);
      removeEventListener('beforeunload', warnOfLoss);
      changes?.unsubscribe();
      connections.unsubscribe();
      queueChanges.off();
      forms.delete(showsItem);
      this.visibility?.guards.delete(guard);
      void this.leaveRecord();
      this.enter('gone');
    });
  }

  /** The fields can be shown. */
  get isOpen(): boolean {
    return !this.is('empty', 'unreadable', 'gone');
  }

  /** The device has something here that this version of the application can't read. */
  get isUnreadable(): boolean {
    return this.is('unreadable');
  }

  /** The device is still looking for what was written before. What is typed now would take the place of that. */
  get isBeginning(): boolean {
    return this.is('empty') && !!this.record;
  }

  /** Whether a page with a save button of its own shows that button. */
  get canSave(): boolean {
    return this.isOpen && !this.isLocked;
  }

  /** The end has passed, and the site hasn't said that the user has more time. */
  get isLate(): boolean {
    return !!this.until && this.until < this.time.timestamp();
  }

  get isSaving(): boolean {
    return this.is('storing', 'sending', 'saved');
  }

  /** Resolves when nothing is being saved any more. */
  whenSaved(): Promise<void> {
    return new Promise((resolve) => (this.isSaving ? this.waitForSaving.push(resolve) : resolve()));
  }

  /** Resolves when the form knows what the device has stored of it. Until then nothing can be saved. */
  async whenBegun(): Promise<void> {
    await this.beginning?.catch(() => undefined);
  }

  /** For what a page has to read from the device before it calls `save`. It must do that as soon as this resolves. */
  prepareToSave<T>(reading: Promise<T>): Promise<T> {
    this.preparing = reading;

    return reading;
  }

  /** The work is saved on the device, and the site doesn't have it yet. */
  get isWaiting(): boolean {
    return !this.isSaving && !!this.record?.isWaiting;
  }

  /** The form holds changes that were never saved. */
  get isChanged(): boolean {
    return this.is('editing', 'storing') && (this.isRecovered || !this.isAsSaved);
  }

  /** The form shows what the user has written or saved, and the site doesn't have. */
  get isInUse(): boolean {
    return this.isChanged || this.isSaving || this.isWaiting;
  }

  /** The files of a form that has a single list. */
  get files(): CoreAttachment[] {
    return this.filesOf('');
  }

  filesOf(field: string): CoreAttachment[] {
    return (this.lists[field] ??= []);
  }

  /** Gives the path under which the user has chosen a file here, when its stored copy is in its place. */
  originOf({ fullPath = '' }: CoreAttachment): string | undefined {
    return this.record?.origins.get(fullPath);
  }

  /**
   * Called when the fields appear. A form that got its value with the options begins now, so that what the page has
   * filled in until then doesn't count as written by the user.
   */
  async beginWithOptions(): Promise<void> {
    if (!this.record && this.options.value) {
      const { value, lists } = this;
      await this.begin({ ...this.options, value, files: lists });
    }
  }

  /**
   * Begins with a record that had to be loaded first, or with the next of several steps. When the form shows that
   * record already, it takes over what has changed on the site and keeps what the user has changed.
   */
  begin(start: CoreFormStart<Work>): Promise<void> {
    return (this.beginning = this.beginNow(start));
  }

  private async beginNow(start: CoreFormStart<Work>): Promise<void> {
    const record = this.createRecord(start);
    const isShown = (): boolean => this.is('editing', 'storing', 'sending') && !!this.record?.isAbout(record);
    if (isShown()) {
      // What stands here may have been finished in another tab of the browser, and is no change any more.
      await this.returnToPage();
      const isOld = isShown() && (await this.record!.isOld(start));
      if (isShown()) {
        if (!isOld) {
          this.mergeServerChange(start);
        }
        this.lockFor(start);
        this.holdItem();
      }

      return;
    }
    const leaving = this.leaveRecord();
    this.record = record;
    this.isLocked = !!start.isLocked;
    this.until = start.until ?? 0;
    this.showAsSaved(record.savedContent);
    await leaving;
    const stored = await this.readStored(record);
    const isOld = !!stored && (await record.isOld(start));
    if (record !== this.record || this.isUnreadable) {
      return;
    }
    if (stored) {
      const typed = this.value;
      this.adoptStored(stored);
      if (!isOld) {
        this.mergeServerChange(start);
      }
      // The user may have begun to type while it was read.
      this.value = mergeVersions(typed, record.start.value, this.value).value;
    }
    if (!this.is('storing', 'sending')) {
      this.enter('editing');
    }
    if (!this.isLocked) {
      this.lockFor(start);
    }
    this.holdItem();
  }

  /** When the page doesn't say whether the form is locked, the site is asked about work that is late or was refused. */
  private lockFor({ isLocked, until = 0 }: CoreFormStart<Work>): void {
    this.until = until;
    // Late is the second after it, also for a form that begins in the last one.
    this.aging.setTimes([until - LAST_CALL, until && until + 1]);
    this.aging.markAsRead();
    if (isLocked === undefined && (this.isLate || this.record!.item?.isRefused)) {
      void this.lockIfOver();
    } else {
      this.isLocked = !!isLocked;
    }
  }

  private async readStored(record: CoreFormRecord<Work>): Promise<CoreFormContent<Work> | undefined> {
    try {
      return await record.read();
    } catch (error) {
      if (record === this.record) {
        this.enter('unreadable');
        this.problem = { message: this.domUtils.getErrorMessage(error) ?? undefined };
      }

      return undefined;
    }
  }

  /** Called with each change detection. Finds out whether the user has changed something, which is then stored soon. */
  noticeChanges(): void {
    if (!this.is('editing')) {
      return;
    }
    if (this.problem?.fields !== this.problemFields?.fields) {
      this.problemFields = this.problem?.fields && { fields: this.problem.fields, value: structuredClone(this.value) };
    }
    const now = this.describeContent();
    if (now !== this.noticedContent) {
      this.forgetMendedFields();
      this.noticedContent = now;
      this.isDraftStored = false;
      this.holdItem();
      this.storeDraftSoon(DRAFT_DELAY);
    }
  }

  /**
   * Checks the fields, stores the work and sends it.
   *
   * @returns False when the form stays open, with the reason in `problem`.
   */
  async save(): Promise<boolean> {
    if (!this.is('editing') || this.isLocked) {
      return false;
    }
    const record = this.record!;
    if (record.hasUnread) {
      // What somebody else has written came while the user was away, and may stand out of sight.
      this.refusals++;
      setTimeout(() => record.markAsRead(), DOUBLE_CLICK);

      return false;
    }
    const wrong = Object.entries(this.options.check?.(this.value) ?? {}).filter(([, text]) => text);
    if (wrong.length) {
      const fields = wrong.map(([name, text]) => [name, this.translate.instant(text as string)]);
      this.problem = { fields: Object.fromEntries(fields) };
      this.refusals++;

      return false;
    }
    this.app.closeKeyboard();
    this.enter('storing');
    this.stopTimer();
    // Saving stores the whole content, so no draft has to be written any more.
    this.isDraftStored = true;
    try {
      const item = await record.keep(this.content);
      if (this.is('storing')) {
        this.enter('sending');
      }
      this.holdItem();
      const answer = await this.send(item);
      if (answer !== undefined) {
        // Neither the form nor the screen behind it, which is reading it again too, may still call the work unsent.
        await record.refresh().catch(() => undefined);
      }
      await this.goOnAfterSaving(record, answer);

      return true;
    } catch (error) {
      await this.goOnAfterFailure(error);

      return false;
    }
  }

  /**
   * For a conversation: saves a message, and the user can write the next one at once.
   *
   * @returns The site's answer; nothing while the message has to wait. Rejects when it can't be stored, or is refused.
   */
  async post(work: Work, next: Work): Promise<Answer | undefined> {
    const posted = this.record!;
    const saving = posted.keep({ work, files: this.allFiles });
    posted.end();
    this.stopTimer();
    this.record = this.createRecord({ ...posted.start, value: next, files: [], localId: undefined }, saving);
    this.showAsSaved(this.record.savedContent);

    return this.queue.sendItem(await saving);
  }

  /** Replaces the user's own value by the one that somebody else has written. */
  takeTheirs(path: string): void {
    const { theirs = {} } = this.problem ?? {};
    // A second tap may come before the buttons are gone.
    if (path in theirs) {
      this.value = replaceAt(this.value, path, theirs[path]);
      this.keepMine(path);
    }
  }

  keepMine(path: string): void {
    this.record!.markAsRead([path]);
    const { [path]: _, ...theirs } = this.problem?.theirs ?? {};
    this.problem = Object.keys(theirs).length ? { ...this.problem, theirs } : undefined;
  }

  describeTheirs(path: string): string {
    const theirs = this.problem?.theirs?.[path];
    const text =
      typeof theirs === 'boolean' ? this.translate.instant(theirs ? 'core.yes' : 'core.no') : String(theirs ?? '');

    return this.filters.plain(this.options.describe?.(path, theirs) ?? text, false);
  }

  /** Gives up the changes that were never saved. */
  async discard(): Promise<void> {
    const record = this.record!;
    this.stopTimer();
    // Whoever types on at once begins with this.
    this.showAsSaved(record.savedContent);
    const left = await record.discard();
    if (record === this.record && !this.isChanged) {
      this.showAsSaved(left);
      this.problem = record.item?.problem;
    }
    this.holdItem();
  }

  /** Gives up the whole work, also what was saved and waits for the site. */
  async remove(): Promise<void> {
    try {
      await this.confirmRemoval();
      this.enter('left');
      this.isDraftStored = true;
      const item = this.record!.item!;
      // Without its form the queue would keep it.
      await this.record!.discard();
      if (!(await this.queue.discard(item))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      await this.leaveRemoved();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  private async leaveRemoved(): Promise<void> {
    if (this.modal || !this.options.saved) {
      this.close();
    } else if (this.options.removed) {
      this.options.removed();
    } else {
      await this.begin({ ...this.record!.start, localId: undefined });
    }
  }

  /** Tells the user what would be lost. Rejects when the user keeps the work. */
  confirmRemoval(): Promise<void> {
    return this.queue.confirmDiscard(this.record!.item!);
  }

  /**
   * Called before the page closes. Where the form is to ask, it asks the user and then gives up what isn't saved.
   * Otherwise it only asks when the device can't store that.
   *
   * @returns False when the user stays.
   */
  async mayLeave(): Promise<boolean> {
    // The stored draft may still be on its way, and the user may have typed already.
    await this.whenBegun();
    // Whoever has just saved isn't asked whether the work may be lost.
    await this.preparing?.catch(() => undefined);
    // A form in a hidden tab doesn't ask, because the user can't see what the question is about. It keeps its draft.
    const mayAsk = this.visibility?.isShown !== false || !this.isDraftStored;
    // Nobody could save what is locked, so it isn't given up either.
    if (this.options.asksBeforeLeaving && this.isChanged && !this.isLocked && !this.isSaving && mayAsk) {
      try {
        await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
      } catch {
        return false;
      }
      await this.discard();
    }
    this.noticeChanges();
    // A large file takes its time, and is stored without the page, too.
    const enough = new Promise((resolve) => setTimeout(resolve, PATIENCE));
    const failure = await Promise.race([this.storeDraft().catch(() => undefined), enough]);
    if (failure) {
      const question = this.translate.instant('core.confirmcanceledit');
      const content = this.noticedContent;
      try {
        await this.domUtils.showConfirm(`${this.domUtils.getErrorMessage(failure) ?? ''} ${question}`.trim());
      } catch {
        return false;
      }
      this.givenUpContent = content;
    }

    return true;
  }

  /**
   * The site takes no more changes. Those that were never saved stay in view, to be read and copied.
   *
   * @returns Whether there are any. Otherwise the form has ended.
   */
  lockOrEnd(): boolean {
    // The message may stand far above the line that is being written.
    this.refusals += Number(this.isChanged && !this.isLocked);
    this.isLocked = this.isChanged;
    if (!this.isLocked) {
      this.end();
    }

    return this.isLocked;
  }

  /** Ends a form in the middle of a page that stays open without it. */
  end(): void {
    void this.leaveRecord();
    this.isLocked = false;
    this.record = undefined;
    this.enter('empty');
  }

  /** Closes the dialog or the page that the form stands on. */
  close(result?: unknown): void {
    if (this.is('gone')) {
      return;
    }
    if (this.modal) {
      void this.modal.dismiss(result);
    } else if (this.visibility?.isShown) {
      void this.nav?.remove(this.nav.getActive());
    }
  }

  private is(...phases: CoreFormPhase[]): boolean {
    return phases.includes(this.phase);
  }

  /** Changes the phase. `gone` is final, even if something was still under way when the page closed. */
  private enter(phase: CoreFormPhase): void {
    if (!this.is('gone')) {
      this.phase = phase;
    }
    if (!this.isSaving) {
      this.waitForSaving.splice(0).forEach((resolve) => resolve());
    }
  }

  /**
   * Keeps the queue from sending an item while the user is changing it. An open form without changes doesn't hold the
   * item back, since a page may stay open for days. What was saved in time has to be there in time.
   */
  private holdItem(): void {
    const { record, until } = this;
    const isLastCall = !!until && until - LAST_CALL <= this.time.timestamp();
    if (this.isOnScreen && record?.isWaiting && this.isChanged && !this.isLocked && !isLastCall) {
      this.releaseItem ??= this.queue.hold(record.item!);
    } else {
      this.releaseItem?.();
      this.releaseItem = undefined;
    }
  }

  /**
   * Sends the stored work and waits for the site's answer. When that takes long the form goes on without it: nothing
   * can be lost any more.
   */
  private async send(item: CoreOfflineItem<Work>): Promise<Answer | undefined> {
    const { patience = PATIENCE } = this.options;
    const answer: Answer | undefined = await this.queue.sendItem(item, patience < Infinity ? patience : undefined);
    if (!this.options.isQuiet) {
      const text = answer === undefined ? await this.queue.getWaitingText(item) : 'core.form.sent';
      this.domUtils.showToast(text, true, 3000, '', false);
    }

    return answer;
  }

  private async goOnAfterSaving(record: CoreFormRecord<Work>, answer?: Answer): Promise<void> {
    const { saved } = this.options;
    if (!saved) {
      this.enter('left');
      this.close();

      return;
    }
    if (this.is('sending')) {
      this.enter('saved');
    }
    await saved(answer, this.value, record.localId!);
    if (!this.is('saved')) {
      // The page has closed the form or begun something else.
      return;
    }
    if (record === this.record) {
      // The next "Save" changes what was saved just now.
      this.showAsSaved({ work: this.value, files: record.savedContent.files });
    }
    this.enter('editing');
    await this.showResult();
  }

  /** Shows why the work could not be saved. The form still holds all of it. */
  private async goOnAfterFailure(error: unknown): Promise<void> {
    const { record } = this;
    if (!record || this.is('gone')) {
      this.domUtils.showErrorModal(error);

      return;
    }
    const stored = await record.read().catch(() => undefined);
    if (!this.is('storing') && stored && record.item?.problem) {
      // The device has stored the work with its problem, so nothing is lost when the user leaves.
      this.adoptStored(stored);
      if (record.newest && !(await record.isOld(record.newest))) {
        this.mergeServerChange(record.newest);
      }
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      const message = this.domUtils.getErrorMessage(error) || this.translate.instant('core.whoops');
      this.showProblem({ message, fields, theirs });
      if ((error as CoreWSError | undefined)?.errorcode === 'savedelsewhere') {
        // Who has read that either discards this one, or saves it in place of the other.
        this.isRecovered = true;
        record.startFromSaved();
      }
      this.isDraftStored = false;
      this.storeDraftSoon(RETRY_DELAY);
    }
    this.enter('editing');
    this.refusals++;
    if (isRefusal(error)) {
      await this.lockIfOver();
    }
  }

  /** The end has passed while the form is open, or the user has come back to it after that. */
  private async lockWhenLate(): Promise<void> {
    this.holdItem();
    await this.whenSaved();
    if (this.isLate && this.is('editing')) {
      const wasLocked = this.isLocked;
      await this.lockIfOver();
      // The message may stand far above the line that is being written.
      this.refusals += Number(this.isLocked && !wasLocked);
    }
  }

  /**
   * After a refusal the user can correct the work, unless the site takes no more changes at all. After the end only the
   * site itself can say that it still does, and no stored answer.
   */
  private async lockIfOver(): Promise<void> {
    const { record } = this;
    const preSets = { getFromCache: false, emergencyCache: !this.isLate };
    const canSave = await this.options
      .canStillSave?.({ work: this.value, siteId: this.siteId, preSets })
      .catch((error) => {
        const isOpen = !isRefusal(error) && (!this.isLate || this.until === this.pastEnd);
        if (!isOpen && !isRefusal(error)) {
          // A new connection often fails at first, and at the end everybody asks at once.
          this.aging.setTimes([this.time.timestamp() + NEXT_QUESTION]);
        }

        return isOpen;
      });
    if (record === this.record && this.is('editing')) {
      this.isLocked = canSave === false;
      if (!canSave) {
        this.pastEnd = 0;
      } else if (this.isLate) {
        // The user has more time, also when the connection breaks.
        this.pastEnd = this.until;
        this.until = 0;
      }
      this.holdItem();
    }
  }

  /**
   * Stores unsaved changes as a draft, or deletes the draft when there are none.
   *
   * @returns The error, when the device couldn't keep everything.
   */
  private async storeDraft(): Promise<unknown> {
    this.stopTimer();
    const { noticedContent, record } = this;
    if (this.isDraftStored || !record) {
      return undefined;
    }
    if (this.isAsSaved) {
      this.isDraftStored = true;
      this.isRecovered = false;
      await record.discard();

      return undefined;
    }
    const content = { work: structuredClone(this.value), files: this.allFiles };
    let failure: unknown;
    const copies = await record.write(content).catch((error) => void (failure = error));
    if (record !== this.record) {
      return failure;
    }
    if (!copies) {
      this.storeDraftSoon(RETRY_DELAY);

      return failure;
    }
    // The user may have typed on while the draft was being written.
    const isCurrent = noticedContent === this.describeContent();
    this.replaceFiles(content.files, copies);
    if (isCurrent) {
      this.noticedContent = this.describeContent();
      this.isDraftStored = true;
    }

    return undefined;
  }

  /** Shows the stored copies in place of the originals, which may then be deleted. */
  private replaceFiles(originals: CoreAttachment[], copies: CoreAttachment[]): void {
    copies.forEach((copy, index) => {
      const list = this.filesOf(copy.field ?? '');
      const { fullPath } = originals[index];
      const position = list.findIndex((file) => file.name && !file.offline && file.fullPath === fullPath);
      if (position >= 0) {
        list[position] = copy;
      }
    });
  }

  /**
   * The page is back on the screen. Meanwhile the item may have been changed or sent from another tab of the main menu.
   */
  private async returnToPage(): Promise<void> {
    const { record, noticedContent } = this;
    if (record && this.is('editing') && this.isDraftStored) {
      const isUnchanged = (): boolean =>
        record === this.record && this.is('editing') && noticedContent === this.describeContent();
      const content = await record.readNews(isUnchanged);
      const isCurrent = isUnchanged();
      if (isCurrent && record.isGone) {
        // A page that isn't on the screen can't close yet.
        if (this.visibility?.isShown ?? true) {
          // Closing takes a moment, in which more may change, and a second time would close the page below. A form that
          // begins again would keep the text that was given up.
          this.enter('left');
          await this.leaveRemoved();
        }
      } else if (isCurrent && content && !isSame(content, this.content)) {
        this.adoptStored(content);
      } else if (isCurrent) {
        if (content) {
          record.adoptStoredBase();
        }
        this.isRecovered &&= !!record.item?.draft;
      }
    }
    this.holdItem();
  }

  /** Shows what has become of the work that was saved. */
  private async showResult(): Promise<void> {
    const record = this.record!;
    const before = record.item?.problem;
    await record.refresh();
    const { item } = record;
    const now = record.isWaiting ? item!.problem : undefined;
    if (record === this.record && this.is('editing') && !isSame(now, before)) {
      const theirs = { ...(this.isChanged && this.problem?.theirs), ...now?.theirs };
      if (!this.isOnScreen) {
        record.markAsUnread(Object.keys(theirs));
      }
      this.showProblem({ ...now, theirs });
      if (item?.isRefused) {
        await this.lockIfOver();
        this.refusals += Number(this.isOnScreen);
      }
    }
    await this.returnToPage();
  }

  /** Stops editing the current item. What isn't saved is kept as a draft, so the user isn't asked. */
  private async leaveRecord(): Promise<void> {
    const { record, isLocked } = this;
    if (!record) {
      return;
    }
    this.noticeChanges();
    const isUnsaved = this.isChanged && (!this.isDraftStored || !!record.localId);
    const isGivenUp = this.noticedContent === this.givenUpContent;
    const keeping = this.storeDraft();
    if (!this.is('storing', 'sending')) {
      this.enter(this.isOpen ? 'left' : 'empty');
    }
    this.releaseItem?.();
    this.releaseItem = undefined;
    const failure = await keeping;
    record.end();
    if (failure) {
      if (!isGivenUp) {
        this.domUtils.showErrorModal(failure);
      }
    } else if (isUnsaved && (await record.access.open(record.localId))?.draft) {
      // Where nothing can be written any more, no button leads back to it.
      this.domUtils.showToast(isLocked ? 'core.form.keptlocked' : 'core.form.kept', true, 4000, '', false);
    }
  }

  /** Shows what the device has stored, and whether that was ever saved. */
  private adoptStored(content: CoreFormContent<Work>): void {
    const record = this.record!;
    record.adoptStoredBase();
    this.isRecovered = !!record.item?.draft;
    this.fill(content);
    this.noticedContent = this.describeContent();
    this.showProblem(record.item?.problem);
  }

  /** Takes over what has changed on the site, except where the user has made a change too. */
  private mergeServerChange(start: CoreFormStart<Work>): void {
    const { theirs, ...content } = this.record!.mergeServerChange(start, this.content);
    if (!isSame(content, this.content)) {
      this.fill(content);
    }
    if (!this.isChanged) {
      this.noticedContent = this.describeContent();
    }
    this.showProblem({ ...this.problem, theirs: { ...this.problem?.theirs, ...theirs } });
  }

  private showProblem(problem: Partial<CoreOfflineProblem> = {}): void {
    const all = Object.entries(problem.theirs ?? {});
    const written = all.filter(([path, theirs]) => this.record!.startFrom(path, theirs));
    const message = written.length < all.length ? this.translate.instant('core.form.seenchanged') : problem.message;
    const fields = problem.fields && { ...problem.fields };
    const isNone = !message && !fields && !written.length;
    this.problem = isNone ? undefined : { ...problem, message, fields, theirs: Object.fromEntries(written) };
  }

  /** Shows this content as one without unsaved changes. */
  private showAsSaved(content: CoreFormContent<Work>): void {
    this.record!.savedContent = content;
    this.record!.markAsRead();
    this.fill(content);
    this.noticedContent = this.describeContent();
    this.isDraftStored = true;
    this.isRecovered = false;
    this.problem = undefined;
  }

  private get isOnScreen(): boolean {
    return !document.hidden && (this.visibility?.isShown ?? true);
  }

  private get isAsSaved(): boolean {
    return isSame(this.content, this.record!.savedContent);
  }

  private fill({ work, files }: CoreFormContent<Work>): void {
    this.value = structuredClone(work);
    const fields = new Set([...Object.keys(this.lists), ...files.map(({ field = '' }) => field)]);
    // Screens keep these very lists, so their contents are replaced in place.
    fields.forEach((name) => {
      this.filesOf(name).splice(0, Infinity, ...files.filter(({ field = '' }) => field === name));
    });
  }

  /** @param before The record reads and stores nothing until this has ended. */
  private createRecord(start: CoreFormStart<Work>, before?: Promise<unknown>): CoreFormRecord<Work> {
    const { options, siteId, page, modal } = this;
    const access = options.offline.inForm(start.value, start.about, siteId);
    const way = page ? { name: page.page, params: page.data, isModal: !!modal } : undefined;

    return new CoreFormRecord(start, access, way, before);
  }

  /** Drops the message of each field that the user has changed since. */
  private forgetMendedFields(): void {
    const { fields = {}, value } = this.problemFields ?? {};
    for (const path of Object.keys(fields)) {
      const before = valueAt(value, path);
      const now = valueAt(this.value, path);
      // Some messages name a field that has another path in the work. Its value can't be compared, so any change drops
      // them.
      if ((before ?? now) === undefined || !isSame(now, before)) {
        delete fields[path];
      }
    }
    const { message, theirs = {} } = this.problem ?? {};
    if (!message && ![fields, theirs].some((all) => Object.keys(all).length)) {
      this.problem = undefined;
    }
  }

  private storeDraftSoon(delay: number): void {
    if (!this.is('gone')) {
      this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => void this.storeDraft(), delay)));
    }
  }

  private stopTimer(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private get allFiles(): CoreAttachment[] {
    return flatten(this.lists);
  }

  private get content(): CoreFormContent<Work> {
    return { work: this.value, files: this.allFiles };
  }

  private describeContent(): string {
    return JSON.stringify(this.content);
  }
}

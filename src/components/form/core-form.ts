import { DestroyRef, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { type CoreWSError, isRefusal } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import { type CoreOfflineItem, type CoreOfflineProblem, CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';

import { type CoreFormContent, CoreFormRecord, type CoreFormStart, flatten } from './form-record';

/** How far what is kept may lag behind what is typed, in milliseconds. */
const LAG = 150;
/** After the device couldn't keep it, in milliseconds. */
const NEXT_TRY = 2000;

export interface CoreFormOptions<Work extends object, Answer = any> extends Partial<CoreFormStart<Work>> {
  offline: { inForm(first: Work, about?: unknown, siteId?: string): CoreOfflineFormAccess<any> };
  /** What is wrong with each field: translation keys, or texts for the user. */
  check?(value: Work): Partial<Record<string, string | false>>;
  /**
   * In place of closing the page or dialog. Without an answer it is still on its way. The form goes on with what was
   * saved, unless this closes it or begins something else. `localId` is that of the item, which may be on the site by now.
   */
  saved?(answer: Answer | undefined, work: Work, localId: number): unknown;
  /** With `saved`: the user has given up what waited. Otherwise an empty form takes its place. */
  removed?(): void;
  /**
   * Whether the site takes it at all by now: asked when it has been refused. Otherwise, and when the site refuses even this,
   * the fields are locked.
   */
  canStillSave?(asked: { work: Work; siteId: string; preSets: CoreSiteWSPreSets }): Promise<boolean>;
  /** How to show what somebody else has chosen meanwhile, where that isn't a text. */
  describe?(path: string, theirs: any): string | undefined;
  /** How long it stays open for the site's answer, in milliseconds. */
  patience?: number;
  /** What comes next says that it was saved: no toast does. */
  isQuiet?: boolean;
  /** Closing gives up what isn't saved, after a question. Otherwise it is there the next time. */
  asksBeforeLeaving?: boolean;
}

/** What a form is doing, and so what may happen next. */
export type CoreFormPhase =
  /** There is nothing to write in: it hasn't begun yet, or has ended. */
  | 'empty'
  /** There is something that this version of the application can't read, and nothing may take its place. */
  | 'closed'
  /** The user writes. */
  | 'editing'
  /** The device stores what was written. Should that fail, the user goes on writing. */
  | 'storing'
  /** It is stored, and the site may answer. */
  | 'sending'
  /** The page does what comes after saving. */
  | 'saved'
  /** The fields show what was saved or left, until the page closes or begins something else. */
  | 'left'
  /** The page doesn't exist any more. */
  | 'gone';

/**
 * What the user writes, on a page, in a dialog or in the middle of something else: shows and changes one item of the
 * offline queue. It is kept from the first letter on; saving it only changes its state. Made while a component is
 * constructed.
 */
export class CoreForm<Work extends object, Answer = any> {
  value = {} as Work;
  /** The user has begun it another time, and it was never saved. */
  isRecovered = false;
  /**
   * The site takes nothing more of it, such as after a deadline: the fields can be read and copied, but not changed. A page
   * that knows it from the start says so in `begin`.
   */
  isLocked = false;
  /** How often it could not be saved: the reason comes into sight each time. */
  refusals = 0;
  /** Why it isn't saved: for all of it, by fields, or because of somebody else. */
  problem?: Partial<CoreOfflineProblem>;
  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly page = inject(CoreNavParams, { optional: true });
  private readonly queue = inject(CoreOfflineQueue);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly visibility = inject(CorePageVisibility, { optional: true });
  private readonly zone = inject(NgZone);

  private phase: CoreFormPhase = 'empty';
  /** What is written belongs to it. Whoever waits for something looks afterwards whether it is still the same one. */
  private record?: CoreFormRecord<Work>;
  private lists: Record<string, CoreAttachment[]> = {};
  private beginning?: Promise<void>;
  /** All that stood in the form when it was looked at last. */
  private noticed = '';
  /** That is on the device, or needn't be. */
  private isKept = true;
  /** The fields with which something is wrong, and what stood in them. */
  private faulty?: { fields: Record<string, string>; value: Work };
  private timer?: ReturnType<typeof setTimeout>;
  private releaseItem?: () => void;

  constructor(private readonly options: CoreFormOptions<Work, Answer>) {
    if (options.value) {
      this.fill({ work: options.value, files: flatten(options.files) });
    }
    const keep = (): void => {
      // The last letters may not have been drawn yet.
      this.notice();
      void this.keepOnDevice();
      this.holdItem();
    };
    const ask = (event: Event): void => {
      keep();
      if (!this.isKept) {
        event.preventDefault();
      }
    };
    const guard = (): Promise<boolean> => this.mayLeave();
    const queueChanges = inject(CoreEventsProvider).on(
      CoreOfflineQueue.CHANGED,
      () => {
        // What the page still shows as waiting may have been sent or refused behind it.
        if (this.record?.item?.isSaved) {
          void this.showOutcome();
        }
      },
      this.siteId,
    );
    const { forms } = inject(CoreOfflineStore);
    const shows = (siteId: string, localId: number): boolean =>
      siteId === this.siteId && localId === this.record?.localId && this.is('editing') && this.isSeen;
    forms.add(shows);
    const changes = this.visibility?.changes.subscribe((isShown) => (isShown ? void this.returnToPage() : keep()));
    this.visibility?.guards.add(guard);
    this.zone.runOutsideAngular(() => {
      // A phone may end an application that nobody looks at without another word.
      document.addEventListener('visibilitychange', keep);
      addEventListener('beforeunload', ask);
    });
    inject(DestroyRef).onDestroy(() => {
      document.removeEventListener('visibilitychange', keep);
      removeEventListener('beforeunload', ask);
      changes?.unsubscribe();
      queueChanges.off();
      forms.delete(shows);
      this.visibility?.guards.delete(guard);
      void this.leaveRecord();
      this.phase = 'gone';
    });
  }

  /** Its fields can be shown. */
  get isOpen(): boolean {
    return !this.is('empty', 'closed', 'gone');
  }

  /** There is something that this version of the application can't read. */
  get isClosed(): boolean {
    return this.is('closed');
  }

  /** There is something to save for: a page shows its button. */
  get canSave(): boolean {
    return this.isOpen && !this.isLocked;
  }

  get isSaving(): boolean {
    return this.is('storing', 'sending', 'saved');
  }

  /** It was saved, and the site doesn't have it. */
  get isWaiting(): boolean {
    return !this.isSaving && !!this.record?.item?.isSaved;
  }

  /** Something stands in it that was never saved. */
  get isChanged(): boolean {
    return this.is('editing', 'storing') && (this.isRecovered || !this.isAsSaved);
  }

  /** The only list of files. */
  get files(): CoreAttachment[] {
    return this.filesOf('');
  }

  filesOf(field: string): CoreAttachment[] {
    return (this.lists[field] ??= []);
  }

  /** Called when the fields appear. What the page has filled in until then nobody has written. */
  async open(): Promise<void> {
    if (!this.record && this.options.value) {
      const { value, lists } = this;
      await this.begin({ ...this.options, value, files: lists });
    }
  }

  /**
   * For what is loaded first, and for each step of several. With what the form shows already it takes over what has
   * changed on the site, and leaves the rest to the user.
   */
  begin(start: CoreFormStart<Work>): Promise<void> {
    return (this.beginning = this.beginNow(start));
  }

  private async beginNow(start: CoreFormStart<Work>): Promise<void> {
    const record = this.createRecord(start);
    if (this.is('editing', 'storing', 'sending') && this.record?.isAbout(record)) {
      this.mergeServerChange(start);
      this.lockFor(start);

      return;
    }
    const leaving = this.leaveRecord();
    this.record = record;
    this.isLocked = !!start.isLocked;
    this.showAsSaved(record.savedContent);
    await leaving;
    const stored = await this.readStored(record);
    if (record !== this.record || this.isClosed) {
      return;
    }
    if (stored) {
      const typed = this.value;
      this.adoptStored(stored);
      this.mergeServerChange(start);
      // The user may have begun to type while it was read.
      this.value = mergeVersions(typed, record.start.value, this.value).value;
    }
    if (!this.is('storing', 'sending')) {
      this.enter('editing');
    }
    this.lockFor(start);
    this.holdItem();
  }

  /** Where the page doesn't know it, the site is asked about what it has refused. */
  private lockFor({ isLocked }: CoreFormStart<Work>): void {
    if (isLocked === undefined && this.record!.item?.isRefused) {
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
        this.enter('closed');
        this.problem = { message: this.domUtils.getErrorMessage(error) ?? undefined };
      }

      return undefined;
    }
  }

  /** Called whenever anything may have changed. */
  notice(): void {
    if (!this.is('editing')) {
      return;
    }
    if (this.problem?.fields !== this.faulty?.fields) {
      this.faulty = this.problem?.fields && { fields: this.problem.fields, value: structuredClone(this.value) };
    }
    const now = this.describeContent();
    if (now !== this.noticed) {
      this.forgetMendedFields();
      this.noticed = now;
      this.isKept = false;
      this.holdItem();
      this.keepSoon(LAG);
    }
  }

  /** @returns False when the form stays, with its `problem`. */
  async save(): Promise<boolean> {
    if (!this.is('editing') || this.isLocked) {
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
    // Nothing is written behind it any more.
    this.isKept = true;
    const record = this.record!;
    try {
      const item = await record.save(this.content);
      if (this.is('storing')) {
        this.enter('sending');
      }
      this.holdItem();
      const answer = await this.send(item);
      await this.goOnAfterSaving(record, answer);

      return true;
    } catch (error) {
      await this.goOnAfterFailure(error);

      return false;
    }
  }

  /**
   * For a conversation: saves what was written, and the user goes on with the next in the same moment.
   *
   * @returns The site's answer; nothing while it has to wait. Rejects when it can't be stored, or is refused.
   */
  async post(work: Work, next: Work): Promise<Answer | undefined> {
    const posted = this.record!;
    const saving = posted.save({ work, files: this.allFiles });
    posted.end();
    this.stopTimer();
    this.record = this.createRecord({ ...posted.start, value: next, files: [], localId: undefined }, saving);
    this.showAsSaved(this.record.savedContent);

    return this.queue.retry(await saving);
  }

  /** Takes what somebody else has written in place of the user's own. */
  takeTheirs(path: string): void {
    this.value = replaceAt(this.value, path, this.problem!.theirs![path]);
    this.keepMine(path);
  }

  keepMine(path: string): void {
    const { [path]: _, ...theirs } = this.problem?.theirs ?? {};
    this.problem = Object.keys(theirs).length ? { ...this.problem, theirs } : undefined;
  }

  describeTheirs(path: string): string {
    const theirs = this.problem?.theirs?.[path];
    const text =
      typeof theirs === 'boolean' ? this.translate.instant(theirs ? 'core.yes' : 'core.no') : String(theirs ?? '');

    return this.options.describe?.(path, theirs) ?? toPlainText(text);
  }

  /** Gives up what was never saved. */
  async discard(): Promise<void> {
    this.stopTimer();
    this.isKept = true;
    this.showAsSaved(await this.record!.discard());
    this.problem = this.record!.item?.problem;
    this.holdItem();
  }

  /** Gives up all of it, also what was saved. */
  async remove(): Promise<void> {
    try {
      await this.confirmRemoval();
      this.enter('left');
      this.isKept = true;
      if (!(await this.queue.remove(this.record!.item!))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      if (this.modal || !this.options.saved) {
        this.close();
      } else if (this.options.removed) {
        this.options.removed();
      } else {
        await this.begin({ ...this.record!.start, localId: undefined });
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** Says what is lost with it. Rejects when the user keeps it. */
  confirmRemoval(): Promise<void> {
    return this.queue.confirmDiscard(this.record!.item!);
  }

  /** Asks the user, where that is wanted, and gives up what isn't saved. */
  async mayLeave(): Promise<boolean> {
    // The user may have typed before all of it was read.
    await this.beginning?.catch(() => undefined);
    // Nobody can tell about a form in another tab what would be lost with it. It stays among the unfinished work.
    const isSeen = this.visibility?.isShown !== false || !this.isKept;
    if (this.options.asksBeforeLeaving && this.isChanged && !this.isSaving && isSeen) {
      try {
        await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
      } catch {
        return false;
      }
      await this.discard();
    }

    return true;
  }

  /**
   * The site takes nothing more of it. What was never saved stays in sight, to be read and copied.
   *
   * @returns Whether there is any of that. Otherwise the form has ended.
   */
  lockOrEnd(): boolean {
    this.isLocked = this.isChanged;
    if (!this.isLocked) {
      this.end();
    }

    return this.isLocked;
  }

  /** For a form in the middle of a page, which goes on without it. */
  end(): void {
    this.isLocked = false;
    void this.leaveRecord();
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

  /** Nothing follows once the page is gone, though something may still be on its way. */
  private enter(phase: CoreFormPhase): void {
    if (!this.is('gone')) {
      this.phase = phase;
    }
  }

  /** The queue doesn't send what the user is changing. Pages may stay open for days, so it only waits for changes. */
  private holdItem(): void {
    const item = this.record?.item;
    if (this.isSeen && item?.isSaved && this.isChanged) {
      this.releaseItem ??= this.queue.hold(item);
    } else {
      this.releaseItem?.();
      this.releaseItem = undefined;
    }
  }

  /** The form closes when the site has it, or when that takes long: nothing can be lost any more. */
  private async send(item: CoreOfflineItem<Work>): Promise<Answer | undefined> {
    const { patience = PATIENCE } = this.options;
    const answer: Answer | undefined = await this.queue.retry(item, patience < Infinity ? patience : undefined);
    if (!this.options.isQuiet) {
      const text = answer === undefined ? this.queue.waitingText : 'core.form.sent';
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
    await this.showOutcome();
  }

  /** What was to be saved is still there. */
  private async goOnAfterFailure(error: unknown): Promise<void> {
    const { record } = this;
    if (!record || this.is('gone')) {
      this.domUtils.showErrorModal(error);

      return;
    }
    const stored = await record.read().catch(() => undefined);
    if (stored && record.item?.problem) {
      // It is kept, so leaving the form gives up nothing.
      this.adoptStored(stored);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      this.showProblem({ message: this.domUtils.getErrorMessage(error) ?? undefined, fields, theirs });
      this.isKept = false;
      this.keepSoon(NEXT_TRY);
    }
    this.enter('editing');
    this.refusals++;
    if (isRefusal(error)) {
      await this.lockIfOver();
    }
  }

  /** What the site has refused may be mended, unless it takes nothing any more. */
  private async lockIfOver(): Promise<void> {
    const { record } = this;
    const canSave = await this.options
      .canStillSave?.({ work: this.value, siteId: this.siteId, preSets: { getFromCache: false } })
      .catch((error) => !isRefusal(error));
    if (record === this.record && this.is('editing')) {
      this.isLocked = canSave === false;
    }
  }

  /** @returns Why the device couldn't keep all of it. */
  private async keepOnDevice(): Promise<unknown> {
    this.stopTimer();
    const { noticed, record } = this;
    if (this.isKept || !record) {
      return undefined;
    }
    if (this.isAsSaved) {
      this.isKept = true;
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
      // The text needs less room than the files.
      const known = content.files.filter(({ name, offline }) => !name || offline);
      if (known.length < content.files.length) {
        await record.write({ ...content, files: known }).catch(() => undefined);
      }
      this.keepSoon(NEXT_TRY);

      return failure;
    }
    // What was typed meanwhile may not have been noticed yet.
    const isCurrent = noticed === this.describeContent();
    this.replaceFiles(content.files, copies);
    if (isCurrent) {
      this.noticed = this.describeContent();
      this.isKept = true;
    }

    return undefined;
  }

  /** The originals may be deleted once there are copies of them. */
  private replaceFiles(originals: CoreAttachment[], copies: CoreAttachment[]): void {
    copies.forEach((copy, index) => {
      const list = this.filesOf(copy.field ?? '');
      const position = list.findIndex(({ fullPath, name }) => name && fullPath === originals[index].fullPath);
      if (position >= 0) {
        list[position] = copy;
      }
    });
  }

  /** The same may have been changed or sent in another tab of the main menu. */
  private async returnToPage(): Promise<void> {
    const { record, noticed } = this;
    if (record && this.is('editing') && this.isKept) {
      const content = (await record.read()) ?? record.savedContent;
      const isCurrent = record === this.record && noticed === this.describeContent();
      if (isCurrent && !isSame(content, this.content)) {
        this.adoptStored(content);
      }
    }
    this.holdItem();
  }

  /** Says what has become of that which was saved. */
  private async showOutcome(): Promise<void> {
    const record = this.record!;
    const before = record.item?.problem;
    await record.refresh();
    const { item } = record;
    const now = item?.isSaved ? item.problem : undefined;
    if (record === this.record && this.is('editing') && !isSame(now, before)) {
      this.showProblem(now);
      if (item?.isRefused) {
        await this.lockIfOver();
        this.refusals += Number(this.isSeen);
      }
    }
  }

  /** Something else takes its place, or nothing. That loses nothing, so nobody is asked. */
  private async leaveRecord(): Promise<void> {
    const { record } = this;
    if (!record) {
      return;
    }
    this.notice();
    const isUnsaved = this.isChanged && (!this.isKept || !!record.localId);
    const keeping = this.keepOnDevice();
    if (!this.is('storing', 'sending')) {
      this.enter(this.isOpen ? 'left' : 'empty');
    }
    this.releaseItem?.();
    this.releaseItem = undefined;
    const failure = await keeping;
    record.end();
    if (failure) {
      this.domUtils.showErrorModal(failure);
    }
    if (isUnsaved && (await record.access.open(record.localId))?.draft) {
      this.domUtils.showToast('core.form.kept', true, 4000, '', false);
    }
  }

  /** Shows what the device has of it, as it was left. */
  private adoptStored(content: CoreFormContent<Work>): void {
    const record = this.record!;
    record.adoptStoredBase();
    this.isRecovered = !!record.item?.draft;
    this.fill(content);
    this.noticed = this.describeContent();
    this.showProblem(record.item?.problem);
  }

  /** What the user has left alone follows the site. */
  private mergeServerChange(start: CoreFormStart<Work>): void {
    const { theirs, ...content } = this.record!.mergeServerChange(start, this.content);
    if (!isSame(content, this.content)) {
      this.fill(content);
    }
    if (!this.isChanged) {
      this.noticed = this.describeContent();
    }
    this.showProblem({ ...this.problem, theirs: { ...this.problem?.theirs, ...theirs } });
  }

  private showProblem(problem: Partial<CoreOfflineProblem> = {}): void {
    const all = Object.entries(problem.theirs ?? {});
    const written = all.filter(([path, theirs]) => this.record!.markAsSeen(path, theirs));
    const message = written.length < all.length ? this.translate.instant('core.form.seenchanged') : problem.message;
    const fields = problem.fields && { ...problem.fields };
    const isNone = !message && !fields && !written.length;
    this.problem = isNone ? undefined : { ...problem, message, fields, theirs: Object.fromEntries(written) };
  }

  /** Nothing in it is unsaved. */
  private showAsSaved(content: CoreFormContent<Work>): void {
    this.record!.savedContent = content;
    this.fill(content);
    this.noticed = this.describeContent();
    this.isKept = true;
    this.isRecovered = false;
    this.problem = undefined;
  }

  private get isSeen(): boolean {
    return !document.hidden && (this.visibility?.isShown ?? true);
  }

  private get isAsSaved(): boolean {
    return isSame(this.content, this.record!.savedContent);
  }

  private fill({ work, files }: CoreFormContent<Work>): void {
    this.value = structuredClone(work);
    const fields = new Set([...Object.keys(this.lists), ...files.map(({ field = '' }) => field)]);
    // Screens hold the lists themselves.
    fields.forEach((name) => {
      this.filesOf(name).splice(0, Infinity, ...files.filter(({ field = '' }) => field === name));
    });
  }

  /** @param before What has to end before anything of it is read or stored. */
  private createRecord(start: CoreFormStart<Work>, before?: Promise<unknown>): CoreFormRecord<Work> {
    const { options, siteId, page, modal } = this;
    const access = options.offline.inForm(start.value, start.about, siteId);
    const way = page ? { name: page.page, params: page.data, isModal: !!modal } : undefined;

    return new CoreFormRecord(start, access, way, before);
  }

  /** What was wrong with a field says nothing of its new contents. */
  private forgetMendedFields(): void {
    const { fields = {}, value } = this.faulty ?? {};
    for (const path of Object.keys(fields)) {
      const before = valueAt(value, path);
      const now = valueAt(this.value, path);
      // Some stand elsewhere in the work than they are called.
      if ((before ?? now) === undefined || !isSame(now, before)) {
        delete fields[path];
      }
    }
    const { message, theirs = {} } = this.problem ?? {};
    if (!message && ![fields, theirs].some((all) => Object.keys(all).length)) {
      this.problem = undefined;
    }
  }

  private keepSoon(delay: number): void {
    if (!this.is('gone')) {
      this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => void this.keepOnDevice(), delay)));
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

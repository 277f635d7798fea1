import { DestroyRef, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import type { CoreWSError } from '@classes/errors';
import { isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import { type CoreOfflineItem, type CoreOfflineProblem, CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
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
  /** How to show what somebody else has chosen meanwhile, where that isn't a text. */
  describe?(path: string, theirs: any): string | undefined;
  /** How long it stays open for the site's answer, in milliseconds. */
  patience?: number;
  /** What comes next says that it was saved: no toast does. */
  isQuiet?: boolean;
  /** Closing gives up what isn't saved, after a question. Otherwise it is there the next time. */
  asksBeforeLeaving?: boolean;
}

/**
 * What the user writes, on a page, in a dialog or in the middle of something else: shows and changes one item of the
 * offline queue. It is kept from the first letter on; saving it only changes its state. Made while a component is
 * constructed.
 */
export class CoreForm<Work extends object, Answer = any> {
  value = {} as Work;
  /** It has begun, so its fields can be shown. */
  isOpen = false;
  isSaving = false;
  /** There is something that this version of the application can't read, and nothing may take its place. */
  isClosed = false;
  /** The user has begun it another time, and it was never saved. */
  isRecovered = false;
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

  private record?: CoreFormRecord<Work>;
  private lists: Record<string, CoreAttachment[]> = {};
  private beginnings = 0;
  private beginning?: Promise<void>;
  /** As it was kept last, or is being kept. */
  private kept = '';
  private isKept = true;
  /** The fields with which something is wrong, and what stood in them. */
  private faulty?: { fields: Record<string, string>; value: Work };
  /** The user may change it: it isn't saved, and nothing else has taken its place. */
  private isActive = false;
  /** It is stored, and the site may answer. */
  private isSending = false;
  private isGone = false;
  private timer?: ReturnType<typeof setTimeout>;
  private release?: () => void;

  constructor(private readonly options: CoreFormOptions<Work, Answer>) {
    if (options.value) {
      this.show({ work: options.value, files: flatten(options.files) });
    }
    const write = (): void => {
      // The last letters may not have been drawn yet.
      this.notice();
      void this.write();
      this.hold();
    };
    const ask = (event: Event): void => {
      write();
      if (!this.isKept) {
        event.preventDefault();
      }
    };
    const guard = (): Promise<boolean> => this.mayLeave();
    const queueChanges = inject(CoreEventsProvider).on(
      CoreOfflineQueue.CHANGED,
      () => {
        // What the page still shows as waiting may have been sent or refused behind it.
        if (this.record?.waiting) {
          void this.look();
        }
      },
      this.siteId,
    );
    const changes = this.visibility?.changes.subscribe((isShown) => (isShown ? void this.resume() : write()));
    this.visibility?.guards.add(guard);
    this.zone.runOutsideAngular(() => {
      // A phone may end an application that nobody looks at without another word.
      document.addEventListener('visibilitychange', write);
      addEventListener('beforeunload', ask);
    });
    inject(DestroyRef).onDestroy(() => {
      document.removeEventListener('visibilitychange', write);
      removeEventListener('beforeunload', ask);
      changes?.unsubscribe();
      queueChanges.off();
      this.visibility?.guards.delete(guard);
      this.isGone = true;
      void this.leave();
    });
  }

  /** The only list of files. */
  get files(): CoreAttachment[] {
    return this.filesOf('');
  }

  /** It was saved, and the site doesn't have it. */
  get isWaiting(): boolean {
    return !this.isSaving && !!this.record?.waiting;
  }

  get isChanged(): boolean {
    return this.isActive && (this.isRecovered || !this.isResting);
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
    const record = this.toRecord(start);
    if ((this.isActive || this.isSending) && this.record!.isAbout(record)) {
      this.follow(start);

      return;
    }
    const beginning = ++this.beginnings;
    this.isClosed = false;
    await this.leave();
    if (beginning !== this.beginnings) {
      return;
    }
    this.record = record;
    this.rest(record.resting);
    const found = await record.read().catch((error) => {
      this.isClosed = beginning === this.beginnings;
      this.problem = { message: this.domUtils.getErrorMessage(error) ?? undefined };

      return undefined;
    });
    if (beginning !== this.beginnings || this.isClosed) {
      return;
    }
    const typed = this.value;
    this.take(found);
    if (found) {
      this.follow(start);
      // Who types already goes on doing so.
      this.value = mergeVersions(typed, record.start.value, this.value).value;
    }
    this.isOpen = this.isActive = true;
    this.hold();
  }

  /** Called whenever anything may have changed. */
  notice(): void {
    if (this.isActive && !this.isSaving) {
      const now = this.state();
      if (this.problem?.fields !== this.faulty?.fields) {
        this.faulty = this.problem?.fields && { fields: this.problem.fields, value: structuredClone(this.value) };
      }
      if (now !== this.kept) {
        this.forgetMended();
        this.kept = now;
        this.isKept = false;
        this.hold();
        this.writeIn(LAG);
      }
    }
  }

  /** @returns False when the form stays, with its `problem`. */
  async save(): Promise<boolean> {
    if (this.isSaving || !this.isActive) {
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
    this.isSaving = true;
    this.stopTimer();
    // Nothing is written behind it any more.
    this.isKept = true;
    try {
      const item = await this.record!.save(this.content());
      this.isActive = false;
      this.isSending = true;
      this.hold();
      await this.send(item);

      return true;
    } catch (error) {
      await this.refuse(error);

      return false;
    } finally {
      this.isSaving = false;
    }
  }

  /**
   * For a conversation: saves what was written, and the user goes on with the next in the same moment.
   *
   * @returns The site's answer; nothing while it has to wait. Rejects when it can't be stored, or is refused.
   */
  async post(work: Work, next: Work): Promise<Answer | undefined> {
    const { record } = this;
    const files = this.allFiles();
    this.stopTimer();
    this.beginnings++;
    const saving = record!.save({ work, files });
    record!.end();
    this.record = this.toRecord({ ...record!.start, value: next, files: [], localId: undefined }, saving);
    this.rest(this.record.resting);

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
    this.rest(await this.record!.discard());
    this.problem = this.record!.item?.problem;
    this.hold();
  }

  /** Gives up all of it, also what was saved. */
  async remove(): Promise<void> {
    try {
      await this.confirmRemoval();
      this.isActive = false;
      this.isKept = true;
      if (!(await this.queue.remove(this.record!.waiting!))) {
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
    // Whoever is quick has typed already.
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

  /** For a form in the middle of a page, which goes on without it. */
  end(): void {
    this.isOpen = false;
    this.beginnings++;
    void this.leave();
  }

  /** Closes the dialog or the page that the form stands on. */
  close(result?: unknown): void {
    if (this.isGone) {
      return;
    }
    if (this.modal) {
      void this.modal.dismiss(result);
    } else if (this.visibility?.isShown) {
      void this.nav?.remove(this.nav.getActive());
    }
  }

  /** What was saved before waits only while its writer changes it: pages may stay open for days. */
  private hold(): void {
    const isSeen = !document.hidden && !this.isGone && (this.visibility?.isShown ?? true);
    const item = this.record?.waiting;
    if (isSeen && item && this.isChanged) {
      this.release ??= this.queue.hold(item);
    } else {
      this.release?.();
      this.release = undefined;
    }
  }

  /** The form closes when the site has it, or when that takes long: nothing can be lost any more. */
  private async send(item: CoreOfflineItem<Work>): Promise<void> {
    const { patience = PATIENCE } = this.options;
    const answer: Answer | undefined = await this.queue.retry(item, patience < Infinity ? patience : undefined);
    this.isSending = false;
    if (!this.options.isQuiet) {
      const text = answer === undefined ? this.queue.waitingText : 'core.form.sent';
      this.domUtils.showToast(text, true, 3000, '', false);
    }
    await this.finish(answer);
  }

  private async finish(answer?: Answer): Promise<void> {
    const { beginnings, options } = this;
    if (!options.saved) {
      this.close();

      return;
    }
    await options.saved(answer, this.value, this.record!.localId!);
    if (beginnings === this.beginnings && !this.isGone) {
      // The next "Save" changes what was saved just now.
      this.rest({ work: this.value, files: this.record!.resting.files });
      this.isActive = true;
      await this.look();
    }
  }

  private async refuse(error: unknown): Promise<void> {
    this.isSending = false;
    const found = await this.record!.read().catch(() => undefined);
    if (found && this.record!.item?.problem) {
      // It is kept, so leaving the form gives up nothing.
      this.take(found);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      this.takeProblem({ message: this.domUtils.getErrorMessage(error) ?? undefined, fields, theirs });
      this.isKept = false;
      this.writeIn(NEXT_TRY);
    }
    this.isActive = true;
    this.refusals++;
  }

  /** @returns Why the device couldn't keep all of it. */
  private async write(): Promise<unknown> {
    this.stopTimer();
    const { kept, record } = this;
    if (this.isKept || !record) {
      return undefined;
    }
    if (this.isResting) {
      this.isKept = true;
      this.isRecovered = false;
      await record.discard();

      return undefined;
    }
    const content = { work: structuredClone(this.value), files: this.allFiles() };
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
      this.writeIn(NEXT_TRY);

      return failure;
    }
    // What was typed meanwhile may not have been noticed yet.
    const isCurrent = kept === this.state();
    copies.forEach((copy, index) => {
      const list = this.filesOf(copy.field ?? '');
      const position = list.findIndex(({ fullPath, name }) => name && fullPath === content.files[index].fullPath);
      if (position >= 0) {
        list[position] = copy;
      }
    });
    if (isCurrent) {
      this.kept = this.state();
      this.isKept = true;
    }

    return undefined;
  }

  /** The same may have been changed or sent in another tab of the main menu. */
  private async resume(): Promise<void> {
    const { record, kept, beginnings } = this;
    if (this.isActive && this.isKept) {
      const content = (await record!.read()) ?? record!.resting;
      const isCurrent = beginnings === this.beginnings && kept === this.state();
      if (isCurrent && !isSame(content, this.content())) {
        this.take(content);
      }
    }
    this.hold();
  }

  /** Says what has become of that which was saved. */
  private async look(): Promise<void> {
    const { record, beginnings } = this;
    const before = record!.waiting?.problem;
    const now = await record!.look();
    if (beginnings === this.beginnings && this.isActive && !isSame(now?.problem, before)) {
      this.takeProblem(now?.problem);
    }
  }

  /** Closing loses nothing, so nobody is asked. */
  private async leave(): Promise<void> {
    const { record } = this;
    this.notice();
    const isUnsaved = this.isChanged && (!this.isKept || !!record!.localId);
    const writing = this.write();
    this.isActive = false;
    this.hold();
    const failure = await writing;
    record?.end();
    if (failure) {
      this.domUtils.showErrorModal(failure);
    }
    if (isUnsaved && (await record!.access.open(record!.localId))?.draft) {
      this.domUtils.showToast('core.form.kept', true, 4000, '', false);
    }
  }

  private take(content?: CoreFormContent<Work>): void {
    const { item } = this.record!;
    this.isRecovered = !!item?.draft;
    if (content) {
      this.record!.take();
      this.show(content);
      this.kept = this.state();
      this.takeProblem(item?.problem);
    }
  }

  private follow(start: CoreFormStart<Work>): void {
    const { theirs, ...content } = this.record!.follow(start, this.content());
    if (!isSame(content, this.content())) {
      this.show(content);
    }
    if (!this.isChanged) {
      this.kept = this.state();
    }
    this.takeProblem({ ...this.problem, theirs: { ...this.problem?.theirs, ...theirs } });
  }

  private takeProblem(problem: Partial<CoreOfflineProblem> = {}): void {
    const all = Object.entries(problem.theirs ?? {});
    const written = all.filter(([path, theirs]) => this.record!.acknowledge(path, theirs));
    const message = written.length < all.length ? this.translate.instant('core.form.seenchanged') : problem.message;
    const fields = problem.fields && { ...problem.fields };
    const isNone = !message && !fields && !written.length;
    this.problem = isNone ? undefined : { ...problem, message, fields, theirs: Object.fromEntries(written) };
  }

  /** Nothing in it is unsaved. */
  private rest(content: CoreFormContent<Work>): void {
    this.record!.resting = content;
    this.show(content);
    this.kept = this.state();
    this.isKept = true;
    this.isRecovered = false;
    this.problem = undefined;
  }

  private get isResting(): boolean {
    return isSame(this.content(), this.record!.resting);
  }

  private show({ work, files }: CoreFormContent<Work>): void {
    this.value = structuredClone(work);
    const fields = new Set([...Object.keys(this.lists), ...files.map(({ field = '' }) => field)]);
    // Screens hold the lists themselves.
    fields.forEach((name) => {
      this.filesOf(name).splice(0, Infinity, ...files.filter(({ field = '' }) => field === name));
    });
  }

  private toRecord(start: CoreFormStart<Work>, working?: Promise<unknown>): CoreFormRecord<Work> {
    const { options, siteId, page, modal } = this;
    const access = options.offline.inForm(start.value, start.about, siteId);
    const way = page ? { name: page.page, params: page.data, isModal: !!modal } : undefined;

    return new CoreFormRecord(start, access, way, working);
  }

  /** What was wrong with a field says nothing of its new contents. */
  private forgetMended(): void {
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

  private writeIn(delay: number): void {
    if (!this.isGone) {
      this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => void this.write(), delay)));
    }
  }

  private stopTimer(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private allFiles(): CoreAttachment[] {
    return flatten(this.lists);
  }

  private content(): CoreFormContent<Work> {
    return { work: this.value, files: this.allFiles() };
  }

  private state(): string {
    return JSON.stringify(this.content());
  }
}

import { DestroyRef, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import type { CoreWSError } from '@classes/errors';
import { isSame, mergeVersions, replaceAt } from '@classes/versions';
import { CoreAppProvider } from '@providers/app';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import {
  type CoreOfflineBase,
  type CoreOfflineItem,
  type CoreOfflineProblem,
  CoreOfflineQueue,
} from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** How far what is kept may lag behind what is typed. In milliseconds, like the next one. */
const LAG = 150;
/** Within it a refusal finds the form still open. */
const PATIENCE = 2000;

/** What the user begins with. */
export interface CoreFormStart<Work extends object> {
  /** What `send` gets, with the user's changes. For a change: what the site has. */
  value: Work;
  /** One list, or several by the names of their fields. */
  files?: CoreAttachment[] | Record<string, CoreAttachment[]>;
  /** Tells what is new from other new things with the same sync id, such as the person whom a note is about. */
  about?: unknown;
  /** Of a waiting item that is changed. */
  localId?: number;
  /** `localId` of what has to be on the site first, such as the post that a reply answers. */
  after?: number;
  /** The site has the record, and others may change it too. */
  isOnSite?: boolean;
  /** What else the user goes by, such as the version of a text that is graded. The site refuses when that has changed. */
  seen?: Record<string, unknown>;
}

export interface CoreFormOptions<Work extends object, Answer = any> extends Partial<CoreFormStart<Work>> {
  offline: { inForm(first: Work, about?: unknown, siteId?: string): CoreOfflineFormAccess<any> };
  /** What is wrong with each field: translation keys, or texts for the user. */
  check?(value: Work): Partial<Record<string, string | false>>;
  /**
   * In place of closing the page or dialog. Without an answer it is still on its way. The form goes on with what was
   * saved, unless this closes it or begins something else.
   */
  saved?(answer?: Answer): unknown;
  /** How long it stays open for the site's answer, in milliseconds. */
  patience?: number;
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
  /** The user has begun it another time, and it was never saved. */
  isRecovered = false;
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

  private start?: CoreFormStart<Work>;
  private access!: CoreOfflineFormAccess<Work>;
  private lists: Record<string, CoreAttachment[]> = {};
  private item?: CoreOfflineItem<Work>;
  private localId?: number;
  private base?: CoreOfflineBase;
  /** As the form showed it first, and as it was kept last. */
  private original = '';
  private kept = '';
  private isKept = true;
  private isGone = false;
  private timer?: ReturnType<typeof setTimeout>;
  private writing: Promise<void> = Promise.resolve();
  private release?: () => void;

  constructor(private readonly options: CoreFormOptions<Work, Answer>) {
    if (options.value) {
      this.show(options.value, options.files);
    }
    const write = (): void => {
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
    const changes = this.visibility?.changes.subscribe(() => this.hold());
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
    return !!this.item?.isSaved;
  }

  get isChanged(): boolean {
    return this.isOpen && (this.isRecovered || this.describe() !== this.original);
  }

  filesOf(field: string): CoreAttachment[] {
    return (this.lists[field] ??= []);
  }

  /** Called when the fields appear. What the page has filled in until then nobody has written. */
  async open(): Promise<void> {
    if (!this.start && this.options.value) {
      const { value, lists } = this;
      await this.begin({ ...this.options, value, files: lists });
    }
  }

  /**
   * For what is loaded first, and for each step of several. With what the form shows already it takes over what has
   * changed on the site, and leaves the rest to the user.
   */
  async begin(first: CoreFormStart<Work>): Promise<void> {
    // What the user makes of them must not change what it was made from.
    const start = { ...first, value: structuredClone(first.value), files: flatten(first.files) };
    const access = this.options.offline.inForm(start.value, start.about, this.siteId);
    if (this.isOpen && access.key === this.access.key && start.localId === this.start!.localId) {
      this.start = start;
      this.takeVersion(toBase(start));

      return;
    }
    await this.leave();
    this.start = start;
    Object.assign(this, { access, base: toBase(start), item: undefined, localId: undefined, problem: undefined });
    this.show(start.value, start.files);
    this.original = this.kept = this.describe();
    const item = await access.open(start.localId);
    if (this.start !== start) {
      return;
    }
    const typed = this.value;
    this.takeItem(item, toBase(start));
    this.kept = this.describe();
    if (item) {
      // Who types already goes on doing so.
      this.value = mergeVersions(typed, start.value, this.value).value;
    }
    this.isOpen = true;
    this.hold();
  }

  /** Called whenever anything may have changed. */
  follow(): void {
    if (this.isOpen && !this.isSaving) {
      const now = this.describe();
      if (now !== this.kept) {
        this.kept = now;
        this.isKept = false;
        this.hold();
        this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => void this.write(), LAG)));
      }
    }
  }

  async save(): Promise<void> {
    if (this.isSaving || !this.isOpen) {
      return;
    }
    const wrong = Object.entries(this.options.check?.(this.value) ?? {}).filter(([, text]) => text);
    if (wrong.length) {
      const fields = wrong.map(([name, text]) => [name, this.translate.instant(text as string)]);
      this.problem = { fields: Object.fromEntries(fields) };

      return;
    }
    this.app.closeKeyboard();
    this.isSaving = true;
    try {
      clearTimeout(this.timer);
      this.timer = undefined;
      await this.writing;
      const { localId, base, start } = this;
      const item = await this.access.save(this.value, { localId, base, files: this.allFiles(), after: start!.after });
      this.localId = item.localId;
      this.isOpen = false;
      this.isKept = true;
      this.hold();
      await this.send(item);
    } catch (error) {
      await this.refuse(error);
    } finally {
      this.isSaving = false;
    }
  }

  /** Takes what somebody else has written in place of the user's own. */
  take(path: string): void {
    this.value = replaceAt(this.value, path, this.problem!.theirs![path]);
    this.keepMine(path);
  }

  keepMine(path: string): void {
    const { [path]: _, ...theirs } = this.problem?.theirs ?? {};
    this.problem = Object.keys(theirs).length ? { ...this.problem, theirs } : undefined;
    this.hold();
  }

  /** Gives up what was never saved. */
  async discard(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    await this.writing;
    const { item, start, localId, siteId } = this;
    if (localId) {
      await this.access.discard(localId);
    }
    if (item?.isSaved) {
      this.takeItem({ ...item, siteId, draft: undefined }, toBase(start!));
    } else {
      this.show(start!.value, start!.files);
      this.item = this.localId = this.problem = undefined;
    }
    this.kept = this.describe();
    this.isRecovered = false;
    this.isKept = true;
    this.hold();
  }

  /** Gives up all of it, also what was saved. */
  async remove(): Promise<void> {
    try {
      const discard = this.translate.instant('core.discard');
      await this.domUtils.showConfirm(this.translate.instant('core.areyousure'), undefined, discard);
      this.isOpen = false;
      this.isKept = true;
      if (!(await this.queue.remove(this.item!))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      await this.finish();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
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
    if (isSeen && this.item?.isSaved && this.isChanged) {
      this.release ??= this.queue.hold(this.item);
    } else {
      this.release?.();
      this.release = undefined;
    }
  }

  /** The form closes when the site has it, or when that takes long: nothing can be lost any more. */
  private async send(item: CoreOfflineItem<Work>): Promise<void> {
    const { patience = PATIENCE } = this.options;
    let hasLeft = false;
    const sent: Promise<Answer | undefined> = this.queue.retry(item);
    sent.catch((error) => hasLeft && this.domUtils.showErrorModalDefault(error, 'core.offline.refused', true));
    const answer = await Promise.race([
      sent,
      ...(patience < Infinity ? [new Promise<undefined>((resolve) => setTimeout(resolve, patience))] : []),
    ]);
    hasLeft = true;
    this.domUtils.showToast(answer === undefined ? 'core.form.onitsway' : 'core.form.sent', true, 3000, '', false);
    await this.finish(answer);
  }

  private async finish(answer?: Answer): Promise<void> {
    const { start, options } = this;
    if (!options.saved) {
      this.close();

      return;
    }
    await options.saved(answer);
    if (this.start === start && !this.isGone) {
      this.goOn();
    }
  }

  /** The next "Save" changes what was saved just now. */
  private goOn(): void {
    const { value, lists, start } = this;
    this.start = { ...start!, value: structuredClone(value), files: flatten(lists) };
    this.base = toBase(this.start);
    this.original = this.kept = this.describe();
    this.isRecovered = false;
    this.problem = undefined;
    this.isOpen = true;
  }

  private async refuse(error: unknown): Promise<void> {
    const item = await this.access.open(this.localId).catch(() => undefined);
    if (item?.problem) {
      this.takeItem(item);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      this.takeProblem({ message: this.domUtils.getErrorMessage(error) ?? undefined, fields, theirs });
      this.localId = item?.localId;
    }
    this.isOpen = true;
    this.kept = this.describe();
  }

  private async mayLeave(): Promise<boolean> {
    if (this.options.asksBeforeLeaving && this.isChanged && !this.isSaving) {
      await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
      await this.discard();
    }

    return true;
  }

  private async write(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (!this.isKept) {
      // One after the other: each brings what stands there by then.
      this.writing = this.writing.then(() => this.writeNow()).catch(() => undefined);
    }
    await this.writing;
  }

  private async writeNow(): Promise<void> {
    const { kept, localId, base, page, start } = this;
    if (this.isKept) {
      return;
    }
    if (kept === this.original && !this.item?.isSaved && !this.item?.draft) {
      if (localId) {
        await this.discard();
      }
      this.isKept = true;

      return;
    }
    const before = this.allFiles();
    const written = await this.access.write(this.value, {
      localId,
      files: before,
      base,
      after: start?.after,
      page: page ? { name: page.page, params: page.data } : undefined,
    });
    if (start !== this.start) {
      return;
    }
    this.localId = written.localId;
    // The copies take the place of the originals, which may be deleted.
    written.files.forEach((copy, index) => {
      const list = this.filesOf(copy.field ?? '');
      const position = list.findIndex(({ fullPath, name }) => name && fullPath === before[index].fullPath);
      if (position >= 0) {
        list[position] = copy;
      }
    });
    if (kept === this.kept) {
      this.kept = this.describe();
      this.isKept = true;
    }
  }

  /** Closing loses nothing, so nobody is asked. */
  private async leave(): Promise<void> {
    const isUnsaved = this.isChanged && (!this.isKept || !!this.localId);
    await this.write();
    this.isOpen = false;
    this.hold();
    if (isUnsaved && (await this.access.open(this.localId))?.draft) {
      this.domUtils.showToast('core.form.kept', true, 4000, '', false);
    }
  }

  /** @param newest What the site has by now, as far as the page knows. */
  private takeItem(item?: CoreOfflineItem<Work>, newest?: CoreOfflineBase): void {
    this.item = item;
    this.localId = item?.localId;
    this.isRecovered = !!item?.draft;
    if (item) {
      const { work, files } = item.draft ?? item;
      this.show(work, files);
      this.base = item.base ?? this.base;
      this.takeProblem(item.problem);
      this.takeVersion(newest);
    }
  }

  /** What the user has left alone follows the site. Where both have changed something, the user sees both. */
  private takeVersion(newest?: CoreOfflineBase): void {
    const { base } = this;
    if (!base || !newest) {
      return;
    }
    const { value, theirs } = mergeVersions(this.value, base.work, newest.work);
    this.value = value;
    const seen = Object.entries(newest.seen ?? {}).filter(([name, now]) => !isSame(now, base.seen?.[name]));
    this.base = { ...newest, sent: base.sent };
    this.takeProblem({ ...this.problem, theirs: { ...this.problem?.theirs, ...theirs, ...Object.fromEntries(seen) } });
  }

  /** The next time that it is saved, it was made from what is shown now. */
  private takeProblem(problem: Partial<CoreOfflineProblem> = {}): void {
    const { base } = this;
    const theirs = { ...problem.theirs };
    let { message } = problem;
    for (const [path, value] of Object.entries((base && theirs) ?? {})) {
      if (path in (base!.seen ?? {})) {
        base!.seen = { ...base!.seen, [path]: value };
        delete theirs[path];
        message = this.translate.instant('core.form.seenchanged');
      } else {
        base!.work = replaceAt(base!.work, path, value);
      }
    }
    const isNone = !message && !problem.fields && !Object.keys(theirs).length;
    this.problem = isNone ? undefined : { ...problem, message, theirs };
  }

  private show(value: Work, files: CoreFormStart<Work>['files'] = []): void {
    this.value = structuredClone(value);
    const before = this.lists;
    this.lists = {};
    flatten(files).forEach((file) => this.filesOf(file.field ?? '').push(file));
    // Screens hold the lists themselves.
    for (const [field, list] of Object.entries(before)) {
      list.splice(0, Infinity, ...this.filesOf(field));
      this.lists[field] = list;
    }
  }

  private allFiles(): CoreAttachment[] {
    return flatten(this.lists);
  }

  private describe(): string {
    return JSON.stringify([this.value, this.allFiles()]);
  }
}

/** All lists as one, in which each file names its own. */
function flatten(files: CoreFormStart<object>['files'] = []): CoreAttachment[] {
  return Array.isArray(files)
    ? [...files]
    : Object.entries(files).flatMap(([field, list]) => (field ? list.map((file) => ({ ...file, field })) : list));
}

function toBase({ isOnSite, value, files, seen }: CoreFormStart<object>): CoreOfflineBase | undefined {
  return isOnSite ? { work: value, files: flatten(files), seen } : undefined;
}

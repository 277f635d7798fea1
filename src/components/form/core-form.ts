import { DestroyRef, NgZone, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreAppProvider } from '@providers/app';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineDrafts } from '@providers/offline/drafts';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import {
  type CoreOfflineBase,
  type CoreOfflineItem,
  type CoreOfflineProblem,
  CoreOfflineQueue,
} from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** How far what is kept may lag behind what is typed. In milliseconds, like the next one. */
const LAG = 150;
/** Within it a refusal finds the form still open. */
const PATIENCE = 2000;

export interface CoreFormOptions<Work extends object> {
  offline: { inForm(first: Work, about?: unknown): CoreOfflineFormAccess<any> };
  /** What it begins with; for a change, what the site has. */
  value: Work;
  files?: CoreAttachment[];
  /** Of a waiting item that is changed. */
  localId?: number;
  /** Tells something new from other new things with the same sync id, such as the person whom a note is about. */
  about?: unknown;
  /** What others may change too, by the names of the call's parameters. */
  shared?: (keyof Work & string)[];
  /** What is wrong with a field: texts for the user. */
  check?(value: Work, files: CoreAttachment[]): Partial<Record<keyof Work, string>>;
  /** Done in place of closing the page or the dialog. Without an answer it is still on its way. */
  saved?(answer?: unknown): void;
}

/**
 * What the user writes on a page or in a dialog: shows and changes one item of the offline queue. It is kept from the
 * first letter on; saving it only changes its state.
 */
export class CoreForm<Work extends object> {
  value: Work;
  readonly files: CoreAttachment[];
  isSaving = false;
  /** The user has begun it another time, and it was never saved. */
  isRecovered = false;
  problem?: Partial<CoreOfflineProblem>;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly drafts = inject(CoreOfflineDrafts);
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly page = inject(CoreNavParams, { optional: true });
  private readonly queue = inject(CoreOfflineQueue);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  private readonly translate = inject(CoreTranslateProvider);
  private readonly visibility = inject(CorePageVisibility, { optional: true });
  private readonly zone = inject(NgZone);
  private readonly access: CoreOfflineFormAccess<Work>;

  private item?: CoreOfflineItem<Work>;
  private localId?: number;
  private base?: CoreOfflineBase;
  private original: string;
  private kept: string;
  private isOpen = false;
  private isKept = true;
  private isOver = false;
  private isGone = false;
  private timer?: ReturnType<typeof setTimeout>;
  private writing: Promise<void> = Promise.resolve();
  private release?: () => void;

  constructor(private readonly options: CoreFormOptions<Work>) {
    this.value = structuredClone(options.value);
    this.files = [...(options.files ?? [])];
    this.access = options.offline.inForm(options.value, options.about);
    this.original = this.kept = this.describe();
    this.base = options.shared && { values: this.sharedOf(options.value), files: options.files ?? [] };

    const write = (): void => {
      void this.write();
      this.hold();
    };
    const changes = this.visibility?.changes.subscribe(() => this.hold());
    const ask = (event: Event): void => {
      write();
      if (!this.isKept) {
        event.preventDefault();
      }
    };
    this.zone.runOutsideAngular(() => {
      document.addEventListener('visibilitychange', write);
      addEventListener('beforeunload', ask);
    });
    inject(DestroyRef).onDestroy(() => {
      document.removeEventListener('visibilitychange', write);
      removeEventListener('beforeunload', ask);
      changes?.unsubscribe();
      this.isGone = true;
      void this.leave();
    });
  }

  /** Brings back what was written before, here or by another way. */
  async open(): Promise<void> {
    if (!this.isOpen) {
      // What the page has filled in until now nobody has written.
      this.original = this.describe();
    }
    const item = await this.access.open(this.localId ?? this.options.localId);
    this.localId = item?.localId ?? (this.isOpen ? undefined : this.options.localId);
    if (item) {
      const { work, files } = item.draft ?? item;
      this.isRecovered = !!item.draft;
      this.value = structuredClone(work);
      this.files.splice(0, Infinity, ...files);
      this.problem = item.problem;
      this.takeBase(item.base);
    }
    this.item = item;
    this.hold();
    this.kept = this.describe();
    this.isOpen = true;
  }

  /** Called whenever anything may have changed. */
  follow(): void {
    if (this.isOpen && !this.isOver && !this.isSaving) {
      const now = this.describe();
      if (now !== this.kept) {
        this.kept = now;
        this.isKept = false;
        this.zone.runOutsideAngular(() => (this.timer ??= setTimeout(() => void this.write(), LAG)));
      }
    }
  }

  async save(): Promise<void> {
    if (this.isSaving || !this.isOpen || this.isOver) {
      return;
    }
    const fields = this.options.check?.(this.value, this.files) ?? {};
    if (Object.values(fields).some(Boolean)) {
      this.problem = { fields: fields as Record<string, string> };

      return;
    }
    this.app.closeKeyboard();
    this.isSaving = true;
    try {
      clearTimeout(this.timer);
      await this.writing;
      const { localId, files, base } = this;
      const item = await this.access.save(this.value, { localId, files, base });
      this.localId = item.localId;
      this.isOver = this.isKept = true;
      this.hold();
      await this.send(item);
    } catch (error) {
      this.isOver = false;
      await this.showRefusal(error);
    } finally {
      this.isSaving = false;
    }
  }

  /** Takes what somebody else has written in place of the user's own. */
  take(field: string): void {
    Object.assign(this.value, { [field]: this.problem!.theirs![field] });
    this.settle(field);
  }

  settle(field: string): void {
    const { [field]: _, ...theirs } = this.problem?.theirs ?? {};
    this.problem = Object.keys(theirs).length ? { ...this.problem, theirs } : undefined;
  }

  /** Gives up what was never saved. */
  async discard(): Promise<void> {
    clearTimeout(this.timer);
    await this.writing;
    const { item, options } = this;
    if (this.localId) {
      await this.drafts.discard({ ...item!, siteId: this.access.siteId, localId: this.localId });
    }
    const { work, files } = item?.isSaved ? item : { work: options.value, files: options.files ?? [] };
    this.value = structuredClone(work);
    this.files.splice(0, Infinity, ...files);
    this.kept = this.describe();
    this.isRecovered = false;
    this.isKept = true;
    if (!item?.isSaved) {
      this.localId = undefined;
      this.problem = undefined;
    }
  }

  /** It was saved, and the site doesn't have it. */
  get isWaiting(): boolean {
    return !!this.item?.isSaved;
  }

  /** Gives up all of it, also what was saved. */
  async remove(): Promise<void> {
    try {
      const discard = this.translate.instant('core.discard');
      await this.domUtils.showConfirm(this.translate.instant('core.areyousure'), undefined, discard);
      this.isOver = true;
      if (!(await this.queue.remove(this.item!))) {
        this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
      }
      (this.options.saved ?? (() => this.close()))();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  close(answer?: unknown): void {
    if (this.isGone) {
      return;
    }
    if (this.modal) {
      void this.modal.dismiss(answer);
    } else if (this.splitView?.isOn()) {
      this.splitView.emptyDetails();
    } else if (this.visibility?.isShown) {
      void this.nav?.pop();
    }
  }

  /** What was saved before waits only while its writer looks at it: pages may stay open for days. */
  private hold(): void {
    const isSeen = !document.hidden && !this.isGone && !this.isOver && (this.visibility?.isShown ?? true);
    if (!isSeen || !this.item?.isSaved) {
      this.release?.();
      this.release = undefined;
    } else {
      this.release ??= this.queue.hold(this.item);
    }
  }

  /** The form closes when the site has it, or when that takes long: nothing can be lost any more. */
  private async send(item: CoreOfflineItem<Work>): Promise<void> {
    let hasLeft = false;
    const sent: Promise<unknown> = this.queue.retry(item);
    sent.catch((error) => hasLeft && this.domUtils.showErrorModalDefault(error, 'core.offline.refused', true));
    const answer = await Promise.race([sent, new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE))]);
    hasLeft = true;
    this.domUtils.showToast(answer === undefined ? 'core.form.onitsway' : 'core.form.sent', true, 3000);
    (this.options.saved ?? ((sentAs) => this.close(sentAs)))(answer);
  }

  private async showRefusal(error: unknown): Promise<void> {
    await this.open();
    if (this.problem) {
      return;
    }
    this.problem = { message: this.domUtils.getErrorMessage(error) ?? undefined };
  }

  private async write(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (!this.isKept && !this.isOver) {
      // One after the other: each brings what stands there by then.
      this.writing = this.writing.then(() => this.writeNow()).catch(() => undefined);
    }
    await this.writing;
  }

  private async writeNow(): Promise<void> {
    const { kept, localId, base, page } = this;
    if (this.isKept || this.isOver) {
      return;
    }
    if (kept === this.original && !this.item?.isSaved && !this.item?.draft) {
      if (localId) {
        await this.discard();
      }
      this.isKept = true;

      return;
    }
    const before = [...this.files];
    const written = await this.access.write(this.value, {
      localId,
      files: before,
      base,
      page: page ? { name: page.page, params: page.data } : undefined,
    });
    this.localId = written.localId;
    written.files.forEach((file, index) => {
      const position = this.files.indexOf(before[index]);
      if (position >= 0) {
        this.files[position] = file;
      }
    });
    if (kept === this.kept) {
      this.kept = this.describe();
      this.isKept = true;
    }
  }

  /** Closing loses nothing, so nobody is asked. */
  private async leave(): Promise<void> {
    const isUnsaved = !this.isOver && this.kept !== this.original && (!this.isKept || !!this.localId);
    await this.write();
    this.hold();
    if (isUnsaved && (await this.access.open(this.localId))?.draft) {
      this.domUtils.showToast('core.form.kept', true, 4000);
    }
  }

  /** What the user has left alone follows the site. Where both have changed something, the user sees both. */
  private takeBase(old?: CoreOfflineBase): void {
    const { base } = this;
    if (!base || !old) {
      return;
    }
    const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
    const theirs: Record<string, unknown> = { ...this.problem?.theirs };
    for (const [name, now] of Object.entries(base.values)) {
      const mine = (this.value as Record<string, unknown>)[name];
      if (isSame(mine, old.values[name])) {
        Object.assign(this.value, { [name]: now });
      } else if (!isSame(now, old.values[name]) && !isSame(now, mine) && !isSame(now, old.sent?.[name])) {
        theirs[name] = now;
      }
    }
    // The next time that it is saved, it was made from what is shown now.
    this.base = { ...base, values: { ...base.values, ...theirs }, sent: old.sent };
    if (Object.keys(theirs).length) {
      this.problem = { ...this.problem, theirs };
    }
  }

  private sharedOf(value: Work): Record<string, unknown> {
    return Object.fromEntries((this.options.shared ?? []).map((name) => [name, value[name]]));
  }

  private describe(): string {
    return JSON.stringify([this.value, this.files]);
  }
}

import { DestroyRef, inject } from '@angular/core';

import { CoreEventsProvider } from '../events';
import type { CoreLoader } from '../loader/loader';
import { CoreAnnouncer } from '../nav/announcer';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { isWaiting } from './item';
import type { CoreOfflineBaseProvider } from './offline-base';
import { type CoreOfflineChange, type CoreOfflineItem, CoreOfflineQueue } from './queue';
import type { CoreSyncBaseProvider } from './sync-base';

export interface CoreOfflineListOptions<Work extends object, Id extends number | string> {
  offline: CoreOfflineBaseProvider<Work, Id, any>;
  sync: CoreSyncBaseProvider<Work, Id>;
  /** Gives the sync id of the list's work. It is called whenever the list loads. */
  getSyncId(): Id;
  /** Gives the id of the entry that a piece of work deletes; nothing for new entries. */
  getDeletedId(work: Work): number | undefined;
  /** Whether a piece of work belongs to what the screen shows now. */
  isShown?(work: Work): boolean;
  /** Called with all waiting work, in case the screen has to read more about it. */
  onLoaded?(items: CoreOfflineItem<Work>[]): void;
  /** The loader of the site's entries. */
  loader: CoreLoader<any, any, any>;
  /** Gives the site's entries that the screen shows. */
  getEntries(): { id: number }[];
  /** Gives the entry that the site has made of new work. */
  getEntry(answer: any): { id: number } | undefined;
  /** Translation key of what the user is asked before anything is deleted. */
  question: string;
}

/**
 * The offline work of a list to which users add and from which they delete: new entries and deletions that the site
 * doesn't have yet, and what the user can do about them. It is made while a component is constructed.
 * `core-offline-menu` is its menu.
 */
export class CoreOfflineList<Work extends object, Id extends number | string = number> {
  /** The entries show their buttons for deleting. */
  isDeleting = false;
  isSyncing = false;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly translate = inject(CoreTranslateProvider);
  private items: CoreOfflineItem<Work>[] = [];
  private lastLoad = 0;

  constructor(private readonly options: CoreOfflineListOptions<Work, Id>) {
    const events = inject(CoreEventsProvider);
    const observers = [
      events.on(CoreOfflineQueue.CHANGED, (change) => this.isOwn(change) && void this.load(), this.siteId),
      events.on(
        CoreOfflineQueue.SETTLED,
        (change) => this.isOwn(change) && void options.loader.reload(true),
        this.siteId,
      ),
    ];
    const shown = options.loader.shown.subscribe(() => void this.load());
    inject(DestroyRef).onDestroy(() => {
      observers.forEach((observer) => observer.off());
      shown.unsubscribe();
    });
  }

  /** The waiting work that belongs to what the screen shows. */
  get waiting(): CoreOfflineItem<Work>[] {
    return this.items.filter(({ work }) => this.options.isShown?.(work) ?? true);
  }

  get hasWaiting(): boolean {
    return this.waiting.some(isWaiting);
  }

  get hasRefused(): boolean {
    return this.waiting.some(({ isRefused }) => isRefused);
  }

  /** New entries that the site's list doesn't show yet. */
  get pending(): CoreOfflineItem<Work>[] {
    const { getDeletedId, getEntries } = this.options;
    const isListed = (item: CoreOfflineItem<Work>): boolean => getEntries().some((entry) => this.isAbout(item, entry));

    return this.waiting.filter((item) => !getDeletedId(item.work) && !(item.isTaken && isListed(item)));
  }

  /**
   * Gives an entry as the site has it by now; nothing while the user is changing one that was new before, because it
   * stands among the pending ones then.
   */
  getNewest<Entry extends { id: number }>(entry: Entry): Entry | undefined {
    const own = this.items.find((item) => !item.isRefused && this.isAbout(item, entry));

    return !own ? entry : own.isTaken ? (this.options.getEntry(own.answer) as Entry) : undefined;
  }

  deletionOf(entry: { id: number }): CoreOfflineItem<Work> | undefined {
    const deletion = this.findDeletion(entry);

    return deletion?.isRefused ? undefined : deletion;
  }

  /** Gives the deletion of an entry that the site has refused, so that the entry is still shown. */
  refusalOf(entry: { id: number }): CoreOfflineItem<Work> | undefined {
    const deletion = this.findDeletion(entry);

    return deletion?.isRefused ? deletion : undefined;
  }

  async load(): Promise<void> {
    const { offline, getSyncId, loader } = this.options;
    const load = ++this.lastLoad;
    // Work that the site has just taken is kept until its list shows it.
    const items = await offline.getItems(getSyncId(), this.siteId, loader.askedAt);
    if (load === this.lastLoad) {
      this.items = items;
      this.options.onLoaded?.(this.items);
    }
  }

  /** @param done Closes the page's menu. */
  async synchronise(done?: () => void): Promise<void> {
    this.isSyncing = true;
    await this.options.sync.synchronise(this.options.getSyncId(), true, this.siteId);
    this.isSyncing = false;
    done?.();
  }

  /** Deletes an entry of the site, after asking the user. */
  async delete(work: Work): Promise<void> {
    await this.confirmAnd(async () => {
      await this.options.offline.save(work, {}, this.siteId);
      this.announcer.say('core.deleted', true);
    });
  }

  /** Deletes an entry that waits, after asking the user. */
  async discard(item: CoreOfflineItem<Work>): Promise<void> {
    await this.confirmAnd(() => this.undo(item));
  }

  /** Takes back a waiting entry or deletion. */
  async undo(item: CoreOfflineItem<Work>): Promise<void> {
    // An entry that the site has is deleted there, too; one that is deleted there doesn't come back.
    if (await this.options.offline.remove(item, !this.options.getDeletedId(item.work))) {
      this.items = this.items.filter(({ localId }) => localId !== item.localId);
      this.announcer.say('core.deleted', true);
    } else {
      this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
    }
  }

  private isAbout({ answer }: CoreOfflineItem<Work>, { id }: { id: number }): boolean {
    return !!answer && this.options.getEntry(answer)?.id === id;
  }

  private findDeletion({ id }: { id: number }): CoreOfflineItem<Work> | undefined {
    return this.items.find(({ work }) => this.options.getDeletedId(work) === id);
  }

  private async confirmAnd(work: () => Promise<unknown>): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant(this.options.question),
        undefined,
        this.translate.instant('core.delete'),
      );
      await work();
    } catch (error) {
      // This shows nothing when the user has cancelled.
      this.domUtils.showErrorModal(error);
    }
  }

  private isOwn({ component, syncId }: CoreOfflineChange): boolean {
    return !component || (component === this.options.offline.component && syncId === this.options.getSyncId());
  }
}

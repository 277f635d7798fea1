import { inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import { CoreFileUploaderProvider } from '../fileuploader';
import { CoreSitesProvider } from '../sites';
import { CoreOfflineFiles } from './files';
import type { CoreOfflineItem, CoreOfflineOptions } from './item';
import { CoreOfflineQueue } from './queue';
import { CoreOfflineStore } from './store';

/** What a form needs of the queue and the store, for the one piece of work that it edits. */
export interface CoreOfflineFormAccess<Work> {
  /** Says what the form is about. Forms with the same key edit the same work. */
  key: string;
  open(localId?: number): Promise<CoreOfflineItem<Work> | undefined>;
  /**
   * Whether the site has taken a version of the work after a moment, by `performance.now()`, or has said what others have
   * made of the same.
   */
  hasAnsweredSince(time: number, localId?: number): Promise<boolean>;
  write(work: Work, options: CoreOfflineOptions): ReturnType<CoreOfflineStore['keepDraft']>;
  keep(work: Work, options: CoreOfflineOptions): Promise<CoreOfflineItem<Work>>;
  discard(localId: number): Promise<void>;
  /** Keeps the files on the device until the returned function is called, even when the site has got them. */
  holdFiles(files: CoreAttachment[]): () => void;
  clearTmpFiles(files: CoreAttachment[]): void;
}

/**
 * Describes a feature's offline work: what it holds, and what belongs together. It is the base of the services called
 * `…OfflineProvider`. The feature's `CoreSyncBaseProvider` says how the work is sent. docs/offline-work.md shows both.
 */
export abstract class CoreOfflineBaseProvider<
  Work extends object,
  Id extends number | string = number,
  Answer = unknown,
> {
  /** The name under which the feature registers its work, and under which screens keep it from being sent. */
  abstract readonly component: string;

  /**
   * The version of the work's format. An update that changes the format counts it up, and `convert` brings work of an
   * older version into the new format.
   */
  readonly version: number = 1;
  convert?(work: any, version: number): Work;

  protected readonly queue = inject(CoreOfflineQueue);
  protected readonly sites = inject(CoreSitesProvider);
  private readonly files = inject(CoreOfflineFiles);
  private readonly store = inject(CoreOfflineStore);
  private readonly uploader = inject(CoreFileUploaderProvider);

  /**
   * Gives the id of what the work belongs to, such as an activity, a conversation or a course. Work with the same sync
   * id is sent in the order in which it was done, and kept from being sent together.
   */
  protected abstract syncIdOf(work: Work): Id;

  /**
   * Gives a key for work of which the site keeps only one, such as a mark or a rating. New work replaces waiting work
   * with the same key.
   */
  protected keyOf(_work: Work): number | string | undefined {
    return undefined;
  }

  /**
   * Stores the work and sends it.
   *
   * @returns The site's answer; nothing while the work has to wait. Rejects when the site refuses the work, which then
   * stays on the device until it is saved again or removed.
   */
  save(
    work: Work,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<Answer | undefined> {
    return this.queue.save(siteId, this.describeWork(work, options));
  }

  /** Only stores the work. It is sent later, together with other waiting work. */
  keep(
    work: Work,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<Work>> {
    return this.queue.keep(siteId, this.describeWork(work, options));
  }

  /** Gives a form access to the piece of work that it edits. */
  inForm(first: Work, about?: unknown, siteId = this.sites.getCurrentSiteId()): CoreOfflineFormAccess<Work> {
    const { files, queue, store, uploader, component } = this;
    // New work usually has no key, since there can be any number. While it is being written, it is known by what it is
    // about.
    const ownKey = this.keyOf(first);
    const key = String(ownKey ?? `new ${JSON.stringify(about ?? this.syncIdOf(first))}`);

    return {
      key,
      open: async (localId) => {
        await store.spareNewer(siteId, { component, localId, key, format: this });

        const item = await store.getForForm(siteId, component, { localId, key, format: this });
        // The same may have been changed elsewhere since, which is another piece.
        const next = item?.isTaken && ownKey !== undefined;

        return (next && (await store.getForForm(siteId, component, { key, format: this }))) || item;
      },
      hasAnsweredSince: async (time, localId) => {
        const items = await store.getItems(siteId, component, this.syncIdOf(first), this, time);

        return items.some(
          ({ localId: id, takenAt = -Infinity, work }) =>
            takenAt > time && (id === localId || (ownKey !== undefined && this.keyOf(work as Work) === ownKey)),
        );
      },
      // What has an id needs no other key to be found.
      write: (work, options) =>
        store.keepDraft(siteId, { ...this.describeWork(work, options), key: options.localId ? ownKey : key }),
      keep: (work, options) => queue.keep(siteId, { ...this.describeWork(work, options), isFromForm: true }),
      holdFiles: (shown) => files.use(shown),
      clearTmpFiles: (chosen) => uploader.clearTmpFiles(chosen),
      discard: (localId) => store.discardDraft({ siteId, localId, component, syncId: this.syncIdOf(first) }),
    };
  }

  /**
   * Rejects when a newer version of the application has stored something under this key, because that must not be
   * replaced.
   */
  async spareNewer(key: number | string, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.store.spareNewer(siteId, { component: this.component, key, format: this });
  }

  /**
   * Gives the work that the site doesn't have yet, with one sync id or all of it, in the order in which it was begun.
   *
   * @param since Also gives work that the site has taken after this moment. The loader needs that for `addOwnWork`.
   */
  async getItems(
    syncId?: Id,
    siteId = this.sites.getCurrentSiteId(),
    since?: number,
  ): Promise<CoreOfflineItem<Work>[]> {
    const items = await this.store.getItems(siteId, this.component, syncId, this, since);
    const keyOf = ({ work, localId }: CoreOfflineItem<Work>) => this.keyOf(work) ?? localId;
    const last = new Map(items.filter(({ isRefused }) => !isRefused).map((item) => [keyOf(item), item]));

    // Of several pieces of work with the same key, only the last one counts.
    return items.filter((item) => !item.isTaken || last.get(keyOf(item)) === item);
  }

  /** Gives the work that has a `draft`, because the user is writing it or has never saved it. */
  getDrafts(syncId?: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreOfflineItem<Work>[]> {
    return this.store.getDrafts(siteId, this.component, syncId, this);
  }

  /** Gives the site's answer to an item that it has. */
  async answerTo(localId: number, siteId = this.sites.getCurrentSiteId()): Promise<Answer | undefined> {
    return (await this.store.getForForm(siteId, this.component, { localId, format: this }))?.answer;
  }

  /**
   * Removes work because the user withdraws it, or doesn't need what the site has refused.
   *
   * @param alsoOnSite It is also withdrawn when the site has all of it.
   * @returns False when the site has the work already: then it has to be deleted there.
   */
  remove(item: CoreOfflineItem<Work>, alsoOnSite?: boolean): Promise<boolean> {
    return this.queue.remove(item, alsoOnSite);
  }

  private describeWork(work: Work, options: CoreOfflineOptions) {
    return {
      ...options,
      work,
      component: this.component,
      syncId: this.syncIdOf(work),
      key: this.keyOf(work),
      format: this,
    };
  }
}

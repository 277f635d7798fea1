import { inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import { CoreFileUploaderProvider } from '../fileuploader';
import { CoreSitesProvider } from '../sites';
import { CoreOfflineFiles } from './files';
import { type CoreOfflineItem, type CoreOfflineOptions, parse } from './item';
import { CoreOfflineQueue } from './queue';
import { CoreOfflineStore } from './store';
import { CoreOfflineTaken } from './taken';

/** What a form needs of the queue and the store, for the one piece of work that it edits. */
export interface CoreOfflineFormAccess<Work> {
  /** Says what the form is about. Forms with the same key edit the same work. */
  key: string;
  /** There can be any number of such things, so what was saved once isn't what the next form writes. */
  isNew: boolean;
  open(localId?: number): Promise<CoreOfflineItem<Work> | undefined>;
  write(work: Work, options: CoreOfflineOptions): ReturnType<CoreOfflineStore['keepDraft']>;
  keep(work: Work, options: CoreOfflineOptions): Promise<CoreOfflineItem<Work>>;
  discard(localId: number): Promise<void>;
  /** Whether the site has got the work since this start of the application. */
  wasSent(localId: number): boolean;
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
  private readonly taken = inject(CoreOfflineTaken);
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
   * Stores the work, sends it, and removes it when the site has it.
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
      isNew: ownKey === undefined,
      open: async (localId) => {
        await store.spareNewer(siteId, { component, localId, key, format: this });

        return store.getForForm(siteId, component, { localId, key, format: this });
      },
      write: (work, options) => store.keepDraft(siteId, { ...this.describeWork(work, options), key }),
      keep: (work, options) => queue.keep(siteId, this.describeWork(work, options)),
      holdFiles: (shown) => files.use(shown),
      clearTmpFiles: (chosen) => uploader.clearTmpFiles(chosen),
      discard: (localId) => store.discardDraft({ siteId, localId, component, syncId: this.syncIdOf(first) }),
      wasSent: (localId) => store.wasSent({ siteId, localId }),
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
  getItems(syncId?: Id, siteId = this.sites.getCurrentSiteId(), since?: number): Promise<CoreOfflineItem<Work>[]> {
    return this.store.getItems(siteId, this.component, syncId, this, since);
  }

  /** Gives the work that has a `draft`, because the user is writing it or has never saved it. */
  getDrafts(syncId: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreOfflineItem<Work>[]> {
    return this.store.getDrafts(siteId, this.component, syncId, this);
  }

  /** Gives the site's answer to an item that it has taken since the start of the application. */
  answerTo(localId: number, siteId = this.sites.getCurrentSiteId()): Answer | undefined {
    return parse(this.taken.answerTo(siteId, localId) ?? null);
  }

  /**
   * Removes work because the user withdraws it, or doesn't need what the site has refused.
   *
   * @returns False when the site has the work already: then it has to be deleted there.
   */
  remove(item: CoreOfflineItem<Work>): Promise<boolean> {
    return this.queue.remove(item);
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

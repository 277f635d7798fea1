import { inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import { CoreFileUploaderProvider } from '../fileuploader';
import { CoreSitesProvider } from '../sites';
import { CoreOfflineFiles } from './files';
import type { CoreOfflineItem, CoreOfflineOptions } from './item';
import { CoreOfflineQueue } from './queue';
import { CoreOfflineStore } from './store';

/** The one piece of work that a form shows, as the queue and the store know it. */
export interface CoreOfflineFormAccess<Work> {
  /** Tells what the form is about. */
  key: string;
  open(localId?: number): Promise<CoreOfflineItem<Work> | undefined>;
  write(work: Work, options: CoreOfflineOptions): ReturnType<CoreOfflineStore['keepDraft']>;
  save(work: Work, options: CoreOfflineOptions): Promise<CoreOfflineItem<Work>>;
  discard(localId: number): Promise<void>;
  /** Since this start. */
  wasSent(localId: number): boolean;
  /** The files stay on the device until that is ended, also when the site has them. */
  holdFiles(files: CoreAttachment[]): () => void;
  clearTmpFiles(files: CoreAttachment[]): void;
}

/**
 * A feature's offline work: base of the services called `…OfflineProvider`, which say what the work holds. How it is sent
 * says the feature's `CoreSyncBaseProvider`. docs/offline-work.md shows both.
 */
export abstract class CoreOfflineBaseProvider<
  Work extends object,
  Id extends number | string = number,
  Answer = unknown,
> {
  /** The name under which the feature registers its work, and under which screens block it. */
  abstract readonly component: string;

  /**
   * Counted up when an update changes what the work looks like. `convert` then gets what older versions of the
   * application have stored, and gives it today's look.
   */
  readonly version: number = 1;
  convert?(work: any, version: number): Work;

  protected readonly queue = inject(CoreOfflineQueue);
  protected readonly sites = inject(CoreSitesProvider);
  private readonly files = inject(CoreOfflineFiles);
  private readonly store = inject(CoreOfflineStore);
  private readonly uploader = inject(CoreFileUploaderProvider);

  /** What has one sync id is sent in its order, and blocked together: the id of an activity, a conversation, a course. */
  protected abstract syncIdOf(work: Work): Id;

  /** For what the site has once, such as a mark or a rating: newer work with the same key takes the place of older. */
  protected keyOf(_work: Work): number | string | undefined {
    return undefined;
  }

  /**
   * Stores the work, sends it, and removes it when the site has it.
   *
   * @returns The site's answer; nothing while the work has to wait. Rejects when the site refuses it: what the user has
   * written stays then, until it is saved again or removed.
   */
  save(
    work: Work,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<Answer | undefined> {
    return this.queue.save(siteId, this.describeWork(work, options));
  }

  /** Only stores the work. It is sent with what else waits. */
  keep(
    work: Work,
    options: CoreOfflineOptions = {},
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<Work>> {
    return this.queue.keep(siteId, this.describeWork(work, options));
  }

  /** What a form has to do with the queue: it shows and changes one item. */
  inForm(first: Work, about?: unknown, siteId = this.sites.getCurrentSiteId()): CoreOfflineFormAccess<Work> {
    const { files, queue, store, uploader, component } = this;
    // What is new has no key once it is saved. Until then it is known by what it is about.
    const key = String(this.keyOf(first) ?? `new ${JSON.stringify(about ?? this.syncIdOf(first))}`);

    return {
      key,
      open: async (localId) => {
        await store.spareNewer(siteId, { component, localId, key, format: this });

        return store.getForForm(siteId, component, { localId, key, format: this });
      },
      write: (work, options) => store.keepDraft(siteId, { ...this.describeWork(work, options), key }),
      save: (work, options) => queue.keep(siteId, this.describeWork(work, options)),
      holdFiles: (shown) => files.use(shown),
      clearTmpFiles: (chosen) => uploader.clearTmpFiles(chosen),
      discard: (localId) => store.discardDraft({ siteId, localId, component, syncId: this.syncIdOf(first) }),
      wasSent: (localId) => store.wasSent({ siteId, localId }),
    };
  }

  /** Rejects when a newer version of the application has stored something under this key: nobody begins it anew then. */
  async spareNewer(key: number | string, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.store.spareNewer(siteId, { component: this.component, key, format: this });
  }

  /**
   * What the site doesn't have yet, of one sync id or of all, in the order in which it was begun.
   *
   * @param since Also what it has taken after this moment: a loader's `addOwnWork` asks for it so.
   */
  getItems(syncId?: Id, siteId = this.sites.getCurrentSiteId(), since?: number): Promise<CoreOfflineItem<Work>[]> {
    return this.store.getItems(siteId, this.component, syncId, this, since);
  }

  /** What the user is writing, or has left half-written, with its `draft`. */
  getDrafts(syncId: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreOfflineItem<Work>[]> {
    return this.store.getDrafts(siteId, this.component, syncId, this);
  }

  /**
   * The user takes it back, or no longer needs what the site has refused.
   *
   * @returns False when the site had it before: then it has to be deleted there.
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

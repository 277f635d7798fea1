import { inject } from '@angular/core';

import { CoreError } from '@classes/errors';

import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreTimeUtilsProvider } from '../utils/time';
import { type CoreOfflineBaseProvider } from './offline-base';
import { type CoreOfflineFormat, type CoreOfflineItem, type CoreOfflineSending } from './item';
import { CoreOfflineQueue } from './queue';

/** The result of sending the offline work of an item. */
export interface CoreSyncResult {
  /** Something was sent, so screens that show the item have to read it again. */
  updated: boolean;
  /** Texts for the user: what the site did not take, and why. */
  warnings: string[];
}

/** Describes a piece of work to its user: its name, and the texts that can be copied when the site refuses it. */
export interface CoreOfflineDescription {
  /**
   * A text of the site, which is shown in plain words. If there is neither a name nor a text or file, the user isn't told
   * about a refusal. What only lacks a title gets a general name.
   */
  name?: string;
  /** What the user has written. With it, or with files, refused work stays until its writer has removed it. */
  text?: string;
  /** Where the work belongs: an address below the site's own, which a link handler knows. */
  link?: string;
}

/** Sends a feature's offline work. It is the base of the services called `…SyncProvider`. */
export abstract class CoreSyncBaseProvider<Work extends object, Id extends number | string = number> {
  protected readonly queue = inject(CoreOfflineQueue);
  protected readonly sites = inject(CoreSitesProvider);
  protected readonly syncProvider = inject(CoreSyncProvider);
  protected readonly translate = inject(CoreTranslateProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  protected abstract readonly offline: CoreOfflineBaseProvider<Work, Id, any>;

  /**
   * Sends the work to the site, with one call of `sending.write`. It can also put the result into the stored answers.
   * To refuse something that the site would take, throw a `CoreRefusedError`.
   *
   * Where others may have changed the same thing, this also runs with the work that the user began with, to find out how
   * that call would look. `write` then sends nothing and throws, so whatever follows it must only happen after its
   * answer. A `finally` runs twice. The same holds for `sendChange`.
   */
  abstract send(work: Work, sending: CoreOfflineSending): Promise<unknown>;

  /**
   * Sends a change to work that the site has in an older version. Features whose work creates something need this, so
   * that it isn't created twice.
   *
   * @param answer The site's answer to the older version.
   */
  sendChange?(work: Work, answer: any, sending: CoreOfflineSending): Promise<unknown>;

  /** Deletes work on the site that the user has withdrawn. Without this method it stays there. */
  withdraw?(work: Work, answer: any, sending: CoreOfflineSending): Promise<unknown>;

  /**
   * Names the record that work with a key changes. Features need this where several keys belong to one record, so that
   * its changes arrive in their order also when the site fails over one of them.
   */
  recordOf?(work: Work): number | string | undefined;

  /**
   * Whether new pieces of work, which have no key, say nothing of one another, such as posts in a forum. Then one that
   * can't be sent doesn't hold up the next.
   */
  readonly areIndependent: boolean = false;

  /**
   * Codes with which the site refuses work because something newer stands there. They are for versions that the feature
   * compares itself: the values of others (`theirs`) need none.
   */
  readonly outdatedCodes: readonly string[] = [];

  /**
   * Turns parameters of the call into work. It is needed where they have other names or another form, so that what
   * somebody else has written is shown at the right field.
   */
  toWork?: (params: any) => Partial<Work>;

  abstract describe(work: Work, siteId: string): CoreOfflineDescription | Promise<CoreOfflineDescription>;

  /**
   * Called when work of an item was sent or refused in the background. The user has been told about refusals by then.
   */
  autoSynced(_id: Id, _siteId: string): void {
    // For features with an event of their own.
  }

  /**
   * Sends an item's offline work now. Who calls it has to show the warnings, among them those of the background that the
   * user has not seen yet. `synchronise` does that.
   */
  async sync(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreSyncResult> {
    const { component } = this.offline;
    if (this.syncProvider.isBlocked(component, id, '', siteId)) {
      throw new CoreError(this.translate.instant('core.errorsyncblocked'));
    }
    const updated = await this.queue.send(siteId, component, id);
    await this.syncProvider.setTime(component, id, siteId);

    return { updated, warnings: await this.queue.takeNews(siteId, component, id) };
  }

  /**
   * Sends an item's offline work, and tells the user what the site has refused.
   *
   * @param isWanted The user has asked for it, and is also told what still waits, and why.
   * @param others What is sent at the same time, such as the ratings of an activity. One dialog tells of everything.
   */
  async synchronise(
    id: Id,
    isWanted: boolean,
    siteId = this.sites.getCurrentSiteId(),
    others: [sync: CoreSyncBaseProvider<any, any>, id: number | string][] = [],
  ): Promise<void> {
    const texts = await Promise.all([
      this.describeResult(this.sync(id, siteId), id, isWanted, siteId),
      ...others.map(([sync, other]) => sync.describeResult(sync.sync(other, siteId), other, isWanted, siteId)),
    ]);
    this.domUtils.showErrorModal(texts.flat().join('\n\n'));
  }

  /** @param id Nothing for all items. */
  protected async tellResult(
    sending: Promise<CoreSyncResult>,
    id: Id | undefined,
    isWanted: boolean,
    siteId: string,
  ): Promise<void> {
    this.domUtils.showErrorModal((await this.describeResult(sending, id, isWanted, siteId)).join('\n\n'));
  }

  private async describeResult(
    sending: Promise<CoreSyncResult>,
    id: Id | undefined,
    isWanted: boolean,
    siteId: string,
  ): Promise<string[]> {
    try {
      const { warnings } = await sending;
      const waiting = isWanted ? await this.offline.getItems(id, siteId) : [];

      return [...warnings, ...(await this.queue.describeProblems(waiting))];
    } catch (error) {
      if (isWanted) {
        this.domUtils.showErrorModalDefault(error, 'core.errorsync', true);
      }

      return [];
    }
  }

  get component(): string {
    return this.offline.component;
  }

  get format(): CoreOfflineFormat {
    return this.offline;
  }

  /** Gives the work of an item that the site doesn't have yet. */
  getItems(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreOfflineItem<Work>[]> {
    return this.offline.getItems(id, siteId);
  }

  /** When the item was last synchronised, as a text for the user; empty for never. */
  async getReadableSyncTime(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<string> {
    const time = await this.syncProvider.getTime(this.offline.component, id, siteId);

    return time ? this.timeUtils.formatDate(time) : '';
  }
}

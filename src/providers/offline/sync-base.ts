import { inject } from '@angular/core';

import { CoreError } from '@classes/errors';

import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreTimeUtilsProvider } from '../utils/time';
import { type CoreOfflineBaseProvider } from './offline-base';
import { type CoreOfflineFormat, type CoreOfflineItem, type CoreOfflineSending, isWaiting } from './item';
import { CoreOfflineQueue } from './queue';

/** What became of an item's offline work. */
export interface CoreSyncResult {
  /** Something was sent, so screens that show the item have to read it again. */
  updated: boolean;
  /** Texts for the user: what the site did not take, and why. */
  warnings: string[];
}

/** What the user calls a piece of work, and what of it is to be copied when the site refuses it. */
export interface CoreOfflineDescription {
  /** Without a name the user hears nothing of a refusal. */
  name?: string;
  /** What the user has written. With it, or with files, refused work stays until its writer has removed it. */
  text?: string;
  /** Where it stands, or would stand: an address below the site's own that a link handler knows. */
  link?: string;
}

/** How a feature's offline work is sent: base of the services called `…SyncProvider`. */
export abstract class CoreSyncBaseProvider<Work extends object, Id extends number | string = number> {
  protected readonly queue = inject(CoreOfflineQueue);
  protected readonly sites = inject(CoreSitesProvider);
  protected readonly syncProvider = inject(CoreSyncProvider);
  protected readonly translate = inject(CoreTranslateProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  protected abstract readonly offline: CoreOfflineBaseProvider<Work, Id, any>;

  /**
   * Brings the work to the site, with one call of `sending.write`. What the answer changes in stored answers is amended
   * here too. To refuse something that the site would take, throw a `CoreRefusedError`.
   */
  abstract send(work: Work, sending: CoreOfflineSending): Promise<unknown>;

  /**
   * The user has changed the work after the site got an older version. Features whose work makes something new need it,
   * so that it isn't made twice.
   *
   * @param answer The site's answer to that version.
   */
  sendChange?(work: Work, answer: any, sending: CoreOfflineSending): Promise<unknown>;

  /** The user has taken the work back after the site got it. Without this step it stays there. */
  takeBack?(work: Work, answer: any, sending: CoreOfflineSending): Promise<unknown>;

  /**
   * What the parameters of the call say, as work. Needed where they have other names or another shape, so that the user
   * sees what somebody else has written meanwhile in its place.
   */
  toWork?: (params: any) => Partial<Work>;

  abstract describe(work: Work, siteId: string): CoreOfflineDescription | Promise<CoreOfflineDescription>;

  /** The background has sent something of an item, or the site has refused it. The user is told of that by then. */
  autoSynced(_id: Id, _siteId: string): void {
    // For features with an event of their own.
  }

  /**
   * Sends an item's offline work now. Screens call it when they open the item or when the user asks, and show the
   * warnings, among them those of the background that the user has not seen yet.
   */
  async sync(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreSyncResult> {
    const { component } = this.offline;
    if (this.syncProvider.isBlocked(component, id, '', siteId)) {
      throw new CoreError(this.translate.instant('core.errorsyncblocked'));
    }
    const updated = await this.queue.send(siteId, component, id);
    await this.syncProvider.setTime(component, id, siteId);

    return { updated, warnings: await this.syncProvider.takeWarnings(siteId, component, id) };
  }

  get component(): string {
    return this.offline.component;
  }

  get format(): CoreOfflineFormat {
    return this.offline;
  }

  /** What of an item is not on the site yet. */
  getItems(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<CoreOfflineItem<Work>[]> {
    return this.offline.getItems(id, siteId);
  }

  /** Whether anything of an item is going to be sent. */
  async hasWork(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    return (await this.getItems(id, siteId)).some(isWaiting);
  }

  /** When the item was last synchronised, as a text for the user; empty for never. */
  async getReadableSyncTime(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<string> {
    const time = await this.syncProvider.getTime(this.offline.component, id, siteId);

    return time ? this.timeUtils.formatDate(time) : '';
  }
}

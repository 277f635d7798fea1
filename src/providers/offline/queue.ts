import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';

import { CoreAppProvider } from '../app';
import { CoreEventsProvider } from '../events';
import { CoreLoggerProvider } from '../logger';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineFiles } from './files';
import { type CoreOfflineChange, type CoreOfflineItem, type CoreOfflineNewWork, toItem } from './item';
import { CoreOfflineSender, type Outcome } from './sender';
import { CoreOfflineStore } from './store';
import type { OfflineRow } from './table';

export type * from './item';

/**
 * Decides when the offline work of all features goes out. Features use it through their `CoreOfflineBaseProvider` and
 * `CoreSyncBaseProvider`.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineQueue {
  static readonly CHANGED = CoreOfflineStore.CHANGED;
  /** What waited under one id was sent or refused, as far as that goes now: once for all of it. */
  static readonly SENT = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;
  /** The same, for what the background has sent: screens have to read it again. */
  static readonly SYNCED = 'offline_work_synced' as CoreSiteEvent<CoreOfflineChange>;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly features = inject(CoreOfflineFeatures);
  private readonly files = inject(CoreOfflineFiles);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineQueue');
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sender = inject(CoreOfflineSender);
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);

  private readonly held = new Map<string, number>();
  private readonly running = new Map<string, Promise<boolean>>();

  /**
   * While a form shows an item, neither that nor what comes after it is sent.
   *
   * @returns Ends that, and sends what has waited for it.
   */
  hold({ siteId, localId, component, syncId }: CoreOfflineItem): () => void {
    const key = `${siteId}${localId}`;
    this.held.set(key, (this.held.get(key) ?? 0) + 1);
    let isHeld = true;

    return () => {
      if (isHeld) {
        isHeld = false;
        const left = this.held.get(key)! - 1;
        if (left) {
          this.held.set(key, left);
        } else {
          this.held.delete(key);
          void this.send(siteId, component, syncId).catch(() => undefined);
        }
      }
    };
  }

  /** Stores work, in place of what it changes. */
  async keep(siteId: string, work: CoreOfflineNewWork): Promise<CoreOfflineItem> {
    return toItem(await this.store.keep(siteId, work), siteId);
  }

  /**
   * Stores work and sends it.
   *
   * @returns The site's answer; nothing while the work has to wait. Rejects with what the site has against it.
   */
  async save(siteId: string, work: CoreOfflineNewWork): Promise<any> {
    const row = await this.store.keep(siteId, work);
    try {
      return await this.deliver(siteId, row);
    } catch (error) {
      if (work.staysInForm && !work.localId) {
        await this.remove(toItem(row, siteId));
      }
      throw error;
    }
  }

  /** Sends again what the site did not take. */
  async retry({ siteId, localId }: CoreOfflineItem): Promise<any> {
    const rows = await this.store.rowsOf(siteId);
    await rows.retry(-localId);
    const [row] = await rows.get({ id: -localId });
    if (row) {
      this.store.changed(row, siteId);
    }

    return row && this.deliver(siteId, row);
  }

  /**
   * The user takes it back. What is on its way is taken back on the site as well, if the feature can.
   *
   * @returns False when the site had it before.
   */
  async remove({ siteId, localId }: CoreOfflineItem): Promise<boolean> {
    const rows = await this.store.rowsOf(siteId);
    const [row] = await rows.get({ id: -localId });
    // The site may have got it in this very moment.
    if (!row || !(await rows.remove(row.id, this.sender.orphaned()))) {
      return false;
    }
    this.store.changed(row, siteId);
    void this.run(siteId, row.component, row.syncid).catch(() => undefined);
    await this.store.tidyFiles(siteId);

    return true;
  }

  /**
   * Sends what waits under one id.
   *
   * @returns Whether the site has got or refused anything. Rejects when it can't be reached; the rest stays then.
   */
  send(siteId: string, component: string, syncId: number | string): Promise<boolean> {
    return this.run(siteId, component, JSON.stringify(syncId));
  }

  /** `SENT` will follow. */
  isSending(siteId: string, component: string, syncId: number | string): boolean {
    return this.running.has(runKey(siteId, component, JSON.stringify(syncId)));
  }

  /** Sends everything that waits, but for what is being edited, and tells the user what the site did not take. */
  async sendAll(siteId?: string): Promise<void> {
    const siteIds = siteId ? [siteId] : await this.sites.getSitesIds();
    const failed = (await Promise.allSettled(siteIds.map((id) => this.sendSite(id)))).find(
      (result) => result.status === 'rejected',
    );
    await this.tellCurrentUser();
    if (failed) {
      throw failed.reason;
    }
  }

  /** What the site did not take while the user was away, and the way to what is left of it. */
  async tellCurrentUser(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const warnings = siteId ? await this.sync.takeWarnings(siteId) : [];
    if (!warnings.length) {
      return;
    }
    const title = this.translate.instant('core.offline.nottaken');
    const text = warnings.join('\n\n');
    if (await this.hasRefused(siteId)) {
      // Nothing else waits until the user has read it.
      void this.domUtils
        .showConfirm(text, title, this.translate.instant('core.view'), this.translate.instant('core.close'))
        .then(() => this.navigator.openModal('CoreMainMenuUnsentPage'))
        .catch(() => undefined);
    } else {
      this.domUtils.showAlert(title, text);
    }
  }

  async forgetSite(siteId: string): Promise<void> {
    await this.files.removeAll(siteId);
  }

  private async hasRefused(siteId: string): Promise<boolean> {
    return !!(await (await this.store.rowsOf(siteId)).get({ refused: 1, removed: 0 })).length;
  }

  /** Resolves when the site has taken this version, or when it has to wait. */
  private async deliver(siteId: string, { callid, component, syncid }: OfflineRow): Promise<unknown> {
    const send = async (): Promise<Outcome> => {
      // What is being sent already may take it along.
      await this.running.get(runKey(siteId, component, syncid))?.catch(() => undefined);
      if (this.sender.waiting.has(callid)) {
        await this.run(siteId, component, syncid).catch((error) =>
          this.logger.debug(`Work of "${component}" has to wait`, error),
        );
      }

      return {};
    };
    const { error, answer } = await Promise.race([
      new Promise<Outcome>((resolve) => this.sender.waiting.set(callid, resolve)),
      send(),
    ]);
    this.sender.waiting.delete(callid);
    if (error) {
      throw error;
    }

    return answer;
  }

  private async sendSite(siteId: string): Promise<void> {
    const errors: unknown[] = [];

    // One after the other: a site with much waiting for it must not keep the user's own requests waiting.
    for (const { component, syncid } of await (await this.store.rowsOf(siteId)).getWaiting()) {
      const syncId = JSON.parse(syncid);
      if (this.sync.isBlocked(component, syncId, '', siteId)) {
        continue;
      }
      try {
        if (await this.run(siteId, component, syncid)) {
          await this.sync.setTime(component, syncId, siteId);
          this.events.trigger(CoreOfflineQueue.SYNCED, { component, syncId }, siteId);
          (await this.features.getSync(component))?.autoSynced(syncId, siteId);
        }
      } catch (error) {
        errors.push(error);
      }
    }
    if (errors.length) {
      throw errors[0];
    }
  }

  /** What has one id is sent one after the other, and never twice at once. */
  private run(siteId: string, component: string, syncid: string): Promise<boolean> {
    const key = runKey(siteId, component, syncid);
    let running = this.running.get(key);
    if (!running) {
      running = this.sendRows(siteId, component, syncid).finally(() => this.running.delete(key));
      this.running.set(key, running);
    }

    return running;
  }

  private async sendRows(siteId: string, component: string, syncid: string): Promise<boolean> {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
    const rows = await this.store.rowsOf(siteId);
    const feature = await this.features.getSync(component);
    const tried = new Set<string>();
    let hasChanged = false;

    try {
      // What waits is looked up before each sending: the user may have changed, added or taken back something.
      while (feature) {
        const row = (await rows.get({ component, syncid, refused: 0, saved: 1 })).find(
          ({ callid }) => !tried.has(callid),
        );
        if (!row || this.held.has(`${siteId}${-row.id}`)) {
          break;
        }
        tried.add(row.callid);
        hasChanged =
          (await this.files.whileUsed(row.files, () => this.sender.send(row, rows, siteId, feature))) || hasChanged;
      }
    } finally {
      if (hasChanged) {
        this.events.trigger(CoreOfflineQueue.SENT, { component, syncId: JSON.parse(syncid) }, siteId);
      }
    }
    await this.store.tidyFiles(siteId);

    return hasChanged;
  }
}

function runKey(siteId: string, component: string, syncid: string): string {
  return [siteId, component, syncid].join(' ');
}

import { inject } from '@angular/core';

import { CoreError } from '@classes/errors';

import { CoreAppProvider } from './app';
import { CoreLoggerProvider } from './logger';
import { CoreSitesProvider } from './sites';
import { CoreSyncProvider } from './sync';
import { CoreTranslateProvider } from './translate';

/** What became of an item's offline work. */
export interface CoreSyncResult {
  /** Something was sent, so screens that show the item have to read it again. */
  updated: boolean;
  /** Texts for the user: what the site refused, and why. */
  warnings: string[];
}

/**
 * Base of the services that send a feature's offline work to the server. The feature says which items have offline work
 * and sends the work of one; no item is sent twice at once or while a screen is editing it.
 *
 *     @Injectable({ providedIn: 'root' })
 *     export class AddonModChoiceSyncProvider extends CoreSyncBaseProvider {
 *       static readonly AUTO_SYNCED = 'addon_mod_choice_auto_synced';
 *       protected readonly component = AddonModChoiceProvider.COMPONENT;
 *       protected getPendingItems(siteId: string) { … }
 *       protected sendItem(id: number, siteId: string) { … }
 *       protected override autoSynced(id: number, result: CoreSyncResult, siteId: string) {
 *         this.events.trigger(AddonModChoiceSyncProvider.AUTO_SYNCED, { choiceId: id, ...result }, siteId);
 *       }
 *     }
 */
export abstract class CoreSyncBaseProvider<
  Id extends number | string = number,
  Result extends CoreSyncResult = CoreSyncResult,
> {
  protected readonly app = inject(CoreAppProvider);
  protected readonly logger = inject(CoreLoggerProvider).getInstance(this.constructor.name);
  protected readonly sites = inject(CoreSitesProvider);
  protected readonly syncProvider = inject(CoreSyncProvider);
  protected readonly translate = inject(CoreTranslateProvider);

  /** The component under which screens block the items and their times are kept. */
  protected abstract readonly component: string;
  /** Within this time an item is not synchronised again by itself, in milliseconds. */
  protected readonly syncInterval: number = 300000;

  private readonly ongoing = new Map<string, Promise<Result>>();

  /** The items with offline work on a site. */
  protected abstract getPendingItems(siteId: string): Promise<Id[]>;

  /**
   * Sends the offline work of an item and removes from the store what has arrived. What the site refuses for good is
   * removed too, with a warning; when the site can't be reached it rejects, and the work stays for the next time.
   */
  protected abstract sendItem(id: Id, siteId: string): Promise<Result>;

  /** Called for each item that background synchronisation has treated: the feature tells its screens. */
  protected autoSynced(_id: Id, _result: Result, _siteId: string): void {
    // Features without screens that follow it have nothing to do.
  }

  /** Sends an item's offline work now. While that is going on already, its result is given. */
  sync(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<Result> {
    const key = `${siteId}#${id}`;
    let running = this.ongoing.get(key);

    if (!running) {
      running = this.run(id, siteId).finally(() => this.ongoing.delete(key));
      this.ongoing.set(key, running);
    }

    return running;
  }

  /** The same unless the item was synchronised a moment ago; resolves with nothing then. */
  async syncIfNeeded(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<Result | undefined> {
    return (await this.isSyncNeeded(id, siteId)) ? this.sync(id, siteId) : undefined;
  }

  /**
   * Sends what waits, for one site or for every stored one. What is being edited is left for the next time.
   *
   * @param force Also what was synchronised a moment ago.
   */
  async syncAll(siteId?: string, force = false): Promise<void> {
    const siteIds = siteId ? [siteId] : await this.sites.getSitesIds();
    const failed = (await Promise.allSettled(siteIds.map((id) => this.syncSite(id, force)))).find(
      (result) => result.status === 'rejected',
    );

    if (failed) {
      throw failed.reason;
    }
  }

  isSyncing(id: Id, siteId = this.sites.getCurrentSiteId()): boolean {
    return this.ongoing.has(`${siteId}#${id}`);
  }

  /** Resolves when the item is not being sent, whatever became of it. Screens wait for it before they read offline work. */
  async waitForSync(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await this.ongoing.get(`${siteId}#${id}`)?.catch(() => undefined);
  }

  /** When the item was last synchronised, in milliseconds; 0 for never. */
  async getSyncTime(id: Id, siteId?: string): Promise<number> {
    return (await this.syncProvider.getSyncRecord(this.component, id, siteId)).time;
  }

  /** The same as a text for the user, empty for never. */
  async getReadableSyncTime(id: Id, siteId?: string): Promise<string> {
    const time = await this.getSyncTime(id, siteId);

    return time
      ? new Intl.DateTimeFormat(document.documentElement.lang, { dateStyle: 'medium', timeStyle: 'short' }).format(time)
      : '';
  }

  /** Warnings of an automatic synchronisation that the user has not seen yet. Asking for them counts as seeing them. */
  async takeSyncWarnings(id: Id, siteId?: string): Promise<string[]> {
    const { warnings } = await this.syncProvider.getSyncRecord(this.component, id, siteId);
    if (warnings.length) {
      await this.syncProvider.updateSyncRecord(this.component, id, { warnings: [] }, siteId);
    }

    return warnings;
  }

  async isSyncNeeded(id: Id, siteId?: string): Promise<boolean> {
    return Date.now() - (await this.getSyncTime(id, siteId)) >= this.syncInterval;
  }

  /** The warning about work that the site has refused for good. */
  protected refusedWarning(name: string, error: unknown): string {
    return this.translate.instant('core.warningofflinedatadeleted', {
      name,
      error: (error as Error | undefined)?.message || String(error ?? ''),
    });
  }

  private async syncSite(siteId: string, force: boolean): Promise<void> {
    const errors: unknown[] = [];

    // One after the other: a site with much waiting for it must not keep the user's own requests waiting.
    for (const id of await this.getPendingItems(siteId)) {
      if (this.syncProvider.isBlocked(this.component, id) || (!force && !(await this.isSyncNeeded(id, siteId)))) {
        continue;
      }
      try {
        const result = await this.sync(id, siteId);
        if (result.warnings.length) {
          await this.syncProvider.updateSyncRecord(this.component, id, { warnings: result.warnings }, siteId);
        }
        this.autoSynced(id, result, siteId);
      } catch (error) {
        errors.push(error);
      }
    }

    if (errors.length) {
      throw errors[0];
    }
  }

  private async run(id: Id, siteId: string): Promise<Result> {
    if (this.syncProvider.isBlocked(this.component, id)) {
      this.logger.debug(`"${id}" is being edited and will be sent later`);
      throw new CoreError(this.translate.instant('core.errorsyncblocked'));
    }
    if (!this.app.isOnline()) {
      throw new CoreError(this.translate.instant('core.networkerrormsg'));
    }

    const result = await this.sendItem(id, siteId);
    await this.syncProvider.updateSyncRecord(this.component, id, { time: Date.now() }, siteId);

    return result;
  }
}

import { inject } from '@angular/core';

import { CoreError, CoreNetworkError, isRefusal } from '@classes/errors';

import { CoreAppProvider } from './app';
import { type CoreLogger, CoreLoggerProvider } from './logger';
import { CoreSitesProvider } from './sites';
import { CoreSyncProvider } from './sync';
import { CoreTranslateProvider } from './translate';

/** What became of an item's offline work. */
export interface CoreSyncResult {
  /** Something was sent, so screens that show the item have to read it again. */
  updated: boolean;
  /** Texts for the user: what the site refused, and why. They are kept until a screen has taken them. */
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
 *       constructor() { super('AddonModChoiceSyncProvider'); }
 *       protected getPendingItems(siteId: string) { … }
 *       protected async sendItem(id: number, siteId: string) {
 *         for (const answer of await this.offline.getAnswers(id, siteId)) {
 *           await this.choice.submitOnline(answer, siteId).catch((error) => this.refused(id, siteId, error, answer.name));
 *           await this.offline.deleteAnswer(answer, siteId);
 *         }
 *       }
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
  protected readonly logger: CoreLogger;
  protected readonly sites = inject(CoreSitesProvider);
  protected readonly syncProvider = inject(CoreSyncProvider);
  protected readonly translate = inject(CoreTranslateProvider);

  /** The component under which screens block the items and their times are kept. */
  protected abstract readonly component: string;

  private readonly ongoing = new Map<string, Promise<Result>>();

  /** @param name The class's own name, which an optimised build doesn't know. */
  constructor(name: string) {
    this.logger = inject(CoreLoggerProvider).getInstance(name);
  }

  /** The items with offline work on a site. */
  protected abstract getPendingItems(siteId: string): Promise<Id[]>;

  /**
   * Sends the offline work of an item, and removes from the store what has arrived and what the site has `refused`. With
   * nothing to send it has nothing to do.
   */
  protected abstract sendItem(id: Id, siteId: string): Promise<Omit<Result, 'warnings'>>;

  /** Called for each item that background synchronisation has treated: the feature tells its screens. */
  protected autoSynced(_id: Id, _result: Result, _siteId: string): void {
    // Features without screens that follow it have nothing to do.
  }

  /**
   * Sends an item's offline work now. Screens call it when they open the item or when the user asks, and show the
   * warnings, among them those of the background that the user has not seen yet.
   */
  async sync(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<Result> {
    const result = await this.send(id, siteId);
    await this.takeSyncWarnings(id, siteId);

    return result;
  }

  /** Sends what waits, for one site or for every stored one. What is being edited is left for the next time. */
  async syncAll(siteId?: string): Promise<void> {
    const siteIds = siteId ? [siteId] : await this.sites.getSitesIds();
    const failed = (await Promise.allSettled(siteIds.map((id) => this.syncSite(id)))).find(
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
      ? new Intl.DateTimeFormat(this.translate.locale, { dateStyle: 'medium', timeStyle: 'short' }).format(time)
      : '';
  }

  /** What the user has not been told yet. Asking for it counts as telling. */
  async takeSyncWarnings(id: Id, siteId = this.sites.getCurrentSiteId()): Promise<string[]> {
    const { warnings } = await this.syncProvider.getSyncRecord(this.component, id, siteId);
    if (warnings.length) {
      await this.syncProvider.updateSyncRecord(this.component, id, { warnings: [] }, siteId);
    }

    return warnings;
  }

  /**
   * Treats the error of a piece of work: what the site refuses for good gives a warning and can be removed. Any other error
   * is thrown again, since that work has to stay for the next time.
   *
   * @param name What the user calls the work. Without it nothing is said.
   */
  protected async refused(id: Id, siteId: string, error: unknown, name?: string): Promise<void> {
    if (!isRefusal(error)) {
      throw error;
    }
    if (name) {
      await this.warn(
        id,
        siteId,
        this.translate.instant('core.warningofflinedatadeleted', { name, error: error.message }),
      );
    }
  }

  /** Keeps a text for the user, who may not be there when it happens. */
  protected async warn(id: Id, siteId: string, text: string): Promise<void> {
    const { warnings } = await this.syncProvider.getSyncRecord(this.component, id, siteId);
    await this.syncProvider.updateSyncRecord(this.component, id, { warnings: [...warnings, text] }, siteId);
  }

  private async syncSite(siteId: string): Promise<void> {
    const errors: unknown[] = [];

    // One after the other: a site with much waiting for it must not keep the user's own requests waiting.
    for (const id of await this.getPendingItems(siteId)) {
      if (this.syncProvider.isBlocked(this.component, id)) {
        continue;
      }
      try {
        this.autoSynced(id, await this.send(id, siteId), siteId);
      } catch (error) {
        errors.push(error);
      }
    }

    if (errors.length) {
      throw errors[0];
    }
  }

  /** While an item is being sent already, that result is given. */
  private send(id: Id, siteId: string): Promise<Result> {
    const key = `${siteId}#${id}`;
    let running = this.ongoing.get(key);

    if (!running) {
      running = this.run(id, siteId).finally(() => this.ongoing.delete(key));
      this.ongoing.set(key, running);
    }

    return running;
  }

  private async run(id: Id, siteId: string): Promise<Result> {
    if (this.syncProvider.isBlocked(this.component, id)) {
      this.logger.debug(`"${id}" is being edited and will be sent later`);
      throw new CoreError(this.translate.instant('core.errorsyncblocked'));
    }
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }

    const result = await this.sendItem(id, siteId);
    await this.syncProvider.updateSyncRecord(this.component, id, { time: Date.now() }, siteId);
    const { warnings } = await this.syncProvider.getSyncRecord(this.component, id, siteId);

    return { ...result, warnings } as Result;
  }
}

import { Injectable, Injector, type Type, inject } from '@angular/core';

import { CoreCronDelegate } from '../cron';
import { CoreEventsProvider } from '../events';
import { CoreSitesProvider } from '../sites';
import { OFFLINE_TABLE } from './table';
import type { CoreSyncBaseProvider } from './sync-base';

type SyncClass = Type<CoreSyncBaseProvider<any, any>>;

/**
 * Knows which features have offline work, and has it sent in the background. Their code is loaded once something waits:
 *
 *     inject(CoreOfflineFeatures).register({
 *       AddonModChoice: () => import('./providers/sync').then((m) => m.AddonModChoiceSyncProvider),
 *     });
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineFeatures {
  private readonly injector = inject(Injector);
  private readonly sites = inject(CoreSitesProvider);
  private readonly loaders = new Map<string, () => Promise<SyncClass>>();

  constructor() {
    this.sites.registerSiteTableSchemas([OFFLINE_TABLE]);
    inject(CoreCronDelegate).registerHandler({
      name: 'CoreOfflineWork',
      isSync: true,
      execute: async (siteId) => (await this.getQueue()).sendAll(siteId),
    });
    const events = inject(CoreEventsProvider);
    events.on(CoreEventsProvider.LOGIN, () => void this.getQueue().then((queue) => queue.tellCurrentUser()));
    events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => {
      void this.getQueue().then((queue) => queue.forgetSite(siteId));
    });
  }

  register(features: Record<string, () => Promise<SyncClass>>): void {
    Object.entries(features).forEach(([component, load]) => this.loaders.set(component, load));
  }

  /** Nothing when the feature is no longer part of the application. */
  async getSync(component: string): Promise<CoreSyncBaseProvider<any, any> | undefined> {
    const load = this.loaders.get(component);

    return load && this.injector.get(await load());
  }

  private async getQueue() {
    return this.injector.get((await import('./queue')).CoreOfflineQueue);
  }
}

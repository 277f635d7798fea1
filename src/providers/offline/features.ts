import { Injectable, Injector, inject } from '@angular/core';

import { CoreCronDelegate } from '../cron';
import { CoreEventsProvider } from '../events';
import { CoreFeaturesProvider, lazyService } from '../features';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { OFFLINE_TABLE } from './table';
import type { CoreSyncBaseProvider } from './sync-base';

/**
 * Tells the queue to send everything that waits: with a new connection, after a start of the application, and from time
 * to time. It also finds the `…SyncProvider` that a feature has declared in `offline`, whose code is only loaded when
 * there is something to send.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineFeatures {
  private readonly injector = inject(Injector);
  private readonly sites = inject(CoreSitesProvider);
  private readonly features = inject(CoreFeaturesProvider);
  private readonly getQueue = lazyService(() => import('./queue').then((m) => m.CoreOfflineQueue));

  constructor() {
    this.sites.registerSiteTableSchemas([OFFLINE_TABLE]);
    inject(CoreCronDelegate).registerHandler({
      name: 'CoreOfflineWork',
      isSync: true,
      execute: async (siteId) => {
        const queue = await this.getQueue();
        await (siteId ? queue.sendNow(siteId) : queue.sendAll());
      },
    });
    const events = inject(CoreEventsProvider);
    const sync = inject(CoreSyncProvider);
    events.on(CoreEventsProvider.LOGIN, async ({ siteId }) => {
      const hasNews = async (): Promise<boolean> =>
        (await sync.hasWarnings(siteId)) ||
        !!(await (await this.sites.getSiteDb(siteId)).countRecords(OFFLINE_TABLE.name, { refused: 1, told: 0 }));
      if (await hasNews().catch(() => true)) {
        await (await this.getQueue()).tellCurrentUser();
      }
    });
    events.on(CoreEventsProvider.SITE_DELETED, ({ siteId }) => {
      void this.getQueue().then((queue) => queue.forgetSite(siteId));
    });
  }

  /** Nothing when the feature is no longer part of the application. */
  async getSync(component: string): Promise<CoreSyncBaseProvider<any, any> | undefined> {
    const load = this.features.getSyncLoader(component);

    return load && this.injector.get(await load());
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonBlockRecentlyAccessedItemRecord } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonBlockRecentlyAccessedItemsProvider {
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly sites = inject(CoreSitesProvider);

  /** The activities that the user opened last. */
  async getRecentItems(
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonBlockRecentlyAccessedItemRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { items } = await site.read('core_course_get_recent_items', {}, preSets);

    return items.map((item) => ({ ...item, iconUrl: this.modules.getIconSrcForType(item.modname) }));
  }

  async invalidateRecentItems(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_course_get_recent_items');
  }
}

/*
 * Reads and invalidates page records on a site, which is looked up anew for each call by the given
 * id.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModPageRecord } from '../server';

/** Gives the texts of page activities. */
@Injectable({ providedIn: 'root' })
export class AddonModPageProvider {
  static readonly COMPONENT = 'AddonModPage';

  private readonly sites = inject(CoreSitesProvider);

  async getPage(moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModPageRecord> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('mod_page_get_page', { cmid: moduleId }, preSets)).page;
  }

  /**
   * Uses the same function name and parameters as getPage; if they differed, the record read there
   * would stay valid.
   */
  async invalidatePage(moduleId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_page_get_page', { cmid: moduleId });
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModUrlRecord } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonModUrlProvider {
  static readonly COMPONENT = 'AddonModUrl';

  private readonly sites = inject(CoreSitesProvider);

  async getUrl(moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModUrlRecord> {
    return (await (await this.sites.getSite(siteId)).read('mod_url_get_url', { cmid: moduleId }, preSets)).url;
  }

  async invalidateUrl(moduleId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_url_get_url', { cmid: moduleId });
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModChoiceRecord } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonModChoiceProvider {
  static readonly COMPONENT = 'AddonModChoice';

  private readonly sites = inject(CoreSitesProvider);

  async getChoice(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModChoiceRecord> {
    return (await this.sites.getSite(siteId)).read('mod_choice_get_choice', { cmid }, preSets);
  }

  async invalidateChoice(cmid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_choice_get_choice', { cmid });
  }
}

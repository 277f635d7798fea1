/*
 * Asks the site for a tool's record and for launch addresses. The record goes through read with
 * the caller's presets, whereas a launch goes through call, as each one needs a new address.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModLtiRecord } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonModLtiProvider {
  static readonly COMPONENT = 'AddonModLti';

  private readonly sites = inject(CoreSitesProvider);

  async getLti(moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModLtiRecord> {
    return (await (await this.sites.getSite(siteId)).read('mod_lti_get_tool', { cmid: moduleId }, preSets)).tool;
  }

  async invalidateLti(moduleId: number, siteId?: string): Promise<void> {
    // Name and parameters must stay the same as in getLti, or the record read there would not be
    // the one invalidated.
    await (await this.sites.getSite(siteId)).invalidate('mod_lti_get_tool', { cmid: moduleId });
  }

  /** An address for this launch. It is never stored: the tool takes it once. */
  async getLaunchUrl(moduleId: number, siteId?: string): Promise<string> {
    return (await (await this.sites.getSite(siteId)).call('mod_lti_launch', { cmid: moduleId })).url;
  }
}

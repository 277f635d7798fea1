import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModSurveyRecord } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonModSurveyProvider {
  static readonly COMPONENT = 'AddonModSurvey';

  private readonly sites = inject(CoreSitesProvider);

  async getSurvey(cmid: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModSurveyRecord> {
    return (await this.sites.getSite(siteId)).read('mod_survey_get_survey', { cmid }, preSets);
  }

  async invalidateSurvey(cmid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_survey_get_survey', { cmid });
  }
}

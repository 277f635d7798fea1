import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { type AddonModSurveyWork, AddonModSurveyOfflineProvider } from './offline';

@Injectable({ providedIn: 'root' })
export class AddonModSurveySyncProvider extends CoreSyncBaseProvider<AddonModSurveyWork> {
  protected readonly offline = inject(AddonModSurveyOfflineProvider);

  async send({ cmid, answers }: AddonModSurveyWork, { site, write }: CoreOfflineSending): Promise<void> {
    try {
      await write('mod_survey_submit_answers', { cmid, answers });
    } catch (error) {
      // The user may have answered on another device.
      await site.invalidate('mod_survey_get_survey', { cmid });
      throw error;
    }
    await site.amendWsCache('mod_survey_get_survey', { cmid }, (survey) => (survey.surveydone = true));
  }

  describe = ({ cmid, name, answers }: AddonModSurveyWork): CoreOfflineDescription => ({
    name,
    text: Object.values(answers)
      .filter((answer) => typeof answer === 'string')
      .join('\n'),
    link: `/module?id=${cmid}`,
  });
}

/*
 * Sends responses that were kept offline, and brings the cached form in line with what was sent.
 * The write comes first, so if it fails the cache stays as it was. A finished response also drops
 * the cached reports, which a mere draft leaves alone.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { AddonModFeedbackProvider } from './feedback';
import { AddonModFeedbackOfflineProvider, type AddonModFeedbackWork } from './offline';

@Injectable({ providedIn: 'root' })
export class AddonModFeedbackSyncProvider extends CoreSyncBaseProvider<AddonModFeedbackWork> {
  protected readonly offline = inject(AddonModFeedbackOfflineProvider);
  private readonly feedbacks = inject(AddonModFeedbackProvider);

  async send(work: AddonModFeedbackWork, { site, siteId, write }: CoreOfflineSending): Promise<{ completed: boolean }> {
    const { cmid, attempt, answers, page, finish, captcha } = work;
    // An empty captcha is left out of the parameters altogether, as spreading an empty string adds
    // no keys.
    const answer = await write('mod_feedback_save_response', {
      cmid,
      attempt,
      answers,
      page,
      finish,
      ...(captcha && { captcha }),
    });
    await site.amendWsCache('mod_feedback_get_feedback', { cmid }, (content) => {
      // A draft becomes the point to go on from, while a finished response leaves nothing begun.
      // Finishing attempt 0 sets the count to 1, and the user can submit again only if the form
      // takes several responses.
      content.saved = finish ? undefined : { answers, page };
      if (finish) {
        content.attempt = attempt + 1;
        content.access.cansubmit = content.feedback.multiple_submit;
      }
    });
    if (finish) {
      await this.feedbacks.invalidateReports(cmid, siteId);
    }

    return answer;
  }

  /**
   * Only typed texts describe the response. Numbers and lists of choices would say little without
   * their questions, and are filtered out.
   */
  describe = ({ name, answers, cmid }: AddonModFeedbackWork): CoreOfflineDescription => ({
    name,
    text: Object.values(answers)
      .filter((answer) => typeof answer === 'string')
      .join('\n'),
    link: `/module?id=${cmid}`,
  });
}

import { Injectable, inject } from '@angular/core';

import { CoreRefusedError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { refreshAnswers } from '../classes/answers';
import type { AddonModQuizProgress } from '../server';
import { type AddonModQuizWork, AddonModQuizOfflineProvider } from './offline';
import { AddonModQuizPreflightProvider } from './preflight';

const OUT_OF_SEQUENCE = 'submissionoutofsequencefriendlymessage';
const CLOSED = 'attemptalreadyclosed';

/** Sends what was done in attempts. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizSyncProvider extends CoreSyncBaseProvider<AddonModQuizWork> {
  /** The attempt has gone on elsewhere, so the page of questions that is shown may be an old one. */
  static readonly OVERTAKEN = 'addon_mod_quiz_overtaken' as CoreSiteEvent<{ attemptId: number }>;

  protected readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly preflight = inject(AddonModQuizPreflightProvider);

  async send(work: AddonModQuizWork, { site, siteId, write }: CoreOfflineSending): Promise<void> {
    const { attemptid, button, isDraft, finish, timeup } = work;
    const preflightdata = await this.preflight.get(attemptid, siteId);
    const call = (data: AddonModQuizWork['answers']): Promise<AddonModQuizProgress> =>
      isDraft
        ? write('mod_quiz_save_attempt', { attemptid, data, preflightdata })
        : write('mod_quiz_process_attempt', {
            attemptid,
            data,
            preflightdata,
            finishattempt: !!finish,
            timeup: !!timeup,
          });

    try {
      await call(work.answers);
    } catch (error) {
      const code = error instanceof CoreRefusedError ? error.errorcode : '';
      if (code !== OUT_OF_SEQUENCE && code !== CLOSED) {
        throw error;
      }
      const { questions } = await site.write('mod_quiz_get_attempt_summary', { attemptid });
      const answers = refreshAnswers(work.answers, questions);
      if (code === CLOSED) {
        // An answer that got lost may have said so. Only what the site lacks is refused.
        if (Object.keys(answers).length) {
          throw error;
        }
      } else {
        // The button has done its work if the answer to it got lost. Pressed again, it could cost a try.
        delete answers[button ?? ''];
        if (Object.keys(answers).length || finish || timeup) {
          await call(answers);
        }
      }
      this.events.trigger(AddonModQuizSyncProvider.OVERTAKEN, { attemptId: attemptid }, siteId);
    }
  }

  describe({ name, answers }: AddonModQuizWork): CoreOfflineDescription {
    const words = Object.entries(answers)
      .filter(([field, value]) => !/:[a-z]+$/.test(field) && /\p{L}/u.test(value))
      .map(([, value]) => value);

    return { name, text: words.join('\n\n') };
  }
}

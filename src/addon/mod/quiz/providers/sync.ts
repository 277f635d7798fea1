import { Injectable, inject } from '@angular/core';

import { CoreRefusedError, CoreWSError, isRefusal } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { CoreCoursePreflightProvider } from '@core/course/providers/preflight';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import {
  answeredAt,
  countAnswers,
  groupByQuestion,
  hasGoneOn,
  refreshAnswers,
  slotOf,
  textOf,
} from '../classes/answers';
import type { AddonModQuizText } from '../classes/attempt-answers';
import type { AddonModQuizProgress, AddonModQuizRecord } from '../server';
import { type AddonModQuizWork, AddonModQuizOfflineProvider } from './offline';
import { AddonModQuizProvider } from './quiz';
import { AddonModQuizSentProvider } from './sent';

const OUT_OF_SEQUENCE = 'submissionoutofsequencefriendlymessage';
const CLOSED = 'attemptalreadyclosed';
/** In letters: a shorter text is soon written again. */
const LONG = 20;
/** In milliseconds: with a connection, no answer waits longer. The site isn't asked for more each time a class saves. */
const MOMENT = 120000;

/** Sends what was done in attempts. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizSyncProvider extends CoreSyncBaseProvider<AddonModQuizWork> {
  /** The attempt has gone on elsewhere, so the page of questions that is shown may be an old one. */
  static readonly OVERTAKEN = 'addon_mod_quiz_overtaken' as CoreSiteEvent<{ attemptId: number }>;

  protected readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly preflight = inject(CoreCoursePreflightProvider);
  private readonly quizzes = inject(AddonModQuizProvider);
  private readonly sent = inject(AddonModQuizSentProvider);
  private readonly kept = new Set<string>();
  /**
   * The sequence checks that have gone to the site with an answer and without a button, by question. A page that is open may
   * still have them.
   */
  private readonly outdated = new Map<string, string>();

  async send(work: AddonModQuizWork, sending: CoreOfflineSending): Promise<void> {
    const { site, siteId } = sending;
    const [progress, outdated] = await Promise.all([this.sendAnswers(work, sending), this.findOutdated(work, sending)]);
    if (outdated.length) {
      await this.keepTexts({ id: work.quizid, name: work.name }, outdated, siteId);
      this.events.trigger(AddonModQuizSyncProvider.OVERTAKEN, { attemptId: work.attemptid }, siteId);
    }
    const { state } = progress?.attempt ?? {};
    if (state === AddonModQuizProvider.ATTEMPT_FINISHED || state === AddonModQuizProvider.ATTEMPT_ABANDONED) {
      await Promise.all([
        this.preflight.set(AddonModQuizProvider.COMPONENT, work.attemptid, {}, siteId),
        this.sent.clear(work.attemptid, siteId),
        this.quizzes.invalidateUserData(work.quizid, siteId),
      ]);

      return;
    }
    // An answer that got lost comes again as it was, and may say nothing of a time that has ended since.
    const hasEnded = !work.timeup && !!progress?.endtime && site.now() >= progress.endtime * 1000;
    const isOver = state === AddonModQuizProvider.ATTEMPT_OVERDUE || hasEnded;
    const isOpen = this.syncProvider.isBlocked(this.component, work.quizid, '', siteId);
    if (isOver && !work.finish && (work.isLeft || !isOpen)) {
      // It waits for somebody who hands it in, and would count for nothing in the end. The site first hears that the time is
      // up: it may know of more.
      const next = { timeup: true, isLeft: true, finish: !!work.timeup };
      await this.offline.keep({ ...work, ...next, answers: {}, button: undefined }, {}, siteId);
    }
  }

  /** Keeps long texts for their writer, who has gone on elsewhere: the site doesn't have them. */
  async keepTexts(
    { id, name }: Pick<AddonModQuizRecord, 'id' | 'name'>,
    texts: AddonModQuizText[],
    siteId: string,
  ): Promise<void> {
    for (const { number, text } of texts) {
      const plain = this.filters.plain(text, false).trim();
      if (plain.length >= LONG) {
        const reason = this.translate.instant('addon.mod_quiz.answeredlater', { $a: number });
        const warning = [name, reason, plain].join('\n\n');
        // The page of the attempt may notice it, too.
        if (!this.kept.has(warning)) {
          this.kept.add(warning);
          await this.syncProvider.addWarning(this.component, id, warning, siteId);
        }
      }
    }
  }

  /** The texts that the site passes over without a word, because the same question was answered later elsewhere. */
  private async findOutdated(
    { attemptid, answers }: AddonModQuizWork,
    { site }: CoreOfflineSending,
  ): Promise<AddonModQuizText[]> {
    const texts = [...groupByQuestion(answers)]
      .map(([prefix, group]) => ({ slot: slotOf(prefix), text: textOf(group), time: answeredAt(prefix, group) }))
      .filter(({ text, time }) => text.length >= LONG && site.now() - time > MOMENT);
    if (!texts.length) {
      return [];
    }
    const { questions } = await site.call('mod_quiz_get_attempt_summary', { attemptid }).catch((error) => {
      if (isRefusal(error)) {
        // It says nothing of the answers.
        return { questions: [] };
      }
      throw error;
    });

    return questions.flatMap(({ slot, number, answered = 0 }) =>
      texts.filter((given) => given.slot === slot && given.time < answered).map(({ text }) => ({ number, text })),
    );
  }

  /** @returns What the site says; nothing when it had everything. */
  private async sendAnswers(
    work: AddonModQuizWork,
    sending: CoreOfflineSending,
    isAgain = false,
  ): Promise<AddonModQuizProgress | undefined> {
    const { site, siteId, write } = sending;
    const { attemptid, button, isDraft, finish, timeup } = work;
    const preflightdata = await this.preflight.get(AddonModQuizProvider.COMPONENT, attemptid, siteId);
    const params = { attemptid, data: work.answers, preflightdata };
    const questionOf = (name = ''): string => [siteId, attemptid, slotOf(name)].join();
    const outdated = this.outdated.get(questionOf(button));
    // From now on the button may have arrived, whatever is heard of it.
    this.outdated.delete(questionOf(button));

    try {
      const progress = await (isDraft && !finish && !timeup
        ? write('mod_quiz_save_attempt', params)
        : write('mod_quiz_process_attempt', { ...params, finishattempt: !!finish, timeup: !!timeup }));
      const { [button ?? '']: _, ...answers } = work.answers;
      await this.sent.add(attemptid, answers, siteId);
      for (const [prefix, group] of isDraft ? [] : groupByQuestion(answers)) {
        if (!button?.startsWith(prefix)) {
          this.outdated.set(questionOf(prefix), group[`${prefix}:sequencecheck`]);
        }
      }

      return progress;
    } catch (error) {
      const code = error instanceof CoreRefusedError ? error.errorcode : '';
      if (code === OUT_OF_SEQUENCE && isAgain) {
        // Another device is at it in this very moment. Later is no refusal.
        throw new CoreWSError(code, (error as Error).message);
      }
      if (code !== OUT_OF_SEQUENCE && code !== CLOSED) {
        throw error;
      }
      const { questions, ...progress } = await site.call('mod_quiz_get_attempt_summary', { attemptid });
      const answers = refreshAnswers(work.answers, questions);
      // Pressed again, it could cost a try.
      const isPressed = !button || hasGoneOn(button, work.answers, questions, outdated);
      if (isPressed) {
        delete answers[button ?? ''];
      }
      const isLeft = Object.keys(answers).length > 0;
      if (code === CLOSED && isLeft) {
        // An answer that got lost may have said so before. Only what the site lacks is refused.
        throw error;
      }
      this.events.trigger(AddonModQuizSyncProvider.OVERTAKEN, { attemptId: attemptid }, siteId);

      return code !== CLOSED && (isLeft || finish || timeup)
        ? this.sendAnswers({ ...work, answers, button: isPressed ? undefined : button }, sending, true)
        : progress;
    }
  }

  /**
   * Choices have no words of their own, and neither has handing in. They have a text all the same, since nothing that has
   * one is ever dropped.
   */
  describe({ name, courseid, cmid, answers, finish, timeup }: AddonModQuizWork): CoreOfflineDescription {
    const count = countAnswers(answers);
    const text =
      textOf(answers) ||
      (count && this.translate.instant('addon.mod_quiz.answercount', { $a: count })) ||
      (finish || timeup ? this.translate.instant('addon.mod_quiz.finishedoffline') : '');

    return { name, text, link: cmid ? `/module?id=${cmid}` : `/course?id=${courseid}` };
  }
}

import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import { type CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import { CoreCoursePreflightProvider } from '@core/course/providers/preflight';
import type { CoreCourseActivityUnderWay } from '@core/course/providers/under-way';
import type { CoreQuestionAnswers } from '@core/question/server';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type {
  AddonModQuizAccessRecord,
  AddonModQuizAttemptDataRecord,
  AddonModQuizAttemptRecord,
  AddonModQuizAttemptReviewRecord,
  AddonModQuizAttemptState,
  AddonModQuizAttemptSummaryRecord,
  AddonModQuizCombinedReviewOptionsRecord,
  AddonModQuizPreflightData,
  AddonModQuizProgress,
  AddonModQuizRecord,
  AddonModQuizResultRecord,
} from '../server';
import { AddonModQuizOfflineProvider, type AddonModQuizWork, workOf } from './offline';

/** In milliseconds. Nobody in an exam can wait longer for a site that says nothing. */
export const PATIENCE = 10000;
/** What is stored of an attempt only stands in for a site that can't be reached. */
const FROM_SITE: CoreSiteWSPreSets = { getFromCache: false, timeout: PATIENCE };
/** In seconds: so close to its end an attempt is not saved in between any more. */
const NEARLY_OVER = 10;

/** Reads quizzes and attempts, and sends what was answered. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizProvider {
  static readonly COMPONENT = 'AddonModQuiz';
  static readonly ATTEMPT_IN_PROGRESS: AddonModQuizAttemptState = 'inprogress';
  static readonly ATTEMPT_OVERDUE: AddonModQuizAttemptState = 'overdue';
  static readonly ATTEMPT_FINISHED: AddonModQuizAttemptState = 'finished';
  static readonly ATTEMPT_ABANDONED: AddonModQuizAttemptState = 'abandoned';
  static readonly ATTEMPT_FINISHED_EVENT = 'addon_mod_quiz_attempt_finished' as CoreSiteEvent<{
    quizId: number;
    attemptId: number;
    /** The site has it. */
    synced: boolean;
  }>;
  /** How much of the marks a user may see. */
  static readonly QUESTION_OPTIONS_MAX_ONLY = 1;
  static readonly QUESTION_OPTIONS_MARK_AND_MAX = 2;

  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly preflight = inject(CoreCoursePreflightProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getQuiz(courseId: number, moduleId: number, siteId?: string, preSets?: CoreSiteWSPreSets) {
    return this.findQuiz(courseId, ({ coursemodule }) => coursemodule === moduleId, siteId, preSets);
  }

  async getQuizById(courseId: number, quizId: number, siteId?: string, preSets?: CoreSiteWSPreSets) {
    return this.findQuiz(courseId, ({ id }) => id === quizId, siteId, preSets);
  }

  async invalidateQuizData(courseId: number, siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidate('mod_quiz_get_quizzes_by_courses', { courseids: [courseId] });
  }

  async getAccessInformation(
    quizid: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModQuizAccessRecord> {
    return (await this.site(siteId)).read('mod_quiz_get_quiz_access_information', { quizid }, preSets);
  }

  async getUserAttempts(
    quizid: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModQuizAttemptRecord[]> {
    const site = await this.site(siteId);

    return (await site.read('mod_quiz_get_user_attempts', { quizid }, preSets)).attempts;
  }

  /** Quizzes with an attempt that is not finished, as far as the device knows. */
  async getUnderWay(siteId: string): Promise<CoreCourseActivityUnderWay[]> {
    const site = await this.site(siteId);
    const [attempts, quizzes] = await Promise.all([
      site.getStoredAnswers('mod_quiz_get_user_attempts'),
      site.getStoredAnswers('mod_quiz_get_quizzes_by_courses'),
    ]);
    const open = new Set(
      attempts
        .flatMap((answer) => answer.attempts)
        .filter(({ state }) => state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS)
        .map(({ quiz }) => quiz),
    );

    return [
      ...new Map(
        quizzes
          .flatMap((answer) => answer.quizzes.filter(({ id }) => open.has(id)))
          .map(({ coursemodule, name }) => [coursemodule, { cmid: coursemodule, name }]),
      ).values(),
    ];
  }

  async getUserResult(quizid: number, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<AddonModQuizResultRecord> {
    return (await this.site(siteId)).read('mod_quiz_get_user_result', { quizid }, preSets);
  }

  async getCombinedReviewOptions(
    quizid: number,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModQuizCombinedReviewOptionsRecord> {
    return (await this.site(siteId)).read('mod_quiz_get_combined_review_options', { quizid }, preSets);
  }

  /** What the site says of the quiz and this user: access, attempts, result and review options. */
  async invalidateUserData(quizid: number, siteId?: string): Promise<void> {
    const site = await this.site(siteId);
    await Promise.all([
      site.invalidate('mod_quiz_get_quiz_access_information', { quizid }),
      site.invalidate('mod_quiz_get_user_attempts', { quizid }),
      site.invalidate('mod_quiz_get_user_result', { quizid }),
      site.invalidate('mod_quiz_get_combined_review_options', { quizid }),
    ]);
  }

  async invalidateCombinedReviewOptionsForUser(quizId: number, siteId?: string): Promise<void> {
    await this.invalidateUserData(quizId, siteId);
  }

  async startAttempt(
    quizid: number,
    preflightdata: AddonModQuizPreflightData,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModQuizProgress> {
    const site = await this.site(siteId);
    // Where a whole class begins at once this takes long, and whoever gave up would lose that time from the attempt.
    const progress = await site.call('mod_quiz_start_attempt', { quizid, preflightdata });
    // Without a connection the attempt has to be found again.
    await site.amendWsCache('mod_quiz_get_user_attempts', { quizid }, ({ attempts }) =>
      attempts.push(progress.attempt),
    );
    await this.invalidateUserData(quizid, siteId);

    return progress;
  }

  /**
   * One page of an attempt. It always comes from the site: a stored copy knows nothing of what was answered since, and
   * only stands in when the site can't be reached.
   */
  async getAttemptData(
    attemptid: number,
    page: number,
    preflightdata: AddonModQuizPreflightData = {},
    offline = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<AddonModQuizAttemptDataRecord> {
    const site = await this.site(siteId);

    return withTrueTime((onStored) =>
      site.read(
        'mod_quiz_get_attempt_data',
        { attemptid, page },
        {
          ...FROM_SITE,
          onStored,
          // Without a connection nobody has to wait to learn that there is none.
          ...(offline && { getFromCache: true, lastKnown: true }),
          emergencyCache: !ignoreCache,
          unstored: { preflightdata },
        },
      ),
    );
  }

  /**
   * Stores all pages of an attempt, so that it goes on without a connection. Not for a sequential one, whose earlier pages
   * can't be answered any more once a later one was read.
   *
   * @param takesOld Pages that are stored already needn't be read again.
   * @returns The texts of its questions.
   */
  async storePages(
    attempt: AddonModQuizAttemptRecord,
    preflightData: AddonModQuizPreflightData,
    siteId: string,
    takesOld = false,
  ): Promise<string[]> {
    const texts: string[] = [];
    const read = (page: number): Promise<AddonModQuizAttemptDataRecord> =>
      this.getAttemptData(attempt.id, page, preflightData, takesOld, !takesOld, siteId);
    let hasAsked = false;
    for (let page = 0; page >= 0;) {
      const { questions, nextpage, timenow } = await read(page);
      texts.push(...questions.map(({ html }) => html));
      hasAsked ||= !!timenow;
      page = nextpage;
    }
    if (hasAsked) {
      // The site remembers the last page that it was asked for.
      await this.getAttemptData(attempt.id, attempt.currentpage, preflightData, false, true, siteId);
    }

    return texts;
  }

  /** Whether the device has the page that an attempt is on. The others are stored together with it. */
  async hasPageOf({ id, currentpage }: AddonModQuizAttemptRecord, siteId: string): Promise<boolean> {
    const site = await this.site(siteId);

    return !!(await site.getStoredAnswer('mod_quiz_get_attempt_data', { attemptid: id, page: currentpage }));
  }

  async getAttemptSummary(attemptid: number, siteId?: string): Promise<AddonModQuizAttemptSummaryRecord> {
    const site = await this.site(siteId);

    return withTrueTime((onStored) =>
      site.read('mod_quiz_get_attempt_summary', { attemptid }, { ...FROM_SITE, onStored }),
    );
  }

  /** @param page -1 for all of them. */
  async getAttemptReview(
    attemptid: number,
    page = -1,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModQuizAttemptReviewRecord> {
    const site = await this.site(siteId);

    return site.read('mod_quiz_get_attempt_review', { attemptid, page }, preSets);
  }

  async invalidateAttemptReview(attemptid: number, siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidate('mod_quiz_get_attempt_review', { attemptid });
  }

  /** Saves answers while the user goes on answering. What it resolves with is that of `processAttempt`. */
  saveAttempt(
    quiz: AddonModQuizRecord,
    attempt: AddonModQuizAttemptRecord,
    answers: CoreQuestionAnswers,
    preflightData: AddonModQuizPreflightData,
    offline = false,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModQuizProgress | undefined> {
    return this.send(quiz, attempt, { answers, isDraft: true }, preflightData, offline, siteId);
  }

  /**
   * Sends the answers of a page, and finishes the attempt when that is wanted. They are stored first, so nothing of them
   * gets lost.
   *
   * @param offline Only stores them.
   * @param button A button of a question that was pressed.
   * @returns What the site says; nothing while they have to wait. Rejects when the site refuses them.
   */
  processAttempt(
    quiz: AddonModQuizRecord,
    attempt: AddonModQuizAttemptRecord,
    answers: CoreQuestionAnswers,
    preflightData: AddonModQuizPreflightData,
    finish = false,
    timeup = false,
    offline = false,
    siteId = this.sites.getCurrentSiteId(),
    button?: string,
  ): Promise<AddonModQuizProgress | undefined> {
    return this.send(quiz, attempt, { answers, finish, timeup, button }, preflightData, offline, siteId);
  }

  /** @param endTime In seconds, on the clock of `timeNow`. */
  isAttemptTimeNearlyOver(endTime: number, timeNow: number): boolean {
    return !!endTime && endTime - timeNow < NEARLY_OVER;
  }

  getAttemptReadableStateName(state: AddonModQuizAttemptState): string {
    return this.translate.instant(`addon.mod_quiz.state${state}`);
  }

  quizHasGrades({ grade, sumgrades }: AddonModQuizRecord): boolean {
    return grade >= 0.000005 && sumgrades >= 0.000005;
  }

  formatGrade(grade: number | null | undefined, decimals = 2): string {
    return typeof grade === 'number'
      ? new Intl.NumberFormat(this.translate.locale, { maximumFractionDigits: decimals }).format(grade)
      : this.translate.instant('addon.mod_quiz.notyetgraded');
  }

  private async send(
    quiz: AddonModQuizRecord,
    attempt: AddonModQuizAttemptRecord,
    what: Pick<AddonModQuizWork, 'answers' | 'finish' | 'timeup' | 'button' | 'isDraft'>,
    preflightData: AddonModQuizPreflightData,
    offline: boolean,
    siteId: string,
  ): Promise<AddonModQuizProgress | undefined> {
    await this.preflight.set(AddonModQuizProvider.COMPONENT, attempt.id, preflightData, siteId);
    const work = { ...workOf(quiz, attempt), ...what };
    if (offline) {
      await this.offline.keep(work, {}, siteId);

      return undefined;
    }

    return this.offline.save(work, {}, siteId);
  }

  private async findQuiz(
    courseId: number,
    isWanted: (quiz: AddonModQuizRecord) => boolean,
    siteId?: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModQuizRecord> {
    const site = await this.site(siteId);
    const courses = { courseids: [courseId] };
    const quiz = await site.readEntry('mod_quiz_get_quizzes_by_courses', courses, preSets, ({ quizzes }) =>
      quizzes.find(isWanted),
    );
    if (!quiz) {
      throw new CoreError(this.translate.instant('core.course.erroropenmodule'));
    }

    return quiz;
  }

  private site(siteId?: string): Promise<CoreSite> {
    return this.sites.getSite(siteId);
  }
}

/** A stored answer says nothing of what time it is. Taken for the site's clock, it would show more time than is left. */
async function withTrueTime<T extends AddonModQuizProgress>(read: (onStored: () => void) => Promise<T>): Promise<T> {
  let isStored = false;
  const answer = await read(() => (isStored = true));

  return isStored ? { ...answer, timenow: 0 } : answer;
}

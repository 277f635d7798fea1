import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, isRefusal } from '@classes/errors';
import { CoreCoursePreflightProvider } from '@core/course/providers/preflight';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonModQuizNavigationOwner } from '../pages/navigation-modal/navigation-modal';
import type {
  AddonModQuizAttemptRecord,
  AddonModQuizAttemptReviewRecord,
  AddonModQuizCombinedReviewOptionsRecord,
  AddonModQuizPreflightData,
  AddonModQuizRecord,
} from '../server';
import { AddonModQuizAccessRuleDelegate } from './access-rules-delegate';
import type { AddonModQuizWork } from './offline';
import { AddonModQuizProvider, PATIENCE } from './quiz';
import { AddonModQuizSyncProvider } from './sync';

/** A quiz with what the screens say of it. */
export interface AddonModQuizQuizRecord extends AddonModQuizRecord {
  gradeMethodReadable: string;
  sumGradesFormatted: string;
  gradeFormatted: string;
  showAttemptColumn: boolean;
  showMarkColumn: boolean;
  showGradeColumn: boolean;
  showFeedbackColumn: boolean;
  showReviewColumn: boolean;
  readableTimeLimit?: string;
  syncTimeReadable?: string;
}

/** An attempt with what the screens say of it. */
export interface AddonModQuizShownAttempt extends AddonModQuizAttemptRecord {
  /** Sentence by sentence. */
  readableState: string[];
  readableMark: string;
  readableGrade: string;
  /** It is the one whose grade counts. */
  highlightGrade: boolean;
  finished: boolean;
  /** The user has handed it in, and the site doesn't know yet. */
  finishedOffline: boolean;
}

/** What has to be known before an attempt. */
export interface AddonModQuizOpening {
  quiz: AddonModQuizRecord;
  /** The access rules that are in force. */
  rules: string[];
  /** The attempt that goes on. */
  open?: AddonModQuizAttemptRecord;
}

/** What happens around an attempt: what has to be asked before it, and how it is put into words. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizHelperProvider {
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly preflight = inject(CoreCoursePreflightProvider);
  private readonly quizzes = inject(AddonModQuizProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);
  private readonly sites = inject(CoreSitesProvider);
  private readonly sync = inject(AddonModQuizSyncProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getOpening(courseId: number, quizId: number, siteId?: string): Promise<AddonModQuizOpening> {
    const fresh = { getFromCache: false, timeout: PATIENCE };
    const [quiz, access, attempts] = await Promise.all([
      this.quizzes.getQuizById(courseId, quizId, siteId, { timeout: PATIENCE }),
      this.quizzes.getAccessInformation(quizId, siteId, fresh),
      // Whether one is open has to be known for certain: the answer to an earlier start may have been lost.
      this.quizzes.getUserAttempts(quizId, siteId, fresh),
    ]);

    return {
      quiz: { ...quiz, isSequential: quiz.navmethod === 'sequential' },
      rules: access.activerulenames,
      open: attempts.find(({ state }) => /^(inprogress|overdue)$/.test(state)),
    };
  }

  /**
   * Lets the access rules say what they need before an attempt, and hands it to `use`. Rejects with the cancellation
   * value when the user closes the form.
   *
   * @param use Starts or continues the attempt. The site may refuse the data: then the rules forget it.
   */
  async withPreflightData<T extends { attempt?: AddonModQuizAttemptRecord }>(
    quiz: AddonModQuizRecord,
    rules: string[],
    attempt: AddonModQuizAttemptRecord | undefined,
    preflightData: AddonModQuizPreflightData,
    use: () => Promise<T>,
    siteId = this.sites.getCurrentSiteId(),
    { prefetch = false, title }: { prefetch?: boolean; title?: string } = {},
  ): Promise<T> {
    await this.rules.getFixedPreflightData(rules, quiz, preflightData, attempt, prefetch, siteId);
    // What was said before an attempt holds when it is taken along.
    const known =
      attempt && prefetch ? await this.preflight.get(AddonModQuizProvider.COMPONENT, attempt.id, siteId) : {};
    const isKnown = Object.keys(known).length > 0;
    Object.assign(preflightData, known);
    const toCheck = isKnown ? [] : await this.rules.getRulesToCheck(rules, quiz, attempt, prefetch, siteId);
    if (toCheck.length) {
      const described = {
        ...quiz,
        readableTimeLimit: this.timeUtils.formatTime(quiz.timelimit ?? 0),
        syncTimeReadable: await this.sync.getReadableSyncTime(quiz.id, siteId),
      };
      const { data } = await this.navigator.openModal('AddonModQuizPreflightModalPage', {
        title,
        quiz: described,
        attempt,
        prefetch,
        siteId,
        rules: toCheck,
      });
      if (!data) {
        throw new CoreCanceledError();
      }
      Object.assign(preflightData, data);
    }

    try {
      const result = await use();
      const started = result.attempt ?? attempt;
      if (started) {
        // Answers may go out after a restart, and the site wants to hear it with them.
        await this.preflight.set(AddonModQuizProvider.COMPONENT, started.id, preflightData, siteId);
      }
      await this.rules.notifyPreflightCheckPassed(rules, quiz, started, preflightData, prefetch, siteId);

      return result;
    } catch (error) {
      if (isRefusal(error)) {
        if (attempt && isKnown) {
          await this.preflight.set(AddonModQuizProvider.COMPONENT, attempt.id, {}, siteId);
        }
        await this.rules.notifyPreflightCheckFailed(rules, quiz, attempt, preflightData, prefetch, siteId);
      }
      throw error;
    }
  }

  /** Opens the list of questions at the side. */
  async openNavigation(page: AddonModQuizNavigationOwner, isReview = false): Promise<void> {
    await this.navigator.openModal('AddonModQuizNavigationModalPage', { isReview, page }, SIDE_MODAL);
  }

  describeQuiz(
    quiz: AddonModQuizRecord,
    { someoptions }: AddonModQuizCombinedReviewOptionsRecord,
  ): AddonModQuizQuizRecord {
    const { grade, sumgrades, decimalpoints, attempts } = quiz;
    const isGraded = this.quizzes.quizHasGrades(quiz);
    const mayKnow = someoptions.marks >= AddonModQuizProvider.QUESTION_OPTIONS_MARK_AND_MAX && isGraded;

    return {
      ...quiz,
      gradeMethodReadable:
        isGraded && attempts !== 1 && quiz.grademethod
          ? this.translate.instant(`addon.mod_quiz.grademethod${quiz.grademethod}`)
          : '',
      sumGradesFormatted: this.quizzes.formatGrade(sumgrades, decimalpoints),
      gradeFormatted: this.quizzes.formatGrade(grade, decimalpoints),
      showAttemptColumn: attempts !== 1,
      showMarkColumn: mayKnow && grade !== sumgrades,
      showGradeColumn: mayKnow,
      showFeedbackColumn: !!someoptions.feedback,
      showReviewColumn: !!someoptions.attempt,
    };
  }

  /**
   * @param item What of the attempt is not on the site yet. What the site has refused is told beside it.
   * @param best The grade that counts, when it is that of one attempt.
   */
  describeAttempt(
    quiz: AddonModQuizQuizRecord,
    attempt: AddonModQuizAttemptRecord,
    item?: CoreOfflineItem<AddonModQuizWork>,
    best?: number | null,
  ): AddonModQuizShownAttempt {
    const work = item?.isRefused ? undefined : item?.work;
    const finishedOffline = !!(work?.finish || work?.timeup);
    const finished = attempt.state === AddonModQuizProvider.ATTEMPT_FINISHED;

    return {
      ...attempt,
      readableState: [
        finishedOffline
          ? this.translate.instant('addon.mod_quiz.finishedoffline')
          : this.quizzes.getAttemptReadableStateName(attempt.state),
        ...(finished ? [this.timeUtils.formatDate(attempt.timefinish * 1000)] : []),
        ...(work && !item!.isTaken ? [this.translate.instant('addon.mod_quiz.notsentyet')] : []),
      ],
      readableMark: this.formatKnown(quiz.showMarkColumn ? attempt.sumgrades : undefined, quiz),
      readableGrade: this.formatKnown(quiz.showGradeColumn ? attempt.grade : undefined, quiz),
      highlightGrade: typeof best === 'number' && quiz.grademethod === 1 && attempt.grade === best,
      finished,
      finishedOffline,
    };
  }

  /** Marks and grade of a review: "6/8" and "7.5 out of 10 (75%)". Empty where there is nothing to say. */
  describeGrade(
    quiz: AddonModQuizRecord,
    attempt: AddonModQuizAttemptRecord,
    { grade }: Pick<AddonModQuizAttemptReviewRecord, 'grade'>,
  ): { readableMark: string; readableGrade: string } {
    const { decimalpoints, sumgrades, grade: maximum } = quiz;
    const { sumgrades: marks } = attempt;
    const format = (value?: number | null): string => this.quizzes.formatGrade(value, decimalpoints);
    if (typeof grade !== 'number') {
      return { readableMark: '', readableGrade: format(grade) };
    }
    const values = { grade: format(grade), maxgrade: format(maximum) };
    // Some sites tell the grade and not the marks.
    const isKnown = typeof marks === 'number';
    const percent = isKnown ? this.textUtils.roundToDecimals((marks * 100) / sumgrades, 0) : undefined;

    return {
      readableMark:
        !isKnown || Number(maximum) === Number(sumgrades)
          ? ''
          : this.translate.instant('addon.mod_quiz.outofshort', {
              $a: { grade: format(marks), maxgrade: format(sumgrades) },
            }),
      readableGrade:
        percent === undefined || Number(maximum) === 100
          ? this.translate.instant('addon.mod_quiz.outof', { $a: values })
          : this.translate.instant('addon.mod_quiz.outofpercent', { $a: { ...values, percent } }),
    };
  }

  private formatKnown(grade: number | null | undefined, { decimalpoints }: AddonModQuizRecord): string {
    return typeof grade === 'number' ? this.quizzes.formatGrade(grade, decimalpoints) : '';
  }
}

import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, isRefusal } from '@classes/errors';
import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import type { AddonModQuizAttemptRecord, AddonModQuizPreflightData, AddonModQuizRecord } from '../server';
import { AddonModQuizHelperProvider } from './helper';
import { AddonModQuizProvider } from './quiz';

/**
 * Takes quizzes along: what was handed in with its review, and where the quiz allows it the attempt that is open. One
 * begins only when the user downloads this very quiz and agrees.
 */
@Injectable({ providedIn: 'root' })
export class AddonModQuizPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModQuiz';
  readonly modName = 'quiz';
  readonly component = AddonModQuizProvider.COMPONENT;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly quizzes = inject(AddonModQuizProvider);
  private readonly translate = inject(CoreTranslateProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.quizzes.invalidateQuizData(courseId, siteId),
    ]);
  }

  /** What was handed in, as far as the user may see it again. */
  protected override async readContent(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { siteId, preSets } = options;
    const quiz = await this.quizzes.getQuiz(courseId, module.id, siteId, preSets);
    const [attempts, { someoptions }] = await Promise.all([
      this.quizzes.getUserAttempts(quiz.id, siteId, preSets),
      this.quizzes.getCombinedReviewOptions(quiz.id, siteId, preSets),
    ]);
    const texts = [quiz.intro];

    for (const { id, state } of attempts) {
      if (state === AddonModQuizProvider.ATTEMPT_FINISHED && someoptions.attempt) {
        texts.push(...(await this.downloadReview(id, options)));
      }
    }

    return { texts };
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const quiz = await this.quizzes.getQuiz(courseId, module.id, siteId, JUST_READ);
    const [access, attempts] = await Promise.all([
      this.quizzes.getAccessInformation(quiz.id, siteId, preSets),
      this.quizzes.getUserAttempts(quiz.id, siteId, JUST_READ),
      this.quizzes.getUserResult(quiz.id, siteId, preSets),
    ]);
    // Whoever looks at a later page of a sequential quiz can't answer the earlier ones any more.
    if (Number(quiz.allowofflineattempts) && quiz.navmethod !== 'sequential') {
      const open = attempts.find(({ state }) => state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS);
      const mayBegin =
        !!options.single && !access.preventaccessreasons.length && !access.preventnewattemptreasons.length;
      if (open || (mayBegin && (await this.agrees()))) {
        const texts = await this.downloadAttempt(quiz, access.activerulenames, open, siteId);
        // Questions and their feedback may show the same picture.
        await this.downloadFiles(module, await this.getEmbeddedFiles(texts.join(''), siteId), options);
      }
    }
  }

  /** Not every attempt may be reviewed at the same time. The others are taken along all the same. */
  private async downloadReview(attemptId: number, { siteId, preSets }: CoreCourseDownloadOptions): Promise<string[]> {
    try {
      const { questions } = await this.quizzes.getAttemptReview(attemptId, -1, siteId, preSets);

      return questions.map(({ html }) => html);
    } catch (error) {
      if (isRefusal(error)) {
        return [];
      }
      throw error;
    }
  }

  private async agrees(): Promise<boolean> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.mod_quiz.confirmstartoffline'),
        undefined,
        this.translate.instant('addon.mod_quiz.startattempt'),
      );

      return true;
    } catch (error) {
      if (error instanceof CoreCanceledError) {
        return false;
      }
      throw error;
    }
  }

  /** @returns The texts of its questions. */
  private async downloadAttempt(
    quiz: AddonModQuizRecord,
    rules: string[],
    open: AddonModQuizAttemptRecord | undefined,
    siteId: string,
  ): Promise<string[]> {
    const preflightData: AddonModQuizPreflightData = {};
    const texts: string[] = [];

    await this.helper.withPreflightData(
      quiz,
      rules,
      open,
      preflightData,
      async () => {
        const attempt = open ?? (await this.quizzes.startAttempt(quiz.id, preflightData, siteId)).attempt;
        texts.push(...(await this.quizzes.storePages(attempt, preflightData, siteId)));
        await this.quizzes.getAttemptSummary(attempt.id, siteId);

        return { attempt };
      },
      siteId,
      { prefetch: true, title: open && 'addon.mod_quiz.continueattemptquiz' },
    );

    return texts;
  }
}

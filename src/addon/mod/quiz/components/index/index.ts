import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseLateTap } from '@core/course/classes/late-tap';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreQuestionBehaviourDelegate } from '@core/question/providers/behaviour-delegate';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreOwnWorkAccess, type CoreLoad, CoreLoader } from '@providers/loader/loader';
import type { CoreOfflineItem } from '@providers/offline/queue';

import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import {
  AddonModQuizHelperProvider,
  type AddonModQuizQuizRecord,
  type AddonModQuizShownAttempt,
} from '../../providers/helper';
import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizProvider } from '../../providers/quiz';
import { AddonModQuizSyncProvider } from '../../providers/sync';
import type {
  AddonModQuizAccessRecord,
  AddonModQuizAttemptRecord,
  AddonModQuizCombinedReviewOptionsRecord,
  AddonModQuizRecord,
  AddonModQuizResultRecord,
} from '../../server';

interface QuizContent {
  quiz: AddonModQuizQuizRecord;
  attempts: AddonModQuizShownAttempt[];
  accessRules: string[];
  syncTime: string;
  showResults: boolean;
  gradeResult: string;
  gradeOverridden: boolean;
  gradebookFeedback: string;
  overallFeedback: string;
  preventMessages: string[];
  /** Answers that the site did not take. */
  refused: CoreOfflineItem[];
  unsupportedQuestions: string[];
  hasSupportedQuestions: boolean;
  unsupportedRules: string[];
  /** Nothing where the site doesn't say which it is: each question does. */
  behaviourSupported?: boolean;
  /** Translation key of what the user can do next. */
  nextStep: string;
  isTakenAlong: boolean;
}

interface QuizAnswer {
  record: AddonModQuizRecord;
  access: AddonModQuizAccessRecord;
  userAttempts: AddonModQuizAttemptRecord[];
  result: AddonModQuizResultRecord;
  options: AddonModQuizCombinedReviewOptionsRecord;
  /** The device has the newest attempt, which may have begun in a browser. */
  isTakenAlong: boolean;
}

const CONTINUE = 'addon.mod_quiz.continueattemptquiz';

/** What there is to know before an attempt, and what became of the earlier ones. */
@Component({
  selector: 'addon-mod-quiz-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonItem,
    IonList,
    IonSpinner,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModQuizIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModQuizQuizRecord>
  implements OnInit, OnDestroy
{
  readonly component = AddonModQuizProvider.COMPONENT;

  showStatusSpinner = false;
  readonly lateTap = new CoreCourseLateTap();

  protected override readonly sync = inject(AddonModQuizSyncProvider);
  private readonly behaviours = inject(CoreQuestionBehaviourDelegate);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly questions = inject(CoreQuestionDelegate);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);

  readonly content = new CoreLoader<QuizContent, unknown, QuizAnswer>({
    fetch: (load) => this.read(load),
    addOwnWork: (answer, work) => this.addOwnWork(answer, work),
    invalidate: (siteId) =>
      Promise.all([
        this.quizProvider.invalidateQuizData(this.courseId, siteId),
        this.quizProvider.invalidateUserData(this.getSyncId(), siteId),
      ]),
    onShown: (content) => {
      this.description = content.quiz.intro || this.description;
      this.dataRetrieved.emit(content.quiz);
      this.lateTap.update(content.nextStep === CONTINUE);
    },
    // When it opens and closes.
    changesAt: ({ quiz: { timeopen, timeclose } }) => [timeopen, timeclose],
    errorMessage: 'core.course.erroropenmodule',
  });
  /** Another page, such as the player, lies above this one. */
  private isBehind = false;
  private readonly finishedObserver = this.events.on(
    AddonModQuizProvider.ATTEMPT_FINISHED_EVENT,
    ({ quizId }) => quizId === this.quiz?.id && !this.isBehind && void this.content.reload(true),
    this.siteId,
  );

  get quiz(): AddonModQuizQuizRecord | undefined {
    return this.content.value?.quiz;
  }

  /** Something about the quiz can't be done in the application. */
  get needsBrowser(): boolean {
    const { hasSupportedQuestions, unsupportedQuestions, unsupportedRules, behaviourSupported } = this.content.value!;

    return (
      (!hasSupportedQuestions && unsupportedQuestions.length > 0) ||
      !!unsupportedRules.length ||
      behaviourSupported === false
    );
  }

  /** Of the main button; empty for none. */
  get buttonText(): string {
    const { quiz, preventMessages, nextStep } = this.content.value!;

    return quiz.hasquestions !== 0 && !preventMessages.length && !this.needsBrowser ? nextStep : '';
  }

  /**
   * Translation key of what somebody has to know who has taken the quiz along; empty where nothing is in the way. The
   * download begins no attempt, and only one that has begun goes on without a connection, if its quiz allows that.
   */
  get offlineHint(): string {
    const { quiz, nextStep, isTakenAlong } = this.content.value!;
    if (!this.isDownloaded || !this.isOnline || !this.buttonText) {
      return '';
    }
    if (!Number(quiz.allowofflineattempts) || quiz.navmethod === 'sequential') {
      return 'addon.mod_quiz.needsconnection';
    }

    if (nextStep !== CONTINUE) {
      return 'addon.mod_quiz.startbeforeleaving';
    }

    return isTakenAlong ? '' : 'addon.mod_quiz.continuebeforeleaving';
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.finishedObserver.off();
  }

  ionViewDidEnter(): void {
    if (this.isBehind) {
      this.isBehind = false;
      // What the device knows of the attempt shows at once, and the site is asked for the rest.
      void this.content.load();
    }
  }

  ionViewDidLeave(): void {
    this.isBehind = true;
  }

  attemptQuiz(): void {
    void this.navCtrl?.push('AddonModQuizPlayerPage', {
      courseId: this.courseId,
      quizId: this.quiz!.id,
      moduleUrl: this.externalUrl,
      isContinued: this.content.value!.nextStep === CONTINUE || this.lateTap.isPossible,
    });
  }

  openAttempt({ id }: AddonModQuizShownAttempt): void {
    void this.navCtrl?.push('AddonModQuizAttemptPage', {
      courseId: this.courseId,
      quizId: this.quiz!.id,
      attemptId: id,
    });
  }

  /** An attempt may have begun with it. */
  override async prefetch(done?: unknown): Promise<void> {
    await super.prefetch(done);
    await this.content.reload(true);
  }

  private async read({ siteId, preSets }: CoreLoad): Promise<QuizAnswer> {
    const id = this.module.instance;
    const [record, access, userAttempts, result, options] = await Promise.all([
      this.quizProvider.getQuiz(this.courseId, this.module.id, siteId, preSets),
      this.quizProvider.getAccessInformation(id, siteId, preSets),
      this.quizProvider.getUserAttempts(id, siteId, preSets),
      this.quizProvider.getUserResult(id, siteId, preSets),
      this.quizProvider.getCombinedReviewOptions(id, siteId, preSets),
      this.questions.handlersLoaded(),
      this.behaviours.handlersLoaded(),
    ]);

    // Only the newest can be open.
    const newest = userAttempts.at(-1);
    const isTakenAlong = !!newest && (await this.quizProvider.hasPageOf(newest, siteId));

    return { record, access, userAttempts, result, options, isTakenAlong };
  }

  private async addOwnWork(
    { record, access, userAttempts, result, options, isTakenAlong }: QuizAnswer,
    { siteId, getItems }: CoreOwnWorkAccess,
  ): Promise<QuizContent> {
    const id = this.module.instance;
    const [items, syncTime] = await Promise.all([
      getItems(this.offline, id),
      this.sync.getReadableSyncTime(id, siteId),
    ]);
    const quiz = this.helper.describeQuiz(record, options);
    const attempts = userAttempts.map((attempt) => {
      const item = items.findLast(({ work }) => work.attemptid === attempt.id);

      return this.helper.describeAttempt(quiz, attempt, item, result.grade);
    });
    const open = attempts.find(({ finished, state }) => !finished && state !== AddonModQuizProvider.ATTEMPT_ABANDONED);
    const unsupportedQuestions = access.questiontypes.filter((type) => !this.questions.supportsType(type));

    return {
      quiz,
      attempts,
      isTakenAlong,
      syncTime,
      accessRules: access.accessrules,
      unsupportedRules: await this.rules.getUnsupportedRules(access.activerulenames),
      unsupportedQuestions,
      hasSupportedQuestions: unsupportedQuestions.length < access.questiontypes.length,
      behaviourSupported: quiz.preferredbehaviour
        ? this.behaviours.supportsBehaviour(quiz.preferredbehaviour)
        : undefined,
      showResults: quiz.showGradeColumn || quiz.showFeedbackColumn,
      gradeResult:
        quiz.showGradeColumn && typeof result.grade === 'number'
          ? this.translate.instant('addon.mod_quiz.yourgrade', {
              $a: {
                grade: this.quizProvider.formatGrade(result.grade, quiz.decimalpoints),
                maxgrade: quiz.gradeFormatted,
              },
            })
          : '',
      gradeOverridden: quiz.showGradeColumn && !!result.overridden,
      gradebookFeedback: result.gradebookfeedback ?? '',
      overallFeedback: result.overallfeedback ?? '',
      refused: items.filter(({ isRefused }) => isRefused),
      preventMessages: [...access.preventaccessreasons, ...(open ? [] : access.preventnewattemptreasons)],
      nextStep: open?.finishedOffline
        ? ''
        : open
          ? CONTINUE
          : attempts.length
            ? 'addon.mod_quiz.reattemptquiz'
            : 'addon.mod_quiz.attemptquiznow',
    };
  }

  protected override getSyncId(): number {
    return this.quiz?.id ?? this.module.instance;
  }
}

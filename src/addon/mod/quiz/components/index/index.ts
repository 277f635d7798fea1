import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreQuestionBehaviourDelegate } from '@core/question/providers/behaviour-delegate';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import {
  AddonModQuizHelperProvider,
  type AddonModQuizQuizRecord,
  type AddonModQuizShownAttempt,
} from '../../providers/helper';
import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizProvider } from '../../providers/quiz';
import { AddonModQuizSyncProvider } from '../../providers/sync';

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

  quiz?: AddonModQuizQuizRecord;
  attempts: AddonModQuizShownAttempt[] = [];
  accessRules: string[] = [];
  syncTime = '';
  showResults = false;
  gradeResult = '';
  gradeOverridden = false;
  gradebookFeedback = '';
  overallFeedback = '';
  preventMessages: string[] = [];
  unsupportedQuestions: string[] = [];
  hasSupportedQuestions = false;
  unsupportedRules: string[] = [];
  behaviourSupported?: boolean;
  /** Translation key of the main button; empty for none. */
  buttonText = '';
  showStatusSpinner = false;

  protected override readonly sync = inject(AddonModQuizSyncProvider);
  private readonly behaviours = inject(CoreQuestionBehaviourDelegate);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly questions = inject(CoreQuestionDelegate);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);
  /** Another page, such as the player, lies above this one. */
  private isBehind = false;
  private readonly finishedObserver = this.events.on(
    AddonModQuizProvider.ATTEMPT_FINISHED_EVENT,
    ({ quizId }) => quizId === this.quiz?.id && !this.isBehind && void this.doRefresh(),
    this.siteId,
  );

  /** Something about the quiz can't be done in the application. */
  get needsBrowser(): boolean {
    return (
      (!this.hasSupportedQuestions && this.unsupportedQuestions.length > 0) ||
      this.unsupportedRules.length > 0 ||
      this.behaviourSupported === false
    );
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.finishedObserver.off();
  }

  pageEntered(): void {
    if (this.isBehind) {
      this.isBehind = false;
      void this.doRefresh();
    }
  }

  pageLeft(): void {
    this.isBehind = true;
  }

  attemptQuiz(): void {
    void this.navCtrl?.push('AddonModQuizPlayerPage', {
      courseId: this.courseId,
      quizId: this.quiz!.id,
      moduleUrl: this.externalUrl,
    });
  }

  openAttempt({ id }: AddonModQuizShownAttempt): void {
    void this.navCtrl?.push('AddonModQuizAttemptPage', {
      courseId: this.courseId,
      quizId: this.quiz!.id,
      attemptId: id,
    });
  }

  protected async fetchContent(_refresh: boolean, preSets: CoreSiteWSPreSets): Promise<void> {
    const { siteId } = this;
    const record = await this.quizProvider.getQuiz(this.courseId, this.module.id, siteId, preSets);
    const [access, attempts, result, options, items, syncTime] = await Promise.all([
      this.quizProvider.getAccessInformation(record.id, siteId, preSets),
      this.quizProvider.getUserAttempts(record.id, siteId, preSets),
      this.quizProvider.getUserResult(record.id, siteId, preSets),
      this.quizProvider.getCombinedReviewOptions(record.id, siteId, preSets),
      this.offline.getItems(record.id, siteId),
      this.sync.getReadableSyncTime(record.id, siteId),
      this.questions.handlersLoaded(),
      this.behaviours.handlersLoaded(),
    ]);
    const quiz = this.helper.describeQuiz(record, options);
    const workOf = (id: number) => items.find(({ work }) => work.attemptid === id)?.work;

    this.description = quiz.intro || this.description;
    this.accessRules = access.accessrules;
    this.syncTime = syncTime;
    this.attempts = attempts.map((attempt) =>
      this.helper.describeAttempt(quiz, attempt, workOf(attempt.id), result.grade),
    );
    this.unsupportedRules = await this.rules.getUnsupportedRules(access.activerulenames);
    this.unsupportedQuestions = access.questiontypes.filter((type) => !this.questions.supportsType(type));
    this.hasSupportedQuestions = this.unsupportedQuestions.length < access.questiontypes.length;
    this.behaviourSupported = this.behaviours.supportsBehaviour(quiz.preferredbehaviour ?? '');

    this.showResults = quiz.showGradeColumn;
    this.gradeResult =
      typeof result.grade === 'number'
        ? this.translate.instant('addon.mod_quiz.yourgrade', {
            $a: {
              grade: this.quizProvider.formatGrade(result.grade, quiz.decimalpoints),
              maxgrade: quiz.gradeFormatted,
            },
          })
        : '';
    this.gradeOverridden = !!result.overridden;
    this.gradebookFeedback = result.gradebookfeedback ?? '';
    this.overallFeedback = result.overallfeedback ?? '';

    const open = this.attempts.find(
      ({ finished, state }) => !finished && state !== AddonModQuizProvider.ATTEMPT_ABANDONED,
    );
    this.preventMessages = [...access.preventaccessreasons, ...(open ? [] : access.preventnewattemptreasons)];
    const isPossible = quiz.hasquestions !== 0 && !this.preventMessages.length && !this.needsBrowser;
    this.buttonText = !isPossible
      ? ''
      : open
        ? 'addon.mod_quiz.continueattemptquiz'
        : attempts.length
          ? 'addon.mod_quiz.reattemptquiz'
          : 'addon.mod_quiz.attemptquiznow';
    this.quiz = quiz;
    this.dataRetrieved.emit(quiz);
  }

  protected override getSyncId(): number {
    return this.quiz?.id ?? this.module.instance!;
  }

  protected async invalidateContent(): Promise<void> {
    await Promise.all([
      this.quizProvider.invalidateQuizData(this.courseId, this.siteId),
      this.quizProvider.invalidateUserData(this.getSyncId(), this.siteId),
    ]);
  }
}

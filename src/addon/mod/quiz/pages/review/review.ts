import { Component, ElementRef, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreQuestionRecord } from '@core/question/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { QUESTION_ID } from '../../classes/auto-save';
import { AddonModQuizArrowsComponent } from '../../components/arrows/arrows';
import { AddonModQuizQuestionComponent } from '../../components/question/question';
import { AddonModQuizHelperProvider } from '../../providers/helper';
import { AddonModQuizProvider } from '../../providers/quiz';
import type {
  AddonModQuizAttemptRecord,
  AddonModQuizAttemptReviewRecord,
  AddonModQuizCombinedReviewOptionsRecord,
  AddonModQuizNavigationEntry,
  AddonModQuizRecord,
} from '../../server';
import type { AddonModQuizAttemptPageParams } from '../attempt/attempt';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizReviewPage: AddonModQuizAttemptPageParams;
  }
}

type Reviewed = AddonModQuizAttemptRecord & {
  readableState?: string;
  timeTaken?: string;
  overTime?: string;
  readableMark?: string;
  readableGrade?: string;
};

const ALL = -1;
const NO_PAGE = -2;
/** In seconds: nobody is reproached with them. */
const GRACE = 60;

/** Shows what was answered in an attempt, and what was right. */
@Component({
  selector: 'page-addon-mod-quiz-review',
  imports: [
    AddonModQuizArrowsComponent,
    AddonModQuizQuestionComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'review.html',
})
export class AddonModQuizReviewPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModQuizReviewPage'>).data;

  readonly courseId = this.params.courseId;
  readonly quizId = this.params.quizId;
  readonly attemptId = this.params.attemptId;
  readonly component = AddonModQuizProvider.COMPONENT;
  componentId?: number;
  quiz?: AddonModQuizRecord;
  attempt?: Reviewed;
  options?: AddonModQuizCombinedReviewOptionsRecord;
  showCompleted = false;
  additionalData: { title: string; content: string }[] = [];
  questions: CoreQuestionRecord[] = [];
  navigation: AddonModQuizNavigationEntry[] = [];
  showAll = false;
  previousPage = NO_PAGE;
  nextPage = NO_PAGE;
  loaded = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private all: CoreQuestionRecord[] = [];

  async ngOnInit(): Promise<void> {
    await this.fetchData();
    this.loaded = true;
  }

  async refreshData(refresher: { complete(): void }): Promise<void> {
    await Promise.all([
      this.quizProvider.invalidateQuizData(this.courseId, this.siteId),
      this.quizProvider.invalidateCombinedReviewOptionsForUser(this.quizId, this.siteId),
      this.quizProvider.invalidateAttemptReview(this.attemptId, this.siteId),
    ]).catch(() => undefined);
    await this.fetchData();
    refresher.complete();
  }

  async fetchData(): Promise<void> {
    try {
      const [quiz, options, review] = await Promise.all([
        this.quizProvider.getQuizById(this.courseId, this.quizId, this.siteId),
        this.quizProvider.getCombinedReviewOptions(this.quizId, this.siteId),
        this.quizProvider.getAttemptReview(this.attemptId, ALL, this.siteId),
      ]);
      const currentpage = this.attempt?.currentpage ?? 0;
      this.quiz = quiz;
      this.componentId = quiz.coursemodule;
      this.options = options;
      this.attempt = { ...review.attempt, currentpage };
      this.all = review.questions;
      this.navigation = review.questions.map((question) => ({
        ...question,
        stateClass: question.state && `core-question-${question.state}`,
      }));
      this.setSummaryCalculatedData(review);
      this.loadPage(this.showAll ? ALL : currentpage);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_quiz.errorgetattempt', true);
    }
  }

  setSummaryCalculatedData(data: AddonModQuizAttemptReviewRecord): void {
    const { quiz, options } = this;
    const attempt = this.attempt!;
    attempt.readableState = this.quizProvider.getAttemptReadableStateName(attempt.state);
    if (attempt.state !== AddonModQuizProvider.ATTEMPT_FINISHED) {
      return;
    }
    this.showCompleted = true;
    this.additionalData = (data.additionaldata ?? []).map((entry) => ({
      ...entry,
      content: this.domUtils.removeElementFromHtml(entry.content, '.helptooltip'),
    }));

    const timeTaken = attempt.timefinish - attempt.timestart;
    const timelimit = quiz!.timelimit ?? 0;
    if (timeTaken) {
      attempt.timeTaken = this.timeUtils.formatTime(timeTaken);
      if (timelimit && timeTaken > timelimit + GRACE) {
        attempt.overTime = this.timeUtils.formatTime(timeTaken - timelimit);
      }
    }
    const mayKnow = options!.someoptions.marks >= AddonModQuizProvider.QUESTION_OPTIONS_MARK_AND_MAX;
    if (mayKnow && this.quizProvider.quizHasGrades(quiz!)) {
      Object.assign(attempt, this.helper.describeGrade(quiz!, attempt, data));
    }
  }

  changePage(page: number, _fromModal = false, slot?: number): void {
    if (!this.showAll) {
      this.loadPage(page);
    }
    if (slot === undefined) {
      this.element.querySelector('addon-mod-quiz-arrows')?.scrollIntoView();
    } else {
      setTimeout(() => this.scrollToQuestion(slot));
    }
  }

  switchMode(): void {
    this.showAll = !this.showAll;
    this.loadPage(this.showAll ? ALL : 0);
  }

  /** All of them are there: a review is read from page to page, also on the train. */
  loadPage(page: number): void {
    const last = Math.max(...this.all.map((question) => question.page));
    this.questions = this.all.filter((question) => page === ALL || question.page === page);
    this.attempt!.currentpage = page;
    this.previousPage = page > 0 ? page - 1 : NO_PAGE;
    this.nextPage = page !== ALL && page < last ? page + 1 : NO_PAGE;
  }

  scrollToQuestion(slot: number): void {
    this.domUtils.scrollToElementBySelector(this.element, `#${QUESTION_ID}${slot}`);
  }

  openNavigation(): void {
    void this.helper.openNavigation(this, true);
  }
}

/*
 * Loads a whole quiz attempt with its review data once, then shows it page by page or all at once
 * without asking again. The loader runs the fetch, which joins quiz, options and review into one
 * value, and once that is shown the current page is cut out of it. Paging and switching the mode
 * only filter that value and then move the focus to a question. They need a loaded value, so they
 * must not run before the first load has succeeded.
 */
import { Component, ElementRef, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { isSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import type { CoreQuestionRecord } from '@core/question/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModQuizArrowsComponent } from '../../components/arrows/arrows';
import { AddonModQuizQuestionComponent, findQuestionTitle } from '../../components/question/question';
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

/**
 * The optional fields are filled for finished attempts only; others get just the readable state.
 */
type Reviewed = AddonModQuizAttemptRecord & {
  readableState: string;
  showCompleted?: boolean;
  timeTaken?: string;
  overTime?: string;
  readableMark?: string;
  readableGrade?: string;
};

interface Review {
  quiz: AddonModQuizRecord;
  attempt: Reviewed;
  additionalData: { title: string; content: string }[];
  /**
   * Runs parallel to `navigation`: the same index means the same question in both, which reloading
   * relies on to match old and new.
   */
  all: CoreQuestionRecord[];
  navigation: AddonModQuizNavigationEntry[];
  /** Drawn questions hold texts in it. */
  language: string;
}

/**
 * Serves both as the page asked of the provider and as the page given to `loadPage`. The value for
 * a missing neighbour differs from it, so that "no page" is never taken for "all pages".
 */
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
  /** Those of the page that is shown. */
  questions: CoreQuestionRecord[] = [];
  showAll = false;
  previousPage = NO_PAGE;
  nextPage = NO_PAGE;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly review = new CoreLoader<Review>({
    fetch: (load) => this.getReview(load),
    invalidate: (siteId) =>
      Promise.all([
        this.quizProvider.invalidateQuizData(this.courseId, siteId),
        this.quizProvider.invalidateCombinedReviewOptionsForUser(this.quizId, siteId),
        this.quizProvider.invalidateAttemptReview(this.attemptId, siteId),
      ]),
    // The page is read when this runs, so a reload stays where the reader was, in the mode with
    // all questions too.
    onShown: () => this.loadPage(this.page),
    // Some quizzes show what was right only once they are closed.
    changesAt: ({ quiz: { timeclose } }) => [timeclose],
    errorMessage: 'addon.mod_quiz.errorgetattempt',
  });
  /**
   * The page loaded last, or `ALL`.
   */
  private page = 0;

  get quiz(): AddonModQuizRecord | undefined {
    return this.review.value?.quiz;
  }

  get attempt(): Reviewed | undefined {
    return this.review.value?.attempt;
  }

  get navigation(): AddonModQuizNavigationEntry[] {
    return this.review.value?.navigation ?? [];
  }

  ngOnInit(): void {
    void this.review.load();
  }

  /**
   * With all questions shown there is nothing to load, and only the focus moves. Without a slot it
   * goes to the first question of the page, which is why the page has to be loaded first.
   */
  changePage(page: number, _fromModal = false, slot?: number): void {
    if (!this.showAll) {
      this.loadPage(page);
    }
    this.scrollToQuestion(slot ?? this.questions[0]?.slot);
  }

  switchMode(): void {
    // Taken before `loadPage` replaces the list. If the page shown starts with slot 5, switching
    // to all questions keeps the focus at slot 5. Switching back goes to page 0, where the first
    // of all questions is looked for.
    const [first] = this.questions;
    this.showAll = !this.showAll;
    this.loadPage(this.showAll ? ALL : 0);
    this.scrollToQuestion(first?.slot);
  }

  /** All of them are there: a review is read from page to page, also on the train. */
  loadPage(page: number): void {
    const { attempt, all } = this.review.value!;
    // With pages 0 to 2, page 0 gets no previous page and 1 as the next, and page 2 gets 1 and no
    // next. Without questions this is -Infinity, so there is no next page either.
    const last = Math.max(...all.map((question) => question.page));
    this.questions = all.filter((question) => page === ALL || question.page === page);
    // Writes to the loaded attempt as well. `describe` made that a copy, so the record from the
    // provider keeps its own page.
    this.page = attempt.currentpage = page;
    this.previousPage = page > 0 ? page - 1 : NO_PAGE;
    this.nextPage = page !== ALL && page < last ? page + 1 : NO_PAGE;
  }

  scrollToQuestion(slot?: number): void {
    // Given as a function because questions set just before are not in the DOM yet; a lookup made
    // right here could miss them.
    void this.announcer.moveFocusTo(() => findQuestionTitle(this.element, slot), 'start');
  }

  openNavigation(): void {
    void this.helper.openNavigation(this, true);
  }

  private async getReview({ siteId, preSets }: CoreLoad): Promise<Review> {
    // The three requests run side by side, and if one fails the whole load fails. The review is
    // fetched with all its pages, since later paging only filters them.
    const [quiz, options, review] = await Promise.all([
      this.quizProvider.getQuizById(this.courseId, this.quizId, siteId, preSets),
      this.quizProvider.getCombinedReviewOptions(this.quizId, siteId, preSets),
      this.quizProvider.getAttemptReview(this.attemptId, ALL, siteId, preSets),
    ]);

    const attempt = this.describe(quiz, options, review);
    const { language } = this.translate;
    // After a change of language nothing is reused, as the old records hold drawn texts in the
    // former one.
    const known = this.review.value?.language === language ? this.review.value : undefined;
    // Shallow copies taken before anything is drawn. They stay comparable with the next load,
    // while the records in `all` get additions. A state `complete` gives the class
    // `core-question-complete`; an empty state gives no class.
    const navigation = review.questions.map((question) => ({
      ...question,
      stateClass: question.state && `core-question-${question.state}`,
    }));

    return {
      quiz,
      attempt,
      additionalData: ((attempt.showCompleted && review.additionaldata) || []).map((entry) => ({
        ...entry,
        content: this.domUtils.removeElementFromHtml(entry.content, '.helptooltip'),
      })),
      // The same question isn't drawn anew while somebody reads it. Drawing adds to its record, not to that entry.
      all: review.questions.map((question, index) =>
        isSame(navigation[index], known?.navigation[index]) ? known!.all[index] : question,
      ),
      navigation,
      language,
    };
  }

  /**
   * Adds the texts to a copy of the attempt, leaving the fetched one as it was.
   */
  private describe(
    quiz: AddonModQuizRecord,
    { someoptions }: AddonModQuizCombinedReviewOptionsRecord,
    review: AddonModQuizAttemptReviewRecord,
  ): Reviewed {
    const { attempt } = review;
    const readableState = this.quizProvider.getAttemptReadableStateName(attempt.state);
    // Leaves before any time or grade is worked out. `showCompleted` stays undefined too, which
    // makes `getReview` return no additional data.
    if (attempt.state !== AddonModQuizProvider.ATTEMPT_FINISHED) {
      return { ...attempt, readableState };
    }
    const timeTaken = attempt.timefinish - attempt.timestart;
    const { timelimit = 0 } = quiz;
    // The grace decides only whether lateness is mentioned, not how much. With a limit of 600
    // seconds, 650 taken is below 660 and says nothing, while 700 is reported as 100 over, counted
    // from the limit itself. A limit of 0 or none is never exceeded.
    const isLate = !!timelimit && timeTaken > timelimit + GRACE;
    // Both must hold: the options allow at least marks with their maximum, and the quiz has
    // grades. Otherwise `false` is spread below, which adds no fields, and the grade texts stay
    // undefined.
    const mayKnow =
      someoptions.marks >= AddonModQuizProvider.QUESTION_OPTIONS_MARK_AND_MAX && this.quizProvider.quizHasGrades(quiz);

    return {
      ...attempt,
      readableState,
      showCompleted: true,
      timeTaken: timeTaken ? this.timeUtils.formatTime(timeTaken) : '',
      overTime: isLate ? this.timeUtils.formatTime(timeTaken - timelimit) : '',
      ...(mayKnow && this.helper.describeGrade(quiz, attempt, review)),
    };
  }
}

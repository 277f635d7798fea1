import {
  Component,
  ElementRef,
  Injector,
  NgZone,
  type OnDestroy,
  type OnInit,
  type QueryList,
  ViewChildren,
  inject,
  runInInjectionContext,
} from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { fromEvent } from 'rxjs';

import { CoreNetworkError, type CoreWSError, isRefusal } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { CoreCourseAttemptFrame } from '@core/course/classes/attempt-frame';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord, CoreQuestionSequenceCheck } from '@core/question/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CORE_FORM_AROUND } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { untilKeysRest } from '@providers/utils/typing';

import { AddonModQuizAutoSave, QUESTION_ID } from '../../classes/auto-save';
import { AddonModQuizSitting, type AddonModQuizStep } from '../../classes/sitting';
import { AddonModQuizArrowsComponent } from '../../components/arrows/arrows';
import { AddonModQuizQuestionComponent, findQuestionTitle } from '../../components/question/question';
import { AddonModQuizSummaryComponent } from '../../components/summary/summary';
import { AddonModQuizWaitingComponent } from '../../components/waiting/waiting';
import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import { AddonModQuizHelperProvider, type AddonModQuizOpening } from '../../providers/helper';
import { AddonModQuizProvider, PATIENCE } from '../../providers/quiz';
import type {
  AddonModQuizAttemptRecord,
  AddonModQuizNavigationEntry,
  AddonModQuizPreflightData,
  AddonModQuizRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizPlayerPage: {
      courseId: number;
      quizId: number;
      /** Of the quiz on the site. */
      moduleUrl?: string;
      /** The user goes on with an attempt, and hasn't asked for a new one. */
      isContinued?: boolean;
    };
  }
}

const SUMMARY = -1;
const NO_PAGE = -2;

/**
 * What the page shows: nothing yet but a button to begin, the attempt on its way, its questions, or all answers before they
 * are submitted. Nothing leads away from the last two: questions that can't be shown here, and an attempt that is over for
 * the user while the site doesn't know yet.
 */
type Phase = 'notBegun' | 'beginning' | 'questions' | 'summary' | 'unreadable' | 'waiting';

/** Lets the user sit an attempt at a quiz. */
@Component({
  selector: 'page-addon-mod-quiz-player',
  imports: [
    AddonModQuizArrowsComponent,
    AddonModQuizQuestionComponent,
    AddonModQuizSummaryComponent,
    AddonModQuizWaitingComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'player.html',
  styleUrl: 'player.scss',
  // The answers are on the device within a second, essays among them.
  providers: [{ provide: CORE_FORM_AROUND, useValue: {} }],
})
export class AddonModQuizPlayerPage implements OnInit, OnDestroy {
  @ViewChildren(AddonModQuizQuestionComponent) private questionComponents!: QueryList<AddonModQuizQuestionComponent>;

  private readonly params = inject(CoreNavParams<'AddonModQuizPlayerPage'>).data;
  readonly component = AddonModQuizProvider.COMPONENT;
  readonly quizId = this.params.quizId;
  readonly courseId = this.params.courseId;
  readonly moduleUrl = this.params.moduleUrl;

  readonly preflightData: AddonModQuizPreflightData = {};
  questions: CoreQuestionRecord[] = [];
  previousPage = NO_PAGE;
  nextPage = NO_PAGE;
  phase: Phase = 'notBegun';
  preventSubmitMessages: string[] = [];
  navigation: AddonModQuizNavigationEntry[] = [];
  reloadNavigaton = true;
  timeUpCalled = false;
  /** The last answers could not be sent. */
  saveFailed = false;
  /** The site wants another password by now. */
  needsPassword = false;
  /** Questions with a button that was pressed, while the site hasn't said what came of it: by slot. */
  readonly pressed = new Set<number>();

  private readonly announcer = inject(CoreAnnouncer);
  private readonly offlineQueue = inject(CoreOfflineQueue);
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly injector = inject(Injector);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly questionDelegate = inject(CoreQuestionDelegate);
  private readonly questionHelper = inject(CoreQuestionHelperProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);

  readonly opening = new CoreLoader<AddonModQuizOpening>({
    fetch: ({ siteId }) => this.helper.getOpening(this.courseId, this.quizId, siteId),
    onShown: (opening) => void this.begin(opening),
    // From now on the attempt is shown.
    isEdited: () => true,
    errorMessage: 'addon.mod_quiz.errorgetquestions',
  });
  readonly clock = new CoreCourseAttemptClock(
    (end, now) => !!this.attempt && this.rules.shouldShowTimeLeft(this.opening.value!.rules, this.attempt, end, now),
    () => this.timeUp(),
  );
  private readonly siteId = this.opening.siteId;
  private readonly autoSave = new AddonModQuizAutoSave(
    this.element,
    '.addon-mod_quiz-connection',
    {
      store: (slots) => this.sitting!.store((slot) => (slots.has(slot) ? this.hostOf(slot) : undefined)),
      save: () => this.saveDraft(),
      isNearlyOver: () => this.quizProvider.isAttemptTimeNearlyOver(this.clock.end, this.clock.now() / 1000),
    },
    inject(CoreLoggerProvider),
    this.navigator,
    this.zone,
  );
  private readonly frame = new CoreCourseAttemptFrame(this.component, this.quizId, this.siteId);
  private readonly observers = [
    this.autoSave.onError().subscribe((failed) => (this.saveFailed = failed)),
    this.app.onlineChanges.subscribe((isOnline) => isOnline && void this.takeUpAgain()),
    this.frame.returns.subscribe(() => void this.returnFromOtherTab()),
    fromEvent(document, 'visibilitychange').subscribe(() => !document.hidden && void this.takeUpAgain()),
  ];
  private readonly answering = [CoreEventsProvider.SESSION_RENEWED, CoreEventsProvider.SITE_ANSWERS_AGAIN].map((name) =>
    this.events.on(name, () => this.sendUnsentAnswers(), this.siteId),
  );
  private sitting?: AddonModQuizSitting;
  private forceLeave = false;

  get quiz(): AddonModQuizRecord | undefined {
    return this.opening.value?.quiz;
  }

  get attempt(): AddonModQuizAttemptRecord | undefined {
    return this.sitting?.attempt;
  }

  get offline(): boolean {
    return !!this.sitting?.isOffline;
  }

  get loaded(): boolean {
    return this.opening.loaded && this.phase !== 'beginning';
  }

  get showsQuestions(): boolean {
    return this.phase === 'questions' && !!this.questions.length;
  }

  get showSummary(): boolean {
    return this.phase === 'summary';
  }

  ngOnInit(): void {
    void this.start();
  }

  ionViewWillEnter(): void {
    this.frame.hideMainMenu();
  }

  ionViewWillLeave(): void {
    this.frame.showMainMenu();
    void this.navigator.closeModal();
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (this.forceLeave || !this.showsQuestions) {
      return true;
    }
    const isSent = await this.alone('core.sending', () => this.processAttempt({}, PATIENCE)).catch(() => false);
    if (!isSent && !this.offline && !this.forceLeave) {
      await this.domUtils.showConfirm(this.translate.instant('addon.mod_quiz.confirmleavequizonerror'));
    }

    return true;
  }

  ngOnDestroy(): void {
    this.forceLeave = true;
    this.autoSave.stopCheckChangesProcess();
    this.observers.forEach((observer) => observer.unsubscribe());
    this.answering.forEach((observer) => observer.off());
  }

  /** Begins an attempt, or goes on with the one that is open. */
  start(): Promise<void> {
    return this.opening.restart();
  }

  async changePage(page: number, _fromModal = false, slot?: number): Promise<void> {
    if (page === this.attempt?.currentpage && this.showsQuestions) {
      this.focusQuestion(slot);

      return;
    }
    try {
      await this.alone('core.loading', async () => {
        if (this.showsQuestions) {
          await this.processAttempt();
        }
        await (page === SUMMARY ? this.loadSummary() : this.loadPage(page));
      });
      this.focusQuestion(slot);
    } catch (error) {
      this.fail(error, 'addon.mod_quiz.errorgetquestions');
    }
  }

  /** A button such as "Check": the site does its work and draws the question anew. */
  async behaviourButtonClicked(button: CoreQuestionBehaviourButton): Promise<void> {
    const slot = Number(/:(\d+)_/.exec(button.name)?.[1]);
    try {
      const isSent = await this.alone('core.sending', async () => {
        if (!(await this.processAttempt({ button }))) {
          return false;
        }
        try {
          // A stored page would look as if the button had done nothing.
          await this.loadPage(this.attempt!.currentpage, true);

          return true;
        } catch (error) {
          if (error instanceof CoreNetworkError) {
            return false;
          }
          throw error;
        }
      });
      if (isSent) {
        this.focusQuestion(slot || undefined);
      } else {
        await this.followButton(slot);
      }
    } catch (error) {
      this.fail(error);
    }
  }

  /** The teacher may change it while the quiz is being sat. */
  async enterPassword(): Promise<void> {
    const { attempt, preflightData, siteId } = this;
    const { quiz, rules } = this.opening.value!;
    try {
      await this.rules.notifyPreflightCheckFailed(rules, quiz, attempt, preflightData, false, siteId);
      await this.helper.withPreflightData(
        quiz,
        rules,
        attempt,
        preflightData,
        async () => {
          await this.frame.runInOrder(() => this.sitting!.saveDraft());

          return { attempt };
        },
        siteId,
        { title: 'addon.mod_quiz.continueattemptquiz' },
      );
      this.needsPassword = false;
      this.focusQuestion();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_quiz.errorsaveattempt', true);
    }
  }

  abortQuiz(): void {
    this.phase = 'unreadable';
    this.autoSave.stopCheckChangesProcess();
  }

  async finishAttempt(userFinish = false, timeUp = false): Promise<void> {
    try {
      if (!timeUp && this.attempt?.state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS) {
        await this.domUtils.showConfirm(this.translate.instant('addon.mod_quiz.confirmclose'));
      }
      await this.alone('core.sending', async () => {
        // It may have been finished while this one waited.
        if (!this.forceLeave && this.phase !== 'waiting') {
          await this.finish(userFinish, timeUp);
        }
      });
    } catch (error) {
      this.fail(error);
    }
  }

  async openNavigation(): Promise<void> {
    const loading = this.reloadNavigaton ? this.domUtils.showModalLoading() : undefined;
    await this.loadNavigation().catch(() => undefined);
    loading?.dismiss();
    if (!loading?.isAbandoned) {
      await this.helper.openNavigation(this);
    }
  }

  showConnectionError(event: Event): void {
    this.autoSave.showAutoSaveError(event);
  }

  /** The device may be wrong about the time, and a teacher may have granted more: the site decides. */
  timeUp(): void {
    if (!this.timeUpCalled && !this.forceLeave) {
      this.timeUpCalled = true;
      void this.finishAttempt(false, true);
    }
  }

  /** The site has the whole attempt, or the device keeps it until then. */
  finished(synced: boolean, isTimeUp = false): void {
    if (this.forceLeave) {
      return;
    }
    this.events.trigger(
      AddonModQuizProvider.ATTEMPT_FINISHED_EVENT,
      { quizId: this.quizId, attemptId: this.attempt!.id, synced },
      this.siteId,
    );
    if (synced && isTimeUp) {
      // Somebody was still typing, and the page goes away.
      const isOverdue = this.attempt!.state === AddonModQuizProvider.ATTEMPT_OVERDUE;
      const text = isOverdue ? 'addon.mod_quiz.overduewarning' : 'addon.mod_quiz.timeupsent';
      this.domUtils.showToast(text, true, 4000, '', false);
    } else {
      this.announcer.say(synced ? 'core.form.sent' : this.offlineQueue.waitingText, true);
    }
    if (synced) {
      this.leave();
    }
  }

  /** What has waited is on the site. Where the time was up, a teacher may have granted more meanwhile. */
  async arrived(): Promise<void> {
    const state = await this.sitting!.askState();
    if (state === AddonModQuizProvider.ATTEMPT_ABANDONED) {
      this.refused(this.translate.instant('addon.mod_quiz.toolate'));
    } else if (this.timeUpCalled && state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS) {
      this.leave();
    } else {
      this.finished(true, this.timeUpCalled);
    }
  }

  /** The site doesn't take what has waited. */
  refused(problem: unknown): void {
    this.fail(problem);
    this.leave();
  }

  leave(): void {
    this.forceLeave = true;
    void this.nav.remove(this);
  }

  private async begin({ quiz, rules, open }: AddonModQuizOpening): Promise<void> {
    const { quizId, preflightData, siteId } = this;
    if (this.params.isContinued && !open) {
      // It was finished elsewhere. A new one would count among those that the user may make.
      this.domUtils.showErrorModal('addon.mod_quiz.attemptover', true);
      this.leave();

      return;
    }
    this.phase = 'beginning';
    try {
      await this.helper.withPreflightData(
        quiz,
        rules,
        open,
        preflightData,
        async () => {
          const progress = open ? undefined : await this.quizProvider.startAttempt(quizId, preflightData, siteId);
          const attempt = open ?? progress!.attempt;
          const sitting = runInInjectionContext(
            this.injector,
            () => new AddonModQuizSitting(quiz, attempt, preflightData, this.clock, siteId),
          );
          this.sitting = sitting;
          if (progress) {
            sitting.adoptProgress(progress);
          }
          await this.goOn(sitting);

          return { attempt };
        },
        siteId,
        { title: open && 'addon.mod_quiz.continueattemptquiz' },
      );
    } catch (error) {
      this.autoSave.stopCheckChangesProcess();
      this.sitting = undefined;
      this.phase = 'notBegun';
      if (!this.forceLeave) {
        this.domUtils.showErrorModalDefault(error, 'addon.mod_quiz.errorgetquestions', true);
      }
    }
  }

  /** Shows the page on which the user was last. */
  private async goOn(sitting: AddonModQuizSitting): Promise<void> {
    const { work, isRefused } = (await sitting.getWaiting()) ?? {};
    // What the site has refused, perhaps for an old password, is done again.
    if (!isRefused && (work?.finish || work?.timeup)) {
      this.timeUpCalled = !work.finish;
      await this.showWaitingForSite();
    } else if (sitting.attempt.state === AddonModQuizProvider.ATTEMPT_OVERDUE) {
      // Its pages can't be opened any more, and what is still on the device goes out first.
      this.timeUpCalled = true;
      await this.finish(false, true);
    } else {
      await this.loadPage(await sitting.findPage());
      // The questions can be answered without it.
      void this.loadNavigation().catch(() => undefined);
    }
  }

  /** The user may have gone on with the attempt there, or finished it. */
  private async returnFromOtherTab(): Promise<void> {
    try {
      await this.frame.runInOrder(async () => {
        this.reloadNavigaton = true;
        if (this.showSummary) {
          await this.loadSummary();
        } else if (this.showsQuestions) {
          await this.goOn(this.sitting!);
        }
      });
    } catch (error) {
      this.fail(error, 'addon.mod_quiz.errorgetquestions');
    }
  }

  /** The user may have gone on with the attempt on another device meanwhile, or finished it there. */
  private async takeUpAgain(): Promise<void> {
    const { sitting, clock } = this;
    // Once the time is up, that is what the user hears of.
    if (sitting && !(clock.end && clock.now() >= clock.end * 1000)) {
      this.reloadNavigaton = true;
      sitting.isStandIn = true;
      await this.sendUnsentAnswers();
      if (this.showSummary) {
        await this.frame.runInOrder(() => this.loadNavigation()).catch(() => undefined);
      }
    }
  }

  /**
   * Shows what is wrong, and leaves an attempt that somebody has closed.
   *
   * @param isTyping Nobody has asked for anything, so no dialog comes between the keys.
   */
  private fail(error: unknown, defaultText = 'addon.mod_quiz.errorsaveattempt', isTyping = false): void {
    if (this.sitting && (error as Partial<CoreWSError> | undefined)?.errorcode === 'passworderror') {
      this.needsPassword = true;
      if (!isTyping) {
        void this.enterPassword();
      }

      return;
    }
    this.domUtils.showErrorModalDefault(error, defaultText, true);
    if ((error as Partial<CoreWSError> | undefined)?.errorcode === 'attemptalreadyclosed') {
      this.leave();
    }
  }

  /** Works behind a dialog. */
  private async alone<T>(text: string, work: () => Promise<T>): Promise<T> {
    const loading = this.domUtils.showModalLoading(text, true);
    try {
      return await this.frame.runInOrder(work);
    } finally {
      loading.dismiss();
    }
  }

  /** @param isNeeded A stored copy won't do. */
  private async loadPage(page: number, isNeeded = false): Promise<void> {
    const data = await this.sitting!.getPage(page, isNeeded);
    this.attempt!.currentpage = data.page;
    this.questions = data.questions;
    this.previousPage = this.quiz!.isSequential ? NO_PAGE : data.page - 1;
    this.nextPage = data.nextpage;
    if (this.showSummary) {
      // Whoever comes back from there has time again, which ends as the first did.
      this.timeUpCalled = false;
    }
    this.show('questions');
    this.reloadNavigaton = true;
    this.autoSave.startCheckChangesProcess(this.quiz!);
    if (this.sitting!.hasUnsent) {
      this.autoSave.setAutoSaveTimer();
    }
    this.domUtils.scrollToTop(this.element.querySelector('ion-content')!);
    void this.sitting!.takeAlong();
  }

  private async loadSummary(): Promise<void> {
    const { hasUnsent, lastSending } = this.sitting!;
    await this.loadNavigation();
    this.showAnswers();
    if (hasUnsent) {
      void this.followAnswers(lastSending);
    }
  }

  /** A slow site may get the last answers while the user already looks at the list of all. */
  private async followAnswers(sending: Promise<boolean>): Promise<void> {
    if ((await sending.catch(() => false)) && this.showSummary) {
      this.reloadNavigaton = true;
      await this.frame.runInOrder(() => this.loadNavigation()).catch(() => undefined);
    }
  }

  private showAnswers(): void {
    this.autoSave.stopCheckChangesProcess();
    const types = new Set(this.navigation.map(({ type }) => type));
    this.preventSubmitMessages = [...types]
      .filter((type) => !this.questionDelegate.supportsType(type))
      .map((type) => this.translate.instant('core.question.errorquestionnotsupported', { $a: type }));
    this.show('summary');
  }

  /** What was asked for before the attempt was over may come only now. */
  private show(phase: 'questions' | 'summary'): void {
    if (this.phase !== 'unreadable' && this.phase !== 'waiting') {
      this.phase = phase;
    }
  }

  private async loadNavigation(): Promise<void> {
    const sitting = this.sitting!;
    try {
      if (this.reloadNavigaton) {
        await sitting.loadSummary();
        this.reloadNavigaton = false;
      }
      // What was answered a moment ago counts, too.
      await sitting.store((slot) => this.hostOf(slot));
    } finally {
      this.navigation = sitting.getNavigation();
    }
  }

  /**
   * @param patience How long to wait for the site, in milliseconds.
   * @returns Whether the site has everything. What it hasn't waits on the device.
   */
  private async processAttempt(step?: AddonModQuizStep, patience?: number): Promise<boolean> {
    // Types that site plugins bring may copy what was chosen into a field when they are drawn.
    this.questionComponents.forEach((component) => component.draw());
    this.reloadNavigaton = true;
    const isSent = await this.sitting!.send((slot) => this.hostOf(slot), step, patience);
    if (isSent) {
      this.autoSave.cancelAutoSave();
      this.autoSave.hideAutoSaveError();
    } else {
      this.autoSave.setAutoSaveTimer();
    }

    return isSent;
  }

  private async saveDraft(): Promise<boolean> {
    await this.frame.waitForWork();
    const { sitting } = this;
    if (!sitting?.hasUnsent || this.forceLeave || this.phase === 'waiting' || this.needsPassword) {
      return true;
    }
    this.reloadNavigaton = true;
    const isSent = await sitting.saveDraft().catch((error) => {
      // Somebody may have closed the attempt.
      this.zone.run(() => this.fail(error, undefined, true));
      if (this.needsPassword) {
        return true;
      }
      throw error;
    });
    if (sitting.isOvertaken) {
      // Without it the page stays as it is until the next save.
      await this.frame.runInOrder(() => this.fixSequenceChecks()).catch(() => undefined);
    }

    return isSent;
  }

  /** The site is slow. Until it has said what came of a button, nobody types into the question what won't count. */
  private async followButton(slot: number): Promise<void> {
    this.pressed.add(slot);
    this.focusQuestion(slot);
    try {
      if (await this.sitting!.lastSending) {
        // If the page doesn't come now, either, it is read once the site answers again.
        this.sitting!.isStandIn = true;
        await this.frame.runInOrder(() => this.fixSequenceChecks(slot));
        // The user may be at another question by now.
        this.announcer.say(this.questions.find((question) => question.slot === slot)?.status ?? '');
      } else {
        await this.sitting!.giveUpButton();
        throw new CoreNetworkError(this.translate.instant('addon.mod_quiz.errornotsent'));
      }
    } finally {
      this.pressed.delete(slot);
    }
  }

  /**
   * The attempt has gone on elsewhere: the page follows it, but for what was answered here since.
   *
   * @param changed The slot of a question that is certain to be another one.
   */
  private async fixSequenceChecks(changed?: number): Promise<void> {
    if (!this.showsQuestions) {
      return;
    }
    const { currentpage } = this.attempt!;
    const { questions, page } = await this.sitting!.getPage(currentpage, true, () =>
      // The last letters count, too.
      this.autoSave.checkChanges(),
    );
    if (page !== currentpage) {
      await this.zone.run(() => this.loadPage(page));
      this.domUtils.showToast('addon.mod_quiz.wentonelsewhere', true);
      this.focusQuestion();

      return;
    }
    const checks = Object.fromEntries(
      questions.map(({ slot, html }) => [slot, this.questionHelper.getQuestionSequenceCheckFromHtml(html)]),
    );
    const before = this.questions;
    const focused = before.find(({ slot }) =>
      this.element.querySelector(`#${QUESTION_ID}${slot}`)?.contains(document.activeElement),
    );
    this.zone.run(() => {
      this.questions = questions.map((question, index) => {
        const shown = before[index];
        const isSame =
          question.slot !== changed &&
          ((shown.answered === question.answered && shown.state === question.state) ||
            this.sitting!.hasAnswer(checks[question.slot]) ||
            // Drawn anew it would lose its cursor. The result belongs to another question, or the site has what was sent.
            (((!!changed && shown === focused) || this.isAtStep(question.slot, checks[question.slot])) &&
              this.sitting!.isAsBefore(question.slot)));

        return isSame ? shown : question;
      });
    });
    this.questionComponents.forEach((component) => component.updateSequenceCheck(checks));
    if (!changed) {
      this.tellOfChanges(questions.filter(({ slot }) => !this.sitting!.isAsBefore(slot)));
    }
    if (focused && !this.questions.includes(focused)) {
      this.focusQuestion(focused.slot);
    }
  }

  /** Without a word, what was written here or elsewhere would be gone. */
  private tellOfChanges(others: CoreQuestionRecord[]): void {
    const replaced = others.find((question) =>
      this.sitting!.hasAnswer(this.questionHelper.getQuestionSequenceCheckFromHtml(question.html)),
    );
    if (replaced) {
      const text = this.translate.instant('addon.mod_quiz.answeredelsewhere', { $a: replaced.number });
      const other = this.filters.plain(this.sitting!.textOnSite(replaced.slot), false);
      // It stays until it was read, with the text that would be lost otherwise.
      void untilKeysRest().then(() => this.domUtils.showAlert('', [text, other].filter(Boolean).join('\n\n')));
    } else if (others.some((question) => this.questions.includes(question))) {
      this.domUtils.showToast('addon.mod_quiz.wentonelsewhere', true);
    }
  }

  private async finish(finish: boolean, timeUp: boolean): Promise<void> {
    this.autoSave.stopCheckChangesProcess();
    try {
      if (!(await this.processAttempt({ finish, timeUp }))) {
        await this.showWaitingForSite();

        return;
      }
      const state = this.attempt?.state;
      if (state === AddonModQuizProvider.ATTEMPT_OVERDUE) {
        // The answers are there, and count once the user hands them in.
        this.timeUpCalled = true;
        await this.loadNavigation().catch(() => undefined);
        this.showAnswers();
        this.focusQuestion();
      } else if (state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS) {
        // There is more time than the device thought.
        this.timeUpCalled = false;
      } else if (state === AddonModQuizProvider.ATTEMPT_ABANDONED) {
        this.refused(this.translate.instant('addon.mod_quiz.toolate'));
      } else {
        this.finished(true, timeUp);
      }
    } finally {
      if (!this.forceLeave && this.showsQuestions) {
        this.autoSave.startCheckChangesProcess(this.quiz!);
      }
    }
  }

  /** Nothing can be changed any more, and everything goes out as soon as the site can be reached. */
  private async showWaitingForSite(): Promise<void> {
    this.phase = 'waiting';
    this.clock.stop();
    if (this.timeUpCalled) {
      await this.sitting!.leaveToDevice().catch(() => undefined);
    }
    this.frame.allowSync();
    this.finished(false);
  }

  /** The site takes answers again. Those that could not be sent go out without another tap. */
  private async sendUnsentAnswers(): Promise<void> {
    if (this.sitting && this.phase !== 'waiting') {
      await this.autoSave.save();
      await this.frame
        .runInOrder(async () => this.sitting?.isStandIn && this.fixSequenceChecks())
        // Where the site can't be reached, its next answer is another occasion.
        .catch((error) => isRefusal(error) && !this.forceLeave && this.fail(error, undefined, true));
    }
  }

  /** Nobody has gone on with the question since it was drawn. */
  private isAtStep(slot: number, check?: CoreQuestionSequenceCheck): boolean {
    const field = check && this.hostOf(slot)?.querySelector<HTMLInputElement>(`[name="${CSS.escape(check.name)}"]`);

    return !!field && field.value === check.value;
  }

  private hostOf(slot: number): Element | null {
    return this.showsQuestions ? this.element.querySelector(`#${QUESTION_ID}${slot} core-question`) : null;
  }

  /**
   * The button that was pressed is gone or stands below what is new, which readers of the screen would miss. Where a
   * question was named, it comes to the top, once the site has said what came of its button.
   */
  private focusQuestion(slot?: number): void {
    const find = (): HTMLElement | null => {
      if (this.showSummary) {
        // That the time is up stands below the list.
        return this.element.querySelector('.addon-mod_quiz-due') ?? this.element.querySelector('h2');
      }

      // The screen is drawn a little later than the result is known. Until then the title is one that goes away.
      const isPressed = this.pressed.has(slot!) || this.hostOf(slot!)?.matches('[inert]');

      return isPressed ? null : findQuestionTitle(this.element, slot ?? this.questions[0]?.slot);
    };
    void this.announcer.moveFocusTo(find, slot ? 'start' : 'nearest');
  }
}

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
import { filter, firstValueFrom, fromEvent, merge } from 'rxjs';

import { CoreNetworkError, type CoreWSError, isRefusal } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { CoreCourseAttemptFrame } from '@core/course/classes/attempt-frame';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord } from '@core/question/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CORE_FORM_AROUND } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { isTyping, untilKeysRest } from '@providers/utils/typing';

import { AddonModQuizAutoSave, QUESTION_ID } from '../../classes/auto-save';
import { slotOf } from '../../classes/answers';
import type { AddonModQuizNews } from '../../classes/attempt-answers';
import { AddonModQuizSitting, type AddonModQuizPage, type AddonModQuizStep } from '../../classes/sitting';
import { AddonModQuizArrowsComponent } from '../../components/arrows/arrows';
import { AddonModQuizQuestionComponent, findQuestionTitle } from '../../components/question/question';
import { AddonModQuizSummaryComponent } from '../../components/summary/summary';
import { AddonModQuizWaitingComponent } from '../../components/waiting/waiting';
import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import { AddonModQuizHelperProvider, type AddonModQuizOpening } from '../../providers/helper';
import { AddonModQuizProvider, PATIENCE } from '../../providers/quiz';
import { AddonModQuizSyncProvider } from '../../providers/sync';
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
/** In milliseconds. */
const NEXT_TRY = 5000;
const FIELDS = 'input:not([type=hidden]), textarea, select, button, [contenteditable="true"]';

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
  private readonly quizSync = inject(AddonModQuizSyncProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly visibility = inject(CorePageVisibility);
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
      comeBack: () => void this.comeBack(),
    },
    inject(CoreLoggerProvider),
    this.navigator,
    this.zone,
  );
  private readonly frame = new CoreCourseAttemptFrame(this.component, this.quizId, this.siteId);
  private readonly observers = [
    this.autoSave.onError().subscribe((failed) => (this.saveFailed = failed)),
    this.frame.returns.subscribe((readings) => void this.comeBack(readings)),
    inject(WebDatabases).state.subscribe((state) => {
      // The data may come back for a moment, while the other tab loads again. The dialog stays open.
      if (state === 'elsewhere' && !document.querySelector('dialog[open]')) {
        this.focusedBefore = document.activeElement;
      }
    }),
    merge(
      this.app.onlineChanges.pipe(filter((isOnline) => isOnline)),
      fromEvent(document, 'visibilitychange').pipe(filter(() => !document.hidden)),
    ).subscribe(() => void this.comeBack()),
  ];
  private readonly answering = [CoreEventsProvider.SESSION_RENEWED, CoreEventsProvider.SITE_ANSWERS_AGAIN].map((name) =>
    this.events.on(name, () => void this.comeBack(), this.siteId),
  );
  private readonly overtaken = this.events.on(
    AddonModQuizSyncProvider.OVERTAKEN,
    () => void this.tellOfTexts(),
    this.siteId,
  );
  private sitting?: AddonModQuizSitting;
  /** When the page has begun to follow the attempt, in milliseconds on the site's clock. */
  private cameBackAt = 0;
  private following = Promise.resolve();
  /** What gets the focus back when the dialog closes that says so of another tab. */
  private focusedBefore: Element | null = null;
  /** What the user has done on the page: it is newer than one that was being read meanwhile. */
  private steps = 0;
  private forceLeave = false;
  /** Closes the question whether to hand in. */
  private stopAsking = (): void => undefined;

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
    const isSettled = await this.alone('core.sending', () => this.processAttempt({}, PATIENCE)).catch((error) => {
      if (isRefusal(error)) {
        // Nothing of it is sent later. It stands among what could not be sent.
        this.domUtils.showErrorModal(error);
      }

      return isRefusal(error);
    });
    if (!isSettled && !this.offline && !this.forceLeave) {
      await this.domUtils.showConfirm(this.translate.instant('addon.mod_quiz.confirmleavequizonerror'));
    }

    return true;
  }

  ngOnDestroy(): void {
    this.forceLeave = true;
    this.autoSave.stopCheckChangesProcess();
    this.observers.forEach((observer) => observer.unsubscribe());
    [...this.answering, this.overtaken].forEach((observer) => observer.off());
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
      // Where nobody goes back, there is no staying once the site was asked for the next page.
      await this.alone(this.quiz!.isSequential ? 'core.sending' : 'core.loading', async (throwIfAbandoned) => {
        if (this.showsQuestions) {
          await this.processAttempt();
        }
        throwIfAbandoned();
        await (page === SUMMARY ? this.loadSummary(throwIfAbandoned) : this.loadPage(page, throwIfAbandoned));
      });
      this.focusQuestion(slot);
    } catch (error) {
      this.fail(error, 'addon.mod_quiz.errorgetquestions');
    }
  }

  /** A button such as "Check": the site does its work and draws the question anew. */
  async behaviourButtonClicked(button: CoreQuestionBehaviourButton): Promise<void> {
    const slot = slotOf(button.name);
    const question = this.questions.find((candidate) => candidate.slot === slot);
    try {
      const isPressed = await this.alone('core.sending', async () => {
        // What came of the same button before may only show now. Pressed again, it could cost a try.
        const isSame = !!question && this.questions.includes(question);
        if (isSame) {
          await this.processAttempt({ button });
        }

        return isSame;
      });
      if (isPressed) {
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
      // An attempt whose time is up could not be ended without it.
      this.timeUpCalled = false;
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
        const question = this.translate.instant('addon.mod_quiz.confirmclose');
        const timeIsUp = new Promise<void>((resolve) => (this.stopAsking = resolve));
        await this.domUtils.showConfirm(question, undefined, undefined, undefined, false, timeIsUp);
      }
      await this.alone('core.sending', async () => {
        // It may have been finished while this one waited.
        if (!this.forceLeave && this.phase !== 'waiting') {
          await this.finish(userFinish, timeUp);
        }
      });
    } catch (error) {
      this.fail(error);
      if (timeUp && isRefusal(error) && !this.needsPassword) {
        // Nothing that is typed from now on would be kept.
        this.leave();
      }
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
      this.stopAsking();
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
    if (await this.isHandedIn(sitting)) {
      return;
    }
    if (sitting.attempt.state === AddonModQuizProvider.ATTEMPT_OVERDUE) {
      // Its pages can't be opened any more, and what is still on the device goes out first.
      this.timeUpCalled = true;
      await this.finish(false, true);
    } else {
      await this.loadPage(await sitting.findPage());
      // The questions can be answered without it.
      void this.loadNavigation().catch(() => undefined);
    }
  }

  /** Whether that was done on this device, perhaps in another tab, and the site doesn't know yet. */
  private async isHandedIn(sitting: AddonModQuizSitting): Promise<boolean> {
    const { work, isRefused } = (await sitting.getWaiting()) ?? {};
    // What the site has refused, perhaps for an old password, is done again.
    if (isRefused || !(work?.finish || work?.timeup)) {
      return false;
    }
    this.timeUpCalled = !work.finish;
    await this.showWaitingForSite();

    return true;
  }

  /**
   * The one way back to the page, from another tab, another device or a time without a connection. The attempt may have
   * gone on there or ended: the page follows it, and what waits here is sent.
   *
   * @param readings Taken when the user may have written in another tab: that lies on the device. While the site is asked, the
   * next key would replace it.
   */
  private comeBack(readings?: Promise<unknown>[]): Promise<void> {
    const { sitting, clock } = this;
    const isOver = !!clock.end && clock.now() >= clock.end * 1000;
    if (sitting && this.showSummary && isOver && this.timeUpCalled) {
      void this.frame.runInOrder(() => this.followSummary(sitting)).catch(() => undefined);
    } else if (sitting && (this.showsQuestions || this.showSummary) && !isOver) {
      // Once the time is up, that is what the user hears of.
      readings?.push(this.readAgain(sitting, 'device').catch(() => undefined));
      this.following = this.following
        .then(() => this.follow(sitting))
        .catch(async (error) => {
          // Where the site can't be reached, its next answer is another occasion.
          if (isRefusal(error)) {
            const wasTimeUp = this.timeUpCalled;
            // A computer that has slept may not know yet that the time is up. Its last answers are still to be handed in.
            await this.loadNavigation().catch(() => undefined);
            if (wasTimeUp === this.timeUpCalled && !this.forceLeave) {
              this.pressed.clear();
              this.fail(error, undefined, true);
            }
          }
        });
      void this.following.then(() => this.autoSave.save()).then(() => this.tellOfTexts());
    } else if (readings && this.showsQuestions) {
      // It is being handed in, which began behind another page.
      void this.alone('core.sending', async () => undefined).catch(() => undefined);
    }

    return this.following;
  }

  private async follow(sitting: AddonModQuizSitting): Promise<void> {
    if (!this.visibility.isShown) {
      // Whoever is on another page hears of it when they come back.
      return;
    }
    this.cameBackAt = this.clock.now();
    this.reloadNavigaton = true;
    if (await this.frame.runInOrder(() => this.isHandedIn(sitting))) {
      return;
    }
    if (this.showSummary) {
      await this.frame.runInOrder(() => this.followSummary(sitting));
    }
    if (this.pressed.size) {
      // The page is read for what came of it.
      await sitting.lastSending.catch(() => undefined);
    }
    await this.readAgain(sitting, 'site');
  }

  private async readAgain(sitting: AddonModQuizSitting, source: 'device' | 'site'): Promise<void> {
    if (!this.showsQuestions) {
      return;
    }
    const { steps } = this;
    // Nobody waits for the site who only wants to go on.
    const page = await sitting.readPage(sitting.attempt.currentpage, source);
    await this.frame.runInOrder(async () => {
      // A page behind another one isn't drawn: at the end, its old answers would count as the newest.
      if (steps === this.steps && this.showsQuestions && this.visibility.isShown) {
        // The last letters count, too.
        await this.autoSave.checkChanges();
        const news = await sitting.show(page, true);
        await this.quizSync.keepTexts(sitting.quiz, news.left, this.siteId);
        const drawn = firstValueFrom(this.zone.onStable);
        this.drawChanges(page, news);
        await drawn;
        if (this.visibility.isShown) {
          sitting.drawn(news);
        }
      }
    });
  }

  /** The attempt may have been handed in on another page: then there is nothing left to do here. */
  private async followSummary({ attempt }: AddonModQuizSitting): Promise<void> {
    const wasTimeUp = this.timeUpCalled;
    this.reloadNavigaton = true;
    await this.loadNavigation();
    const { ATTEMPT_FINISHED, ATTEMPT_ABANDONED } = AddonModQuizProvider;
    const isOver = [ATTEMPT_FINISHED, ATTEMPT_ABANDONED].includes(attempt.state);
    // If the site has just said that the time is up, the last answers are on their way.
    if (isOver && wasTimeUp === this.timeUpCalled && this.showSummary && !this.forceLeave) {
      this.domUtils.showErrorModal('addon.mod_quiz.attemptover', true);
      this.leave();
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
      // Behind another page it would take the letters of whoever writes there.
      if (!isTyping && this.visibility.isShown) {
        void this.enterPassword();
      }

      return;
    }
    this.domUtils.showErrorModalDefault(error, defaultText, true);
    if ((error as Partial<CoreWSError> | undefined)?.errorcode === 'attemptalreadyclosed') {
      this.leave();
    }
  }

  /**
   * Works behind a dialog.
   *
   * @param work Asks, before it shows anything new, whether the user has waited.
   */
  private async alone<T>(text: string, work: (throwIfAbandoned: () => void) => Promise<T>): Promise<T> {
    const loading = this.domUtils.showModalLoading(text, true);
    if (this.timeUpCalled && !this.visibility.isShown) {
      // It would take the letters of whoever writes on another page.
      loading.dismiss();
    }
    try {
      await this.autoSave.checkChanges();
      if (this.sitting?.hasUnsentSince(this.cameBackAt)) {
        // It may take the place of an answer from elsewhere, of which its writer has to hear.
        await this.following;
      }

      return await this.frame.runInOrder(() => work(loading.throwIfAbandoned).finally(() => this.steps++));
    } catch (error) {
      loading.throwIfAbandoned();
      throw error;
    } finally {
      loading.dismiss();
    }
  }

  private async loadPage(page: number, throwIfAbandoned?: () => void): Promise<void> {
    this.showPage(await this.sitting!.getPage(page, throwIfAbandoned));
  }

  private showPage(data: AddonModQuizPage): void {
    this.attempt!.currentpage = data.page;
    this.questions = data.questions;
    this.pressed.clear();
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

  private async loadSummary(throwIfAbandoned: () => void): Promise<void> {
    const { hasUnsent, lastSending } = this.sitting!;
    await this.loadNavigation();
    throwIfAbandoned();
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
    // What is typed while the page is being read may take the place of an answer from elsewhere.
    await this.following;
    await this.frame.waitForWork();
    const { sitting } = this;
    const isOver = this.forceLeave || this.phase === 'waiting';
    if (!sitting || isOver || this.needsPassword || !(await sitting.getWaiting())) {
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
      void this.comeBack();
    }
    void this.followAnswers(Promise.resolve(isSent));

    return isSent;
  }

  /** Until the site has said what came of a button, nobody types into the question what won't count. */
  private async followButton(slot: number): Promise<void> {
    this.pressed.add(slot);
    this.focusQuestion(slot);
    const isSent = await this.sitting!.lastSending.catch((error) => {
      this.pressed.delete(slot);
      throw error;
    });
    if (!isSent) {
      this.pressed.delete(slot);
      await this.sitting!.giveUpButton();
      if (this.timeUpCalled || this.forceLeave || this.phase === 'waiting') {
        // Its answer goes in with the attempt, and nobody can try again.
        return;
      }
      throw new CoreNetworkError(this.translate.instant('addon.mod_quiz.errornotsent'));
    }
    while (this.pressed.has(slot) && this.showsQuestions && !this.forceLeave) {
      await this.comeBack();
      if (this.pressed.has(slot)) {
        await new Promise((resolve) => setTimeout(resolve, NEXT_TRY));
      }
    }
    // The user may be at another question by now.
    this.announcer.say(this.questions.find((question) => question.slot === slot)?.status ?? '');
  }

  /** Draws only what is no longer as it was. Everything else keeps its cursor, and the page its place. */
  private drawChanges(page: AddonModQuizPage, { changed, replaced }: AddonModQuizNews): void {
    if (page.page !== this.attempt!.currentpage) {
      this.zone.run(() => this.showPage(page));
      this.domUtils.showToast('addon.mod_quiz.wentonelsewhere', true);
      this.focusQuestion();

      return;
    }
    const hasNews = [...changed].some((slot) => !this.pressed.has(slot));
    if (page.timenow) {
      this.pressed.forEach((slot) => changed.add(slot));
      this.pressed.clear();
    }
    // The button of the dialog may have lost the focus again, as it can be pressed only once.
    const activeElement = document.querySelector('dialog[open]') ? this.focusedBefore : document.activeElement;
    const focused = this.questions.find(({ slot }) =>
      this.element.querySelector(`#${QUESTION_ID}${slot}`)?.contains(activeElement),
    );
    const field = focused ? this.fieldsOf(focused.slot).indexOf(activeElement as HTMLElement) : -1;
    this.zone.run(() => {
      this.questions = page.questions.map((question, index) =>
        changed.has(question.slot) ? question : this.questions[index],
      );
    });
    const checks = page.questions.map(({ slot, html }) => [
      slot,
      this.questionHelper.getQuestionSequenceCheckFromHtml(html),
    ]);
    this.questionComponents.forEach((component) => component.updateSequenceCheck(Object.fromEntries(checks)));
    if (focused && changed.has(focused.slot)) {
      void this.returnToField(focused.slot, field);
    }
    if (replaced.length) {
      const texts = replaced.flatMap(({ number, text }) => [
        this.translate.instant('addon.mod_quiz.answeredelsewhere', { $a: number }),
        this.filters.plain(text, false),
      ]);
      // Without a word it would be gone.
      void this.tell(texts);
    } else if (hasNews) {
      this.domUtils.showToast('addon.mod_quiz.wentonelsewhere', true);
    }
  }

  /** Long texts that were written here and give way to what was done elsewhere. */
  private async tellOfTexts(): Promise<void> {
    await this.tell(await this.sync.takeWarnings(this.siteId, this.component, this.quizId));
  }

  /** It stays until it was read. */
  private async tell(texts: string[]): Promise<void> {
    if (texts.length) {
      await untilKeysRest();
      this.domUtils.showAlert('', texts.filter(Boolean).join('\n\n'));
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

  /** What can have the cursor in a question. */
  private fieldsOf(slot: number): HTMLElement[] {
    return Array.from(this.hostOf(slot)?.querySelectorAll<HTMLElement>(FIELDS) ?? []);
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

  /** Somebody was about to write in it when its question was drawn anew. They go on at the end. */
  private async returnToField(slot: number, field: number): Promise<void> {
    await this.announcer.moveFocusTo(() => {
      const title = findQuestionTitle(this.element, slot);

      return title && (this.fieldsOf(slot)[field] ?? title);
    });
    if (isTyping()) {
      getSelection()?.modify('move', 'forward', 'documentboundary');
    }
  }
}

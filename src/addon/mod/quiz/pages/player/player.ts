import {
  Component,
  ElementRef,
  NgZone,
  type OnDestroy,
  type OnInit,
  type QueryList,
  ViewChildren,
  inject,
} from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError, type CoreWSError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CoreQuestionDelegate } from '@core/question/providers/delegate';
import { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type { CoreQuestionBehaviourButton, CoreQuestionRecord } from '@core/question/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModQuizAttemptAnswers } from '../../classes/attempt-answers';
import { AddonModQuizAutoSave, QUESTION_ID } from '../../classes/auto-save';
import { AddonModQuizArrowsComponent } from '../../components/arrows/arrows';
import { AddonModQuizQuestionComponent } from '../../components/question/question';
import { AddonModQuizAccessRuleDelegate } from '../../providers/access-rules-delegate';
import { AddonModQuizHelperProvider } from '../../providers/helper';
import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizProvider, PATIENCE } from '../../providers/quiz';
import { AddonModQuizSyncProvider } from '../../providers/sync';
import type {
  AddonModQuizAttemptRecord,
  AddonModQuizNavigationEntry,
  AddonModQuizPreflightData,
  AddonModQuizProgress,
  AddonModQuizRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizPlayerPage: {
      courseId: number;
      quizId: number;
      /** Of the quiz on the site. */
      moduleUrl?: string;
    };
  }
}

const SUMMARY = -1;
const NO_PAGE = -2;
/** In milliseconds: how often an attempt that is over is sent again. */
const RETRY = 15000;

/** Lets the user sit an attempt at a quiz. */
@Component({
  selector: 'page-addon-mod-quiz-player',
  imports: [
    AddonModQuizArrowsComponent,
    AddonModQuizQuestionComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonItem,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'player.html',
  styleUrl: 'player.scss',
})
export class AddonModQuizPlayerPage implements OnInit, OnDestroy {
  @ViewChildren(AddonModQuizQuestionComponent) private questionComponents!: QueryList<AddonModQuizQuestionComponent>;

  private readonly params = inject(CoreNavParams<'AddonModQuizPlayerPage'>).data;
  readonly component = AddonModQuizProvider.COMPONENT;
  readonly quizId = this.params.quizId;
  readonly courseId = this.params.courseId;
  readonly moduleUrl = this.params.moduleUrl;

  quiz?: AddonModQuizRecord;
  attempt?: AddonModQuizAttemptRecord;
  preflightData: AddonModQuizPreflightData = {};
  questions: CoreQuestionRecord[] = [];
  previousPage = NO_PAGE;
  nextPage = NO_PAGE;
  /** In seconds on the clock of the device; nothing while the time left isn't to be shown. */
  endTime?: number;
  showSummary = false;
  summaryQuestions: AddonModQuizNavigationEntry[] = [];
  canReturn = false;
  /** What the summary says of an attempt that is late. */
  dueDateWarning = '';
  preventSubmitMessages: string[] = [];
  navigation: AddonModQuizNavigationEntry[] = [];
  reloadNavigaton = false;
  loaded = false;
  quizAborted = false;
  /** The attempt is over for the user, and the site doesn't know yet. */
  waits = false;
  timeUpCalled = false;
  /** The last answers could not be sent. */
  saveFailed = false;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offlineProvider = inject(AddonModQuizOfflineProvider);
  private readonly questionDelegate = inject(CoreQuestionDelegate);
  private readonly questionHelper = inject(CoreQuestionHelperProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly rules = inject(AddonModQuizAccessRuleDelegate);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly sync = inject(CoreSyncProvider);
  private readonly syncQuiz = inject(AddonModQuizSyncProvider);
  private readonly tabs = inject(CoreMainTabsComponent, { optional: true });
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);

  private readonly autoSave = new AddonModQuizAutoSave(
    this.element,
    '.addon-mod_quiz-connection',
    {
      store: (slots) => this.storeAnswers((slot) => slots.has(slot)),
      save: () => this.saveDraft(),
      isNearlyOver: () => this.quizProvider.isAttemptTimeNearlyOver(this.end, this.siteTime() / 1000),
    },
    inject(CoreLoggerProvider),
    this.navigator,
    this.zone,
  );
  private readonly observers = [
    this.autoSave.onError().subscribe((failed) => (this.saveFailed = failed)),
    this.app.onlineChanges.subscribe((isOnline) => isOnline && this.reachable()),
  ];
  private readonly eventObservers = [
    this.events.on(CoreEventsProvider.SESSION_RENEWED, () => this.reachable(), this.siteId),
    this.events.on(
      AddonModQuizSyncProvider.OVERTAKEN,
      ({ attemptId }) => attemptId === this.attempt?.id && (this.isOvertaken = true),
      this.siteId,
    ),
    this.events.on(
      CoreOfflineQueue.CHANGED,
      ({ component, syncId }) =>
        this.waits && component === this.component && syncId === this.quizId && void this.checkWaiting(),
      this.siteId,
    ),
  ];
  /** Another player of the same quiz may be open above this one. */
  private readonly operation = `player-${crypto.randomUUID()}`;
  private activeRules: string[] = [];
  private answers?: AddonModQuizAttemptAnswers;
  /** How far the device's clock is ahead of the site's, in milliseconds. */
  private clockError = 0;
  /** The end of the attempt in seconds on the site's clock; 0 for none. */
  private end = 0;
  private clock?: ReturnType<typeof setInterval>;
  private retryTimer?: ReturnType<typeof setInterval>;
  private forceLeave = false;
  private isOvertaken = false;
  private work: Promise<unknown> = Promise.resolve();
  /** Until then the user waits for the site. */
  private deadline = 0;
  /** The site's clock has been heard. Until then nobody knows whether the time is up. */
  private knowsTime = false;

  /** The attempt goes on without a connection, as its quiz allows. */
  get offline(): boolean {
    return !!Number(this.quiz?.allowofflineattempts) && !this.app.isOnline();
  }

  get showsQuestions(): boolean {
    return !!this.questions.length && !this.quizAborted && !this.showSummary && !this.waits;
  }

  /** Something is left to do for the user. */
  isOpen({ state }: AddonModQuizNavigationEntry): boolean {
    return state === 'notyetanswered' || state === 'invalid';
  }

  ngOnInit(): void {
    this.sync.blockOperation(this.component, this.quizId, this.operation, this.siteId);
    this.clock = this.zone.runOutsideAngular(() => setInterval(() => this.tick(), 1000));
    void this.start();
  }

  /** The bar of the main menu takes room from the questions on a phone. */
  ionViewWillEnter(): void {
    this.tabs?.changeVisibility(this.app.isWide());
  }

  ionViewWillLeave(): void {
    this.tabs?.changeVisibility(true);
    void this.navigator.closeModal();
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (this.forceLeave || !this.showsQuestions) {
      return true;
    }
    const isSent = await this.alone('core.sending', async () => this.processAttempt()).catch(() => false);
    if (!isSent && !this.offline && !this.forceLeave) {
      await this.domUtils.showConfirm(this.translate.instant('addon.mod_quiz.confirmleavequizonerror'));
    }

    return true;
  }

  ngOnDestroy(): void {
    this.autoSave.stopCheckChangesProcess();
    clearInterval(this.clock);
    clearInterval(this.retryTimer);
    this.observers.forEach((observer) => observer.unsubscribe());
    this.eventObservers.forEach((observer) => observer.off());
    this.unblock();
  }

  /** Begins an attempt, or goes on with the one that is open. */
  async start(): Promise<void> {
    this.loaded = false;
    try {
      const { siteId, quizId, courseId } = this;
      const fresh = { getFromCache: false, timeout: PATIENCE };
      const [quiz, access, attempts] = await Promise.all([
        this.quizProvider.getQuizById(courseId, quizId, siteId),
        this.quizProvider.getAccessInformation(quizId, siteId, fresh),
        // Whether one is open has to be known for certain: the answer to an earlier start may have been lost.
        this.quizProvider.getUserAttempts(quizId, siteId, fresh),
      ]);
      this.quiz = { ...quiz, isSequential: quiz.navmethod === 'sequential' };
      this.activeRules = access.activerulenames;
      const open = attempts.find(({ state }) => /^(inprogress|overdue)$/.test(state));

      await this.helper.withPreflightData(
        this.quiz,
        this.activeRules,
        open,
        this.preflightData,
        async () => {
          const attempt =
            open ?? this.takeProgress(await this.quizProvider.startAttempt(quizId, this.preflightData, siteId));
          await this.open(attempt);

          return { attempt };
        },
        siteId,
        { title: open && 'addon.mod_quiz.continueattemptquiz' },
      );
    } catch (error) {
      this.attempt = undefined;
      this.domUtils.showErrorModalDefault(error, 'addon.mod_quiz.errorgetquestions', true);
    } finally {
      this.loaded = true;
    }
  }

  async changePage(page: number, _fromModal = false, slot?: number): Promise<void> {
    if (page === this.attempt?.currentpage && this.showsQuestions) {
      this.scrollToQuestion(slot);

      return;
    }
    try {
      await this.alone('core.loading', async () => {
        if (this.showsQuestions) {
          await this.processAttempt();
        }
        await (page === SUMMARY ? this.loadSummary() : this.loadPage(page));
      });
      this.scrollToQuestion(slot);
    } catch (error) {
      this.fail(error, 'addon.mod_quiz.errorgetquestions');
    }
  }

  /** A button such as "Check": the site does its work and draws the question anew. */
  async behaviourButtonClicked(button: CoreQuestionBehaviourButton): Promise<void> {
    try {
      await this.alone('core.sending', async () => {
        if (!(await this.processAttempt(false, false, button))) {
          throw new CoreNetworkError(this.translate.instant('addon.mod_quiz.errornotsent'));
        }
        await this.loadPage(this.attempt!.currentpage);
      });
    } catch (error) {
      this.fail(error);
    }
  }

  abortQuiz(): void {
    this.quizAborted = true;
    this.autoSave.stopCheckChangesProcess();
  }

  async finishAttempt(userFinish = false, timeUp = false): Promise<void> {
    try {
      if (!timeUp && this.attempt?.state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS) {
        await this.domUtils.showConfirm(this.translate.instant('addon.mod_quiz.confirmclose'));
      }
      await this.alone('core.sending', async () => {
        // It may have been finished while this one waited.
        if (!this.forceLeave && !this.waits) {
          await this.finish(userFinish, timeUp);
        }
      });
    } catch (error) {
      this.fail(error);
    }
  }

  async openNavigation(): Promise<void> {
    if (this.reloadNavigaton) {
      const loading = this.domUtils.showModalLoading();
      await this.loadNavigation().catch(() => undefined);
      loading.dismiss();
      this.reloadNavigaton = false;
    }
    await this.helper.openNavigation(this);
  }

  showConnectionError(event: Event): void {
    this.autoSave.showAutoSaveError(event);
  }

  /** The clock of the device may be wrong, and a teacher may have granted more time: the site decides. */
  timeUp(): void {
    if (!this.timeUpCalled) {
      this.timeUpCalled = true;
      void this.finishAttempt(false, true);
    }
  }

  /** Shows what is wrong, and leaves an attempt that somebody has closed. */
  private fail(error: unknown, defaultText = 'addon.mod_quiz.errorsaveattempt'): void {
    this.domUtils.showErrorModalDefault(error, defaultText, true);
    if ((error as Partial<CoreWSError> | undefined)?.errorcode === 'attemptalreadyclosed') {
      this.leave();
    }
  }

  leave(): void {
    this.forceLeave = true;
    void this.nav.remove(this);
  }

  /** One thing after the other, behind a dialog: what is sent must not change meanwhile. */
  private alone<T>(text: string, work: () => Promise<T>): Promise<T> {
    const result = this.work.then(async () => {
      this.deadline = Date.now() + PATIENCE;
      const loading = this.domUtils.showModalLoading(text, true);
      try {
        return await work();
      } finally {
        loading.dismiss();
      }
    });
    this.work = result.catch(() => undefined);

    return result;
  }

  private async open(attempt: AddonModQuizAttemptRecord): Promise<void> {
    const work = (await this.offlineProvider.getItem(this.quizId, attempt.id, this.siteId))?.work;
    this.attempt = attempt;
    this.answers = new AddonModQuizAttemptAnswers(
      this.quiz!,
      attempt,
      this.siteId,
      this.questionHelper,
      this.offlineProvider,
      () => this.siteTime(),
    );
    if (work?.finish || work?.timeup) {
      this.wait();
    } else {
      await this.loadPage(work?.page ?? attempt.currentpage);
      await this.loadNavigation().catch(() => (this.reloadNavigaton = true));
    }
  }

  private async loadPage(page: number): Promise<void> {
    const { id } = this.attempt!;
    const data = await this.quizProvider.getAttemptData(
      id,
      page,
      this.preflightData,
      !this.app.isOnline(),
      false,
      this.siteId,
      Math.max(PATIENCE / 2, this.deadline - Date.now()),
    );
    await this.answers!.show(data.questions);
    this.takeProgress(data);
    this.attempt!.currentpage = page;
    this.questions = data.questions;
    this.previousPage = this.quiz!.isSequential ? NO_PAGE : page - 1;
    this.nextPage = data.nextpage;
    this.showSummary = false;
    this.reloadNavigaton = true;
    this.isOvertaken = false;
    this.autoSave.startCheckChangesProcess(this.quiz!);
    if (!this.answers!.isEmpty) {
      this.autoSave.setAutoSaveTimer();
    }
    this.element
      .querySelector('ion-content')
      ?.scrollToTop?.()
      .catch(() => undefined);
  }

  private async loadSummary(): Promise<void> {
    await this.loadNavigation();
    this.autoSave.stopCheckChangesProcess();
    this.summaryQuestions = this.navigation;
    this.canReturn = this.attempt!.state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS;
    this.dueDateWarning =
      this.attempt!.state === AddonModQuizProvider.ATTEMPT_OVERDUE
        ? this.translate.instant('addon.mod_quiz.overduewarning')
        : '';
    const unsupported = new Set(
      this.navigation.map(({ type }) => type).filter((type) => !this.questionDelegate.supportsType(type)),
    );
    this.preventSubmitMessages = [...unsupported].map((type) =>
      this.translate.instant('core.question.errorquestionnotsupported', { $a: type }),
    );
    this.showSummary = true;
  }

  private async loadNavigation(): Promise<void> {
    const summary = await this.quizProvider.getAttemptSummary(this.attempt!.id, this.siteId);
    this.takeProgress(summary);
    this.navigation = summary.questions.map((question) => {
      const isHere = !!this.answers?.has(question.sequencecheck);
      const state = isHere ? 'complete' : question.state;

      return {
        ...question,
        state,
        status: isHere ? this.translate.instant('addon.mod_quiz.answeredhere') : question.status,
        stateClass: state && `core-question-${state}`,
      };
    });
  }

  /** @returns Whether the site has everything. What it hasn't waits on the device. */
  private async processAttempt(
    userFinish = false,
    timeUp = false,
    button?: CoreQuestionBehaviourButton,
  ): Promise<boolean> {
    const { quiz, attempt, answers, preflightData, offline, siteId } = this;
    await answers!.read((slot) => this.hostOf(slot), button);
    answers!.addSeen();
    if (answers!.isEmpty && !userFinish && !timeUp) {
      return true;
    }
    const sent = { ...answers!.unsent };
    const data = button ? { ...sent, [button.name]: button.value } : sent;
    const sending = this.quizProvider
      .processAttempt(quiz!, attempt!, data, preflightData, userFinish, timeUp, offline, siteId, button?.name)
      .then((progress) => progress && this.takeProgress(progress));
    const isSent = await this.settle(sending);
    if (isSent) {
      answers!.sent(sent);
      this.autoSave.cancelAutoSave();
      this.autoSave.hideAutoSaveError();
    } else {
      this.autoSave.setAutoSaveTimer();
    }

    return isSent;
  }

  private async saveDraft(): Promise<boolean> {
    const { quiz, attempt, answers, preflightData, offline, siteId } = this;
    await this.work;
    if (!answers || answers.isEmpty || this.forceLeave || this.waits) {
      return true;
    }
    const sent = { ...answers.unsent };
    const progress = await this.quizProvider
      .saveAttempt(quiz!, attempt!, sent, preflightData, offline, siteId)
      .catch((error) => {
        // Somebody may have closed the attempt.
        this.zone.run(() => this.fail(error));
        throw error;
      });
    const isSent = offline || !!progress || !(await this.offlineProvider.getItem(quiz!.id, attempt!.id, siteId));
    if (isSent && !offline) {
      answers.sent(sent);
    }
    if (progress) {
      this.takeProgress(progress);
    }
    if (this.isOvertaken) {
      await this.fixSequenceChecks();
    }

    return isSent;
  }

  /** Waits for the site as long as a user can. The sending goes on behind it. */
  private async settle(sending: Promise<unknown>): Promise<boolean> {
    let timer: ReturnType<typeof setTimeout>;
    const isAnswered = await Promise.race([
      sending.then(() => true),
      new Promise<boolean>((resolve) => (timer = setTimeout(() => resolve(false), PATIENCE / 2))),
    ]).finally(() => clearTimeout(timer));
    sending.catch(() => undefined);

    return isAnswered && !(await this.offlineProvider.getItem(this.quizId, this.attempt!.id, this.siteId));
  }

  private async storeAnswers(isWanted: (slot: number) => boolean): Promise<boolean> {
    const hasChanged = await this.answers!.read((slot) => (isWanted(slot) ? this.hostOf(slot) : undefined));
    if (hasChanged) {
      await this.answers!.keep();
    }

    return hasChanged;
  }

  /** The attempt has gone on elsewhere: the page follows it, but for what was answered here since. */
  private async fixSequenceChecks(): Promise<void> {
    this.isOvertaken = false;
    const { id, currentpage } = this.attempt!;
    const data = await this.quizProvider.getAttemptData(id, currentpage, this.preflightData, false, true, this.siteId);
    await this.answers!.show(data.questions);
    const checks = Object.fromEntries(
      data.questions.map(({ slot, html }) => [slot, this.questionHelper.getQuestionSequenceCheckFromHtml(html)]),
    );
    this.zone.run(() => {
      this.questions = data.questions.map((question, index) => {
        const shown = this.questions[index];
        const isSame = shown.answered === question.answered || this.answers!.has(checks[question.slot]);

        return isSame ? shown : question;
      });
    });
    this.questionComponents.forEach((component) => component.updateSequenceCheck(checks));
  }

  private async finish(userFinish: boolean, timeUp: boolean): Promise<void> {
    this.autoSave.stopCheckChangesProcess();
    let isSent: boolean;
    try {
      isSent = await this.processAttempt(userFinish, timeUp);
    } catch (error) {
      this.goOn();
      throw error;
    }
    if (!isSent) {
      this.wait();
    } else if (timeUp && this.attempt?.state === AddonModQuizProvider.ATTEMPT_IN_PROGRESS) {
      // There is more time than the device thought.
      this.timeUpCalled = false;
      this.goOn();
    } else {
      this.finished();
    }
  }

  private goOn(): void {
    if (this.showsQuestions) {
      this.autoSave.startCheckChangesProcess(this.quiz!);
    }
  }

  /** Nothing can be changed any more, and everything goes out as soon as the site can be reached. */
  private wait(): void {
    this.waits = true;
    this.unblock();
    this.events.trigger(
      AddonModQuizProvider.ATTEMPT_FINISHED_EVENT,
      { quizId: this.quizId, attemptId: this.attempt!.id, synced: false },
      this.siteId,
    );
    this.retryTimer = setInterval(() => void this.sendAgain(), RETRY);
  }

  /** The site takes answers again. Those that could not be sent go out without another tap. */
  private reachable(): void {
    if (this.waits) {
      void this.sendAgain();
    } else if (this.showsQuestions) {
      void this.autoSave.save();
    }
  }

  private async sendAgain(): Promise<void> {
    await this.syncQuiz.sync(this.quizId, this.siteId).catch(() => undefined);
    await this.checkWaiting();
  }

  private async checkWaiting(): Promise<void> {
    const item = await this.offlineProvider.getItem(this.quizId, this.attempt!.id, this.siteId);
    if (item?.isRefused) {
      this.fail(item.problem);
      this.leave();
    } else if (!item) {
      this.finished();
    }
  }

  private finished(): void {
    if (this.forceLeave) {
      return;
    }
    this.forceLeave = true;
    const { id: attemptId } = this.attempt!;
    this.events.trigger(
      AddonModQuizProvider.ATTEMPT_FINISHED_EVENT,
      { quizId: this.quizId, attemptId, synced: true },
      this.siteId,
    );
    void this.nav.remove(this);
  }

  private unblock(): void {
    this.sync.unblockOperation(this.component, this.quizId, this.operation, this.siteId);
  }

  private hostOf(slot: number): Element | null {
    return this.showsQuestions ? this.element.querySelector(`#${QUESTION_ID}${slot} core-question`) : null;
  }

  private scrollToQuestion(slot?: number): void {
    if (slot !== undefined) {
      setTimeout(() => this.domUtils.scrollToElementBySelector(this.element, `#${QUESTION_ID}${slot}`));
    }
  }

  /** What the site says of the attempt each time: its state, its end, and what time it is. */
  private takeProgress({ attempt, timenow, endtime }: AddonModQuizProgress): AddonModQuizAttemptRecord {
    if (timenow) {
      const error = Date.now() - timenow;
      // Answers that were longer on their way make it look larger than it is.
      this.clockError =
        this.knowsTime && Math.abs(error - this.clockError) < PATIENCE ? Math.min(error, this.clockError) : error;
      this.knowsTime = true;
      this.end = endtime;
    } else {
      this.end ||= endtime;
    }
    if (this.attempt?.id === attempt.id) {
      this.attempt.state = attempt.state;
    }
    this.tick();

    return attempt;
  }

  private siteTime(): number {
    return Date.now() - this.clockError;
  }

  /** Whether the time left is to be shown can change as it runs, and the end comes in any case. */
  private tick(): void {
    if (!this.attempt || !this.knowsTime || this.waits || this.forceLeave) {
      return;
    }
    const now = this.siteTime() / 1000;
    const isShown = !!this.end && this.rules.shouldShowTimeLeft(this.activeRules, this.attempt, this.end, now);
    const endTime = isShown ? this.end + Math.round(this.clockError / 1000) : undefined;
    if (endTime !== this.endTime) {
      this.zone.run(() => (this.endTime = endTime));
    }
    if (this.end && now >= this.end && !this.timeUpCalled) {
      this.zone.run(() => this.timeUp());
    }
  }
}

import {
  Component,
  ElementRef,
  Injector,
  type OnDestroy,
  type OnInit,
  inject,
  runInInjectionContext,
} from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteFile } from '@classes/attachment';
import { isRefusal } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm, type CoreFormOptions } from '@components/form/core-form';
import { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { CoreCourseAttemptFrame } from '@core/course/classes/attempt-frame';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { type CoreModalRef, CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import type { AddonModLessonValues } from '../../classes/fields';
import { AddonModLessonSitting } from '../../classes/sitting';
import { AddonModLessonEndComponent } from '../../components/end/end';
import { AddonModLessonQuestionComponent } from '../../components/question/question';
import {
  type AddonModLessonEolData,
  AddonModLessonHelperProvider,
  type AddonModLessonPageButton,
  type AddonModLessonPageData,
  type AddonModLessonProcessData,
  type AddonModLessonQuestion,
  type AddonModLessonState,
} from '../../providers/helper';
import { AddonModLessonProvider, PATIENCE } from '../../providers/lesson';
import { AddonModLessonMemoryProvider } from '../../providers/memory';
import { type AddonModLessonAnswerWork, AddonModLessonOfflineProvider } from '../../providers/offline';
import type {
  AddonModLessonAccess,
  AddonModLessonFinish,
  AddonModLessonGiven,
  AddonModLessonMenuPage,
  AddonModLessonPlace,
  AddonModLessonRecord,
  AddonModLessonReviewPage,
  AddonModLessonShownPage,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModLessonPlayerPage: {
      courseId: number;
      lessonId: number;
      /** Goes on where the user was. Otherwise it begins at the first page. */
      isContinued?: boolean;
      /** Shows what was answered in this attempt. */
      reviewId?: string;
      /** Of an answer that the user has begun, and comes back to. */
      localId?: number;
    };
  }
}

interface Opening extends AddonModLessonState {
  access: AddonModLessonAccess;
  /** What the site had refused before, by `localId`. */
  refused: number[];
}

/**
 * What the page shows: nothing yet, a page of the attempt, the last page of an attempt whose time is up and which is being
 * ended, the result, or what was answered in an attempt that is over.
 */
type Phase = 'opening' | 'playing' | 'timeUp' | 'over' | 'review';

/** The open pages, in the order in which they were in front last. */
const players = new Set<AddonModLessonPlayerPage>();

/** Lets the user take a lesson, page by page. */
@Component({
  selector: 'page-addon-mod-lesson-player',
  imports: [
    AddonModLessonEndComponent,
    AddonModLessonQuestionComponent,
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
  styleUrls: ['../../lesson.scss', 'player.scss'],
})
export class AddonModLessonPlayerPage implements OnInit, OnDestroy {
  private readonly params = inject(CoreNavParams<'AddonModLessonPlayerPage'>).data;
  readonly component = AddonModLessonProvider.COMPONENT;
  readonly LESSON_EOL = AddonModLessonProvider.LESSON_EOL;
  readonly courseId = this.params.courseId;
  readonly lessonId = this.params.lessonId;

  messages: { message: string }[] = [];
  /** Number of the attempt. */
  retake = 0;
  showRetake = false;
  pageData?: AddonModLessonPageData;
  pageContent = '';
  pageTitle = '';
  question?: AddonModLessonQuestion;
  pageButtons: AddonModLessonPageButton[] = [];
  currentPage = 0;
  eolData?: AddonModLessonEolData;
  processData?: AddonModLessonProcessData;
  /** Of the answer that is looked at again. */
  reviewValues: AddonModLessonValues = {};
  lessonPages: AddonModLessonMenuPage[] = [];
  loadingMenu = false;
  menu?: CoreModalRef;
  /** Something is being done with what stands on the screen. */
  isWorking = false;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModLessonHelperProvider);
  private readonly injector = inject(Injector);
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly memory = inject(AddonModLessonMemoryProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModLessonOfflineProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly visibility = inject(CorePageVisibility);

  private sitting?: AddonModLessonSitting;
  private reviewPage?: AddonModLessonReviewPage;
  private phase: Phase = 'opening';
  private isLeaving = false;

  readonly opening = new CoreLoader<Opening>({
    fetch: async ({ siteId }) => {
      const [access, items, memory] = await Promise.all([
        // Whether an attempt is open has to be known for certain: the answer to an earlier start may have been lost.
        this.lessons.getAccess(this.lessonId, siteId, { getFromCache: false, timeout: PATIENCE }),
        this.offline.getItems(this.lessonId, siteId),
        this.memory.get(this.lessonId, siteId),
      ]);

      return {
        access,
        refused: items.filter(({ isRefused }) => isRefused).map(({ localId }) => localId),
        ...this.helper.getState(access, items, memory, this.clock.now() / 1000),
      };
    },
    onShown: (opening) => void this.begin(opening),
    // From now on the attempt is shown.
    isEdited: () => true,
    errorMessage: 'addon.mod_lesson.erroropen',
  });
  readonly clock: CoreCourseAttemptClock = new CoreCourseAttemptClock(
    () => this.phase !== 'over' && this.phase !== 'review',
    () => void this.timeUp(),
  );
  private readonly siteId = this.opening.siteId;
  private readonly frame = new CoreCourseAttemptFrame(this.component, this.lessonId, this.siteId);
  /** Asked before the form: what was written goes with the attempt that ends. */
  private readonly guard = this.guardLeaving();
  private readonly formOptions: CoreFormOptions<AddonModLessonAnswerWork, AddonModLessonPlace> = {
    offline: this.offline.forAnswers(this.siteId, ({ values }) =>
      this.sitting!.keep(this.helper.prepareQuestionData(this.question!, values)),
    ),
    check: ({ values }) => {
      const missing = this.helper.findMissing(this.question!, values);

      return missing ? { [missing]: 'addon.mod_lesson.noanswer' } : {};
    },
    saved: async (answer) => this.showNextStep(await this.sitting!.settle(answer)),
    asksBeforeLeaving: true,
    isQuiet: true,
  };
  readonly questionForm = new CoreForm<AddonModLessonAnswerWork, AddonModLessonPlace>(this.formOptions);
  private readonly observers = [
    this.app.onlineChanges.subscribe(
      (isOnline) => isOnline && void this.sitting?.deliver().catch((error) => this.fail(error)),
    ),
    this.visibility.changes.subscribe((isShown) => !isShown && void this.navigator.closeModal()),
    this.frame.returns.subscribe(() => void this.comeBack()),
  ];
  private readonly sent = this.events.on(
    CoreOfflineQueue.SETTLED,
    ({ component, syncId }) =>
      component === this.component && syncId === this.lessonId && void this.updateAfterSending(),
    this.siteId,
  );

  get loaded(): boolean {
    return this.phase !== 'opening';
  }

  /** The user looks at a finished attempt. */
  get review(): boolean {
    return this.phase === 'review';
  }

  get lesson(): AddonModLessonRecord | undefined {
    return this.opening.value?.access.lesson;
  }

  get canManage(): boolean {
    return !!this.opening.value?.access.canmanage;
  }

  get mediaFile(): CoreSiteFile | undefined {
    return this.lesson?.mediafile;
  }

  /** Once the attempt is over, its pages can only be looked at again. */
  get displayMenu(): boolean {
    return !!this.lesson?.displaymenu && (!this.eolData || !!this.eolData.reviewlesson);
  }

  /** Only the site knows how it goes on, and it doesn't answer. */
  get isWaiting(): boolean {
    return !!this.sitting?.isWaiting;
  }

  get isBusy(): boolean {
    return this.isWorking || this.questionForm.isSaving;
  }

  /** How far the user has come, or a single way on. Several ways stand on the page. */
  get hasFooter(): boolean {
    const { eolData, lesson, pageButtons, canManage, review } = this;
    if (eolData && !this.processData) {
      return !!eolData.reviewlesson || !!eolData.activitylink?.value?.formatted;
    }

    return (
      !!this.processData ||
      !!this.question ||
      pageButtons.length === 1 ||
      (!!lesson?.progressbar && !canManage && !review)
    );
  }

  get lessonWidth(): string | undefined {
    return this.lesson?.slideshow ? `${this.lesson.width}px` : undefined;
  }

  get lessonHeight(): string | undefined {
    return this.lesson?.slideshow ? `${this.lesson.height}px` : undefined;
  }

  /** The attempt isn't over yet. */
  private get isPlaying(): boolean {
    return (this.phase === 'playing' || this.phase === 'timeUp') && !this.isLeaving;
  }

  /** The attempt is open on another page, too, where what was written last stands. */
  private get isOlder(): boolean {
    const isSame = (page: AddonModLessonPlayerPage): boolean =>
      page.isPlaying && page.sitting!.retakeId === this.sitting!.retakeId;

    return [...players].findLast(isSame) !== this;
  }

  ngOnInit(): void {
    // The enter key does what the button does, before the form saves itself.
    this.element.addEventListener('submit', (event) => void this.submitQuestion(event), true);
    void this.opening.load();
  }

  ionViewWillEnter(): void {
    players.delete(this);
    players.add(this);
    this.frame.hideMainMenu();
  }

  ionViewWillLeave(): void {
    this.frame.showMainMenu();
  }

  ngOnDestroy(): void {
    this.isLeaving = true;
    players.delete(this);
    this.observers.forEach((observer) => observer.unsubscribe());
    this.sent.off();
    this.visibility.guards.delete(this.guard);
  }

  buttonClicked(data: AddonModLessonPageButton['data']): void {
    void this.processPage(data);
  }

  async submitQuestion(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    if (this.review) {
      this.processData = {
        ongoingscore: '',
        reviewmode: true,
        feedback: '',
        buttons: [{ label: 'addon.mod_lesson.continue', pageId: this.reviewPage!.newpageid }],
      };
      this.scrollToTopAndFocus();
    } else if (!this.isWorking) {
      this.formOptions.patience = this.sitting!.patience;
      const isSaved = await this.questionForm.save();
      const { message } = (!isSaved && this.questionForm.problem) || {};
      if (message) {
        this.fail(message);
        if (await this.hasNewRefusal()) {
          await this.questionForm.discard();
          this.leave();
        }
      }
    }
  }

  processPage(data: AddonModLessonPageButton['data']): Promise<void> {
    return this.alone(async () =>
      this.review
        ? this.jumpToPage(this.reviewPage!.ways[data.button!])
        : this.showNextStep(await this.sitting!.turn(data)),
    );
  }

  /** @param isAfterFeedback The user has read what became of the answer. */
  async changePage(pageId: number, isAfterFeedback = false): Promise<void> {
    await this.alone(async () => {
      if (this.eolData && !this.review) {
        // The attempt is over. Its pages can be looked at, and no more.
        return this.eolData.reviewlesson && this.startReview(pageId);
      }
      if (!isAfterFeedback && !this.review && this.questionForm.isChanged) {
        await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
        await this.questionForm.discard();
      }
      if (isAfterFeedback && !this.review) {
        await this.sitting!.remember();
      }

      return this.jumpToPage(pageId);
    });
  }

  reviewLesson(pageId: number): Promise<void> {
    return this.alone(() => this.startReview(pageId));
  }

  async openMenu(): Promise<void> {
    if (this.displayMenu && !this.lessonPages.length) {
      this.loadingMenu = true;
      void this.sitting!.getMenu()
        .then((pages) => (this.lessonPages = pages))
        .catch((error) => this.domUtils.showErrorModal(error))
        .finally(() => (this.loadingMenu = false));
    }
    await this.navigator.openModal('AddonModLessonMenuModalPage', { page: this }, SIDE_MODAL);
  }

  /** What stands on the screen was written in time, so it goes along. */
  async timeUp(): Promise<void> {
    if (this.phase !== 'playing' || this.isLeaving || this.isOlder) {
      return;
    }
    this.phase = 'timeUp';
    // In any other dialog somebody may be writing.
    void this.menu?.dismiss();
    await this.alone(async () => {
      if (this.isPlaying && (await this.sitting!.hasMoreTime())) {
        this.phase = 'playing';
        this.clock.updateEnd({ timenow: this.clock.now(), endtime: this.sitting!.place.retake.endtime });
        return;
      }
      if (await this.sitting!.isOvertaken()) {
        await this.catchUp();
      }
      if (this.isPlaying) {
        await this.finishRetake(true);
        // Somebody was still typing.
        this.domUtils.showToast('core.timesup', true, 4000);
      }
    }, true);
  }

  private async begin(opening: Opening): Promise<void> {
    const { access, open, finishedOffline, retakes, preventMessages } = opening;
    const { reviewId, localId } = this.params;
    const isContinued = !!this.params.isContinued || !!localId;
    const reviewed = retakes.find(({ id }) => id === reviewId);
    // Teachers look at the lesson as it is now.
    const underWay = access.canmanage ? undefined : open;
    const head = reviewId ? reviewed : isContinued ? (finishedOffline ?? open) : underWay;
    try {
      if (access.askpassword) {
        throw this.translate.instant('addon.mod_lesson.passwordneeded');
      }
      if (!head && (isContinued || reviewId || preventMessages.length)) {
        void this.offline.finishLate(access.lesson, opening, this.siteId);
        // It was ended elsewhere, or its time is up. A new one is begun by a button that says so.
        throw preventMessages[0]?.message ?? this.translate.instant('addon.mod_lesson.attemptover');
      }
      const sitting = runInInjectionContext(this.injector, () => new AddonModLessonSitting(access, head));
      this.sitting = sitting;
      const place = await sitting.open();
      if (!place.page && !place.end && !place.retake.count) {
        await sitting.discard();
        throw this.translate.instant('addon.mod_lesson.nopages');
      }
      this.phase = reviewed ? 'review' : 'playing';
      this.showRetake = !!access.lesson.retake && !access.canmanage && place.retake.number > 1;
      if (place.retake.version !== access.lesson.version) {
        this.messages = [{ message: this.translate.instant('addon.mod_lesson.changedsince') }];
      }
      if (reviewed) {
        await this.alone(() => this.startReview(place.end!.reviewpageid!));
      } else if (!isContinued && place.retake.count) {
        await this.alone(async () => this.showPlace(await sitting.turn({ pageid: place.page?.id ?? 0, jump: 0 })));
      } else {
        await this.alone(() => this.goOn(place));
      }
    } catch (error) {
      this.fail(error);
      this.leave();
    }
  }

  /** Shows where the user was, or first what became of an answer whose reply got lost. */
  private async goOn(place: AddonModLessonPlace): Promise<void> {
    if (!place.end && place.result?.feedback && !(await this.sitting!.hasSeenResult())) {
      await this.showNextStep(place);
    } else if (place.end || place.page) {
      await this.showPlace(place);
    } else {
      await this.finishRetake();
    }
  }

  /** What is asked here may have been answered on another page. */
  private async comeBack(): Promise<void> {
    await this.frame.waitForWork();
    if (this.isPlaying && (await this.sitting!.isOvertaken())) {
      await this.alone(() => this.catchUp(), true);
    }
  }

  private async catchUp(): Promise<void> {
    if (this.isPlaying) {
      const { count } = this.sitting!.place.retake;
      const place = await this.sitting!.goOn();
      if (place.end || place.retake.count !== count) {
        // A locked form gives up nothing: it stores the last letters, too, and says where the text is.
        this.questionForm.isLocked = true;
        await this.questionForm.mayLeave();
        this.questionForm.end();
        await this.goOn(place);
      }
    }
  }

  /** Goes where the last step has led. */
  private async showNextStep(place: AddonModLessonPlace): Promise<void> {
    const { result, end } = place;
    if (end || !result) {
      await this.showPlace(place);
    } else if (result.feedback) {
      this.clock.updateEnd({ timenow: place.timenow, endtime: place.retake.endtime });
      this.processData = this.helper.getProcessData(place, result, this.question);
      this.scrollToTopAndFocus();
    } else {
      await this.jumpToPage(result.newpageid);
    }
  }

  private async jumpToPage(pageId: number): Promise<void> {
    if (!pageId) {
      this.leave();
    } else if (pageId !== this.LESSON_EOL) {
      this.messages = [];
      await this.loadPage(pageId);
    } else if (this.review) {
      // It was finished before, and nothing has changed since.
      await this.showPlace(this.sitting!.place);
    } else {
      await this.finishRetake();
    }
  }

  private async loadPage(pageId: number): Promise<void> {
    if (this.review) {
      return this.loadReviewPage(pageId);
    }
    const { place } = this.sitting!;
    await this.showPlace(
      place.page?.id === pageId ? place : await this.sitting!.turn({ pageid: place.page?.id ?? 0, jump: pageId }),
    );
  }

  private async loadReviewPage(pageId: number): Promise<void> {
    const reviewPage = await this.sitting!.getReviewPage(pageId);
    this.phase = 'review';
    this.reviewPage = reviewPage;
    this.reviewValues = this.helper.getValues(reviewPage.page, reviewPage.given);
    this.showPage(reviewPage.page, reviewPage.given ?? {});
  }

  private async finishRetake(isOutOfTime = false): Promise<void> {
    const time = Math.floor(this.clock.now() / 1000);
    try {
      await this.end({ time, isoutoftime: isOutOfTime || undefined });
      await this.showPlace(await this.sitting!.settle(await this.sitting!.deliver()));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'Error finishing attempt');
      if (isRefusal(error)) {
        this.leave();
      }
    }
  }

  /** Ends the attempt. Where that cuts the user short, what stands on the screen goes along. */
  private async end(finish: AddonModLessonFinish): Promise<void> {
    const { question, questionForm, processData } = this;
    const isCut = !!finish.isoutoftime || !!finish.isleft;
    const isAsked = isCut && !!question && !processData && questionForm.isOpen;
    await this.sitting!.end(
      finish,
      isAsked ? this.helper.prepareQuestionData(question, questionForm.value.values) : undefined,
    );
    if (questionForm.isOpen) {
      const { value } = questionForm;
      await questionForm.discard();
      if (isCut) {
        // It would seem to be lost until the site says how the attempt has ended.
        questionForm.end();
        questionForm.value = value;
      }
    }
  }

  private async startReview(pageId: number): Promise<void> {
    await this.sitting!.remember();
    await this.loadReviewPage(pageId);
  }

  private async showPlace(place: AddonModLessonPlace): Promise<void> {
    const { access } = this.opening.value!;
    this.clock.updateEnd({ timenow: place.timenow, endtime: place.retake.endtime });
    this.retake = place.retake.number;
    this.pageData = this.helper.getPageData(place);
    if (place.end) {
      this.phase = 'over';
      this.processData = undefined;
      this.eolData = this.helper.getEolData(access, place.end, this.sitting!.isOffline);
      this.clock.stop();
      this.frame.allowSync();
      this.scrollToTopAndFocus();
    } else if (place.page) {
      const { id, type, answers } = place.page;
      if (type !== 'content') {
        const { lesson } = access;
        const { id: retakeid, count: from } = place.retake;
        // Before the question shows: no answer is ever seen on another page.
        await this.questionForm.begin({
          value: {
            lessonid: lesson.id,
            cmid: lesson.coursemodule,
            name: lesson.name,
            retakeid,
            from,
            page: { id, type, answers },
            values: {},
          },
        });
        // It may have been begun before the attempt went on elsewhere.
        this.questionForm.value.from = from;
      }
      this.showPage(place.page);
    } else {
      await this.finishRetake();
    }
  }

  private showPage(page: AddonModLessonShownPage, given?: AddonModLessonGiven): void {
    this.eolData = undefined;
    this.processData = undefined;
    this.currentPage = page.id;
    this.pageContent = page.contents;
    this.pageTitle = page.title;
    this.pageButtons = this.helper.getPageButtons(page);
    this.question = page.type === 'content' ? undefined : this.helper.getQuestion(page, given, this.review);
    this.scrollToTopAndFocus();
  }

  /** The page shows something else: it begins at its top, for those who listen, too. */
  private scrollToTopAndFocus(): void {
    this.domUtils.scrollToTop(this.element.querySelector('ion-content')!);
    void this.announcer.moveFocusTo(() =>
      this.element.querySelector<HTMLElement>('.addon-mod_lesson-focus, addon-mod-lesson-question'),
    );
  }

  /** One thing at a time: a second tap does nothing, and the end of the time waits for what is under way. */
  private async alone(work: () => unknown, waits = false): Promise<void> {
    if (this.isBusy && !waits) {
      return;
    }
    await this.frame.runInOrder(async () => {
      await this.questionForm.whenSaved();
      this.isWorking = true;
      try {
        await work();
      } catch (error) {
        this.fail(error);
        if (isRefusal(error)) {
          this.leave();
        }
      } finally {
        this.isWorking = false;
      }
    });
  }

  private fail(error: unknown): void {
    this.domUtils.showErrorModalDefault(error, 'addon.mod_lesson.erroropen', true);
  }

  /** The site may refuse an attempt long after the user has gone on with it. Whoever waits for it hears of that there. */
  private async updateAfterSending(): Promise<void> {
    if (!this.isBusy && !this.isLeaving && (await this.hasNewRefusal())) {
      this.leave();
    } else if (this.eolData?.offline && !(await this.sitting!.getWaiting())) {
      this.eolData = { ...this.eolData, offline: undefined };
    }
  }

  /** What was answered then stands beside the lesson, with the site's reason. */
  private async hasNewRefusal(): Promise<boolean> {
    const items = await this.offline.getItems(this.lessonId, this.siteId);

    return items.some(
      ({ work, isRefused, localId }) =>
        isRefused && work.retake.id === this.sitting?.retakeId && !this.opening.value!.refused.includes(localId),
    );
  }

  private guardLeaving(): () => Promise<boolean> {
    const guard = async (): Promise<boolean> => {
      const { lesson } = this;
      if (this.isPlaying && lesson?.timelimit && !lesson.retake && !this.canManage) {
        await this.domUtils.showConfirm(
          this.translate.instant('addon.mod_lesson.confirmleave'),
          undefined,
          this.translate.instant('addon.mod_lesson.endattempt'),
        );
        // Nobody is kept on a page whose attempt has gone on in another window.
        await this.end({ time: Math.floor(this.clock.now() / 1000), isleft: true }).catch((error) => this.fail(error));
        this.isLeaving = true;
      }

      return true;
    };
    this.visibility.guards.add(guard);

    return guard;
  }

  private leave(): void {
    this.isLeaving = true;
    void this.nav.remove(this);
  }
}

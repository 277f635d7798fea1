import { Component, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreNetworkError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { isWaiting } from '@providers/offline/item';
import { type CoreOfflineItem, CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import {
  type AddonModFeedbackAnswer,
  type AddonModFeedbackAnswers,
  AddonModFeedbackWay,
  problemOf,
  textsOf,
} from '../../classes/way';
import { AddonModFeedbackProvider } from '../../providers/feedback';
import { AddonModFeedbackOfflineProvider, type AddonModFeedbackWork } from '../../providers/offline';
import type {
  AddonModFeedbackAccessInfoRecord,
  AddonModFeedbackContent,
  AddonModFeedbackItemRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFeedbackFormPage: { module: CoreCourseModuleRecord; courseId: number; preview?: boolean };
  }
}

interface Content extends AddonModFeedbackContent {
  /** The response that the user writes now, counted with what waits. */
  attemptHere: number;
  /** The one before isn't on the site yet. */
  waits: boolean;
}

/** The form of a feedback, page by page, or all of it to look at. */
@Component({
  selector: 'page-addon-mod-feedback-form',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'form.html',
  styleUrl: 'form.scss',
})
export class AddonModFeedbackFormPage implements OnDestroy, OnInit {
  private readonly params = inject(CoreNavParams<'AddonModFeedbackFormPage'>).data;
  readonly module = this.params.module;
  readonly courseId = this.params.courseId;
  readonly preview = !!this.params.preview;
  readonly component = AddonModFeedbackProvider.COMPONENT;
  readonly componentId = this.module.id;

  access?: AddonModFeedbackAccessInfoRecord;
  completed = false;
  completedOffline = false;
  /** The answers, once the site has refused what waited here. */
  refused?: CoreOfflineItem<AddonModFeedbackWork>;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly feedbacks = inject(AddonModFeedbackProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly links = inject(CoreContentLinksHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModFeedbackOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private way = new AddonModFeedbackWay([]);
  private wantedPage = 0;
  private submitted: boolean | 'analysis' = false;
  private isGone = false;
  private isShown = false;

  readonly form = new CoreForm<AddonModFeedbackWork, { completed: boolean }>({
    offline: this.offline,
    // The next page says so, with its buttons in sight.
    isQuiet: true,
    saved: (answer, { finish, page }) => (finish ? this.complete(!answer) : this.fetchFeedbackPageData(page)),
    removed: () => this.form.close(),
    describe: (path, theirs): string | undefined => this.describeAnswer(path, theirs),
    canStillSave: async ({ siteId, preSets }) => {
      const { access, items } = await this.feedbacks.getFeedback(this.module.id, siteId, preSets);
      this.content.value!.items = items;
      this.way = new AddonModFeedbackWay(items);

      return access.isopen && access.cansubmit;
    },
  });

  readonly content = new CoreLoader<Content, unknown, AddonModFeedbackContent>({
    fetch: async ({ siteId, preSets }) => {
      const read = (timeout?: number): Promise<AddonModFeedbackContent> =>
        this.feedbacks.getFeedback(this.module.id, siteId, { ...preSets, onNewer: undefined, timeout });
      try {
        // The user may have gone on elsewhere: what was stored before is only there for a site that doesn't answer.
        return await read(PATIENCE);
      } catch (error) {
        if (error instanceof CoreNetworkError && error.isSilence) {
          return read();
        }
        throw error;
      }
    },
    addOwnWork: async (content, { getItems }) => {
      const finished = (await getItems(this.offline, this.module.id)).filter(
        ({ isRefused, work }) => !isRefused && work.finish,
      );

      return {
        ...content,
        // What is complete on the device is behind the user.
        attemptHere: Math.max(content.attempt, ...finished.map(({ work }) => work.attempt + 1)),
        waits: finished.some(isWaiting),
      };
    },
    invalidate: (siteId) => this.feedbacks.invalidateFeedback(this.module.id, siteId),
    onShown: (content) => void this.begin(content),
    isEdited: () => this.form.isOpen || this.completed,
    errorMessage: 'core.course.errorgetmodule',
  });

  private readonly sentObserver = this.events.on(
    CoreOfflineQueue.SETTLED,
    ({ component }) => {
      if (this.completedOffline) {
        void this.checkSent();
      } else if (!component) {
        // Another tab of the browser has had the data.
        void this.ionViewWillEnter();
      }
    },
    this.content.siteId,
  );

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get title(): string {
    return this.content.value?.feedback.name || this.module.name;
  }

  /** Of this page. What depends on an answer comes with it, and goes with it. */
  get items(): AddonModFeedbackItemRecord[] {
    if (!this.isShown || this.completed) {
      return [];
    }

    return this.preview ? (this.content.value?.items ?? []) : this.way.itemsOf(this.currentPage, this.answers);
  }

  get currentPage(): number {
    return this.way.nearestPage(this.wantedPage, this.answers);
  }

  get hasPrevPage(): boolean {
    return this.way.findPage(this.currentPage, -1, this.answers) !== undefined;
  }

  /** Nobody must send the answers off without knowing it. */
  get hasNextPage(): boolean {
    return this.way.findPage(this.currentPage, 1, this.answers) !== undefined;
  }

  get answers(): AddonModFeedbackAnswers {
    return this.form.value.answers;
  }

  /** The last step needs the site. */
  get needsConnection(): boolean {
    return !this.preview && !!this.content.value?.items.some(({ typ }) => typ === 'captcha');
  }

  ngOnInit(): void {
    void this.content.load();
  }

  /** What is asked here may have been submitted on another page. */
  async ionViewWillEnter(): Promise<void> {
    const { form, content, offline, module } = this;
    const items = form.isOpen ? await offline.getItems(module.id, content.siteId, content.askedAt) : [];
    const given = items.find(({ work, isRefused }) => work.finish && !isRefused && work.attempt === form.value.attempt);
    if (given && form.isOpen && !form.isSaving) {
      await this.complete(isWaiting(given));
    }
  }

  ngOnDestroy(): void {
    this.isGone = true;
    this.sentObserver.off();
    this.tell();
  }

  async gotoPage(goPrevious: boolean): Promise<void> {
    const { form, way, currentPage } = this;
    if (!goPrevious && !form.isLocked && !this.check()) {
      return;
    }
    const page = way.findPage(currentPage, goPrevious ? -1 : 1, this.answers);
    if (form.isLocked) {
      // All answers can still be read.
      this.fetchFeedbackPageData(page ?? currentPage);

      return;
    }
    const finish = page === undefined && !goPrevious;
    if (finish && this.needsConnection && !this.isOnline) {
      // All answers are on the device by now.
      this.domUtils.showErrorModal('addon.mod_feedback.captchaofflinewarning', true);

      return;
    }
    form.value.page = page ?? currentPage;
    form.value.finish = finish;
    if (finish) {
      form.value.answers = way.answersOnWay(this.answers);
    }
    if (!(await form.save())) {
      form.value.page = currentPage;
      form.value.finish = false;
      if (finish && !form.isLocked) {
        // What is set here isn't the user's answer to the message that follows.
        form.noticeChanges();
        this.showMissingAnswer();
      }
    }
  }

  /** Back to the activity, which lies below, and there to what others have answered. */
  showAnalysis(): void {
    this.submitted = 'analysis';
    void this.nav.remove(this);
  }

  async continue(): Promise<void> {
    const url = this.content.value?.feedback.site_after_submit;
    const siteId = this.content.siteId;
    const loading = this.domUtils.showModalLoading();
    try {
      if (!url) {
        await this.courseHelper.getAndOpenCourse(undefined, this.courseId, {}, siteId);
      } else if (!(await this.links.handleLink(url, undefined, undefined, loading.throwIfAbandoned))) {
        await (await this.sites.getSite(siteId)).openInBrowserWithAutoLoginIfSameSite(url);
      }
    } catch {
      // Where it leads is no part of the response.
    } finally {
      loading.dismiss();
    }
  }

  protected isChosen({ id }: AddonModFeedbackItemRecord, choice: number): boolean {
    return !!(this.answers[id] as number[] | undefined)?.includes(choice);
  }

  protected choose({ id }: AddonModFeedbackItemRecord, choice: number): void {
    const chosen = (this.answers[id] as number[] | undefined) ?? [];
    this.answers[id] = chosen.includes(choice)
      ? chosen.filter((other) => other !== choice)
      : [...chosen, choice].sort((a, b) => a - b);
  }

  protected nameOf({ typ, id }: AddonModFeedbackItemRecord): string {
    return `${typ}_${id}`;
  }

  private async begin({ access, feedback, items, saved, attemptHere, attempt, waits }: Content) {
    this.access = access;
    this.way = new AddonModFeedbackWay(items);
    const isNew = attemptHere > attempt;
    const value: AddonModFeedbackWork = {
      cmid: this.module.id,
      name: feedback.name,
      attempt: attemptHere,
      answers: (!isNew && saved?.answers) || {},
      page: (!isNew && saved?.page) || 0,
      finish: false,
      captcha: '',
    };
    if (this.preview) {
      this.form.value = value;
      this.isShown = true;

      return;
    }
    if (isNew && !feedback.multiple_submit) {
      // The only response is given, though the site may not know it yet.
      this.completed = true;
      this.completedOffline = waits;

      return;
    }
    await this.form.begin({ value, askedAt: this.content.askedAt, until: feedback.timeclose });
    // It may have waited on the device since it was refused.
    this.form.value.finish = false;
    this.fetchFeedbackPageData(this.form.value.page);
  }

  private fetchFeedbackPageData(page: number): void {
    this.submitted ||= page !== this.wantedPage;
    this.wantedPage = page;
    this.isShown = true;
    this.element
      .querySelector('ion-content')
      ?.scrollToTop(0)
      .catch(() => undefined);
    void this.announcer.moveFocusTo(() => this.element.querySelector<HTMLElement>('.addon-mod-feedback-item'));
  }

  /** Says at each question what is wrong with its answer. */
  private check(): boolean {
    const wrong = this.items.flatMap((item): [string, string][] => {
      const problem = problemOf(item, this.answers[item.id]);
      const range = [item.rangefrom, item.rangeto].filter((bound) => bound !== null && bound !== undefined);

      return problem
        ? [
            [
              this.nameOf(item),
              problem !== 'range'
                ? this.translate.instant(`addon.mod_feedback.${problem}`)
                : `${this.translate.instant('addon.mod_feedback.numberoutofrange')} [${range.join(' – ')}]`,
            ],
          ]
        : [];
    });
    this.form.problem = { ...this.form.problem, fields: Object.fromEntries(wrong) };
    this.form.refusals += Number(!!wrong.length);

    return !wrong.length;
  }

  /** The questions may be others than those that the user has seen. */
  private showMissingAnswer(): void {
    const { way, answers } = this;
    const page = way.pages.findIndex((_, index) =>
      way.itemsOf(index, answers).some((item) => problemOf(item, answers[item.id])),
    );
    if (page >= 0) {
      this.wantedPage = page;
      this.check();
    }
  }

  private async complete(isOffline: boolean): Promise<void> {
    this.completed = this.submitted = true;
    this.completedOffline = isOffline;
    this.form.end();
    void this.announcer.moveFocusTo(() => this.element.querySelector<HTMLElement>('.core-success-card'));
    if (this.isGone) {
      this.tell();
    }
    // Whoever has answered may now see more.
    this.access = await this.feedbacks.getFeedback(this.module.id, this.content.siteId, { getFromCache: false }).then(
      ({ access }) => access,
      () => this.access,
    );
  }

  /** What is said of the answers has to be true for as long as the user reads it. */
  private async checkSent(): Promise<void> {
    const items = await this.offline.getItems(this.module.id, this.content.siteId);
    const finished = items.filter(({ work }) => work.finish);
    this.refused = finished.find(({ isRefused }) => isRefused);
    this.completedOffline = finished.some(({ isRefused }) => !isRefused);
  }

  /** What the user has answered on another device. */
  private describeAnswer(path: string, answer: AddonModFeedbackAnswer): string | undefined {
    const item = this.content.value?.items.find(({ id }) => path === `answers.${id}`);

    // It may stand on another page.
    return item && `${this.filters.plain(item.name)} ${this.filters.plain(textsOf(item, answer).join(', '))}`;
  }

  private tell(): void {
    const feedbackId = this.content.value?.feedback.id;
    if (this.submitted && feedbackId) {
      const tab = this.submitted === 'analysis' ? 'analysis' : 'overview';
      this.events.trigger(
        AddonModFeedbackProvider.FORM_SUBMITTED,
        { feedbackId, tab, offline: this.completedOffline },
        this.content.siteId,
      );
    }
  }
}

import { DestroyRef, inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
import type { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { embeddedFiles } from '@core/course/classes/embedded-files';
import { CoreQuestionHelperProvider } from '@core/question/providers/helper';
import type { CoreQuestionAnswers, CoreQuestionBehaviourButton } from '@core/question/server';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilepoolProvider } from '@providers/filepool';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModQuizOfflineProvider, type AddonModQuizWork, workOf } from '../providers/offline';
import { AddonModQuizProvider, PATIENCE } from '../providers/quiz';
import { type AddonModQuizPlace, AddonModQuizSentProvider } from '../providers/sent';
import { AddonModQuizSyncProvider } from '../providers/sync';
import type {
  AddonModQuizAttemptDataRecord,
  AddonModQuizAttemptRecord,
  AddonModQuizAttemptState,
  AddonModQuizNavigationEntry,
  AddonModQuizPreflightData,
  AddonModQuizProgress,
  AddonModQuizRecord,
  AddonModQuizSummaryQuestion,
} from '../server';
import { lastAnsweredAt, refreshAnswers, withoutSent } from './answers';
import { AddonModQuizAttemptAnswers, type AddonModQuizNews } from './attempt-answers';

/** Gives the element that shows a question; nothing for one that needn't be looked at. */
export type AddonModQuizHostOf = (slot: number) => Element | null | undefined;

export type AddonModQuizPage = AddonModQuizAttemptDataRecord & { page: number };

/** What happens between an open attempt and the site: questions come from there, and answers go there. */
export class AddonModQuizSitting {
  /** The attempt has gone on elsewhere since its page was loaded. */
  isOvertaken = false;
  /** Whether the site has got what was sent last, however long that takes. */
  lastSending: Promise<boolean> = Promise.resolve(true);

  private readonly app = inject(CoreAppProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly sent = inject(AddonModQuizSentProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly answers: AddonModQuizAttemptAnswers;
  private summary: AddonModQuizSummaryQuestion[] = [];
  /** How the attempt stands: what is stored of its pages may say less. */
  private place?: AddonModQuizPlace;
  private isTakenAlong = false;

  constructor(
    readonly quiz: AddonModQuizRecord,
    readonly attempt: AddonModQuizAttemptRecord,
    private readonly preflightData: AddonModQuizPreflightData,
    private readonly clock: CoreCourseAttemptClock,
    private readonly siteId: string,
  ) {
    this.answers = new AddonModQuizAttemptAnswers(
      quiz,
      attempt,
      siteId,
      inject(CoreQuestionHelperProvider),
      this.offline,
      clock,
    );
    const overtaken = inject(CoreEventsProvider).on(
      AddonModQuizSyncProvider.OVERTAKEN,
      ({ attemptId }) => attemptId === attempt.id && (this.isOvertaken = true),
      siteId,
    );
    inject(DestroyRef).onDestroy(() => overtaken.off());
  }

  /** The attempt goes on without a connection, as its quiz allows. */
  get isOffline(): boolean {
    return !!Number(this.quiz.allowofflineattempts) && !this.app.isOnline();
  }

  get hasUnsent(): boolean {
    return !this.answers.isEmpty;
  }

  /** Whether the site doesn't have an answer that was given since then, in milliseconds on its clock. */
  hasUnsentSince(time: number): boolean {
    return lastAnsweredAt(this.answers.unsent) >= time;
  }

  /** Stores the pages that the user hasn't seen yet, where the quiz lets them be answered without a connection. */
  async takeAlong(): Promise<void> {
    const { quiz, attempt, preflightData, siteId } = this;
    if (this.isTakenAlong || quiz.isSequential || !Number(quiz.allowofflineattempts) || !this.app.isOnline()) {
      return;
    }
    this.isTakenAlong = true;
    try {
      const texts = await this.quizProvider.storePages(attempt, preflightData, siteId, true);
      for (const { fileurl } of embeddedFiles(texts.join(''), await this.sites.getSite(siteId))) {
        await this.filepool.getSrcByUrl(siteId, fileurl!, AddonModQuizProvider.COMPONENT, quiz.coursemodule);
      }
    } catch {
      // The next page that the user opens is another occasion.
      this.isTakenAlong = false;
    }
  }

  /** What was done in the attempt and is not on the site yet. */
  getWaiting(): Promise<CoreOfflineItem<AddonModQuizWork> | undefined> {
    return this.offline.getItem(this.quiz.id, this.attempt.id, this.siteId);
  }

  /** The page that the user was on. Without a connection the site's answers are older than that. */
  async findPage(): Promise<number> {
    const { attempt, quiz } = this;
    await this.offline.spareNewer(attempt.id, this.siteId);
    const waiting = (await this.getWaiting())?.work.page;
    const { page = 0 } = (await this.loadPlace()) ?? {};

    return quiz.isSequential ? Math.max(attempt.currentpage, page, waiting ?? 0) : (waiting ?? attempt.currentpage);
  }

  /**
   * A page with what was answered on it, here or elsewhere. See `readPage`.
   *
   * @param throwIfAbandoned Whoever doesn't wait for it goes on with the page before.
   */
  async getPage(page: number, throwIfAbandoned?: () => void): Promise<AddonModQuizPage> {
    const data = await this.readPage(page);
    throwIfAbandoned?.();
    await this.show(data);

    return data;
  }

  /**
   * Where nobody goes back it may be a later page than was asked for.
   *
   * @param source Where it has to come from. Otherwise a stored copy stands in for a site that can't be reached.
   */
  async readPage(page: number, source?: 'site' | 'device'): Promise<AddonModQuizPage> {
    const { attempt, quiz } = this;
    const isStored = source === 'device' || (!source && !this.app.isOnline());
    const read = async (wanted: number): Promise<AddonModQuizPage> => ({
      ...(await this.quizProvider.getAttemptData(
        attempt.id,
        wanted,
        this.preflightData,
        isStored,
        source === 'site',
        this.siteId,
      )),
      page: wanted,
    });

    return read(page).catch(async (error) => {
      if (!quiz.isSequential || !isRefusal(error)) {
        throw error;
      }
      // Another device is ahead, or this one has gone on without a connection.
      const { currentpage } = (await this.quizProvider.getAttemptSummary(attempt.id, this.siteId)).attempt;
      if (currentpage === page) {
        throw error;
      }
      for (let next = currentpage + 1; next < page; next++) {
        await read(next);
      }

      return read(Math.max(currentpage, page));
    });
  }

  /**
   * Takes over a page that is about to be shown, and lays what was answered since over it.
   *
   * @param isDrawn It is on the screen already, and only what has changed is drawn anew. Then `drawn` has to be called.
   */
  async show(data: AddonModQuizPage, isDrawn = false): Promise<AddonModQuizNews> {
    const { attempt, answers } = this;
    await this.loadPlace();
    const getSent = (): Promise<CoreQuestionAnswers> => this.sent.get(attempt.id, this.siteId);
    const news = await answers.show(data.questions, getSent, isDrawn);
    const known = { ...(await getSent()), ...answers.unsent };
    this.clock.ensureNotBefore(Math.max(attempt.timestart * 1000, lastAnsweredAt(known)));
    this.isOvertaken = false;
    this.adoptProgress(data);
    await this.keepPlace({ page: data.page });

    return news;
  }

  drawn({ changed }: AddonModQuizNews): void {
    this.answers.drawn(changed);
  }

  /** Asks the site whether the attempt is over. Nothing when that can't be known. */
  async askState(): Promise<AddonModQuizAttemptState | undefined> {
    const { attempt, quiz, siteId } = this;
    const attempts = await this.quizProvider
      .getUserAttempts(quiz.id, siteId, { getFromCache: false, emergencyCache: false, timeout: PATIENCE })
      .catch(() => []);
    const state = attempts.find(({ id }) => id === attempt.id)?.state;
    attempt.state = state ?? attempt.state;

    return state;
  }

  /** The time was up while the site couldn't be reached: from now on nothing is asked of the user any more. */
  async leaveToDevice(): Promise<void> {
    const { quiz, attempt, siteId } = this;
    if (!(await this.getWaiting())?.work.isLeft) {
      await this.offline.keep({ ...workOf(quiz, attempt), answers: {}, timeup: true, isLeft: true }, {}, siteId);
    }
  }

  /** Asks the site how far the user has come with each question. */
  async loadSummary(): Promise<void> {
    const summary = await this.quizProvider.getAttemptSummary(this.attempt.id, this.siteId);
    this.adoptProgress(summary);
    // A stored copy may lack them.
    const known = summary.timenow ? {} : await this.sent.get(this.attempt.id, this.siteId);
    const sent = refreshAnswers(known, summary.questions);
    this.summary = summary.questions.map((question) =>
      question.number && question.sequencecheck && question.sequencecheck.name in sent
        ? { ...question, state: 'complete', status: this.translate.instant('addon.mod_quiz.answered') }
        : question,
    );
  }

  /** What the site has said of each question, and what was answered here since. */
  getNavigation(): AddonModQuizNavigationEntry[] {
    return this.summary.map((question) => {
      const isHere = this.answers.has(question.sequencecheck);
      const state = isHere ? 'complete' : question.state;
      const isAnswered = !!question.number && !!question.answered;
      const known = question.status ?? (isAnswered ? this.translate.instant('addon.mod_quiz.answered') : undefined);

      return {
        ...question,
        state,
        status: isHere ? this.translate.instant('addon.mod_quiz.answeredhere') : known,
        stateClass: state && `core-question-${state}`,
      };
    });
  }

  /** Stores on the device what has changed. Answers whether anything has. */
  async store(hostOf: AddonModQuizHostOf): Promise<boolean> {
    const hasChanged = await this.answers.read(hostOf);
    if (hasChanged) {
      await this.answers.keep();
    }

    return hasChanged;
  }

  /**
   * Sends what is new on the page that the user leaves.
   *
   * @param patience How long to wait for the site, in milliseconds.
   * @returns Whether the site has everything; false too when it takes long (see `lastSending`). What it hasn't waits on the
   * device.
   */
  async send(
    hostOf: AddonModQuizHostOf,
    { finish = false, timeUp = false, button }: AddonModQuizStep = {},
    patience = PATIENCE / 2,
  ): Promise<boolean> {
    const { quiz, attempt, answers, preflightData, isOffline, siteId } = this;
    await answers.read(hostOf, button);
    answers.addSeen();
    if (answers.isEmpty && !finish && !timeUp) {
      return true;
    }
    const sent = { ...answers.unsent };
    const data = button ? { ...sent, [button.name]: button.value } : sent;
    this.lastSending = this.quizProvider
      .processAttempt(quiz, attempt, data, preflightData, finish, timeUp, isOffline, siteId, button?.name)
      .then(async (progress) => {
        const isSent = await this.hasArrived(progress, finish || timeUp ? undefined : sent);
        if (isSent) {
          answers.sent(sent);
        }

        return isSent;
      });
    let timer: ReturnType<typeof setTimeout>;
    const enough = new Promise<false>((resolve) => (timer = setTimeout(() => resolve(false), patience)));

    return Promise.race([this.lastSending, enough]).finally(() => clearTimeout(timer));
  }

  /** The press of a button that hasn't reached the site doesn't count later, when nobody expects it. */
  giveUpButton(): Promise<void> {
    return this.answers.keep();
  }

  /** Sends what the site doesn't have while the user goes on. Answers whether it has everything then. */
  async saveDraft(): Promise<boolean> {
    const { quiz, attempt, answers, preflightData, isOffline, siteId } = this;
    const sent = { ...answers.unsent };
    const progress = await this.quizProvider.saveAttempt(quiz, attempt, sent, preflightData, isOffline, siteId);
    const isSent = !isOffline && (await this.hasArrived(progress, sent));
    if (isSent) {
      answers.sent(sent);
    }

    return isSent || isOffline;
  }

  /** What the site says of the attempt each time: its state, its end, and what time it is. */
  adoptProgress(progress: AddonModQuizProgress): void {
    const { timenow, endtime } = progress;
    this.attempt.state = progress.attempt.state;
    this.clock.updateEnd({ timenow, endtime: timenow ? endtime : (this.place?.endtime ?? endtime) });
    if (timenow) {
      void this.keepPlace({ endtime });
    }
  }

  private async loadPlace(): Promise<AddonModQuizPlace | undefined> {
    this.place ??= await this.sent.getPlace(this.attempt.id, this.siteId);

    return this.place;
  }

  private async keepPlace(news: Partial<AddonModQuizPlace>): Promise<void> {
    const { attempt, clock, siteId } = this;
    const known = this.place ?? { page: attempt.currentpage, endtime: clock.end };
    const place = { ...known, ...news };
    if (!this.place || place.page !== known.page || place.endtime !== known.endtime) {
      this.place = place;
      await this.sent.setPlace(attempt.id, place, siteId);
    }
  }

  /**
   * What was typed meanwhile waits, and says nothing of what was sent.
   *
   * @param progress What the site has said to it.
   * @param answers Nothing where they are not all that was to be sent.
   */
  private async hasArrived(progress?: AddonModQuizProgress, answers?: CoreQuestionAnswers): Promise<boolean> {
    if (progress) {
      this.adoptProgress(progress);
      this.isOvertaken ||= !!this.quiz.isSequential && progress.attempt.currentpage > this.attempt.currentpage;

      return true;
    }
    if (!(await this.getWaiting())) {
      return !!answers || !!(await this.askState());
    }

    return !!answers && !Object.keys(withoutSent(answers, await this.sent.get(this.attempt.id, this.siteId))).length;
  }
}

/** What the user does with the answers of a page, beside going on. */
export interface AddonModQuizStep {
  finish?: boolean;
  timeUp?: boolean;
  /** Of a question, such as "Check". */
  button?: CoreQuestionBehaviourButton;
}

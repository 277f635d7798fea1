import { DestroyRef, inject } from '@angular/core';
import { Subject } from 'rxjs';

import { CoreNetworkError, isRefusal } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import type { CoreSiteWSPreSets } from '@classes/site';

import { CoreAppProvider } from '../app';
import { CoreEventsProvider } from '../events';
import { CoreLoggerProvider } from '../logger';
import { CorePageVisibility } from '../nav/page-view';
import type { CoreOfflineChange, CoreOfflineItem } from '../offline/item';
import { CoreOfflineEvents } from '../offline/events';
import { CoreSitesProvider } from '../sites';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreAging } from './aging';

/** What `fetch` gets, and hands on to the providers that it asks. */
export interface CoreLoad<Choices = unknown> {
  /** The account that the screen was opened with. */
  siteId: string;
  /** What the user has chosen: the order, the group or the search. See `choose`. */
  choices: Choices;
  /**
   * For every read in `fetch`. With them a stored answer is given at once, and the loader loads again when the site has
   * a newer one.
   */
  preSets: CoreSiteWSPreSets;
  /**
   * The same for reads that don't depend on the choices: after a choice, what the site has said since the screen opened
   * still counts.
   */
  unchosen: CoreSiteWSPreSets;
}

/** What `addOwnWork` gets beside the site's answer. */
export interface CoreOwnWorkAccess<Choices = unknown> {
  siteId: string;
  choices: Choices;
  /**
   * Gives the user's offline work with one sync id, or all of it: what waits, what was refused, and what the site has
   * taken (`isTaken`) since it was asked for this answer. From then on the loader follows that work.
   */
  getItems<Work extends object, Id extends number | string>(
    offline: CoreOwnWork<Work, Id>,
    syncId?: NoInfer<Id>,
  ): Promise<CoreOfflineItem<Work>[]>;
}

/** A `CoreOfflineBaseProvider`. */
interface CoreOwnWork<Work extends object, Id extends number | string> {
  readonly component: string;
  getItems(syncId?: Id, siteId?: string, since?: number): Promise<CoreOfflineItem<Work>[]>;
}

export interface CoreLoaderOptions<
  T,
  Choices = unknown,
  Answer = T,
  Load extends CoreLoad<Choices> = CoreLoad<Choices>,
> {
  /** What is chosen at first, such as the order, the group or the search. `choose` changes it. */
  choices?: Choices;
  /** Reads what the site has. It changes nothing on the screen, because a later request may have overtaken this one. */
  fetch(load: Load): Promise<Answer>;
  /**
   * Adds the user's offline work to the site's answer. It asks the site nothing and leaves the answer itself as it is.
   * It runs again whenever that work changes, so the user sees at once what was just saved, however slow the site is.
   */
  addOwnWork?(answer: Answer, work: CoreOwnWorkAccess<Choices>): Promise<T>;
  /** Marks the stored answers stale that `fetch` reads. */
  invalidate?(siteId: string): Promise<unknown>;
  /**
   * Times of the site, in seconds, at which it may show something else, such as when an activity opens or closes. The
   * loader asks it again then.
   */
  changesAt?(value: T): (number | null | undefined)[];
  /** Called with each value that the screen shows, for whatever else depends on it. */
  onShown?(value: T): void;
  isEmpty?(value: T): boolean;
  /** Events of the account after which the loader loads again. */
  reloadOn?: CoreSiteEvent<any>[];
  /** The user can change the content on other pages, so the site is asked again when this page comes back. */
  reloadOnReturn?: boolean;
  /** Whether the user has begun to change what is shown. It then stays until the user asks for something newer. */
  isEdited?(): boolean;
  /** Whether the user has written something in it. It then stays in view, also when the site refuses the content now. */
  hasUnsaved?(): boolean;
  /** Translation key of the message for an error that has none of its own. */
  errorMessage: string;
}

interface SiteAnswer<Answer> {
  value: Answer;
  /** When the site was asked, by `performance.now()`. The answer may lack what was sent later. */
  askedAt: number;
}

interface Former<T, Choices, Answer> {
  value: T;
  choices: Choices;
  lastAnswer?: SiteAnswer<Answer>;
}

/**
 * Several stored answers may turn out to be old at once. The screen loads again once for all of them, after this time
 * in milliseconds.
 */
const NEWER_DELAY = 100;

/**
 * Loads what a screen or a part of it shows, for the account that was open when the screen was made. `core-loaded` draws
 * it:
 *
 *     readonly courses = new CoreLoader({
 *       fetch: ({ siteId, preSets }) => this.provider.getUserCourses(siteId, preSets),
 *       invalidate: (siteId) => this.provider.invalidateUserCourses(siteId),
 *       isEmpty: (courses) => !courses.length,
 *       errorMessage: 'core.courses.errorloadcourses',
 *     });
 *
 *     ngOnInit(): void {
 *       void this.courses.load();
 *     }
 *
 * An answer never replaces that of a later request, and nothing happens any more once the screen is closed.
 */
export class CoreLoader<T, Choices = unknown, Answer = T, Load extends CoreLoad<Choices> = CoreLoad<Choices>> {
  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  /**
   * For what the screen reads outside of `fetch`: a stored answer is given at once, and the loader loads again when the
   * site has a newer one.
   */
  get preSets(): CoreSiteWSPreSets {
    return { onNewer: this.onNewer, since: this.since };
  }

  /** What the user has chosen: see `choose`. */
  choices: Choices;
  value?: T;
  /** The first load has ended, with or without success. */
  loaded = false;
  /** Why there is nothing to show. */
  error?: unknown;
  /** Emits each value that the screen shows, for those around the screen. */
  readonly shown = new Subject<T>();

  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected destroyed = false;
  /** The last answer of the site, without the user's own work. */
  protected lastAnswer?: SiteAnswer<Answer>;

  private readonly onNewer = (): void => this.reloadSoon();
  /** When the user has opened the screen or come back to it, by `performance.now()`. */
  protected seenSince = 0;
  /** The same, or when the user has chosen something else since. */
  private since = 0;
  private readonly events = inject(CoreEventsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreLoader');
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly aging = new CoreAging((isNewHour) => {
    this.seenSince = this.since = performance.now();
    void this.reloadWhenSeen(isNewHour, this.preSets);
  });
  private hasValue = false;
  /** What was shown before the user chose something else. It comes back when the new choice can't be loaded. */
  private former?: Former<T, Choices, Answer>;
  /** The number of the latest request. */
  private lastRequest = 0;
  /** Answers to requests up to this number come too late. */
  private overtakenUpTo = 0;
  /**
   * Requests up to this number began before the screen changed its content. Their answers don't know of the change, so
   * the site is asked once more.
   */
  private outdatedUpTo = 0;
  /** The number of the latest run of `addOwnWork`. */
  private lastAddition = 0;
  private addingOwnWork?: Promise<void>;
  /** The offline work whose changes the loader follows: see `followedKey`. */
  private readonly followedWork = new Set<string>();
  /** The content shows work that the site has taken, but not yet given back in an answer. */
  private hasTakenWork = false;
  /** When the loader last asked the site for something newer, by `performance.now()`. */
  private lastAsked = 0;
  private refreshing?: Promise<void>;
  private hasTriedAgain = false;
  private newerTimer?: ReturnType<typeof setTimeout>;
  /** A change that came while the page was not on the screen. */
  private missedChange?: { askSite: boolean };

  constructor(options: CoreLoaderOptions<T, Choices, T, Load> & { addOwnWork?: undefined });
  constructor(options: CoreLoaderOptions<T, Choices, Answer, Load>);
  constructor(protected readonly options: CoreLoaderOptions<T, Choices, Answer, Load>) {
    this.choices = options.choices as Choices;
    const subscriptions = [
      // The content may be old when it was loaded without a connection.
      inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && this.loaded && void this.reload()),
      this.page?.changes.subscribe((isShown) => {
        const mayHaveChanged = !!options.reloadOnReturn && this.loaded;
        if (isShown && (mayHaveChanged || this.missedChange)) {
          void this.reload(mayHaveChanged);
        } else if (isShown) {
          this.aging.checkAge();
        }
      }),
    ];
    const { events } = this;
    const reloadStored = (): void => void (this.loaded && this.reloadWhenSeen(false, this.preSets));
    const observers = [
      // It may be old, too, when it was loaded after the session had ended, and the site may have refused parts of it.
      events.on(CoreEventsProvider.SESSION_RENEWED, () => this.lastRequest && void this.reload(), this.siteId),
      events.on(CoreEventsProvider.SITE_ANSWERS_AGAIN, () => this.reloadAfterSilence(), this.siteId),
      events.on(
        CoreOfflineEvents.CHANGED,
        (change) => this.isFollowed(change) && void this.addOwnWorkAgain(false, !change.isUnderWay),
        this.siteId,
      ),
      events.on(CoreOfflineEvents.SETTLED, (change) => this.isFollowed(change) && void this.reload(true), this.siteId),
      events.on(CoreEventsProvider.USERS_CHANGED, reloadStored, this.siteId),
      events.on(CoreEventsProvider.MY_COURSES_CHANGED, reloadStored, this.siteId),
      // The loaded records may hold texts in the application's language.
      events.on(CoreEventsProvider.LANGUAGE_CHANGED, reloadStored),
      // A plugin that has just come may show parts that nothing could show before. The delegates hear the same event,
      // so this waits for a moment.
      events.on(CoreEventsProvider.SITE_PLUGINS_LOADED, () => this.lastRequest && this.reloadSoon(), this.siteId),
      ...(options.reloadOn ?? []).map((name) =>
        events.on(name, () => this.lastRequest && void this.reload(), this.siteId),
      ),
    ];

    inject(DestroyRef).onDestroy(() => {
      this.destroyed = true;
      clearTimeout(this.newerTimer);
      subscriptions.forEach((subscription) => subscription?.unsubscribe());
      observers.forEach((observer) => observer.off());
    });
  }

  get isEmpty(): boolean {
    return this.hasValue && !!this.options.isEmpty?.(this.value!);
  }

  /** Whether the loader follows the user's offline work by itself. */
  get addsOwnWork(): boolean {
    return !!this.options.addOwnWork;
  }

  /** When the site was asked for the content, by `performance.now()`. */
  get askedAt(): number {
    return this.lastAnswer?.askedAt ?? Infinity;
  }

  get errorMessage(): string {
    return this.options.errorMessage;
  }

  /** Shows the stored content at once, however slow the site is, and a newer one as soon as it has come. */
  load(): Promise<void> {
    this.since = performance.now();
    this.seenSince ||= this.since;

    return this.request(this.preSets);
  }

  /**
   * Loads something else because the user searches, or wants another order, group or part. When that fails the user is
   * told, and the earlier content comes back with the earlier choice.
   */
  choose(choices: Partial<Choices>): Promise<void> {
    const { lastAnswer } = this;
    const former = this.hasValue ? { value: this.value!, choices: this.choices, lastAnswer } : this.former;
    this.choices = { ...this.choices, ...choices };

    return this.restart(former);
  }

  /** Forgets the content and all requests that are under way, and loads again. */
  restart(former?: Former<T, Choices, Answer>): Promise<void> {
    this.former = former;
    this.overtakenUpTo = this.lastRequest;
    this.outdatedUpTo = 0;
    this.hasValue = false;
    this.value = undefined;
    this.forgetAnswer();

    return this.tryAgain();
  }

  /** Loads again after an error. */
  tryAgain(): Promise<void> {
    this.loaded = false;
    this.error = undefined;
    this.hasTriedAgain = false;

    return this.load();
  }

  /**
   * Loads what the site has now, because the user has asked for it, and tells the user when that fails. A second call
   * waits for the first.
   *
   * @param refresher The control for pull-to-refresh.
   */
  async refresh(refresher?: { complete(): unknown } | null): Promise<void> {
    this.refreshing ??= this.invalidate()
      .then(() => this.request({}, true))
      .then(() => this.events.trigger(CoreEventsProvider.REFRESHED, {}, this.siteId))
      .finally(() => (this.refreshing = undefined));
    await this.refreshing;
    refresher?.complete();
  }

  /**
   * Loads again after a change that the user hasn't asked for, as soon as the page is on the screen. When that fails,
   * the content stays.
   *
   * @param askSite Others have made the change, so that stored answers still count as current: after a push message, or
   * when the site is asked from time to time.
   */
  reload(askSite = false): Promise<void> {
    return this.reloadWhenSeen(askSite, {});
  }

  private async reloadWhenSeen(askSite: boolean, preSets: CoreSiteWSPreSets): Promise<void> {
    if (this.isEdited) {
      return;
    }
    const all = askSite || !!this.missedChange?.askSite;
    if (this.page?.isShown === false) {
      this.missedChange = { askSite: all };

      return;
    }
    this.missedChange = undefined;
    this.lastAsked = performance.now();
    if (all) {
      await this.invalidate();
    }
    await this.request(preSets);
  }

  /**
   * Changes the site's last answer in place, once the change is stored or the site has it. Answers that are under way
   * don't know of it, so the site is asked again.
   *
   * @param change Gets the site's answer, without the user's own work.
   */
  changeAnswer(change: (answer: Answer) => void): void {
    if (this.hasValue && this.lastAnswer) {
      change(this.lastAnswer.value);
      this.overtakenUpTo = this.outdatedUpTo = this.lastRequest;
      void this.addOwnWorkAgain();
    }
  }

  private get isEdited(): boolean {
    return this.hasValue && !!this.options.isEdited?.();
  }

  protected prepareLoad(preSets: CoreSiteWSPreSets, _isUserWaiting: boolean): Load {
    const unchosen = preSets.since ? { ...preSets, since: this.seenSince } : preSets;

    return { siteId: this.siteId, choices: this.choices, preSets, unchosen } as Load;
  }

  protected showValue(value: T): void {
    this.value = value;
    this.aging.setTimes(this.options.changesAt?.(value) ?? []);
    this.options.onShown?.(value);
    this.shown.next(value);
  }

  /** Whether the answer no longer fits what the screen shows by now, and has to be asked for again. */
  protected isOutdated(_answer: Answer, _load: Load, _isUserWaiting: boolean): boolean {
    return false;
  }

  /** @param isUserWaiting The user has asked for it, and waits. */
  private async request(preSets: CoreSiteWSPreSets, isUserWaiting = false): Promise<void> {
    const request = ++this.lastRequest;
    this.aging.markAsRead();
    let askedAt = performance.now();
    const onStored = (isCurrent: boolean, storedAnswerAskedAt: number): void => {
      if (!isCurrent) {
        askedAt = Math.min(askedAt, storedAnswerAskedAt);
      }
    };
    let isAccepted = false;
    const load = this.prepareLoad({ ...preSets, onStored }, isUserWaiting);
    try {
      const value = await this.options.fetch(load);
      if (this.destroyed || (!isUserWaiting && this.isEdited)) {
        return;
      }
      if (request > this.overtakenUpTo && !this.isOutdated(value, load, isUserWaiting)) {
        this.overtakenUpTo = request;
        isAccepted = true;
        await this.showAnswer({ value, askedAt }, isUserWaiting);
      } else if (request > this.overtakenUpTo || request === this.outdatedUpTo) {
        await this.request({}, isUserWaiting);
      }
    } catch (error) {
      if (!this.destroyed && (isAccepted || request > this.overtakenUpTo || request === this.outdatedUpTo)) {
        const { lastAnswer } = this;
        this.handleFailure(error, request, isUserWaiting);
        // The user may save something later, which can then be shown with the last answer.
        this.lastAnswer = isAccepted ? lastAnswer : this.lastAnswer;
      }
    }
  }

  /** Shows an answer of the site, with the user's own work. */
  protected showAnswer(answer: SiteAnswer<Answer>, isUserWaiting = false): Promise<void> | void {
    this.lastAnswer = answer;
    const { addOwnWork } = this.options;
    if (!addOwnWork) {
      return this.showAsLoaded(answer.value as unknown as T);
    }

    return (this.addingOwnWork = this.putInOwnWork(isUserWaiting, true));
  }

  private showAsLoaded(value: T): void {
    this.showValue(value);
    this.hasValue = true;
    this.former = undefined;
    this.error = undefined;
    this.loaded = true;
  }

  /** @param mayAskSite Whether to ask the site again for what it has taken. */
  private async putInOwnWork(isUserWaiting: boolean, mayAskSite: boolean): Promise<void> {
    const { choices, siteId } = this;
    const { value: answer, askedAt } = this.lastAnswer!;
    const addition = ++this.lastAddition;
    let newest = 0;
    const value = await this.options.addOwnWork!(answer, {
      siteId,
      choices,
      getItems: async (offline, syncId) => {
        this.followedWork.add(followedKey(offline.component, syncId));
        const items = await offline.getItems(syncId, siteId, askedAt);
        newest = Math.max(newest, ...items.map(({ takenAt = 0 }) => takenAt));

        return items;
      },
    });
    if (addition !== this.lastAddition) {
      // The work has changed meanwhile, so a later run shows it. Callers wait for that one.
      return this.addingOwnWork;
    }
    if (this.destroyed || (!isUserWaiting && this.isEdited)) {
      return;
    }
    this.showAsLoaded(value);
    this.hasTakenWork = newest > 0;
    if (mayAskSite && newest > this.lastAsked) {
      void this.reload();
    }
  }

  /** Shows the stored work after the user has saved, even where `isEdited` would keep the content as it is. */
  showOwnWork(): Promise<void> {
    return this.addOwnWorkAgain(true);
  }

  private async addOwnWorkAgain(isUserWaiting = false, mayAskSite = true): Promise<void> {
    if (this.lastAnswer && this.options.addOwnWork && (isUserWaiting || !this.isEdited)) {
      await (this.addingOwnWork = this.putInOwnWork(isUserWaiting, mayAskSite).catch((error) =>
        this.logger.warn('Own work could not be read', error),
      ));
    }
  }

  private forgetAnswer(): void {
    this.lastAnswer = undefined;
    this.addingOwnWork = undefined;
    this.lastAddition++;
  }

  private isFollowed({ component, syncId }: CoreOfflineChange): boolean {
    const { followedWork } = this;

    // In another tab of the browser anything may have been changed.
    return component
      ? followedWork.has(followedKey(component, syncId)) || followedWork.has(followedKey(component))
      : this.loaded;
  }

  private handleFailure(error: unknown, request: number, isUserWaiting: boolean): void {
    this.logger.warn('The screen could not be loaded', error);
    const { former } = this;
    if (this.hasValue && (!isRefusal(error) || this.isEdited || this.options.hasUnsaved?.())) {
      if (isUserWaiting) {
        this.showError(error);
      }
    } else if (former && request === this.lastRequest) {
      this.choices = former.choices;
      this.lastAnswer = former.lastAnswer;
      this.showValue(former.value);
      this.hasValue = this.loaded = true;
      this.former = undefined;
      this.showError(error);
    } else if (this.hasValue || request === this.lastRequest) {
      // When the site refuses the content now, the screen must not go on showing it.
      this.value = undefined;
      this.hasValue = false;
      this.forgetAnswer();
      this.error = error ?? true;
      this.loaded = true;
    }
  }

  protected showError(error: unknown): void {
    this.domUtils.showErrorModalDefault(error, this.options.errorMessage, true);
  }

  protected async invalidate(): Promise<void> {
    try {
      await this.options.invalidate?.(this.siteId);
    } catch (error) {
      this.logger.warn('What is stored could not be marked stale', error);
    }
  }

  /**
   * The site answers again after a silence. A failed load is repeated once only, because this very request may be what
   * takes the site too long.
   */
  private reloadAfterSilence(): void {
    if (this.hasTakenWork) {
      void this.reload();
    } else if (this.error instanceof CoreNetworkError && this.error.isSilence && !this.hasTriedAgain) {
      this.hasTriedAgain = true;
      void this.reload();
    }
  }

  private reloadSoon(): void {
    clearTimeout(this.newerTimer);
    this.newerTimer = setTimeout(
      () => this.destroyed || void this.reloadWhenSeen(false, { since: this.since }),
      NEWER_DELAY,
    );
  }
}

function followedKey(component: string, syncId?: number | string): string {
  return `${component} ${syncId === undefined ? '' : JSON.stringify(syncId)}`;
}

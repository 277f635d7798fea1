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
import { CoreOfflineTaken } from '../offline/taken';
import { CoreSitesProvider } from '../sites';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreAging } from './aging';

/** What `fetch` hands on to the providers that it asks. */
export interface CoreLoad<By = unknown> {
  /** The account that the screen was opened with. */
  siteId: string;
  /** What the user has chosen: see `choose`. */
  by: By;
  /** For every read: they bring what is stored at once, and tell when the site has something newer. */
  preSets: CoreSiteWSPreSets;
}

/** What `join` gets beside the site's answer. */
export interface CoreJoin<By = unknown> {
  siteId: string;
  by: By;
  /**
   * What the device holds of the user's work under one id, or all of it: what waits or was refused, and what the site has
   * taken (`isTaken`) since it was asked for this answer. From then on the screen follows that work.
   */
  own<Work extends object, Id extends number | string>(
    offline: CoreOwnWork<Work, Id>,
    syncId?: NoInfer<Id>,
  ): Promise<CoreOfflineItem<Work>[]>;
}

/** A `CoreOfflineBaseProvider`. */
interface CoreOwnWork<Work extends object, Id extends number | string> {
  readonly component: string;
  getItems(syncId?: Id, siteId?: string, since?: number): Promise<CoreOfflineItem<Work>[]>;
}

export interface CoreLoaderOptions<T, By = unknown, Answer = T, Load extends CoreLoad<By> = CoreLoad<By>> {
  /** The order, the group or the search at first, which `choose` changes. */
  by?: By;
  /**
   * Reads all that the site has to say. It changes nothing on the screen, since its answer may have been overtaken.
   */
  fetch(load: Load): Promise<Answer>;
  /**
   * Puts the user's own work into the site's answer, without asking the site and without changing the answer. It runs
   * again whenever that work changes, so what was just saved is seen at once, however slow the site is.
   */
  join?(answer: Answer, join: CoreJoin<By>): Promise<T>;
  /** Marks stale what `fetch` reads. */
  invalidate?(siteId: string): Promise<unknown>;
  /**
   * Times of the site, in seconds, at which something else may be shown, such as when an activity opens or closes: it is
   * asked again then.
   */
  changesAt?(value: T): (number | null | undefined)[];
  /** Called with each answer that the screen is to show, for what follows from it. */
  show?(value: T): void;
  isEmpty?(value: T): boolean;
  /** Events of the account after which something else may be shown. */
  reloadOn?: CoreSiteEvent<any>[];
  /** What the user does on other pages changes what is shown: the site is asked again when this page comes back. */
  reloadOnReturn?: boolean;
  /** The user has begun to change what is shown. It then stays as it is until the user asks for something newer. */
  isEdited?(): boolean;
  /** Translation key of the failure, for an error without words of its own. */
  errorMessage: string;
}

interface Answered<Answer> {
  value: Answer;
  /** When the site was asked for it, on the device's running clock: it may not know of what was sent later. */
  asked: number;
}

interface Former<T, By, Answer> {
  value: T;
  by: By;
  answered?: Answered<Answer>;
}

/** Several answers may be newer at once; the screen follows once. In milliseconds. */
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
export class CoreLoader<T, By = unknown, Answer = T, Load extends CoreLoad<By> = CoreLoad<By>> {
  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  /** For what the screen reads later, beside `fetch`: what is stored comes at once, and the loader follows what is newer. */
  readonly preSets: CoreSiteWSPreSets = { onNewer: () => this.followNewer() };

  /** What the user has chosen. */
  by: By;
  value?: T;
  /** The first load has ended, well or not. */
  loaded = false;
  /** Why there is nothing to show. */
  error?: unknown;
  /** Brings each answer that the screen shows to those around the screen. */
  readonly shown = new Subject<T>();

  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected destroyed = false;
  /** What the site has said last. */
  protected answered?: Answered<Answer>;

  private readonly events = inject(CoreEventsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreLoader');
  private readonly page = inject(CorePageVisibility, { optional: true });
  private readonly aging = new CoreAging((isNewHour) => void this.follow(isNewHour, this.preSets));
  private hasValue = false;
  /** What was shown before the user has chosen something else, until that has come. */
  private former?: Former<T, By, Answer>;
  /** Requests are numbered. */
  private lastRequest = 0;
  /** Answers to requests up to this one come too late. */
  private overtaken = 0;
  /** The last request before a change on the screen, which its answer can't know of. */
  private outdated = 0;
  /** Joins are numbered, too. */
  private lastJoin = 0;
  private joining?: Promise<void>;
  /** Whose changes the screen follows: see `followedKey`. */
  private readonly followed = new Set<string>();
  /** The site has taken some of what is shown, and hasn't been heard since. */
  private hasTaken = false;
  /** When the site was last asked for what is newer than what is stored. */
  private lastAsked = 0;
  private refreshing?: Promise<void>;
  private hasTriedAgain = false;
  private newerTimer?: ReturnType<typeof setTimeout>;
  /** What has changed while the page was not on the screen. */
  private waiting?: { askSite: boolean };

  constructor(options: CoreLoaderOptions<T, By, T, Load> & { join?: undefined });
  constructor(options: CoreLoaderOptions<T, By, Answer, Load>);
  constructor(protected readonly options: CoreLoaderOptions<T, By, Answer, Load>) {
    this.by = options.by as By;
    const subscriptions = [
      // What was shown without a connection may be old by now.
      inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && this.loaded && void this.reload()),
      this.page?.changes.subscribe((isShown) => {
        const mayHaveChanged = !!options.reloadOnReturn && this.loaded;
        if (isShown && (mayHaveChanged || this.waiting)) {
          void this.reload(mayHaveChanged);
        } else if (isShown) {
          this.aging.comeBack();
        }
      }),
    ];
    const { events } = this;
    const followStored = (): void => void (this.loaded && this.follow(false, this.preSets));
    const observers = [
      // So may be what was shown without a session, and parts of it may have been refused.
      events.on(CoreEventsProvider.SESSION_RENEWED, () => this.loaded && void this.reload(), this.siteId),
      events.on(CoreEventsProvider.SITE_ANSWERS_AGAIN, () => this.tryBehindSilence(), this.siteId),
      events.on(CoreOfflineTaken.CHANGED, (change) => this.isFollowed(change) && void this.joinAgain(), this.siteId),
      events.on(CoreOfflineTaken.SENT, (change) => this.isFollowed(change) && void this.reload(true), this.siteId),
      events.on(CoreEventsProvider.USERS_CHANGED, followStored, this.siteId),
      events.on(CoreEventsProvider.MY_COURSES_CHANGED, followStored, this.siteId),
      // Texts of the application stand among what was read.
      events.on(CoreEventsProvider.LANGUAGE_CHANGED, followStored),
      // Some of what is shown may have had nobody to show it. The registries hear of the same event.
      events.on(CoreEventsProvider.SITE_PLUGINS_LOADED, () => this.lastRequest && this.followNewer(), this.siteId),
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

  /** It follows the user's own work by itself. */
  get joins(): boolean {
    return !!this.options.join;
  }

  /** When the site was asked for what is shown, on the device's running clock. */
  get asked(): number {
    return this.answered?.asked ?? Infinity;
  }

  get errorMessage(): string {
    return this.options.errorMessage;
  }

  /** Shows what is stored at once, however slow the site is, and what is newer as soon as it has come. */
  load(): Promise<void> {
    return this.request(this.preSets);
  }

  /**
   * The user searches, or wants another order, group or part. When that can't be read the user is told, and what was
   * shown comes back, with what was chosen then.
   */
  choose(by: Partial<By>): Promise<void> {
    const { answered } = this;
    const former = this.hasValue ? { value: this.value!, by: this.by, answered } : this.former;
    this.by = { ...this.by, ...by };

    return this.restart(former);
  }

  /** Begins anew for something else: what is shown goes, and so does what was on its way. */
  restart(former?: Former<T, By, Answer>): Promise<void> {
    this.former = former;
    this.overtaken = this.lastRequest;
    this.outdated = 0;
    this.hasValue = false;
    this.value = undefined;
    this.forgetAnswer();

    return this.tryAgain();
  }

  /** After an error. */
  tryAgain(): Promise<void> {
    this.loaded = false;
    this.error = undefined;
    this.hasTriedAgain = false;

    return this.load();
  }

  /**
   * The user wants what the site has now, and is told when that fails. A second call waits for the first.
   *
   * @param refresher Of pull-to-refresh.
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
   * Follows a change that the user has not asked for, as soon as the page is on the screen. When that fails, what is
   * shown stays.
   *
   * @param askSite Others have made the change, and what is stored still counts as current: after a push message, or
   * when asking the site from time to time.
   */
  reload(askSite = false): Promise<void> {
    return this.follow(askSite, {});
  }

  private async follow(askSite: boolean, preSets: CoreSiteWSPreSets): Promise<void> {
    if (this.isEdited) {
      return;
    }
    const all = askSite || !!this.waiting?.askSite;
    if (this.page?.isShown === false) {
      this.waiting = { askSite: all };

      return;
    }
    this.waiting = undefined;
    this.lastAsked = performance.now();
    if (all) {
      await this.invalidate();
    }
    await this.request(preSets);
  }

  /**
   * Changes what is shown, in place, once the change is stored or the site has it. Answers that are on their way know
   * nothing of it and are asked for again.
   *
   * @param change Gets what the site has said. Where that is what the screen shows, it changes there and then.
   */
  change(change: (answer: Answer) => void): void {
    if (this.hasValue && this.answered) {
      change(this.answered.value);
      this.overtaken = this.outdated = this.lastRequest;
      void this.joinAgain();
    }
  }

  private get isEdited(): boolean {
    return this.hasValue && !!this.options.isEdited?.();
  }

  protected describe(preSets: CoreSiteWSPreSets, _isAsked: boolean): Load {
    return { siteId: this.siteId, by: this.by, preSets } as Load;
  }

  protected take(value: T): void {
    this.value = value;
    this.aging.await(this.options.changesAt?.(value) ?? []);
    this.options.show?.(value);
    this.shown.next(value);
  }

  /** Whether an answer has to be asked for again, because the screen has moved on since. */
  protected isOutdated(_answer: Answer, _load: Load, _isAsked: boolean): boolean {
    return false;
  }

  /** @param isAsked The user waits for the answer. */
  private async request(preSets: CoreSiteWSPreSets, isAsked = false): Promise<void> {
    const request = ++this.lastRequest;
    this.aging.renew();
    let asked = performance.now();
    const onStored = (isCurrent: boolean, then: number): void => {
      if (!isCurrent) {
        asked = Math.min(asked, then);
      }
    };
    let isAccepted = false;
    const load = this.describe({ ...preSets, onStored }, isAsked);
    try {
      const value = await this.options.fetch(load);
      if (this.destroyed || (!isAsked && this.isEdited)) {
        return;
      }
      if (request > this.overtaken && !this.isOutdated(value, load, isAsked)) {
        this.overtaken = request;
        isAccepted = true;
        await this.accept({ value, asked }, isAsked);
      } else if (request > this.overtaken || request === this.outdated) {
        await this.request({}, isAsked);
      }
    } catch (error) {
      if (!this.destroyed && (isAccepted || request > this.overtaken || request === this.outdated)) {
        const { answered } = this;
        this.fail(error, request, isAsked);
        // Own work that comes later may be enough to show.
        this.answered = isAccepted ? answered : this.answered;
      }
    }
  }

  /** Shows what the site has said, with the user's own work. */
  protected accept(answered: Answered<Answer>, isAsked = false): Promise<void> | void {
    this.answered = answered;
    const { join } = this.options;
    if (!join) {
      return this.settle(answered.value as unknown as T);
    }

    return (this.joining = this.join(isAsked));
  }

  private settle(value: T): void {
    this.take(value);
    this.hasValue = true;
    this.former = undefined;
    this.error = undefined;
    this.loaded = true;
  }

  private async join(isAsked: boolean): Promise<void> {
    const { by, siteId } = this;
    const { value: answer, asked } = this.answered!;
    const join = ++this.lastJoin;
    let newest = 0;
    const value = await this.options.join!(answer, {
      siteId,
      by,
      own: async (offline, syncId) => {
        this.followed.add(followedKey(offline.component, syncId));
        const items = await offline.getItems(syncId, siteId, asked);
        newest = Math.max(newest, ...items.map(({ takenAt = 0 }) => takenAt));

        return items;
      },
    });
    if (join !== this.lastJoin) {
      // Something has changed meanwhile. Whoever waits for this gets that.
      return this.joining;
    }
    if (this.destroyed || (!isAsked && this.isEdited)) {
      return;
    }
    this.settle(value);
    this.hasTaken = newest > 0;
    if (newest > this.lastAsked) {
      void this.reload();
    }
  }

  /** After the user has saved what is shown: from now on it shows what counts, whatever stands there. */
  showOwn(): Promise<void> {
    return this.joinAgain(true);
  }

  private async joinAgain(isAsked = false): Promise<void> {
    if (this.answered && this.options.join && (isAsked || !this.isEdited)) {
      await (this.joining = this.join(isAsked).catch((error) => this.logger.warn('Own work could not be read', error)));
    }
  }

  private forgetAnswer(): void {
    this.answered = undefined;
    this.joining = undefined;
    this.lastJoin++;
  }

  private isFollowed({ component, syncId }: CoreOfflineChange): boolean {
    return this.followed.has(followedKey(component, syncId)) || this.followed.has(followedKey(component));
  }

  private fail(error: unknown, request: number, isAsked: boolean): void {
    this.logger.warn('The screen could not be loaded', error);
    const { former } = this;
    if (this.hasValue && (!isRefusal(error) || this.isEdited)) {
      if (isAsked) {
        this.tell(error);
      }
    } else if (former && request === this.lastRequest) {
      this.by = former.by;
      this.answered = former.answered;
      this.take(former.value);
      this.hasValue = this.loaded = true;
      this.former = undefined;
      this.tell(error);
    } else if (this.hasValue || request === this.lastRequest) {
      // What the site no longer shows to the user goes from the screen too.
      this.value = undefined;
      this.hasValue = false;
      this.forgetAnswer();
      this.error = error ?? true;
      this.loaded = true;
    }
  }

  protected tell(error: unknown): void {
    this.domUtils.showErrorModalDefault(error, this.options.errorMessage, true);
  }

  protected async invalidate(): Promise<void> {
    try {
      await this.options.invalidate?.(this.siteId);
    } catch (error) {
      this.logger.warn('What is stored could not be marked stale', error);
    }
  }

  /** Once: it may be this very request that takes the site too long, and nothing else. */
  private tryBehindSilence(): void {
    if (this.hasTaken) {
      void this.reload();
    } else if (this.error instanceof CoreNetworkError && this.error.isSilence && !this.hasTriedAgain) {
      this.hasTriedAgain = true;
      void this.reload();
    }
  }

  private followNewer(): void {
    clearTimeout(this.newerTimer);
    this.newerTimer = setTimeout(() => this.destroyed || void this.reload(), NEWER_DELAY);
  }
}

function followedKey(component: string, syncId?: number | string): string {
  return `${component} ${syncId === undefined ? '' : JSON.stringify(syncId)}`;
}

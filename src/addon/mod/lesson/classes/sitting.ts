import { DestroyRef, inject } from '@angular/core';

import { CoreNetworkError, isRefusal } from '@classes/errors';
import { CoreAppProvider } from '@providers/app';
import type { CoreOfflineItem } from '@providers/offline/item';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModLessonProvider, PATIENCE } from '../providers/lesson';
import { AddonModLessonMemoryProvider } from '../providers/memory';
import { type AddonModLessonWork, AddonModLessonOfflineProvider } from '../providers/offline';
import type {
  AddonModLessonAccess,
  AddonModLessonFinish,
  AddonModLessonGiven,
  AddonModLessonHead,
  AddonModLessonMenuPage,
  AddonModLessonPlace,
  AddonModLessonRetakeRecord,
  AddonModLessonReviewPage,
  AddonModLessonStart,
  AddonModLessonStep,
} from '../server';
import { findEnd } from './access';
import { isAnswered } from './judge';
import { AddonModLessonRetake } from './retake';

/** How long a silent site is left alone before it is asked again, in milliseconds. */
const PAUSE = 5000;
/** How long somebody looks at an empty page before they hear that the site doesn't answer, in milliseconds. */
const LONGEST_OPENING = 30000;

/**
 * What happens between an attempt on the screen and the site. Everything that the user does is stored first, then sent.
 * When the site doesn't answer, the device judges it by what was downloaded; without that the lesson waits.
 */
export class AddonModLessonSitting {
  place!: AddonModLessonPlace;
  /** The site hasn't seen the last step. */
  isOffline = false;
  /** The site has to answer before the lesson goes on. */
  isWaiting = false;

  private readonly app = inject(CoreAppProvider);
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly memory = inject(AddonModLessonMemoryProvider);
  private readonly offline = inject(AddonModLessonOfflineProvider);
  private readonly queue = inject(CoreOfflineQueue);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly siteId = this.site.getId();
  private readonly translate = inject(CoreTranslateProvider);

  private readonly start: AddonModLessonStart;
  private steps: AddonModLessonStep[] = [];
  private finish?: AddonModLessonFinish;
  /** The attempt as the device judges it, once it has to. */
  private retake?: AddonModLessonRetake;
  /** The device knows all that was done in the attempt, so it can go on with it alone. */
  private isComplete = true;
  private isClosed = false;

  constructor(
    public access: AddonModLessonAccess,
    /** The attempt that goes on; without it a new one begins. */
    private readonly head?: AddonModLessonHead,
  ) {
    const { id, version, timestart } = head ?? {
      id: crypto.randomUUID(),
      version: access.lesson.version,
      timestart: Math.floor(this.site.now() / 1000),
    };
    this.start = { id, version, timestart };
    inject(DestroyRef).onDestroy(() => {
      this.isClosed = true;
      if (!this.place && !head) {
        // Nobody has seen it begin, so its time must not run.
        void this.getWaiting().then((item) => item && this.offline.remove(item));
      }
    });
  }

  get retakeId(): string {
    return this.start.id;
  }

  /** How long a form waits for the site. Nobody waits for one that is silent. */
  get patience(): number {
    return this.app.isOnline() && !this.site.isSilent ? PATIENCE : 0;
  }

  /** Begins the attempt, or finds the place where it goes on. */
  async open(): Promise<AddonModLessonPlace> {
    let timer: ReturnType<typeof setTimeout>;
    const tooLong = new Promise<never>((_, reject) => {
      timer = setTimeout(() => this.isClosed || reject(this.unreachable()), LONGEST_OPENING);
    });

    return Promise.race([this.findPlace(), tooLong]).finally(() => clearTimeout(timer));
  }

  /** Finds the place where an attempt is by now that this device or another has begun. */
  async goOn(): Promise<AddonModLessonPlace> {
    this.retake = undefined;
    await this.deliver();
    const left = (await this.getWaiting())?.work;
    const { known, isStored } = await this.getKnown(left);
    const before = known?.steps.slice(0, left?.from) ?? [];
    // Another device may have gone on since this one has read the attempt.
    this.isComplete = left ? before.length === left.from : !!known && known.steps.length >= (this.head?.count ?? 0);
    this.steps = [...before, ...(left?.steps ?? [])];
    this.finish = left?.finish ?? known?.retake.finish;
    if (!left) {
      await this.offline.spareNewer(`${this.start.id}:${this.steps.length}`, this.siteId);
    }
    // Its time doesn't run again when the device's clock was set back.
    this.site.clock.ensureNotBefore(this.steps.at(-1)?.time ?? this.start.timestart * 1000);

    return this.settle(isStored || left ? undefined : known);
  }

  /** Whether the attempt has gone on, or ended, on another page. What the site has taken since is on the device, too. */
  async isOvertaken(): Promise<boolean> {
    const items = await this.offline.getItems(this.access.lesson.id, this.siteId, 0);

    return items.some(
      ({ work: { retake, from, steps, finish }, isRefused }) =>
        !isRefused && retake.id === this.start.id && (!!finish || from + steps.length > this.steps.length),
    );
  }

  /** What the user does: stored first, then sent. */
  async turn(
    given?: AddonModLessonGiven & { pageid: number },
    finish?: AddonModLessonFinish,
  ): Promise<AddonModLessonPlace> {
    return this.settle(await this.send(await this.keep(given, finish)));
  }

  /**
   * Ends the attempt, with what stands on the screen. An answer that is none, such as an editor that was emptied again,
   * would be refused, and the whole attempt with it.
   */
  async end(finish: AddonModLessonFinish, given?: AddonModLessonGiven & { pageid: number }): Promise<void> {
    const { page } = this.place;
    await this.keep(given && page && isAnswered(page, given) ? given : undefined, finish);
  }

  /** Stores what the user does. From now on nothing can undo it. */
  async keep(
    given?: AddonModLessonGiven & { pageid: number },
    finish?: AddonModLessonFinish,
  ): Promise<CoreOfflineItem<AddonModLessonWork>> {
    const { lesson } = this.access;
    const step = given && { ...given, time: this.timeOfStep() };
    if (step) {
      this.retake?.take(step);
    }
    const work = {
      lessonid: lesson.id,
      cmid: lesson.coursemodule,
      name: lesson.name,
      retake: this.start,
      from: this.steps.length,
      steps: step ? [step] : [],
      finish,
    };
    const item = await this.offline.keep(work, {}, this.siteId).catch((error) => {
      // It is made anew from what is stored.
      this.retake = undefined;
      throw error;
    });
    if (step) {
      this.steps.push(step);
    }
    if (finish) {
      this.finish = finish;
      this.retake?.finish(finish);
    }

    return item;
  }

  /** @param answer Of the site, if it has answered in time. */
  async settle(answer?: AddonModLessonPlace): Promise<AddonModLessonPlace> {
    const judged = answer ? undefined : await this.judge();
    this.isOffline = !!judged;
    this.place = answer ?? judged ?? (await this.waitForSite());
    if (this.isOffline && this.place.end) {
      await this.remember('waits');
    }

    return this.place;
  }

  /** The user has read what became of the last answer, and goes on. */
  async remember(ending: 'waits' | '' = ''): Promise<void> {
    const { access, start, steps, siteId } = this;
    await this.memory.set({ lessonid: access.lesson.id, retakeid: start.id, seen: steps.length, ending }, siteId);
  }

  /** Whether the user was told what became of the last answer: its reply may have been lost. */
  async hasSeenResult(): Promise<boolean> {
    const memory = await this.memory.get(this.access.lesson.id, this.siteId);

    return memory?.retakeid !== this.start.id || memory.seen >= this.place.retake.count;
  }

  /** The pages among which the user may choose. */
  async getMenu(): Promise<AddonModLessonMenuPage[]> {
    const { access, start, siteId } = this;
    try {
      return await this.lessons.getMenu(access.lesson.id, start.id, siteId);
    } catch (error) {
      await this.judge();
      if (!this.retake) {
        throw error;
      }

      return [...this.retake.contents.pages];
    }
  }

  /** Nothing was done in the attempt, and nothing can be: it doesn't count. */
  async discard(): Promise<void> {
    const waiting = await this.getWaiting();
    if (!waiting || !(await this.offline.remove(waiting))) {
      const { id: lessonid, coursemodule: cmid, name } = this.access.lesson;
      const work = { lessonid, cmid, name, retake: this.start, from: 0, steps: [], isDiscarded: true };
      await this.queue.sendItem(await this.offline.keep(work, {}, this.siteId), this.patience);
    }
  }

  /** Asks the site whether there is more time than was known, and goes on with that. */
  async hasMoreTime(): Promise<boolean> {
    const access = await this.lessons.getAccessAtEnd(this.access.lesson.id, this.siteId);
    const end = access && findEnd(access, this.start, this.site.now() / 1000);
    if (end === undefined) {
      return false;
    }
    this.access = access!;
    this.place.retake.endtime = end;
    // It was judged by the old end.
    this.retake = undefined;

    return true;
  }

  /** Sends what waits. */
  async deliver(): Promise<AddonModLessonPlace | undefined> {
    const waiting = await this.getWaiting();

    return waiting && this.send(waiting);
  }

  /** A page of the finished attempt, as it was answered. It changes nothing. */
  async getReviewPage(pageId: number): Promise<AddonModLessonReviewPage> {
    const { lesson } = this.access;
    const judged = this.patience && !(await this.getWaiting()) ? undefined : await this.judge();

    return (
      (judged && this.retake!.getReviewPage(pageId)) ??
      this.lessons.getReviewPage(lesson.id, this.start.id, pageId, this.siteId)
    );
  }

  private async findPlace(): Promise<AddonModLessonPlace> {
    const { lesson } = this.access;
    if (!this.patience) {
      const version = await this.lessons.findVersion(lesson.id, this.head?.version, this.siteId);
      if (!version && !this.app.isOnline()) {
        throw this.unreachable();
      }
      // A site that only takes long can still begin it.
      this.start.version = version ?? this.start.version;
    }
    if (!this.head) {
      await this.memory.set({ lessonid: lesson.id, retakeid: this.start.id, seen: 0, ending: '' }, this.siteId);

      return this.settle(await this.send(await this.keep()));
    }

    return this.goOn();
  }

  private unreachable(): CoreNetworkError {
    const reason = this.app.isOnline() ? 'core.serverslow' : 'addon.mod_lesson.needsconnection';

    return new CoreNetworkError(this.translate.instant(reason));
  }

  /** What the site has of the attempt; nothing when it can't be reached and nothing is stored. */
  private async getKnown(
    left?: AddonModLessonWork,
  ): Promise<{ known?: AddonModLessonRetakeRecord; isStored: boolean }> {
    let isStored = false;
    if (left && !left.from) {
      return { isStored };
    }
    try {
      const known = await this.lessons.getRetake(this.access.lesson.id, this.start.id, this.siteId, {
        getFromCache: !this.patience,
        lastKnown: !this.patience,
        timeout: PATIENCE,
        onStored: () => (isStored = true),
      });

      return { known, isStored };
    } catch (error) {
      if (isRefusal(error)) {
        throw error;
      }

      return { isStored };
    }
  }

  /** The attempt as far as it is known on the device; nothing when the lesson was not downloaded. */
  private async judge(): Promise<AddonModLessonPlace | undefined> {
    const { access, start, steps, finish, head } = this;
    if (!this.retake && this.isComplete) {
      const contents = await this.lessons.getContents(access, start.version, this.siteId);
      this.retake = contents && new AddonModLessonRetake(contents, start, access.canmanage, steps, finish);
    }

    return this.retake?.getPlace(this.site.now(), head?.number ?? access.retakes.length + 1);
  }

  /** @returns The site's answer; nothing when that takes long. Rejects when the site refuses the attempt. */
  private send(item: CoreOfflineItem): Promise<AddonModLessonPlace | undefined> {
    return this.queue.sendItem(item, this.patience);
  }

  /** Without the pages only the site knows how the lesson goes on. */
  private async waitForSite(): Promise<AddonModLessonPlace> {
    this.isWaiting = true;
    try {
      while (!this.isClosed) {
        if (!this.place && !this.app.isOnline()) {
          throw this.unreachable();
        }
        const waiting = await this.getWaiting();
        const place = waiting ? await this.queue.sendItem(waiting) : await this.readAgain();
        if (place) {
          return place;
        }
        // It may answer everything but that.
        await this.lessons.fetchPages(this.access.lesson.id, this.siteId);
        const judged = await this.judge();
        if (judged) {
          this.isOffline = true;

          return judged;
        }
        await new Promise((resolve) => setTimeout(resolve, PAUSE));
      }

      return await new Promise(() => undefined);
    } finally {
      this.isWaiting = false;
    }
  }

  /** The next step follows what the site has by now, whichever device it comes from. */
  private async readAgain(): Promise<AddonModLessonRetakeRecord | undefined> {
    try {
      const preSets = { getFromCache: false, emergencyCache: false };
      const known = await this.lessons.getRetake(this.access.lesson.id, this.start.id, this.siteId, preSets);
      this.steps = known.steps;
      this.finish = known.retake.finish;
      this.isComplete = true;

      return known;
    } catch (error) {
      if (isRefusal(error)) {
        throw error;
      }

      return undefined;
    }
  }

  /** What of the attempt is not on the site yet. */
  getWaiting(): Promise<CoreOfflineItem<AddonModLessonWork> | undefined> {
    return this.offline.getWaiting(this.access.lesson.id, this.start.id, this.siteId);
  }

  /** What stands on the screen when the time runs out was written in time. */
  private timeOfStep(): number {
    const end = this.place?.retake.endtime ?? 0;
    const now = this.site.now();

    return Math.round(end ? Math.min(now, end * 1000) : now);
  }
}

import { Injectable, inject } from '@angular/core';

import { CoreError, CoreNetworkError, canSendLater, needsUser } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';

import { CoreAppProvider } from '../app';
import { CoreCronDelegate } from '../cron';
import { CoreEventsProvider } from '../events';
import { CoreLoggerProvider } from '../logger';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { isTyping, untilNobodyTypes } from '../utils/typing';
import { CoreOfflineEvents } from './events';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineFiles } from './files';
import {
  type CoreOfflineChange,
  type CoreOfflineItem,
  type CoreOfflineNewWork,
  type CoreOfflineProblem,
  isWaiting,
  parse,
  toItem,
} from './item';
import { CoreOfflineRetries } from './retries';
import type { OfflinePlace, OfflineRows } from './rows';
import { CoreOfflineSender, type Outcome, type Sent, holdsUpOthers } from './sender';
import { CoreOfflineStore } from './store';
import type { CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';
import { OfflineTurn } from './turn';

export type * from './item';

/** How long a user has to wait for the site's answer, in milliseconds. The work is stored by then. */
export const PATIENCE = 2000;
/** How many groups are sent at once in the background. Browsers make six calls to a site at once, and the user needs some. */
const MOST_GROUPS = 4;
const FIRST: OfflinePlace = { turn: 0, id: 0 };

/**
 * Decides when the offline work of all features goes out. Features use it through their `CoreOfflineBaseProvider` and
 * `CoreSyncBaseProvider`.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineQueue {
  static readonly CHANGED = CoreOfflineEvents.CHANGED;
  static readonly SETTLED = CoreOfflineEvents.SETTLED;
  /** Triggered like `SETTLED`, but only for work that was sent in the background. Screens have to load again then. */
  static readonly SYNCED = 'offline_work_synced' as CoreSiteEvent<CoreOfflineChange>;

  private readonly app = inject(CoreAppProvider);
  private readonly cron = inject(CoreCronDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly features = inject(CoreOfflineFeatures);
  private readonly files = inject(CoreOfflineFiles);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineQueue');
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly retries = inject(CoreOfflineRetries);
  private readonly sender = inject(CoreOfflineSender);
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);

  private readonly held = new Map<string, number>();
  private readonly running = new Map<string, Promise<boolean>>();
  /** The user will be told about refusals once nobody types any more. */
  private willTell = false;
  /** Those of the groups that are being sent, by the same keys. */
  private readonly turns = new Map<string, OfflineTurn>();
  /** The accounts whose users have to do something first, such as sign in again. */
  private readonly waitForUser = new Set<string>();

  constructor() {
    // Work that an open page has kept from being sent is sent when the page closes.
    this.events.on(
      CoreSyncProvider.RELEASED,
      ({ component, id, siteId }) =>
        void this.sendUnattended(() => this.sendGroup(siteId, component, JSON.stringify(id))),
    );
    this.events.on(CoreEventsProvider.LOGIN, ({ siteId }) => {
      if (this.waitForUser.delete(siteId)) {
        void this.sendUnattended(() => this.sendSite(siteId));
      }
    });
    this.events.on(CoreEventsProvider.SITE_ANSWERS_AGAIN, ({ siteId }) => {
      // If work is being sent already, the rest follows by itself.
      if (![...this.turns].some(([key, { isOver }]) => key.startsWith(siteId) && !isOver)) {
        this.retries.hurry(siteId);
      }
    });
    this.events.on(CoreEventsProvider.SITE_HAS_TAKEN, ({ siteId }) => this.retries.hurry(siteId, true));
  }

  /**
   * Keeps an item, and the work after it, from being sent while a form changes it. A screen that works with everything
   * under a sync id, such as the player of a quiz, uses `CoreSyncProvider.blockOperation` instead.
   *
   * @returns A function that ends this and sends what has waited.
   */
  hold({ siteId, localId, component, syncId }: CoreOfflineItem): () => void {
    const key = `${siteId}${localId}`;
    this.held.set(key, (this.held.get(key) ?? 0) + 1);
    let isHeld = true;

    return () => {
      if (isHeld) {
        isHeld = false;
        const left = this.held.get(key)! - 1;
        if (left) {
          this.held.set(key, left);
        } else {
          this.held.delete(key);
          void this.sendUnattended(() => this.send(siteId, component, syncId));
        }
      }
    };
  }

  /** Stores work, in place of the item that it changes. It is sent soon, with other waiting work. */
  async keep(siteId: string, work: CoreOfflineNewWork): Promise<CoreOfflineItem> {
    const item = toItem(await this.store.keep(siteId, work), siteId, work.format);
    this.planNextTry(siteId, false);

    return item;
  }

  /**
   * Stores work and sends it.
   *
   * @returns The site's answer; nothing while the work has to wait. Rejects when the site refuses it.
   */
  async save(siteId: string, work: CoreOfflineNewWork): Promise<any> {
    const row = await this.store.keep(siteId, work);
    try {
      return await this.sendAndWait(siteId, row, await this.limitPatience(siteId, PATIENCE));
    } catch (error) {
      if (work.staysInForm && !work.localId) {
        await this.remove(toItem(row, siteId));
      }
      throw error;
    }
  }

  /**
   * Sends a stored item, for the first time or again.
   *
   * @param patience How long to wait for the site, in milliseconds.
   */
  async sendItem({ siteId, localId }: Pick<CoreOfflineItem, 'siteId' | 'localId'>, patience?: number): Promise<any> {
    const longest = await this.limitPatience(siteId, patience);
    const rows = await this.store.rowsOf(siteId);
    await rows.forgetProblem(-localId);
    const [row] = await rows.get({ id: -localId });
    if (!row?.saved) {
      // The site may have got it in this very moment.
      return row && JSON.parse(row.earlier!);
    }
    this.retries.skipPauses(pauseKey(siteId, row));
    this.store.tellChange(row, siteId);

    return this.sendAndWait(siteId, row, longest);
  }

  /**
   * Removes an item because the user withdraws it. If the site may have got it, it is withdrawn there as well, where
   * the feature can do that.
   *
   * @param alsoOnSite Also when the site has all of it.
   * @returns False when the site had it before.
   */
  remove(item: CoreOfflineItem, alsoOnSite = false): Promise<boolean> {
    return this.takeBack(item, () => false, alsoOnSite);
  }

  /**
   * Gives up what the site doesn't have. Of a correction that is only the user's last version: what it corrects stays.
   *
   * @returns False when the site has got it meanwhile.
   */
  discard(item: CoreOfflineItem): Promise<boolean> {
    return this.takeBack(item, ({ earlier }) => earlier !== null);
  }

  /** Gives up an item because the site no longer has what it changes. */
  async forget({ siteId, localId }: CoreOfflineItem): Promise<void> {
    const rows = await this.store.rowsOf(siteId);
    const [row] = await rows.get({ id: -localId });
    if (row && (await rows.delete(row.callid))) {
      await this.keepWriting(row, rows);
      this.store.tellChange(row, siteId);
      await this.store.tidyFiles(siteId);
    }
  }

  private async takeBack(
    { siteId, localId }: CoreOfflineItem,
    staysOnSite: (row: OfflineRow) => boolean,
    alsoOnSite = false,
  ): Promise<boolean> {
    const rows = await this.store.rowsOf(siteId);
    const [row] = await rows.get({ id: -localId });
    if (!row) {
      return false;
    }
    const { theirs = {} }: Partial<CoreOfflineProblem> = parse(row.problem) ?? {};
    // Where others have changed it, too, the user has been shown their version, and gives up only the own one.
    const stays = Object.keys(theirs).length > 0 || staysOnSite(row);
    // The site may have got the item in this very moment.
    if (!(await (stays ? rows.giveUp(row) : rows.remove(row.id, alsoOnSite)))) {
      return false;
    }
    await this.keepWriting(row, rows);
    this.store.tellChange(row, siteId);
    void this.sendInOrder(siteId, row.component, row.syncid)
      .then(() => this.tellCurrentUser())
      .catch(() => undefined);
    await this.store.tidyFiles(siteId);

    return true;
  }

  /** Lists show what was saved. What its user is making of that isn't deleted with it, unseen. */
  private async keepWriting(row: OfflineRow, rows: OfflineRows): Promise<void> {
    const { id, component, syncid, key, time, base, version, draft, saved, earlier } = row;
    if (!draft || (!saved && earlier === null)) {
      return;
    }
    if (!(await rows.get({ id, removed: 0 })).length) {
      const callid = crypto.randomUUID();
      await rows.beginDraft(draft, { component, syncid, key, time, base, version, callid, work: 'null', files: '[]' });
    }
    this.domUtils.showToast('core.form.keptlocked', true, 4000, '', false);
  }

  /** Asks the user before work is deleted that is only on this device. Rejects when the user keeps it. */
  async confirmDiscard(item: CoreOfflineItem): Promise<void> {
    const { name } = await this.store.describe(item);
    const files = (item.draft ?? item).files.map((file) => file.name ?? file.filename).join(', ');
    await this.domUtils.showConfirm(
      this.translate.instant(files ? 'core.offline.confirmdiscardfiles' : 'core.offline.confirmdiscard', {
        name,
        files,
      }),
      undefined,
      this.translate.instant('core.discard'),
    );
  }

  /**
   * Sends the waiting work with one sync id, also what hasn't got through lately.
   *
   * @returns Whether the site has got or refused anything. Rejects when the site can't be reached, and the rest stays.
   */
  send(siteId: string, component: string, syncId: number | string): Promise<boolean> {
    const syncid = JSON.stringify(syncId);
    this.retries.skipPauses(pauseKey(siteId, { component, syncid, callid: '' }));

    return this.sendInOrder(siteId, component, syncid);
  }

  /** Translation key of what the user is told when saved work has to wait. */
  get waitingText(): string {
    return this.app.isOnline() ? 'core.form.onitsway' : 'core.datastoredoffline';
  }

  /** The same for one piece of work, which may be stuck although the site can be reached. */
  async getWaitingText({ siteId, localId }: CoreOfflineItem): Promise<string> {
    const [row] = await (await this.store.rowsOf(siteId)).get({ id: -localId });

    return row && toItem(row, siteId).problem ? 'core.notsent' : this.waitingText;
  }

  /** Whether work with this sync id is being sent, so that `SETTLED` will be triggered. */
  isSending(siteId: string, component: string, syncId: number | string): boolean {
    return this.running.has(runKey(siteId, component, JSON.stringify(syncId)));
  }

  /** Sends all waiting work except what is being edited, and tells the user what the site has refused. */
  async sendAll(siteId?: string): Promise<void> {
    const siteIds = siteId ? [siteId] : await this.sites.getSitesIds();
    siteIds.forEach((id) => this.retries.skipPauses(`${id} `));
    const failed = (await Promise.allSettled(siteIds.map((id) => this.sendSite(id)))).find(
      (result) => result.status === 'rejected',
    );
    await this.tellCurrentUser();
    if (failed) {
      throw failed.reason;
    }
  }

  /** Sends everything because the user wants that. Rejects with the reason when something still waits. */
  async sendNow(siteId: string): Promise<void> {
    let left: CoreOfflineItem[] = [];
    // What has failed for the first time tells its reason with the second, and one more round may only wait for a try that
    // is under way.
    for (let round = 0; round < 3 && !left.some(({ problem }) => problem); round++) {
      await this.sendAll(siteId);
      left = (await this.store.getAll(siteId)).filter(isWaiting);
      if (!left.length) {
        return;
      }
    }
    const problems = await this.describeProblems(left);
    if (problems.length) {
      throw new CoreError(problems.join('\n\n'));
    }
    throw new CoreError(this.translate.instant('core.errorsyncblocked'));
  }

  /** Names the work that still waits because something is wrong with it, and says what that is. */
  async describeProblems(items: CoreOfflineItem[]): Promise<string[]> {
    const problems: string[] = [];
    for (const item of items.filter(isWaiting)) {
      const name = item.problem && (await this.store.describe(item)).name;
      if (name) {
        // The name may run in the other direction.
        problems.push(`\u2068${name}\u2069: ${item.problem!.message}`);
      }
    }

    return problems;
  }

  /** Gives what the user has to be told, about one sync id or all. It counts as told from then on. */
  async takeNews(siteId: string, component?: string, syncId?: number | string): Promise<string[]> {
    const news = await this.sync.takeWarnings(siteId, component, syncId);
    const rows = await this.store.rowsOf(siteId);
    const group = component === undefined ? {} : { component, syncid: JSON.stringify(syncId) };
    // Whoever has changed the work since, or tries again, knows of its refusal.
    for (const { id, problem } of await rows.get({ ...group, refused: 1, told: 0 })) {
      if (await rows.markAsTold(id)) {
        const { name, message: error }: CoreOfflineProblem = parse(problem);
        news.push(this.translate.instant('core.warningofflinedatadeleted', { name, error }));
      }
    }

    return news;
  }

  /** Tells the user what the site has refused in the background, and offers to show it. */
  async tellCurrentUser(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    if (isTyping()) {
      if (!this.willTell) {
        this.willTell = true;
        // Whoever waits for the sending doesn't wait for this.
        void untilNobodyTypes().then(() => {
          this.willTell = false;

          return this.tellCurrentUser();
        });
      }

      return;
    }
    const news = siteId ? await this.takeNews(siteId) : [];
    if (!news.length) {
      return;
    }
    const title = this.translate.instant('core.offline.nottaken');
    const text = news.join('\n\n');
    if (await this.hasRefused(siteId)) {
      // This isn't awaited, because everything else must go on while the user reads.
      void this.domUtils
        .showConfirm(text, title, this.translate.instant('core.view'), this.translate.instant('core.close'), true)
        .then(() => this.navigator.openModal('CoreMainMenuUnsentPage'))
        .catch(() => undefined);
    } else {
      this.domUtils.showAlert(title, text);
    }
  }

  async forgetSite(siteId: string): Promise<void> {
    await this.files.removeAll(siteId);
  }

  private async hasRefused(siteId: string): Promise<boolean> {
    return !!(await (await this.store.rowsOf(siteId)).get({ refused: 1, removed: 0 })).length;
  }

  /** Doesn't wait for a site that hasn't answered lately. */
  private async limitPatience(siteId: string, patience?: number): Promise<number | undefined> {
    return patience && (await this.sites.getSite(siteId)).isSilent ? 0 : patience;
  }

  /**
   * Sends work and resolves when the site has taken this version, when it has to wait, or when the user has waited long
   * enough.
   */
  private async sendAndWait(
    siteId: string,
    { callid, component, syncid }: OfflineRow,
    patience?: number,
  ): Promise<unknown> {
    let isSettled = false;
    const outcome = this.sender.awaitOutcome(callid);
    void outcome.then(() => (isSettled = true));
    const send = async (): Promise<Outcome> => {
      // Work with this sync id may be being sent already, and this version with it.
      await this.running.get(runKey(siteId, component, syncid))?.catch(() => undefined);
      if (!isSettled) {
        await this.sendInOrder(siteId, component, syncid).catch((error) =>
          this.logger.debug(`Work of "${component}" has to wait`, error),
        );
      }

      return {};
    };
    const sending = send();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const enough = new Promise<Outcome>((resolve) => {
      timer = patience === undefined ? undefined : setTimeout(() => resolve({}), patience);
    });
    const { error, answer } = await Promise.race([outcome, sending, enough]);
    clearTimeout(timer);
    if (this.sender.stopAwaiting(callid)) {
      // The caller no longer waits, so the user is told about the result as for work that was sent in the background.
      void sending.then(() => this.tellCurrentUser());
    }
    if (error) {
      throw error;
    }

    return answer;
  }

  /** Sends work in the background if the connection allows it. Otherwise it is sent with the next connection. */
  private async sendUnattended(send: () => Promise<unknown>): Promise<void> {
    try {
      if (this.app.isOnline() && !(await this.cron.waitsForWifi())) {
        await send();
        await this.tellCurrentUser();
      }
    } catch (error) {
      this.logger.debug('Work has to wait', error);
    }
  }

  private planNextTry(siteId: string, hasFailed: boolean): void {
    this.retries.plan(siteId, () => this.sendUnattended(() => this.sendSite(siteId)), hasFailed);
  }

  /** Sends the work for one site piece by piece, so that it doesn't slow down the user's own requests. */
  private async sendSite(siteId: string): Promise<void> {
    const groups: Promise<void>[] = [];
    const stuck = new Set<string>();
    let failure: unknown;
    // Those of what was sent stay for a while, and nothing else may follow that.
    await this.store.tidyFiles(siteId);
    const waiting = await (await this.store.rowsOf(siteId)).getWaiting();
    while (waiting.length) {
      // More of the same kind may get no answer either, so it comes last.
      const next = waiting.findIndex(({ component }) => !stuck.has(component));
      const [{ component, syncid }] = waiting.splice(Math.max(next, 0), 1);
      const { group } = await this.beginGroup(siteId, component, syncid);
      groups.push(group);
      group.catch((error) => (failure ??= canSendLater(error) ? error : undefined));
      const key = runKey(siteId, component, syncid);
      await this.waitFor(group, siteId, key);
      if (failure) {
        // The site won't answer the next call either.
        throw failure;
      }
      if (this.turns.get(key)?.isOver) {
        stuck.add(component);
      }
    }
    await Promise.all(groups);
  }

  /** Begins to send a group in the background once few others are being sent. */
  private async beginGroup(siteId: string, component: string, syncid: string): Promise<{ group: Promise<void> }> {
    const getOthers = () => [...this.running].flatMap(([key, group]) => (key.startsWith(siteId) ? [group] : []));
    while (getOthers().length >= MOST_GROUPS) {
      await Promise.race(getOthers()).catch(() => undefined);
    }

    return { group: this.sendGroup(siteId, component, syncid) };
  }

  /** Waits until a group has ended, or gets no answer although the site answers something else. */
  private async waitFor(group: Promise<void>, siteId: string, key: string): Promise<void> {
    const isStuck = this.turns.get(key)?.over.then(async () => {
      const site = await this.sites.getSite(siteId);

      return (await this.sender.canReach(site)) ? undefined : group;
    });
    await Promise.race([group, isStuck]).catch(() => undefined);
  }

  private async sendGroup(siteId: string, component: string, syncid: string): Promise<void> {
    const syncId = JSON.parse(syncid);
    if (!this.sync.isBlocked(component, syncId, '', siteId) && (await this.sendInOrder(siteId, component, syncid))) {
      await this.sync.setTime(component, syncId, siteId);
      this.events.trigger(CoreOfflineQueue.SYNCED, { component, syncId }, siteId);
      (await this.features.getSync(component))?.autoSynced(syncId, siteId);
    }
  }

  /** Sends the work with one sync id in order. If that is going on already, the caller gets the same result. */
  private sendInOrder(siteId: string, component: string, syncid: string): Promise<boolean> {
    const key = runKey(siteId, component, syncid);
    let running = this.running.get(key);
    if (!running) {
      const turn = new OfflineTurn();
      running = this.sendEach(siteId, component, syncid, turn)
        .catch((error) => {
          if (needsUser(error)) {
            this.waitForUser.add(siteId);
          } else if (this.app.isOnline()) {
            this.planNextTry(siteId, true);
          }
          throw error;
        })
        .finally(() => {
          turn.stop();
          this.turns.delete(key);
          this.running.delete(key);
        });
      this.turns.set(key, turn);
      this.running.set(key, running);
    }

    return running;
  }

  private async sendEach(siteId: string, component: string, syncid: string, turn: OfflineTurn): Promise<boolean> {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
    const rows = await this.store.rowsOf(siteId);
    const results = new Set<Sent>();
    const tried = new Set<string>();
    const stuckRecords = new Set<unknown>();
    const pauses = new Set<string>();
    let row = await this.findNext(rows, component, syncid, tried);
    const feature = row && (await this.features.getSync(component));

    try {
      // The next item is only looked up now, because the user may have changed, added or removed something.
      while (row && feature && !this.held.has(`${siteId}${-row.id}`)) {
        const next = row;
        tried.add(next.callid);
        const record = recordOf(next, feature);
        const pause = pauseKey(siteId, next);
        const isPausing = this.retries.isPlanned(pause);
        const result =
          isPausing || stuckRecords.has(record)
            ? 'skipped'
            : await this.files.whileUsed(next.files, () => this.sender.send(next, rows, siteId, feature, turn.goOn));
        results.add(result);
        if (result === 'blocked') {
          // More of the same kind may be blocked, and each piece may take long to fail.
          turn.end();
          const sendAgain = () =>
            this.sendUnattended(async () => (await this.beginGroup(siteId, component, syncid)).group);
          this.retries.plan(pause, sendAgain, true);
        } else {
          turn.goOn();
        }
        if (isPausing || result === 'blocked') {
          pauses.add(pause);
        }
        const hasFailed = isPausing || result === 'blocked' || result === 'failed';
        if (hasFailed && record !== undefined && holdsUpOthers(next, await this.store.now(siteId))) {
          stuckRecords.add(record);
        }
        row = await this.findNext(rows, component, syncid, tried, { ...next, id: next.id - 1 });
      }
    } finally {
      const change = { component, syncId: JSON.parse(syncid) };
      if (results.size > Number(results.has('skipped'))) {
        this.events.trigger(CoreOfflineQueue.CHANGED, change, siteId);
      }
      if (results.has('sent') || results.has('refused')) {
        this.events.trigger(CoreOfflineQueue.SETTLED, change, siteId);
      }
    }
    await this.store.tidyFiles(siteId);
    // When the site takes work again, the rest should be sent soon.
    const wasPlanned = results.has('sent') && this.retries.end(siteId);
    const hasFailed = results.has('failed') || results.has('failedAlone');
    // A pause that has ended meanwhile has found the group being sent.
    const isDue = [...pauses].some((pause) => !this.retries.isPlanned(pause));
    if (wasPlanned || hasFailed || isDue) {
      this.planNextTry(siteId, hasFailed);
    }

    return results.has('sent') || results.has('refused');
  }

  /**
   * Finds the next row to send: first a newer version of the last one, then the rows after it, and then rows before it
   * that the user has changed meanwhile.
   */
  private async findNext(
    rows: OfflineRows,
    component: string,
    syncid: string,
    tried: Set<string>,
    last = FIRST,
  ): Promise<OfflineRow | undefined> {
    for (const start of new Set([last, FIRST])) {
      let row = await rows.getNext(component, syncid, start);
      while (row && tried.has(row.callid)) {
        row = await rows.getNext(component, syncid, row);
      }
      if (row) {
        return row;
      }
    }

    return undefined;
  }
}

/** Names what work changes. Only work with the same name depends on what was done before it. */
function recordOf({ key, work }: OfflineRow, feature: CoreSyncBaseProvider<any, any>): unknown {
  if (key !== null) {
    return feature.recordOf?.(parse(work));
  }

  // New pieces keep their order, unless they say nothing of one another.
  return feature.areIndependent ? undefined : null;
}

function runKey(siteId: string, component: string, syncid: string): string {
  return [siteId, component, syncid].join(' ');
}

/** The plan of a single piece of work, or what those of a group begin with. */
function pauseKey(siteId: string, { component, syncid, callid }: Pick<OfflineRow, 'component' | 'syncid' | 'callid'>) {
  return `${runKey(siteId, component, syncid)} ${callid}`;
}

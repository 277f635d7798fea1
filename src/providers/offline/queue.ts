import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import {
  CoreError,
  CoreNetworkError,
  CoreRefusedError,
  type CoreWSError,
  canSendLater,
  isRefusal,
} from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';
import type { ServerAnswer, ServerFunctionName, ServerParams } from '@classes/server';
import type { CoreSite } from '@classes/site';

import { CoreAppProvider } from '../app';
import { CoreEventsProvider } from '../events';
import { CoreFileUploaderProvider, type CoreUploadMemory } from '../fileuploader';
import { CoreLoggerProvider } from '../logger';
import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineFiles } from './files';
import { OfflineRows, type OfflineWork } from './rows';
import type { CoreOfflineDescription, CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';

/** Work of the user that the site doesn't have yet. */
export interface CoreOfflineItem<Work = any> {
  /** Below 0, and never used again: stands for the id that the site hasn't given yet. */
  localId: number;
  component: string;
  siteId: string;
  syncId: number | string;
  work: Work;
  files: CoreAttachment[];
  /** When it was last changed, in milliseconds. */
  time: number;
  /** Why the site didn't take it the last time. */
  problem?: CoreOfflineProblem;
  /** The site won't take it: it is sent again only when the user wants that. */
  isRefused: boolean;
  /** It waits, or was refused. Otherwise it is being written. */
  isSaved: boolean;
  /** What its writer is making of it. */
  draft?: CoreOfflineDraft<Work>;
  base?: CoreOfflineBase;
}

export interface CoreOfflineDraft<Work = any> {
  work: Work;
  files: CoreAttachment[];
  /** In milliseconds. */
  time: number;
  /** The way back to the form. */
  page?: { name: string; params: object };
}

/** What a change was made from. */
export interface CoreOfflineBase {
  /** By the names of the call's parameters. */
  values: Record<string, unknown>;
  files?: CoreAttachment[];
  /** What the site got last, or may have got. */
  sent?: Record<string, unknown>;
}

export interface CoreOfflineProblem {
  message: string;
  /** What the user calls the work. */
  name?: string;
  /** What the user has written, to be copied. */
  text?: string;
  /** What is wrong with each field, and what somebody else has made of it meanwhile. */
  fields?: Record<string, string>;
  theirs?: Record<string, unknown>;
  /** What it was to come after has been taken back, so it can't be sent at all. */
  isOrphan?: boolean;
}

/** What the queue's events carry. */
export interface CoreOfflineChange {
  component: string;
  syncId: number | string;
}

/** What a feature has at hand while it sends a piece of work. */
export interface CoreOfflineSending {
  site: CoreSite;
  siteId: string;
  /** Calls the one function that changes the site. The site knows it when it comes again. */
  write<N extends ServerFunctionName>(name: N, params: ServerParams<N>): Promise<ServerAnswer<N>>;
  files: CoreAttachment[];
  /**
   * Brings the files to the site, each of them once, however often the work has to be sent.
   *
   * @returns The id of their area, for the function that takes them.
   */
  uploadFiles(): Promise<number>;
  /** What the site answered to the work that this one comes after. */
  parent?: any;
}

export interface CoreOfflineOptions {
  /** Changes this item, which a screen has opened again. */
  localId?: number;
  /** The list of a form's files. Those that are new are copied. */
  files?: CoreAttachment[];
  /** `localId` of what has to be on the site first, such as the post that a reply answers. */
  after?: number;
  /** A form shows the work until it is saved. What is new and refused stays there alone, to be sent as something new. */
  staysInForm?: boolean;
  /** The work changes something that others may change too, and was made from this. */
  base?: CoreOfflineBase;
  /** Where a form stands. */
  page?: CoreOfflineDraft['page'];
}

export interface CoreOfflineNewWork extends CoreOfflineOptions {
  component: string;
  syncId: number | string;
  key?: number | string;
  work: object;
}

/** What became of work that somebody waits for: nothing while it has to wait itself. */
interface Outcome {
  answer?: unknown;
  error?: unknown;
}

/**
 * Keeps the offline work of all features, sends, shows and removes it. Features use it through their
 * `CoreOfflineBaseProvider` and `CoreSyncBaseProvider`.
 */
@Injectable({ providedIn: 'root' })
export class CoreOfflineQueue {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;
  /** What waited under one id was sent or refused, as far as that goes now: once for all of it. */
  static readonly SENT = 'offline_work_sent' as CoreSiteEvent<CoreOfflineChange>;
  /** The same, for what the background has sent: screens have to read it again. */
  static readonly SYNCED = 'offline_work_synced' as CoreSiteEvent<CoreOfflineChange>;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly features = inject(CoreOfflineFeatures);
  private readonly files = inject(CoreOfflineFiles);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineQueue');
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  private readonly held = new Map<string, number>();
  private readonly running = new Map<string, Promise<boolean>>();
  /** Whoever waits for a version to be sent, by its id. */
  private readonly waiting = new Map<string, (outcome: Outcome) => void>();
  /** What sites have answered since the start, by site and row: a screen may not know yet that its work was sent. */
  private readonly answers = new Map<string, string>();

  /** What stands in a form, as it was left: found by its own id or by its key. */
  async open(
    siteId: string,
    component: string,
    place: { localId?: number; key?: string },
  ): Promise<CoreOfflineItem | undefined> {
    const { localId, key } = place;
    const [row] = await (
      await this.rowsOf(siteId)
    ).get({ component, removed: 0, ...(localId ? { id: -localId } : { key }) });

    return row && toItem(row, siteId);
  }

  /**
   * Keeps what stands in a form at this moment. Nobody sends it.
   *
   * @returns The item's id, and the files as they are kept.
   */
  async write(
    siteId: string,
    work: CoreOfflineNewWork,
  ): Promise<Pick<CoreOfflineDraft, 'files'> & { localId: number }> {
    const { component, localId, files = [], base } = work;
    const rows = await this.rowsOf(siteId);
    const callid = crypto.randomUUID();

    return this.files.whileUsed(callid, async () => {
      const time = Date.now();
      const kept = await this.files.copy(files, siteId, callid);
      const draft = JSON.stringify({ work: work.work, files: kept, time, page: work.page });
      const row: OfflineWork = {
        callid,
        component,
        key: work.key === undefined ? null : String(work.key),
        syncid: JSON.stringify(work.syncId),
        work: 'null',
        files: '[]',
        time,
        base: base ? JSON.stringify(base) : null,
      };
      if (localId && (await rows.write(draft, row, -localId))) {
        return { localId, files: kept };
      }
      // Another form may have begun the same meanwhile. Neither takes the other's place.
      const isTaken = row.key !== null && (await rows.get({ component, key: row.key })).length > 0;
      await rows.write(draft, {
        ...row,
        key: isTaken ? null : row.key,
        earlier: localId ? this.answerTo(siteId, localId) : null,
      });
      const [{ id }] = await rows.get({ callid });
      this.changed({ ...row, id } as OfflineRow, siteId);

      return { localId: -id, files: kept };
    });
  }

  /** The user gives up what stands in a form. What was saved before stays. */
  async discardDraft({ siteId, localId, component, syncId }: CoreOfflineItem): Promise<void> {
    await (await this.rowsOf(siteId)).discardDraft(-localId);
    this.events.trigger(CoreOfflineQueue.CHANGED, { component, syncId }, siteId);
    await this.tidyFiles(siteId);
  }

  /**
   * While a form shows an item, neither that nor what comes after it is sent.
   *
   * @returns Ends that, and sends what has waited for it.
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
          void this.send(siteId, component, syncId).catch(() => undefined);
        }
      }
    };
  }

  /** Stores work, in place of what it changes. */
  async keep(siteId: string, work: CoreOfflineNewWork): Promise<CoreOfflineItem> {
    return toItem(await this.store(siteId, work), siteId);
  }

  /**
   * Stores work and sends it.
   *
   * @returns The site's answer; nothing while the work has to wait. Rejects with what the site has against it.
   */
  async save(siteId: string, work: CoreOfflineNewWork): Promise<any> {
    const row = await this.store(siteId, work);
    try {
      return await this.deliver(siteId, row);
    } catch (error) {
      if (work.staysInForm && !work.localId) {
        await this.remove(toItem(row, siteId));
      }
      throw error;
    }
  }

  /** In the order in which the work was begun. */
  async getItems(siteId: string, component: string, syncId?: number | string): Promise<CoreOfflineItem[]> {
    const rows = await this.rowsOf(siteId);
    const found = await rows.get({
      component,
      removed: 0,
      saved: 1,
      ...(syncId !== undefined && { syncid: JSON.stringify(syncId) }),
    });

    return found.map((row) => toItem(row, siteId));
  }

  /** Everything that the user may miss on a site. What has no name goes unnoticed. */
  async getAll(siteId: string): Promise<CoreOfflineItem[]> {
    const items = (await (await this.rowsOf(siteId)).get({ removed: 0 })).map((row) => toItem(row, siteId));
    const descriptions = await Promise.all(items.map((item) => this.describe(item).catch(() => undefined)));

    return items.filter((_, index) => descriptions[index]?.name);
  }

  /** What the user calls an item, and its text. What is known from a refusal holds: the activity may be gone since. */
  async describe({ component, siteId, work, problem, draft }: CoreOfflineItem): Promise<CoreOfflineDescription> {
    if (problem?.name) {
      return problem;
    }

    return (await (await this.features.getSync(component))?.describe(work ?? draft?.work, siteId)) ?? {};
  }

  /** Sends again what the site did not take. */
  async retry({ siteId, localId }: CoreOfflineItem): Promise<any> {
    const rows = await this.rowsOf(siteId);
    await rows.retry(-localId);
    const [row] = await rows.get({ id: -localId });
    if (row) {
      this.changed(row, siteId);
    }

    return row && this.deliver(siteId, row);
  }

  /**
   * The user takes it back. What is on its way is taken back on the site as well, if the feature can.
   *
   * @returns False when the site had it before.
   */
  async remove({ siteId, localId }: CoreOfflineItem): Promise<boolean> {
    const rows = await this.rowsOf(siteId);
    const [row] = await rows.get({ id: -localId });
    // The site may have got it in this very moment.
    if (!row || !(await rows.remove(row.id, this.orphaned()))) {
      return false;
    }
    this.changed(row, siteId);
    void this.run(siteId, row.component, row.syncid).catch(() => undefined);
    await this.tidyFiles(siteId);

    return true;
  }

  /**
   * Sends what waits under one id.
   *
   * @returns Whether the site has got or refused anything. Rejects when it can't be reached; the rest stays then.
   */
  send(siteId: string, component: string, syncId: number | string): Promise<boolean> {
    return this.run(siteId, component, JSON.stringify(syncId));
  }

  /** `SENT` will follow. */
  isSending(siteId: string, component: string, syncId: number | string): boolean {
    return this.running.has(runKey(siteId, component, JSON.stringify(syncId)));
  }

  /** Sends everything that waits, but for what is being edited, and tells the user what the site did not take. */
  async sendAll(siteId?: string): Promise<void> {
    const siteIds = siteId ? [siteId] : await this.sites.getSitesIds();
    const failed = (await Promise.allSettled(siteIds.map((id) => this.sendSite(id)))).find(
      (result) => result.status === 'rejected',
    );
    await this.tellCurrentUser();
    if (failed) {
      throw failed.reason;
    }
  }

  /** What the site did not take while the user was away, and the way to what is left of it. */
  async tellCurrentUser(siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const warnings = siteId ? await this.sync.takeWarnings(siteId) : [];
    if (!warnings.length) {
      return;
    }
    const title = this.translate.instant('core.offline.nottaken');
    const text = warnings.join('\n\n');
    if (await this.hasRefused(siteId)) {
      // Nothing else waits until the user has read it.
      void this.domUtils
        .showConfirm(text, title, this.translate.instant('core.view'), this.translate.instant('core.close'))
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
    return !!(await (await this.rowsOf(siteId)).get({ refused: 1, removed: 0 })).length;
  }

  private async store(siteId: string, work: CoreOfflineNewWork): Promise<OfflineRow> {
    const { component, localId, after, files = [] } = work;
    const rows = await this.rowsOf(siteId);
    const callid = crypto.randomUUID();
    const waitsForParent = !!after && (await rows.get({ id: -after, removed: 0 })).length > 0;

    await this.files.whileUsed(callid, async () => {
      const row: OfflineWork = {
        callid,
        component,
        key: work.key === undefined ? null : String(work.key),
        syncid: JSON.stringify(work.syncId),
        work: JSON.stringify(work.work),
        files: JSON.stringify(await this.files.copy(files, siteId, callid)),
        time: Date.now(),
        parent: after ? -after : null,
        parentanswer: !after || waitsForParent ? null : this.answerTo(siteId, after),
        base: work.base ? JSON.stringify(work.base) : null,
      };
      if (!localId || !(await rows.change(-localId, row))) {
        // It may have reached the site while the user was writing.
        await rows.store({ ...row, earlier: localId ? this.answerTo(siteId, localId) : null });
      }
    });
    const [row] = await rows.get({ callid });
    this.changed(row, siteId);
    await this.tidyFiles(siteId);

    return row;
  }

  /** What the site has answered to work that no longer waits. Of what was sent before this start nothing is known. */
  private answerTo(siteId: string, localId: number): string {
    const answer = this.answers.get(`${siteId}${localId}`);
    if (answer === undefined) {
      throw new CoreError(this.translate.instant('core.offline.sentmeanwhile'));
    }

    return answer;
  }

  /** Resolves when the site has taken this version, or when it has to wait. */
  private async deliver(siteId: string, { callid, component, syncid }: OfflineRow): Promise<unknown> {
    const send = async (): Promise<Outcome> => {
      // What is being sent already may take it along.
      await this.running.get(runKey(siteId, component, syncid))?.catch(() => undefined);
      if (this.waiting.has(callid)) {
        await this.run(siteId, component, syncid).catch((error) =>
          this.logger.debug(`Work of "${component}" has to wait`, error),
        );
      }

      return {};
    };
    const { error, answer } = await Promise.race([
      new Promise<Outcome>((resolve) => this.waiting.set(callid, resolve)),
      send(),
    ]);
    this.waiting.delete(callid);
    if (error) {
      throw error;
    }

    return answer;
  }

  private async sendSite(siteId: string): Promise<void> {
    const errors: unknown[] = [];

    // One after the other: a site with much waiting for it must not keep the user's own requests waiting.
    for (const { component, syncid } of await (await this.rowsOf(siteId)).getWaiting()) {
      const syncId = JSON.parse(syncid);
      if (this.sync.isBlocked(component, syncId, '', siteId)) {
        continue;
      }
      try {
        if (await this.run(siteId, component, syncid)) {
          await this.sync.setTime(component, syncId, siteId);
          this.events.trigger(CoreOfflineQueue.SYNCED, { component, syncId }, siteId);
          (await this.features.getSync(component))?.autoSynced(syncId, siteId);
        }
      } catch (error) {
        errors.push(error);
      }
    }
    if (errors.length) {
      throw errors[0];
    }
  }

  /** What has one id is sent one after the other, and never twice at once. */
  private run(siteId: string, component: string, syncid: string): Promise<boolean> {
    const key = runKey(siteId, component, syncid);
    let running = this.running.get(key);
    if (!running) {
      running = this.sendRows(siteId, component, syncid).finally(() => this.running.delete(key));
      this.running.set(key, running);
    }

    return running;
  }

  private async sendRows(siteId: string, component: string, syncid: string): Promise<boolean> {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
    const rows = await this.rowsOf(siteId);
    const feature = await this.features.getSync(component);
    const tried = new Set<string>();
    let hasChanged = false;

    try {
      // What waits is looked up before each sending: the user may have changed, added or taken back something.
      while (feature) {
        const row = (await rows.get({ component, syncid, refused: 0, saved: 1 })).find(
          ({ callid }) => !tried.has(callid),
        );
        if (!row || this.held.has(`${siteId}${-row.id}`)) {
          break;
        }
        tried.add(row.callid);
        hasChanged =
          (await this.files.whileUsed(row.files, () => this.sendRow(row, rows, siteId, feature))) || hasChanged;
      }
    } finally {
      if (hasChanged) {
        this.events.trigger(CoreOfflineQueue.SENT, { component, syncId: JSON.parse(syncid) }, siteId);
      }
    }
    await this.tidyFiles(siteId);

    return hasChanged;
  }

  private async sendRow(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    feature: CoreSyncBaseProvider<any, any>,
  ): Promise<boolean> {
    const site = await this.sites.getSite(siteId);
    const { callid, parent } = row;
    if (parent && row.parentanswer === null && !row.removed) {
      if ((await rows.get({ id: parent })).length) {
        return false;
      }
      row.parentanswer = this.answers.get(`${siteId}${-parent}`) ?? null;
      if (row.parentanswer === null) {
        await rows.fail(callid, this.orphaned(), true);
        return false;
      }
    }
    const files = JSON.parse(row.files);
    const memory: CoreUploadMemory = {
      get: () => parse(row.area),
      set: (current) => {
        row.area = current ? JSON.stringify(current) : null;

        return rows.keepArea(callid, row.area);
      },
    };
    const base: CoreOfflineBase | undefined = parse(row.base);
    // The answers to older versions were lost. Until it is known what became of them, the site could get both.
    for (const former of row.former.split(' ').slice(0, -1)) {
      const { answer } = await site.write('core_site_withdraw_call', { callid: former });
      const text = answer === undefined ? undefined : JSON.stringify(answer);
      await rows.settle(former, text);
      row.earlier ??= text ?? null;
      if (text) {
        // It has taken their files too.
        await memory.set();
        if (base?.sent) {
          base.values = base.sent;
        }
      }
    }
    const { area } = row;
    if (!(await rows.claim(callid))) {
      return false;
    }

    const call: { isMade?: boolean; answer?: unknown } = {};
    try {
      await this.perform(row, feature, {
        site,
        siteId,
        files,
        uploadFiles: () => this.uploader.uploadFiles(files, siteId, {}, memory),
        parent: parse(row.parentanswer),
        write: async (name, params) => {
          if (call.isMade) {
            throw new Error('A piece of work changes one thing on the site');
          }
          call.isMade = true;
          try {
            const { changed, original } = base
              ? compare(params, row.files, base)
              : { changed: params, original: undefined };
            if (base) {
              await rows.keepBase(callid, { ...base, sent: pick(params, base.values) });
            }
            const answer = await site.write(name, changed, { callid, original });
            call.answer = answer ?? null;

            return answer;
          } catch (error) {
            // What the site refuses it hasn't done, so the feature may mend it.
            call.isMade = !isRefusal(error);
            throw error;
          }
        },
      });
    } catch (error) {
      if (area && (error as CoreWSError | undefined)?.errorcode === 'draftnotfound') {
        // The site doesn't keep files for ever that nothing has taken.
        await memory.set();

        return this.sendRow(row, rows, siteId, feature);
      }
      if (call.answer === undefined) {
        return this.fail(row, rows, siteId, feature, error);
      }
      this.logger.error(`"${row.component}" failed over the site's answer`, error);
    }
    await this.finish(row, rows, siteId, call.answer);

    return true;
  }

  private async perform(
    { component, key, work, earlier, removed }: OfflineRow,
    feature: CoreSyncBaseProvider<any, any>,
    sending: CoreOfflineSending,
  ): Promise<void> {
    if (removed) {
      if (earlier !== null) {
        await feature.takeBack?.(parse(work), parse(earlier), sending);
      }
    } else if (earlier === null || key !== null) {
      await feature.send(parse(work), sending);
    } else if (feature.sendChange) {
      await feature.sendChange(parse(work), parse(earlier), sending);
    } else {
      this.logger.warn(`"${component}" can't change what the site has already`);
      throw new CoreRefusedError('sentmeanwhile', this.translate.instant('core.offline.sentmeanwhile'));
    }
  }

  private async finish(row: OfflineRow, rows: OfflineRows, siteId: string, answer: unknown): Promise<void> {
    if (row.removed) {
      await rows.drop(row.callid);

      return;
    }
    const text = JSON.stringify(answer ?? null);
    const base: CoreOfflineBase | undefined = parse((await rows.get({ callid: row.callid }))[0]?.base ?? null);
    if (base?.sent) {
      // Whoever is writing on does so from there.
      await rows.keepBase(row.callid, { ...base, values: base.sent });
    }
    this.answers.set(`${siteId}${-row.id}`, row.earlier ?? text);
    await rows.finish(row, text);
    const isLatest = !(await rows.get({ id: row.id, saved: 1 })).length;
    this.settle(row, isLatest ? { answer } : {});
    this.changed(row, siteId);
  }

  /**
   * Rejects when the site has not looked at the work, so that the rest of it waits too.
   *
   * @returns Whether the site has refused it.
   */
  private async fail(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    feature: CoreSyncBaseProvider<any, any>,
    error: unknown,
  ): Promise<boolean> {
    if (canSendLater(error)) {
      throw error;
    }
    this.logger.debug(`The site did not take work of "${row.component}"`, error);
    const isRefused = isRefusal(error);
    if (isRefused && row.removed) {
      await rows.drop(row.callid);

      return true;
    }
    const { name, text } = (await feature.describe(parse(row.work), siteId)) ?? {};
    const message = this.domUtils.getErrorMessage(error) || this.translate.instant('core.whoops');
    if (isRefused && !text && row.files === '[]') {
      // Nothing that anybody has written is lost with it.
      await rows.drop(row.callid);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      await rows.fail(row.callid, { message, name, text, fields, theirs }, isRefused);
    }

    if (isRefused) {
      const isAwaited = this.settle(row, { error });
      if (name && !isAwaited) {
        const warning = this.translate.instant('core.warningofflinedatadeleted', { name, error: message });
        await this.sync.addWarning(row.component, parse(row.syncid), warning, siteId);
      }
    }
    this.changed(row, siteId);

    return isRefused;
  }

  /** @returns Whether somebody has waited for it. */
  private settle({ callid }: OfflineRow, outcome: Outcome): boolean {
    const resolve = this.waiting.get(callid);
    this.waiting.delete(callid);
    resolve?.(outcome);

    return !!resolve;
  }

  private orphaned(): CoreOfflineProblem {
    return { message: this.translate.instant('core.offline.parentgone'), isOrphan: true };
  }

  private changed({ component, syncid }: OfflineRow, siteId: string): void {
    this.events.trigger(CoreOfflineQueue.CHANGED, { component, syncId: JSON.parse(syncid) }, siteId);
  }

  private async tidyFiles(siteId: string): Promise<void> {
    await this.files.tidy(siteId, async () => (await this.rowsOf(siteId)).getFiles());
  }

  private async rowsOf(siteId: string): Promise<OfflineRows> {
    return new OfflineRows(await this.sites.getSiteDb(siteId));
  }
}

function runKey(siteId: string, component: string, syncid: string): string {
  return [siteId, component, syncid].join(' ');
}

function parse(text: string | null): any {
  return JSON.parse(text ?? 'null') ?? undefined;
}

/** Only what the user has changed is sent, and says what it was before. */
function compare<P extends object>(params: P, files: string, base: CoreOfflineBase): { changed: P; original: object } {
  const isSame = (name: string, value: unknown): boolean =>
    name === 'itemid'
      ? files === JSON.stringify(base.files)
      : JSON.stringify(value) === JSON.stringify(base.values[name]);
  const changed = Object.fromEntries(
    Object.entries(params).filter(
      ([name, value]) => !(name in base.values || name === 'itemid') || !isSame(name, value),
    ),
  ) as P;

  return { changed, original: pick(base.values, changed) };
}

/** Those of the values that the other record has, too. */
function pick(values: object, names: object): Record<string, unknown> {
  return Object.fromEntries(Object.entries(values).filter(([name]) => name in names));
}

function toItem(row: OfflineRow, siteId: string): CoreOfflineItem {
  return {
    localId: -row.id,
    component: row.component,
    siteId,
    syncId: parse(row.syncid),
    work: parse(row.work),
    files: parse(row.files),
    time: row.time,
    problem: parse(row.problem),
    isRefused: !!row.refused,
    isSaved: !!row.saved,
    draft: parse(row.draft),
    base: parse(row.base),
  };
}

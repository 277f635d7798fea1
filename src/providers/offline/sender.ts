import { Injectable, inject } from '@angular/core';

import { CoreRefusedError, type CoreWSError, canSendLater, isRefusal } from '@classes/errors';

import { CoreFileUploaderProvider, type CoreUploadArea, type CoreUploadMemory } from '../fileuploader';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { type CoreOfflineBase, type CoreOfflineProblem, type CoreOfflineSending, parse } from './item';
import type { OfflineRows } from './rows';
import { CoreOfflineStore } from './store';
import type { CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';
import { findOriginal, listOf, placeInWork } from './versions';

/** What became of work that somebody waits for: nothing while it has to wait itself. */
export interface Outcome {
  answer?: unknown;
  error?: unknown;
}

/** Brings one piece of work to its site, and keeps what came of it. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineSender {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineSender');
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);
  /** Whoever waits for a version to be sent, by its id. */
  readonly waiting = new Map<string, (outcome: Outcome) => void>();

  async send(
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
      row.parentanswer = this.store.answers.get(`${siteId}${-parent}`) ?? null;
      if (row.parentanswer === null) {
        await rows.fail(callid, this.orphaned(), true);
        return false;
      }
    }
    const files = JSON.parse(row.files);
    const memoryOf = (field: string): CoreUploadMemory => ({
      get: () => areasOf(row)[field],
      set: (current) => {
        row.area = JSON.stringify({ ...areasOf(row), [field]: current });

        return rows.keepArea(callid, row.area);
      },
    });
    const forgetAreas = (): Promise<void> => rows.keepArea(callid, (row.area = null));
    const base: CoreOfflineBase | undefined = parse(row.base);
    // The answers to older versions were lost. Until it is known what became of them, the site could get both.
    for (const former of row.former.split(' ').slice(0, -1)) {
      const { answer } = await site.write('core_site_withdraw_call', { callid: former });
      const text = answer === undefined ? undefined : JSON.stringify(answer);
      await rows.settle(former, text);
      row.earlier ??= text ?? null;
      if (text) {
        // It has taken their files too.
        await forgetAreas();
        Object.assign(base ?? {}, base?.sent);
      }
    }
    const { area } = row;
    if (!(await rows.claim(callid))) {
      return false;
    }

    const call: { isMade?: boolean; answer?: unknown } = {};
    const areas = new Map<string, number>();
    const sending = { site, siteId, parent: parse(row.parentanswer) };
    try {
      await this.perform(row, feature, {
        ...sending,
        files,
        uploadFiles: async (field = '') => {
          const itemid = await this.uploader.uploadFiles(listOf(files, field), siteId, {}, memoryOf(field));
          areas.set(field, itemid);

          return itemid;
        },
        write: async (name, params) => {
          if (call.isMade) {
            throw new Error('A piece of work changes one thing on the site');
          }
          call.isMade = true;
          try {
            let original: object | undefined;
            if (base && !row.removed) {
              original = await findOriginal(name, base, { files, areas }, (work, looking) =>
                this.perform({ ...row, work: JSON.stringify(work) }, feature, { ...sending, ...looking }),
              );
              await rows.keepBase(callid, { ...base, sent: { work: parse(row.work), files } });
            }
            const answer = await site.write(name, params, { callid, original });
            call.answer = answer ?? null;

            return answer;
          } catch (error) {
            // What the site refuses it hasn't done, so the feature may mend it.
            call.isMade = !isRefusal(error);
            const { details } = error as Partial<CoreWSError>;
            if (details?.theirs) {
              details.theirs = placeInWork(details.theirs, params, feature.toWork);
            }
            throw error;
          }
        },
      });
    } catch (error) {
      if (area && (error as CoreWSError | undefined)?.errorcode === 'draftnotfound') {
        // The site doesn't keep files for ever that nothing has taken.
        await forgetAreas();

        return this.send(row, rows, siteId, feature);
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
      await rows.keepBase(row.callid, { ...base, ...base.sent });
    }
    this.store.answers.set(`${siteId}${-row.id}`, row.earlier ?? text);
    await rows.finish(row, text);
    const isLatest = !(await rows.get({ id: row.id, saved: 1 })).length;
    this.settle(row, isLatest ? { answer } : {});
    this.store.changed(row, siteId);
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
    this.store.changed(row, siteId);

    return isRefused;
  }

  /** @returns Whether somebody has waited for it. */
  private settle({ callid }: OfflineRow, outcome: Outcome): boolean {
    const resolve = this.waiting.get(callid);
    this.waiting.delete(callid);
    resolve?.(outcome);

    return !!resolve;
  }

  orphaned(): CoreOfflineProblem {
    return { message: this.translate.instant('core.offline.parentgone'), isOrphan: true };
  }
}

/** How far the files have come, by the lists of the form. Older rows know a single list. */
function areasOf({ area }: OfflineRow): Record<string, CoreUploadArea | undefined> {
  const known = parse(area) ?? {};

  return 'itemid' in known ? { '': known } : known;
}

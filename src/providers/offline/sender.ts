import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreRefusedError, CoreWSError, canSendLater, isRefusal } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { isSame, mergeVersions } from '@classes/versions';

import { CoreFileUploaderProvider, type CoreUploadArea, type CoreUploadMemory } from '../fileuploader';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import {
  type CoreOfflineBase,
  type CoreOfflineItem,
  type CoreOfflineProblem,
  type CoreOfflineSending,
  parse,
  toItem,
} from './item';
import type { OfflineRows } from './rows';
import { CoreOfflineStore } from './store';
import type { CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';
import { CoreOfflineTaken } from './taken';
import { findOriginal, listOf, mergeFiles, placeInWork, takeFiles } from './versions';

/**
 * What came of one try. After "failed", when the site has failed over something in a way that nobody has foreseen, what
 * follows has to wait too; after "faulty" it hasn't.
 */
export type Sent = 'sent' | 'refused' | 'failed' | 'faulty' | 'skipped';

/** How long something may hold up what follows while the site only fails over it, in milliseconds. */
const LONGEST_DELAY = 86400000;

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
  private readonly taken = inject(CoreOfflineTaken);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);
  /** Whoever waits for a version to be sent, by its id. */
  readonly waiting = new Map<string, (outcome: Outcome) => void>();

  /** @param onSite The files that the site has by now, where others have changed them since the user began. */
  async send(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    feature: CoreSyncBaseProvider<any, any>,
    onSite?: CoreAttachment[],
  ): Promise<Sent> {
    const site = await this.sites.getSite(siteId);
    const { callid } = row;
    const hindrance = await this.findHindrance(row, rows, siteId);
    if (hindrance) {
      return hindrance;
    }
    const item = toItem(row, siteId, feature.format);
    const { work, unreadable, isNewer } = item;
    if (isNewer) {
      return 'skipped';
    }
    if (unreadable !== undefined) {
      await rows.fail(callid, { message: this.store.unreadable() }, true);

      return 'refused';
    }
    if (row.version !== feature.format.version) {
      await rows.convert(row, item, feature.format.version);
    }
    const memoryOf = (field: string): CoreUploadMemory => ({
      get: () => areasOf(row)[field],
      set: (current) => {
        row.area = JSON.stringify({ ...areasOf(row), [field]: current });

        return rows.keepArea(callid, row.area);
      },
    });
    const base = await this.settleFormer(row, rows, site, item);
    const { area } = row;
    if (!(await rows.claim(callid))) {
      return 'skipped';
    }

    const files = onSite ? mergeFiles(item.files, base?.files, onSite) : item.files;
    const begun = base && { ...base, files: onSite ?? base.files };
    const call: { isMade?: boolean; answer?: unknown; onSite?: CoreAttachment[] } = {};
    const areas = new Map<string, number>();
    const sending = { site, siteId, parent: parse(row.parentanswer), begun: begun?.work };
    try {
      await this.perform(row, work, feature, {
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
            if (begun && !row.removed) {
              original = await findOriginal(name, begun, { files, areas }, (before, looking) =>
                this.perform(row, before, feature, { ...sending, ...looking }),
              );
              // Whoever is writing on hasn't seen the files of others.
              await rows.keepSent(row.id, { work, files: item.files, base });
            }
            const answer = await site.write(name, params, { callid, original });
            call.answer = answer ?? null;

            return answer;
          } catch (error) {
            // What the site refuses it hasn't done, so the feature may mend it.
            call.isMade = !isRefusal(error);
            const { details } = error as Partial<CoreWSError>;
            if (begun && details?.theirs) {
              call.onSite = takeFiles(details.theirs, params, begun, areas);
              details.theirs = placeInWork(details.theirs, params, feature.toWork);
            }
            throw error;
          }
        },
      });
    } catch (error) {
      if (area && (error as CoreWSError | undefined)?.errorcode === 'draftnotfound') {
        // The site doesn't keep files for ever that nothing has taken.
        await rows.keepArea(callid, (row.area = null));

        return this.send(row, rows, siteId, feature, onSite);
      }
      const isNews = !!call.onSite && !isSame(call.onSite, begun!.files);
      if (isNews && !Object.keys((error as CoreWSError).details!.theirs!).length) {
        return this.send(row, rows, siteId, feature, call.onSite);
      }
      if (call.answer === undefined) {
        const newest = isNews ? call.onSite : onSite;
        if (newest && isRefusal(error)) {
          // The user has to decide, and sees the files of all.
          const merged = mergeFiles(item.files, base!.files, newest);
          await rows.showFiles(callid, merged, { ...base, files: newest });
        }

        return this.fail(row, rows, siteId, item, error);
      }
      this.logger.error(`"${row.component}" failed over the site's answer`, error);
    }
    if (row.removed) {
      await rows.drop(callid);
      if (row.earlier !== null && !call.isMade) {
        await this.tellItStays(row, siteId);
      }
    } else {
      await this.finish(row, rows, siteId, { ...item, base }, call.answer);
    }

    return 'sent';
  }

  /** What comes after something else needs the site's answer to that. */
  private async findHindrance(row: OfflineRow, rows: OfflineRows, siteId: string): Promise<Sent | undefined> {
    const { parent, parentanswer, removed, callid } = row;
    if (!parent || parentanswer !== null || removed) {
      return undefined;
    }
    if ((await rows.get({ id: parent })).length) {
      return 'skipped';
    }
    row.parentanswer = this.store.answers.get(`${siteId}${-parent}`) ?? null;
    if (row.parentanswer !== null) {
      return undefined;
    }
    await rows.fail(callid, this.orphaned(), true);

    return 'refused';
  }

  /**
   * The answers to older versions were lost. Until it is known what became of them, the site could get both.
   *
   * @returns From what the user has made this version.
   */
  private async settleFormer(
    row: OfflineRow,
    rows: OfflineRows,
    site: CoreSite,
    item: CoreOfflineItem,
  ): Promise<CoreOfflineBase | undefined> {
    let { base } = item;
    for (const former of row.former.split(' ').slice(0, -1)) {
      const { answer } = await site.write('core_site_withdraw_call', { callid: former });
      if (answer === undefined) {
        await rows.forget(row.id, former);
      } else {
        base = base && row.sent ? goOnFrom(parse(row.sent), base) : base;
        row.earlier = newest(answer, row);
        row.area = null;
        await rows.settle(row.id, former, row.earlier, base);
      }
    }

    return base;
  }

  private async perform(
    { component, key, earlier, removed }: OfflineRow,
    work: any,
    feature: CoreSyncBaseProvider<any, any>,
    sending: CoreOfflineSending,
  ): Promise<void> {
    if (removed) {
      if (earlier !== null) {
        await feature.takeBack?.(work, parse(earlier), sending);
      }
    } else if (earlier === null || key !== null) {
      await feature.send(work, sending);
    } else if (feature.sendChange) {
      await feature.sendChange(work, parse(earlier), sending);
    } else {
      this.logger.warn(`"${component}" can't change what the site has already`);
      throw new CoreRefusedError('sentmeanwhile', this.translate.instant('core.offline.sentmeanwhile'));
    }
  }

  private async finish(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    item: CoreOfflineItem,
    answer: unknown,
  ): Promise<void> {
    const text = newest(answer, row);
    const [current] = await rows.get({ id: row.id });
    const base: CoreOfflineBase | undefined = parse(current?.base ?? null);
    this.store.answers.set(`${siteId}${-row.id}`, text);
    // Before it leaves the queue, so that no screen misses it between the two.
    this.taken.add(item, row.key, parse(text));
    await rows.finish(row, text, base && goOnFrom(item, base));
    const isLatest = !(await rows.get({ id: row.id, saved: 1 })).length;
    this.settle(row, isLatest ? { answer } : {});
  }

  /** Rejects when the site has not looked at the work, so that the rest of it waits too. */
  private async fail(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    item: CoreOfflineItem,
    error: unknown,
  ): Promise<Sent> {
    if (canSendLater(error)) {
      throw error;
    }
    this.logger.debug(`The site did not take work of "${row.component}"`, error);
    const message = this.domUtils.getErrorMessage(error) || this.translate.instant('core.whoops');
    const isRefused = isRefusal(error);
    if (isRefused && row.removed) {
      await rows.drop(row.callid);
      await this.tellItStays(row, siteId, message);

      return 'refused';
    }
    const { name, text, link } = await this.store.describe({ ...item, problem: undefined });
    if (isRefused && !name) {
      // Nobody knows of it, such as that something was looked at.
      await rows.drop(row.callid);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      const now = (await this.sites.getSite(siteId)).now();
      const since = item.problem?.since ?? now;
      await rows.fail(row.callid, { message, name, text, link, fields, theirs, since }, isRefused);
      if (!isRefused) {
        return error instanceof CoreWSError && now - since < LONGEST_DELAY ? 'failed' : 'faulty';
      }
    }
    const isAwaited = this.settle(row, { error });
    if (name && !isAwaited) {
      await this.tell(row, siteId, 'core.warningofflinedatadeleted', { name, error: message });
    }

    return 'refused';
  }

  /** The user has taken it back, and thinks that it is gone. */
  private async tellItStays(row: OfflineRow, siteId: string, error = ''): Promise<void> {
    const { name } = await this.store.describe(toItem(row, siteId));
    if (name) {
      await this.tell(row, siteId, 'core.offline.stays', { name, error });
    }
  }

  private async tell(
    { component, syncid }: OfflineRow,
    siteId: string,
    key: string,
    values: Record<string, string>,
  ): Promise<void> {
    await this.sync.addWarning(component, parse(syncid), this.translate.instant(key, values), siteId);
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

/** The next version is made from what the site has now. The answer to a change may say only what is new. */
function newest(answer: unknown, { earlier }: OfflineRow): string {
  const known = parse(earlier);
  const areRecords = [known, answer].every((value) => value instanceof Object && !Array.isArray(value));

  return JSON.stringify(areRecords ? { ...known, ...(answer as object) } : (answer ?? known ?? null));
}

/**
 * What the next version is made from once the site has this one.
 *
 * @param known What it was made from so far, with what its writer has seen of others.
 */
function goOnFrom(
  { work, files, base }: Pick<CoreOfflineItem, 'work' | 'files' | 'base'>,
  known: CoreOfflineBase,
): CoreOfflineBase {
  return { ...known, work: mergeVersions(work, base?.work, known.work).value, files };
}

/** How far the files have come, by the lists of the form. Older rows know a single list. */
function areasOf({ area }: OfflineRow): Record<string, CoreUploadArea | undefined> {
  const known = parse(area) ?? {};

  return 'itemid' in known ? { '': known } : known;
}

import { Injectable, Injector, inject, runInInjectionContext } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreNetworkError, CoreWSError, canSendLater, isRefusal } from '@classes/errors';
import { dropNull } from '@classes/missing';
import type { ServerAnswer } from '@classes/server';
import type { CoreSite } from '@classes/site';
import { mergeVersions } from '@classes/versions';

import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CoreSyncProvider } from '../sync';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from '../utils/dom';
import { OfflineAttempt, type OfflineDelivery } from './attempt';
import { type CoreOfflineBase, type CoreOfflineItem, type CoreOfflineProblem, parse, toItem } from './item';
import type { OfflineRows } from './rows';
import { CoreOfflineStore } from './store';
import type { CoreSyncBaseProvider } from './sync-base';
import type { OfflineRow } from './table';

/** The result of trying to send one piece of work. */
export type Sent =
  | 'sent'
  | 'refused'
  /** The site can be reached, but doesn't get this: a firewall, a limit or a fault of the site stops the call. */
  | 'blocked'
  /** An error of the site that nobody has foreseen. */
  | 'failed'
  /** The fault lies in this work alone. */
  | 'failedAlone'
  /** Only a newer version of the application can send it, or the user has just changed it. */
  | 'skipped';

/** How long a piece that fails may hold up the following work, in milliseconds. */
const LONGEST_DELAY = 86400000;
/** How long a site has for the answer that shows that it can be reached, in milliseconds. */
const PROBE_PATIENCE = 10000;

/** The result for somebody who waits for it: an answer or an error, or neither while the work has to wait. */
export interface Outcome {
  answer?: unknown;
  error?: unknown;
}

/** Sends one piece of work to its site and stores the result. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineSender {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly injector = inject(Injector);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreOfflineSender');
  private readonly sites = inject(CoreSitesProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** Tells the result to whoever waits for it, by the id of the version. */
  private readonly awaited = new Map<string, (outcome: Outcome) => void>();

  /** Resolves when the site has taken or refused this version. */
  awaitOutcome(callid: string): Promise<Outcome> {
    return new Promise((resolve) => this.awaited.set(callid, resolve));
  }

  /** @returns False when the result was told before. */
  stopAwaiting(callid: string): boolean {
    return this.awaited.delete(callid);
  }

  /**
   * Sends one version of an item. Rejects when the site can't be reached, so that the rest of the work waits, too.
   *
   * @param onProgress Called while its files move on.
   */
  async send(
    row: OfflineRow,
    rows: OfflineRows,
    siteId: string,
    feature: CoreSyncBaseProvider<any, any>,
    onProgress: () => void,
  ): Promise<Sent> {
    const item = toItem(row, siteId, feature.format);
    if (item.isNewer) {
      return 'skipped';
    }
    if (item.unreadable !== undefined) {
      await rows.keepProblem(row.callid, { message: this.store.unreadableText }, true);

      return 'refused';
    }
    if (row.version !== feature.format.version) {
      await rows.keepConverted(row, item, feature.format.version);
    }
    const site = await this.sites.getSite(siteId);
    const delivery = { row, item, rows, site, siteId, feature, onProgress };
    try {
      delivery.item = { ...item, base: await this.settleFormer(row, rows, site, item) };
    } catch (error) {
      if (isRefusal(error)) {
        // It says nothing of the work itself.
        throw error;
      }

      return this.keepFailure(delivery, error);
    }

    return this.deliver(delivery);
  }

  private async deliver(delivery: OfflineDelivery): Promise<Sent> {
    const { row, rows } = delivery;
    let filesOnSite: CoreAttachment[] | undefined;
    // The user may change the work or withdraw it between two attempts.
    while (await rows.markAsTried(row.callid)) {
      const attempt = runInInjectionContext(this.injector, () => new OfflineAttempt(delivery, filesOnSite));
      const result = await attempt.run();
      if (result.state === 'failed') {
        return this.keepFailure(delivery, result.error);
      }
      if (result.state === 'taken') {
        await this.keepSuccess(delivery, result);

        return 'sent';
      }
      filesOnSite = result.filesOnSite;
    }

    return 'skipped';
  }

  /**
   * Asks the site about older versions whose answers were lost. Without this it could get both versions.
   *
   * @returns The version on the site that this one was made from.
   */
  private async settleFormer(
    row: OfflineRow,
    rows: OfflineRows,
    site: CoreSite,
    item: CoreOfflineItem,
  ): Promise<CoreOfflineBase | undefined> {
    let { base } = item;
    for (const former of row.former.split(' ').slice(0, -1)) {
      // An answer of null says that the call was carried out, as deletions are.
      const { answer }: ServerAnswer<'core_site_withdraw_call'> = await site.callByName('core_site_withdraw_call', {
        callid: former,
      });
      if (answer === undefined) {
        await rows.forgetFormerCall(row.id, former);
      } else {
        base = row.sent ? goOnFrom(parse(row.sent), base) : base;
        row.earlier = newest(dropNull(answer), row);
        row.area = null;
        await rows.keepFormerAnswer(row.id, former, row.earlier, base);
      }
    }

    return base;
  }

  private async keepSuccess(
    { row, rows, siteId, item }: OfflineDelivery,
    { answer, hasCalled }: { answer: unknown; hasCalled: boolean },
  ): Promise<void> {
    if (row.removed) {
      await rows.delete(row.callid);
      if (row.earlier !== null && !hasCalled) {
        await this.tellItStays(row, siteId);
      }

      return;
    }
    const text = newest(answer, row);
    const [current] = await rows.get({ id: row.id });
    const known: CoreOfflineBase | undefined = parse(current?.base ?? null);
    // Of work with a key the last one counts, unless its form has said what it started from.
    const base = known || row.key === null ? goOnFrom(item, known) : undefined;
    await rows.markAsTaken(row, text, base);
    if (this.awaited.has(row.callid)) {
      // Its form closes now. The screen behind that must not call it unsent until all other work was sent, too.
      this.store.tellChange(row, siteId, true);
    }
    const isLatest = !(await rows.get({ id: row.id, saved: 1 })).length;
    this.tellOutcome(row, isLatest ? { answer } : {});
  }

  /**
   * Stores why the site has not taken the work. Rejects when the site hasn't looked at it, so that the rest of the work
   * waits, too.
   */
  private async keepFailure(
    { row, rows, site, siteId, item, feature }: OfflineDelivery,
    error: unknown,
  ): Promise<Sent> {
    const isBlocked = error instanceof CoreNetworkError && (await this.canReach(site));
    if (canSendLater(error) && !isBlocked) {
      throw error;
    }
    this.logger.debug(`The site did not take work of "${row.component}"`, error);
    const message = isBlocked
      ? this.translate.instant('core.offline.blocked')
      : this.domUtils.getErrorMessage(error) || this.translate.instant('core.whoops');
    const isRefused = isRefusal(error);
    if (isRefused && row.removed) {
      await rows.delete(row.callid);
      await this.tellItStays(row, siteId, message);

      return 'refused';
    }
    const { name, text, link } = await this.store.describe({ ...item, problem: undefined, draft: undefined });
    if (isRefused && !name) {
      // The user doesn't know about such work, for example that something was viewed.
      await rows.delete(row.callid);
    } else {
      const { fields, theirs } = (error as CoreWSError | undefined)?.details ?? {};
      const now = site.now();
      const { since }: Partial<CoreOfflineProblem> = parse(row.problem) ?? {};
      // A connection may break for a moment. Only what doesn't get through again needs an explanation.
      const isBreak = isBlocked && error.errorcode === 'networkerror' && since === undefined;
      const problem: Partial<CoreOfflineProblem> = {
        message: isBreak ? undefined : message,
        name,
        text,
        link,
        fields,
        theirs,
        isOutdated: (isRefused && feature.outdatedCodes.includes(error.errorcode)) || undefined,
        since: since ?? now,
      };
      await rows.keepProblem(row.callid, problem, isRefused);
      if (!isRefused) {
        return isBlocked ? 'blocked' : error instanceof CoreWSError ? 'failed' : 'failedAlone';
      }
    }
    const isKnown = this.tellOutcome(row, { error });
    if (name && !isKnown && ![...this.store.forms].some((shows) => shows(siteId, -row.id))) {
      await rows.markAsUntold(row.callid);
    }

    return 'refused';
  }

  canReach(site: CoreSite): Promise<boolean> {
    return site.canBeReached(PROBE_PATIENCE);
  }

  /** Tells the user that withdrawn work is still on the site. */
  private async tellItStays(row: OfflineRow, siteId: string, error = ''): Promise<void> {
    const { name } = await this.store.describe(toItem(row, siteId));
    if (name) {
      const text = this.translate.instant('core.offline.stays', { name, error });
      await this.sync.addWarning(row.component, parse(row.syncid), text, siteId);
    }
  }

  /** @returns Whether somebody has waited for the result, and tells the user. */
  private tellOutcome({ callid }: OfflineRow, outcome: Outcome): boolean {
    const resolve = this.awaited.get(callid);
    this.awaited.delete(callid);
    resolve?.(outcome);

    return !!resolve;
  }
}

/**
 * Whether the work after a piece that can't be sent has to wait, too.
 *
 * @param now At the site, in milliseconds.
 */
export function holdsUpOthers({ problem }: OfflineRow, now: number): boolean {
  const { since = now }: Partial<CoreOfflineProblem> = parse(problem) ?? {};

  return now - since < LONGEST_DELAY;
}

/** Gives the site's newest answer to an item. The answer to a change may hold only what has changed. */
function newest(answer: unknown, { earlier }: OfflineRow): string {
  const known = parse(earlier);
  const areRecords = [known, answer].every((value) => value instanceof Object && !Array.isArray(value));

  return JSON.stringify(areRecords ? { ...known, ...(answer as object) } : (answer ?? known ?? null));
}

/**
 * Gives the version that the next change starts from once the site has this one.
 *
 * @param known The version that the changes started from so far, with what the user has seen of others. New work has
 *   none.
 */
function goOnFrom(
  { work, files, base }: Pick<CoreOfflineItem, 'work' | 'files' | 'base'>,
  known?: CoreOfflineBase,
): CoreOfflineBase {
  return { ...known, work: mergeVersions(work, base?.work, known?.work).value, files };
}

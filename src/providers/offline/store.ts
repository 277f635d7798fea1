import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteEvent } from '@classes/events';

import { CoreEventsProvider } from '../events';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineFiles } from './files';
import { type CoreOfflineChange, type CoreOfflineItem, type CoreOfflineNewWork, toItem } from './item';
import { OfflineRows, type OfflineWork } from './rows';
import type { CoreOfflineDescription } from './sync-base';
import type { OfflineRow } from './table';

/** Keeps the offline work of all features, and says what there is of it. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineStore {
  /** Something was stored, sent, refused or removed. */
  static readonly CHANGED = 'offline_work_changed' as CoreSiteEvent<CoreOfflineChange>;

  private readonly events = inject(CoreEventsProvider);
  private readonly features = inject(CoreOfflineFeatures);
  private readonly files = inject(CoreOfflineFiles);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /** What sites have answered since the start, by site and row: a screen may not know yet that its work was sent. */
  readonly answers = new Map<string, string>();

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

  async keep(siteId: string, work: CoreOfflineNewWork): Promise<OfflineRow> {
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
  answerTo(siteId: string, localId: number): string {
    const answer = this.answers.get(`${siteId}${localId}`);
    if (answer === undefined) {
      throw new CoreError(this.translate.instant('core.offline.sentmeanwhile'));
    }

    return answer;
  }

  /** Since this start. */
  wasSent({ siteId, localId }: CoreOfflineItem): boolean {
    return this.answers.has(`${siteId}${localId}`);
  }

  changed({ component, syncid }: OfflineRow, siteId: string): void {
    this.events.trigger(CoreOfflineStore.CHANGED, { component, syncId: JSON.parse(syncid) }, siteId);
  }

  async tidyFiles(siteId: string): Promise<void> {
    await this.files.tidy(siteId, async () => (await this.rowsOf(siteId)).getFiles());
  }

  async rowsOf(siteId: string): Promise<OfflineRows> {
    return new OfflineRows(await this.sites.getSiteDb(siteId));
  }
}

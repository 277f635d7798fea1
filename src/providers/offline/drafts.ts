import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

import { CoreEventsProvider } from '../events';
import { CoreOfflineFiles } from './files';
import {
  type CoreOfflineDraft,
  type CoreOfflineFormat,
  type CoreOfflineItem,
  type CoreOfflineNewWork,
  toItem,
} from './item';
import type { OfflineWork } from './rows';
import { CoreOfflineStore } from './store';
import type { OfflineRow } from './table';

/** Of what was begun and never saved, in milliseconds. */
const LIFETIME = 90 * 24 * 60 * 60 * 1000;

/** What stands in forms and was not saved yet: a part of the offline work that nobody sends. */
@Injectable({ providedIn: 'root' })
export class CoreOfflineDrafts {
  private readonly events = inject(CoreEventsProvider);
  private readonly files = inject(CoreOfflineFiles);
  private readonly store = inject(CoreOfflineStore);

  /** What stands in a form, as it was left: found by its own id or by its key. */
  async open(
    siteId: string,
    component: string,
    place: { localId?: number; key?: string; format?: CoreOfflineFormat },
  ): Promise<CoreOfflineItem | undefined> {
    const { localId, key } = place;
    const [row] = await (
      await this.store.rowsOf(siteId)
    ).get({ component, removed: 0, ...(localId ? { id: -localId } : { key }) });

    return row && toItem(row, siteId, place.format);
  }

  /** What was begun under one id, and what is being made of that which was saved. */
  async getAll(
    siteId: string,
    component: string,
    syncId: number | string,
    format: CoreOfflineFormat,
  ): Promise<CoreOfflineItem[]> {
    const rows = await this.store.rowsOf(siteId);
    const found = await rows.get({ component, removed: 0, syncid: JSON.stringify(syncId) });

    return found.map((row) => toItem(row, siteId, format)).filter(({ draft }) => draft);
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
    const { component, localId, after, files = [], base } = work;
    const version = work.format?.version ?? 1;
    const rows = await this.store.rowsOf(siteId);
    const callid = crypto.randomUUID();

    return this.files.whileStored(callid, async () => {
      const time = await this.store.now(siteId);
      const kept = await this.files.copy(files, siteId, callid);
      const draft = JSON.stringify({ work: work.work, files: kept, time, page: work.page, version });
      const row: OfflineWork = {
        callid,
        component,
        key: work.key === undefined ? null : String(work.key),
        syncid: JSON.stringify(work.syncId),
        work: 'null',
        files: '[]',
        time,
        base: base ? JSON.stringify(base) : null,
        version,
        parent: after ? -after : null,
        parentanswer: (after && this.store.answers.get(`${siteId}${after}`)) || null,
      };
      if (localId && (await rows.write(draft, row, -localId))) {
        return { localId, files: kept };
      }
      const id = await rows.begin(draft, { ...row, earlier: localId ? this.store.answerTo(siteId, localId) : null });
      this.store.changed({ ...row, id } as OfflineRow, siteId);

      return { localId: -id, files: kept };
    });
  }

  /** Nobody comes back to them any more. Until then they stand in "Not sent yet". */
  async forgetOld(siteId: string): Promise<void> {
    await (await this.store.rowsOf(siteId)).forgetDrafts((await this.store.now(siteId)) - LIFETIME);
    await this.store.tidyFiles(siteId);
  }

  /** The files stay on the device until that is ended, also when the site has them. */
  useFiles(files: CoreAttachment[]): () => void {
    return this.files.use(files);
  }

  /** The user gives up what stands in a form. What was saved before stays. */
  async discard({
    siteId,
    localId,
    component,
    syncId,
  }: Pick<CoreOfflineItem, 'siteId' | 'localId' | 'component' | 'syncId'>): Promise<void> {
    await (await this.store.rowsOf(siteId)).discardDraft(-localId);
    this.events.trigger(CoreOfflineStore.CHANGED, { component, syncId }, siteId);
    await this.store.tidyFiles(siteId);
  }
}

import { Injectable, inject } from '@angular/core';

import { DRAFTS_TABLE } from '../drafts';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { textsIn } from './item';
import type { OfflineWork } from './rows';
import { OFFLINE_TABLE, type OfflineRow } from './table';

/** What earlier versions kept of forms that keep it in the offline queue now, by the pages on which they stood. */
const MOVED = [
  'AddonMessages ',
  'ADDON-MOD-FORUM-EDIT-POST',
  'PAGE-ADDON-CALENDAR-EDIT-EVENT',
  'PAGE-ADDON-MESSAGES-DISCUSSION',
  'PAGE-ADDON-MOD-ASSIGN-SUBMISSION-REVIEW',
  'PAGE-ADDON-MOD-FORUM-DISCUSSION',
  'PAGE-ADDON-MOD-FORUM-NEW-DISCUSSION',
  'PAGE-ADDON-NOTES-ADD',
  'PAGE-CORE-COMMENTS-ADD',
];

/**
 * Shows half-written texts of earlier versions among what was not sent, to be copied: no form finds them any more.
 */
@Injectable({ providedIn: 'root' })
export class CoreOldDrafts {
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async show(siteId: string): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    const rows = await db.getRecords<{ id: string; data: string; timemodified: number }>(DRAFTS_TABLE.name);
    const name = this.translate.instant('core.form.halfwritten');

    for (const { id, data, timemodified: time } of rows.filter((row) => MOVED.some((page) => row.id.includes(page)))) {
      const text = textOf(data);
      const row: OfflineWork & Pick<OfflineRow, 'refused' | 'problem'> = {
        component: 'CoreFormDraft',
        syncid: '0',
        work: JSON.stringify({ text }),
        files: '[]',
        time,
        callid: crypto.randomUUID(),
        version: 1,
        refused: 1,
        problem: JSON.stringify({ name, text, message: '', isOrphan: true }),
      };
      await db.executeBatch([
        ...(text ? [db.getSqlInsertQuery(OFFLINE_TABLE.name, row)] : []),
        [`DELETE FROM ${DRAFTS_TABLE.name} WHERE id = ?`, [id]],
      ]);
    }
  }
}

function textOf(json: string): string {
  const data = JSON.parse(json);
  // Paths of chosen files.
  if (Array.isArray(data)) {
    return '';
  }

  return typeof data === 'string' ? data : typeof data?.text === 'string' ? data.text : textsIn(json);
}

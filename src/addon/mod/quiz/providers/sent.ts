import { Injectable, inject } from '@angular/core';

import type { CoreQuestionAnswers } from '@core/question/server';
import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

import { mergeAnswers } from '../classes/answers';

const TABLE: CoreSiteTableSchema = {
  name: 'addon_mod_quiz_sent',
  columns: [
    { name: 'attemptid', type: 'INTEGER', primaryKey: true },
    { name: 'answers', type: 'TEXT' },
  ],
};

/**
 * Remembers which answers the site has got, for as long as an attempt lasts. The pages that are stored are older: without
 * a connection the answers would seem to be lost.
 */
@Injectable({ providedIn: 'root' })
export class AddonModQuizSentProvider {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  async get(attemptid: number, siteId = this.sites.getCurrentSiteId()): Promise<CoreQuestionAnswers> {
    const db = await this.sites.getSiteDb(siteId);
    const [row] = await db.getRecords<{ answers: string }>(TABLE.name, { attemptid });

    return row ? JSON.parse(row.answers) : {};
  }

  async add(attemptid: number, answers: CoreQuestionAnswers, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const all = mergeAnswers(await this.get(attemptid, siteId), answers);
    await (await this.sites.getSiteDb(siteId)).insertRecord(TABLE.name, { attemptid, answers: JSON.stringify(all) });
  }

  async clear(attemptid: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).deleteRecords(TABLE.name, { attemptid });
  }
}

import { Injectable, inject } from '@angular/core';

import type { CoreQuestionAnswers } from '@core/question/server';
import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

import { mergeAnswers } from '../classes/answers';

/** How far an attempt has come, and when it ends by what the site has said last, in seconds. */
export interface AddonModQuizPlace {
  page: number;
  endtime: number;
}

const TABLE: CoreSiteTableSchema = {
  name: 'addon_mod_quiz_sent',
  columns: [
    { name: 'attemptid', type: 'INTEGER', primaryKey: true },
    { name: 'answers', type: 'TEXT' },
  ],
};

const PLACES: CoreSiteTableSchema = {
  name: 'addon_mod_quiz_places',
  columns: [
    { name: 'attemptid', type: 'INTEGER', primaryKey: true },
    { name: 'page', type: 'INTEGER' },
    { name: 'endtime', type: 'INTEGER' },
  ],
};

/**
 * Remembers which answers the site has got and how the attempt stands, for as long as it lasts. The pages that are stored
 * are older: without a connection the answers would seem to be lost.
 */
@Injectable({ providedIn: 'root' })
export class AddonModQuizSentProvider {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE, PLACES]);
  }

  async getPlace(attemptid: number, siteId = this.sites.getCurrentSiteId()): Promise<AddonModQuizPlace | undefined> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<AddonModQuizPlace>(PLACES.name, { attemptid }))[0];
  }

  async setPlace(
    attemptid: number,
    { page, endtime }: AddonModQuizPlace,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).insertRecord(PLACES.name, { attemptid, page, endtime });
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
    const db = await this.sites.getSiteDb(siteId);
    await Promise.all([TABLE, PLACES].map(({ name }) => db.deleteRecords(name, { attemptid })));
  }
}

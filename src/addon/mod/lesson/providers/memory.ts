import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

/** What the device remembers of an attempt beside its steps. */
export interface AddonModLessonMemory {
  lessonid: number;
  retakeid: string;
  /** How many steps the user has seen the outcome of. */
  seen: number;
  /** It was finished without a connection, and the site doesn't have it yet, or has it since: then its user may look at it. */
  ending: '' | 'waits' | 'sent';
}

const TABLE: CoreSiteTableSchema = {
  name: 'addon_mod_lesson_memory',
  columns: [
    { name: 'lessonid', type: 'INTEGER', primaryKey: true },
    { name: 'retakeid', type: 'TEXT', notNull: true },
    { name: 'seen', type: 'INTEGER', notNull: true },
    { name: 'ending', type: 'TEXT', notNull: true },
  ],
};

/** Remembers of each lesson how far its user has read, and whether a sent attempt waits to be looked at. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonMemoryProvider {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  async get(lessonid: number, siteId?: string): Promise<AddonModLessonMemory | undefined> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<AddonModLessonMemory>(TABLE.name, { lessonid }))[0];
  }

  async set(memory: AddonModLessonMemory, siteId?: string): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).insertRecord(TABLE.name, memory);
  }
}

import { Injectable, inject } from '@angular/core';

import { CoreSecrets } from '@platform/secrets';
import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

import type { AddonModQuizPreflightData } from '../server';

const TABLE: CoreSiteTableSchema = {
  name: 'addon_mod_quiz_preflight',
  columns: [
    { name: 'attemptid', type: 'INTEGER', primaryKey: true },
    { name: 'data', type: 'TEXT' },
  ],
};

/**
 * Remembers what the access rules have asked before an attempt, such as a password, for as long as the attempt lasts: the
 * site wants to hear it again with answers that come after a restart.
 */
@Injectable({ providedIn: 'root' })
export class AddonModQuizPreflightProvider {
  private readonly secrets = inject(CoreSecrets);
  private readonly sites = inject(CoreSitesProvider);

  /** What is stored, by site and attempt. */
  private readonly known = new Map<string, string>();

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  /** Nothing in it when nothing is known. */
  async get(attemptid: number, siteId = this.sites.getCurrentSiteId()): Promise<AddonModQuizPreflightData> {
    try {
      const db = await this.sites.getSiteDb(siteId);
      const [row] = await db.getRecords<{ data: string }>(TABLE.name, { attemptid });

      const text = row ? await this.secrets.decrypt(row.data) : '{}';
      this.known.set(`${siteId}:${attemptid}`, text);

      return JSON.parse(text);
    } catch {
      // The key may be gone. Then the user is asked again.
      return {};
    }
  }

  async set(attemptid: number, data: AddonModQuizPreflightData, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const key = `${siteId}:${attemptid}`;
    const text = JSON.stringify(data);
    if ((this.known.get(key) ?? '{}') === text) {
      return;
    }
    this.known.set(key, text);
    const db = await this.sites.getSiteDb(siteId);
    if (Object.keys(data).length) {
      await db.insertRecord(TABLE.name, { attemptid, data: await this.secrets.encrypt(text) });
    } else {
      await db.deleteRecords(TABLE.name, { attemptid });
    }
  }
}

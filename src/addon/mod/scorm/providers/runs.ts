import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

import type { AddonModScormPlay } from './scorm';

const TABLE: CoreSiteTableSchema = {
  name: 'addon_mod_scorm_runs',
  columns: [
    { name: 'scoid', type: 'INTEGER', primaryKey: true },
    { name: 'attempt', type: 'TEXT' },
    { name: 'run', type: 'TEXT' },
  ],
};

/**
 * Remembers which run of the player each entry belongs to. What an earlier one still says, perhaps after a restart, knows
 * nothing of the later one.
 */
@Injectable({ providedIn: 'root' })
export class AddonModScormRunsProvider {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  async begin({ scoid, attempt, run }: AddonModScormPlay, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).insertRecord(TABLE.name, { scoid, attempt, run });
  }

  /** Whether another run has begun with the entry since. */
  async isOver({ scoid, attempt, run }: AddonModScormPlay, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    const db = await this.sites.getSiteDb(siteId);
    const [row] = await db.getRecords<{ run: string }>(TABLE.name, { scoid, attempt });

    return !!row && row.run !== run;
  }
}

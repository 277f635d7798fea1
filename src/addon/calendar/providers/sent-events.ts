import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider, type CoreSiteTableSchema } from '@providers/sites';

const TABLE: CoreSiteTableSchema = {
  name: 'addon_calendar_sent_events',
  columns: [
    { name: 'localid', type: 'INTEGER', primaryKey: true },
    { name: 'eventid', type: 'INTEGER', notNull: true },
  ],
};

/** Which ids the site has given to events made on this device: a screen may still know them by their first one. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarSentEvents {
  private readonly sites = inject(CoreSitesProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([TABLE]);
  }

  /** The id itself when the site has given none. */
  async getRealId(eventId: number, siteId: string): Promise<number> {
    const db = await this.sites.getSiteDb(siteId);
    const [sent] = eventId < 0 ? await db.getRecords<{ eventid: number }>(TABLE.name, { localid: eventId }) : [];

    return sent?.eventid ?? eventId;
  }

  async add(localId: number, eventId: number, siteId: string): Promise<void> {
    await (await this.sites.getSiteDb(siteId)).insertRecord(TABLE.name, { localid: localId, eventid: eventId });
  }
}

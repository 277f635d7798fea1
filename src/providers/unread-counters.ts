import { Injectable, inject } from '@angular/core';

import type { CoreDbTableSchema } from '@classes/sqlitedb';

import { CoreAppProvider } from './app';

const TABLE: CoreDbTableSchema = {
  name: 'unread_counters',
  columns: [
    { name: 'siteId', type: 'TEXT' },
    { name: 'feature', type: 'TEXT' },
    { name: 'number', type: 'INTEGER' },
  ],
  primaryKeys: ['siteId', 'feature'],
};

/** Remembers how much of each account its user has not seen, also while nobody is signed in. */
@Injectable({ providedIn: 'root' })
export class CoreUnreadCounters {
  private readonly db = inject(CoreAppProvider).getDB();
  private readonly ready = this.db.createTableFromSchema(TABLE);

  constructor() {
    this.ready.catch(() => undefined);
  }

  async set(siteId: string, feature: string, number: number): Promise<void> {
    await this.ready;
    await this.db.insertRecord(TABLE.name, { siteId, feature, number });
  }

  /** @param siteId All accounts without it. */
  async getTotal(siteId?: string): Promise<number> {
    await this.ready;
    const rows = await this.db.getRecords<{ number: number }>(TABLE.name, siteId === undefined ? {} : { siteId });

    return rows.reduce((sum, { number }) => sum + number, 0);
  }

  async forget(siteId: string): Promise<void> {
    await this.ready;
    await this.db.deleteRecords(TABLE.name, { siteId });
  }
}

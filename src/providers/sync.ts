import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider, type CoreSiteTableSchema } from './sites';
import { CoreTextUtilsProvider } from './utils/text';

const SYNC_TABLE: CoreSiteTableSchema = {
  name: 'sync',
  columns: [
    { name: 'component', type: 'TEXT', notNull: true },
    { name: 'id', type: 'TEXT', notNull: true },
    { name: 'time', type: 'INTEGER' },
    { name: 'warnings', type: 'TEXT' },
  ],
  primaryKeys: ['component', 'id'],
};

/** What is known of an item's last synchronisation. */
export interface CoreSyncRecord {
  /** In milliseconds; 0 when the item was never synchronised. */
  time: number;
  /** Texts that the user has not seen yet. */
  warnings: string[];
}

/**
 * Keeps synchronisation away from what the user is editing, and remembers when each item was last synchronised. An item
 * is named by a component and an id; `CoreSyncBaseProvider` does the rest for a feature.
 */
@Injectable({ providedIn: 'root' })
export class CoreSyncProvider {
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  /** The operations that block an item, by item. */
  private readonly blocks = new Map<string, Set<string>>();

  constructor() {
    this.sites.registerSiteTableSchemas([SYNC_TABLE]);
  }

  /** Screens call it when they open an item for editing, and `unblockOperation` in their destroy step. */
  blockOperation(component: string, id: number | string, operation = ''): void {
    const item = keyOf(component, id);
    this.blocks.set(item, (this.blocks.get(item) ?? new Set()).add(operation));
  }

  /** Screens may release the same block twice. */
  unblockOperation(component: string, id: number | string, operation = ''): void {
    this.blocks.get(keyOf(component, id))?.delete(operation);
  }

  /** While offline work is being sent at once, synchronisation must not send it too. */
  async whileBlocked<T>(component: string, id: number | string, work: () => Promise<T>): Promise<T> {
    const operation = crypto.randomUUID();
    this.blockOperation(component, id, operation);
    try {
      return await work();
    } finally {
      this.unblockOperation(component, id, operation);
    }
  }

  /** Without an operation: whether anything blocks the item. */
  isBlocked(component: string, id: number | string, operation?: string): boolean {
    const operations = this.blocks.get(keyOf(component, id));

    return !!operations && (operation ? operations.has(operation) : operations.size > 0);
  }

  async getSyncRecord(component: string, id: number | string, siteId?: string): Promise<CoreSyncRecord> {
    const db = await this.sites.getSiteDb(siteId);
    const [row] = await db.getRecords<{ time: number; warnings: string }>(SYNC_TABLE.name, {
      component,
      id: String(id),
    });

    // Rows of the previous generation hold what it had a use for.
    const warnings = this.textUtils.parseJSON<unknown>(row?.warnings);

    return { time: row?.time ?? 0, warnings: Array.isArray(warnings) ? warnings : [] };
  }

  /** Changes what is given and keeps the rest. */
  async updateSyncRecord(
    component: string,
    id: number | string,
    data: Partial<CoreSyncRecord>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    const { time, warnings } = { ...(await this.getSyncRecord(component, id, siteId)), ...data };

    await db.insertRecord(SYNC_TABLE.name, { component, id: String(id), time, warnings: JSON.stringify(warnings) });
  }
}

function keyOf(component: string, id: number | string): string {
  return `${component}#${id}`;
}

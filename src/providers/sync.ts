import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';

import { CoreEventsProvider } from './events';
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

interface Block {
  item: string;
  operation: string;
  siteId: string;
}

/**
 * Keeps the synchronisation from sending what the user is editing. Also remembers when each item was last synchronised,
 * and what the user has to be told about it. An item is named by a component and an id.
 */
@Injectable({ providedIn: 'root' })
export class CoreSyncProvider {
  /** Triggered when an item is no longer blocked. */
  static readonly RELEASED = 'sync_released' as CoreSiteEvent<{ component: string; id: number | string }>;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private blocks: Block[] = [];
  /** Texts are read and written back one change after the other. Otherwise one could be lost, or told twice. */
  private warned: Promise<unknown> = Promise.resolve();

  constructor() {
    this.sites.registerSiteTableSchemas([SYNC_TABLE]);
  }

  /**
   * Keeps an item from being synchronised. Screens call it when they open the item for editing, and `unblockOperation`
   * when they are destroyed.
   */
  blockOperation(component: string, id: number | string, operation = '', siteId = this.sites.getCurrentSiteId()): void {
    this.removeBlock(component, id, operation, siteId);
    this.blocks.push({ item: keyOf(component, id), operation, siteId });
  }

  /**
   * Removes a block. Screens may call this twice.
   *
   * @param siteId Without it the oldest such block is removed: when the account changes, the screens of the old one
   * close later.
   */
  unblockOperation(component: string, id: number | string, operation = '', siteId?: string): void {
    const released = this.removeBlock(component, id, operation, siteId);
    if (released && !this.isBlocked(component, id, '', released.siteId)) {
      this.events.trigger(CoreSyncProvider.RELEASED, { component, id }, released.siteId);
    }
  }

  /** Without an operation: whether anything blocks the item. */
  isBlocked(component: string, id: number | string, operation = '', siteId = this.sites.getCurrentSiteId()): boolean {
    const item = keyOf(component, id);

    return this.blocks.some(
      (block) => block.item === item && block.siteId === siteId && (!operation || block.operation === operation),
    );
  }

  /** When the item was last synchronised, in milliseconds; 0 for never. */
  async getTime(component: string, id: number | string, siteId: string): Promise<number> {
    return (await this.getRow(component, id, siteId))?.time ?? 0;
  }

  async setTime(component: string, id: number | string, siteId: string): Promise<void> {
    await this.updateRow(component, id, siteId, 'time', (await this.sites.getSite(siteId)).now());
  }

  /** Stores a text for the user, who may be somewhere else when something happens. */
  addWarning(component: string, id: number | string, text: string, siteId: string): Promise<void> {
    return this.inTurn(async () => {
      const warnings = this.warningsOf(await this.getRow(component, id, siteId));
      await this.updateRow(component, id, siteId, 'warnings', JSON.stringify([...warnings, text]));
    });
  }

  async hasWarnings(siteId: string): Promise<boolean> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<SyncRow>(SYNC_TABLE.name)).some((row) => this.warningsOf(row).length);
  }

  /** Gives the texts that the user hasn't seen yet, of one item or of all. They count as seen from then on. */
  takeWarnings(siteId: string, component?: string, id?: number | string): Promise<string[]> {
    return this.inTurn(async () => {
      const db = await this.sites.getSiteDb(siteId);
      const item = component === undefined ? {} : { component, id: String(id) };
      const warnings = (await db.getRecords<SyncRow>(SYNC_TABLE.name, item)).flatMap((row) => this.warningsOf(row));
      if (warnings.length) {
        await db.updateRecords(SYNC_TABLE.name, { warnings: null }, item);
      }

      return warnings;
    });
  }

  private inTurn<T>(change: () => Promise<T>): Promise<T> {
    const result = this.warned.catch(() => undefined).then(change);
    this.warned = result;

    return result;
  }

  private removeBlock(component: string, id: number | string, operation: string, siteId?: string): Block | undefined {
    const item = keyOf(component, id);
    const released = this.blocks.find(
      (block) => block.item === item && block.operation === operation && (!siteId || block.siteId === siteId),
    );
    this.blocks = this.blocks.filter((block) => block !== released);

    return released;
  }

  private async getRow(component: string, id: number | string, siteId: string): Promise<SyncRow | undefined> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<SyncRow>(SYNC_TABLE.name, { component, id: String(id) }))[0];
  }

  /** Writes one column only, because the others may be changing at the same time. */
  private async updateRow(
    component: string,
    id: number | string,
    siteId: string,
    column: keyof SyncRow,
    value: unknown,
  ): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    await db.executeBatch([
      [`INSERT OR IGNORE INTO ${SYNC_TABLE.name} (component, id) VALUES (?, ?)`, [component, String(id)]],
      [`UPDATE ${SYNC_TABLE.name} SET ${column} = ? WHERE component = ? AND id = ?`, [value, component, String(id)]],
    ]);
  }

  /** Rows of the previous generation of the application may hold something else. */
  private warningsOf(row?: SyncRow): string[] {
    const warnings = this.textUtils.parseJSON<unknown>(row?.warnings ?? '');

    return Array.isArray(warnings) ? warnings : [];
  }
}

interface SyncRow {
  time: number;
  warnings: string | null;
}

function keyOf(component: string, id: number | string): string {
  return `${component}#${id}`;
}

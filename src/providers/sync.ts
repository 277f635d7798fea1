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
 * Keeps synchronisation away from what the user is editing, and remembers when each item was last synchronised and what
 * the user has to be told of it. An item is named by a component and an id.
 */
@Injectable({ providedIn: 'root' })
export class CoreSyncProvider {
  /** Nothing keeps synchronisation away from an item any more. */
  static readonly RELEASED = 'sync_released' as CoreSiteEvent<{ component: string; id: number | string }>;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private blocks: Block[] = [];

  constructor() {
    this.sites.registerSiteTableSchemas([SYNC_TABLE]);
  }

  /** Screens call it when they open an item for editing, and `unblockOperation` in their destroy step. */
  blockOperation(component: string, id: number | string, operation = '', siteId = this.sites.getCurrentSiteId()): void {
    this.release(component, id, operation, siteId);
    this.blocks.push({ item: keyOf(component, id), operation, siteId });
  }

  /**
   * Screens may release the same block twice.
   *
   * @param siteId Unless it is given, the oldest such block goes: when the account changes, its screens close after it.
   */
  unblockOperation(component: string, id: number | string, operation = '', siteId?: string): void {
    const released = this.release(component, id, operation, siteId);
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
    await this.update(component, id, siteId, { time: (await this.sites.getSite(siteId)).now() });
  }

  /** Keeps a text for the user, who may not be there when something happens. */
  async addWarning(component: string, id: number | string, text: string, siteId: string): Promise<void> {
    const warnings = this.warningsOf(await this.getRow(component, id, siteId));
    await this.update(component, id, siteId, { warnings: JSON.stringify([...warnings, text]) });
  }

  async hasWarnings(siteId: string): Promise<boolean> {
    const db = await this.sites.getSiteDb(siteId);

    return (await db.getRecords<SyncRow>(SYNC_TABLE.name)).some((row) => this.warningsOf(row).length);
  }

  /** What the user has not been told yet, of one item or of all. Asking for it counts as telling. */
  async takeWarnings(siteId: string, component?: string, id?: number | string): Promise<string[]> {
    const db = await this.sites.getSiteDb(siteId);
    const item = component === undefined ? {} : { component, id: String(id) };
    const warnings = (await db.getRecords<SyncRow>(SYNC_TABLE.name, item)).flatMap((row) => this.warningsOf(row));
    if (warnings.length) {
      await db.updateRecords(SYNC_TABLE.name, { warnings: null }, item);
    }

    return warnings;
  }

  private release(component: string, id: number | string, operation: string, siteId?: string): Block | undefined {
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

  private async update(component: string, id: number | string, siteId: string, data: Partial<SyncRow>): Promise<void> {
    const db = await this.sites.getSiteDb(siteId);
    const row = await this.getRow(component, id, siteId);
    await db.insertRecord(SYNC_TABLE.name, { ...row, component, id: String(id), ...data });
  }

  /** Rows of the previous generation hold what it had a use for. */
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

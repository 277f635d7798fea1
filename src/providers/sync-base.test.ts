import { Injectable, type Injector } from '@angular/core';
import { beforeEach, describe, expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreSitesProvider } from './sites';
import { CoreSyncProvider } from './sync';
import { CoreSyncBaseProvider, type CoreSyncResult } from './sync-base';

@Injectable({ providedIn: 'root' })
class NotesSync extends CoreSyncBaseProvider {
  protected readonly component = 'notes';
  pending: Record<string, number[]> = { a: [1, 2, 3], b: [7] };
  readonly send = vi.fn(async (_id: number, _siteId: string): Promise<CoreSyncResult> => ({ updated: true, warnings: [] }));
  readonly announced = vi.fn();

  protected getPendingItems = async (siteId: string) => this.pending[siteId];
  protected sendItem = (id: number, siteId: string) => this.send(id, siteId);
  protected override autoSynced = this.announced;
}

describe('synchronisation of offline work', () => {
  let services: Injector;
  let sync: NotesSync;
  let blocks: CoreSyncProvider;
  const sent = () => sync.send.mock.calls.map(([id, siteId]) => `${siteId}${id}`);

  beforeEach(async () => {
    services = createServices();
    blocks = services.get(CoreSyncProvider);
    sync = services.get(NotesSync);
    const sites = services.get(CoreSitesProvider);
    for (const id of ['a', 'b']) {
      await sites.addSite(id, `https://${id}.example`, 'token', { username: 'mina' } as never);
    }
    vi.spyOn(sites, 'getCurrentSiteId').mockReturnValue('a');
    // Without a session object the current account is read like any other.
    vi.spyOn(sites, 'getSite').mockImplementation(async (id = 'a') => ({ getDb: () => databases[id] }) as never);
    const databases = { a: services.get(CoreAppProvider).getDB(), b: services.get(CoreAppProvider).getDB() } as Record<string, any>;
    await databases['a'].execute('CREATE TABLE sync (component TEXT, id TEXT, time INTEGER, warnings TEXT, PRIMARY KEY (component, id))');
  });

  it('keeps away from what a screen is editing until it is released', async () => {
    blocks.blockOperation('notes', 2);
    blocks.blockOperation('notes', 2, 'player');
    await expect(sync.sync(2)).rejects.toThrow();
    await sync.syncAll('a');
    expect(sent()).toEqual(['a1', 'a3']);

    blocks.unblockOperation('notes', 2);
    blocks.unblockOperation('notes', 2);
    expect(blocks.isBlocked('notes', 2), 'the player still has it').toBe(true);
    expect([blocks.isBlocked('notes', 2, 'player'), blocks.isBlocked('other', 2), blocks.isBlocked('notes', 3)]).toEqual([true, false, false]);
    blocks.unblockOperation('notes', 2, 'player');
    blocks.unblockOperation('notes', 99);
    await sync.syncAll('a');
    expect(sent()).toEqual(['a1', 'a3', 'a2']);
  });

  it('never sends one item twice at once, and lets screens wait for it', async () => {
    let arrive!: (result: CoreSyncResult) => void;
    sync.send.mockImplementationOnce(() => new Promise((resolve) => (arrive = resolve)));
    const [first, second, waited] = [sync.sync(1), sync.sync(1), vi.fn()];
    void sync.waitForSync(1).then(waited);
    await vi.waitFor(() => expect(sync.send).toHaveBeenCalled());
    expect([sync.isSyncing(1), sync.isSyncing(2), waited.mock.calls.length]).toEqual([true, false, 0]);

    arrive({ updated: true, warnings: [] });
    expect(await first).toBe(await second);
    expect(sync.send).toHaveBeenCalledOnce();
    await vi.waitFor(() => expect(waited).toHaveBeenCalled());
    expect(sync.isSyncing(1)).toBe(false);
  });

  it('goes on after a failure, and tries what has failed again at once', async () => {
    sync.send.mockRejectedValueOnce(new Error('no answer'));
    await expect(sync.syncAll('a')).rejects.toThrow('no answer');
    expect(sent()).toEqual(['a1', 'a2', 'a3']);

    await sync.syncAll('a');
    expect(sent()).toEqual(['a1', 'a2', 'a3', 'a1']);
    await sync.syncAll('a', true);
    expect(sent()).toHaveLength(7);
  });

  it('remembers when it was and what the site refused, until the user has seen it', async () => {
    sync.send.mockResolvedValueOnce({ updated: true, warnings: ['The note was too long'] });
    await sync.syncAll('a');

    expect(await sync.getSyncTime(1)).toBeGreaterThan(Date.now() - 60000);
    expect(sync.announced).toHaveBeenCalledWith(1, { updated: true, warnings: ['The note was too long'] }, 'a');
    expect(await sync.takeSyncWarnings(1)).toEqual(['The note was too long']);
    expect(await sync.takeSyncWarnings(1)).toEqual([]);
    expect(await sync.getSyncTime(1)).toBeGreaterThan(0);
    expect(await sync.getReadableSyncTime(99)).toBe('');
  });
});

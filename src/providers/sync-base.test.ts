/*
 * Runs the base class's queue through a small subclass that keeps its offline work in a plain
 * object and sends it through a mock. The tests make that mock fail, hang or refuse, then look at
 * which calls it got, what is still pending and what was stored as time and warnings. Blocks are
 * set on the same sync service that the subclass asks before it sends.
 */
import { Injectable, type Injector } from '@angular/core';
import { beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreNetworkError, CoreRefusedError, CoreWSError } from '@classes/errors';

import { createServices } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreSitesProvider } from './sites';
import { CoreSyncProvider } from './sync';
import { CoreSyncBaseProvider } from './sync-base';

@Injectable({ providedIn: 'root' })
class NotesSync extends CoreSyncBaseProvider {
  protected readonly component = 'notes';
  pending: Record<string, number[]> = { a: [1, 2, 3], b: [7] };
  readonly post = vi.fn(async (_id: number, _siteId: string): Promise<unknown> => undefined);
  readonly announced = vi.fn();

  /**
   * Field initialisers run in order, so `announced` has to stand above this line. The field hides
   * the base method of the same name, and `syncSite` then calls the mock.
   */
  protected override autoSynced = this.announced;

  constructor() {
    super('NotesSync');
  }

  protected getPendingItems = async (siteId: string) => this.pending[siteId];

  protected async sendItem(id: number, siteId: string): Promise<{ updated: boolean }> {
    // `refused` throws again unless the error is a refusal. The next line is then not reached and
    // the id stays pending; a refused id is removed like one that was sent.
    await this.post(id, siteId).catch((error) => this.refused(id, siteId, error, `Note ${id}`));
    // Makes a new array because `syncSite` is still looping over the old one. Cutting 1 out of [1,
    // 2, 3] in place would move 2 to the position already passed, and 3 would be sent next.
    this.pending[siteId] = this.pending[siteId].filter((pending) => pending !== id);

    return { updated: true };
  }
}

describe('synchronisation of offline work', () => {
  let services: Injector;
  let sync: NotesSync;
  let blocks: CoreSyncProvider;
  // Lists attempts in call order, failed ones included: id 1 on site a gives "a1".
  const sent = () => sync.post.mock.calls.map(([id, siteId]) => `${siteId}${id}`);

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
    // The `getSite` mock reads this constant only when it is called, so nothing may ask for a site
    // before this line has run.
    const databases = { a: services.get(CoreAppProvider).getDB(), b: services.get(CoreAppProvider).getDB() } as Record<
      string,
      any
    >;
    await databases['a'].execute(
      'CREATE TABLE sync (component TEXT, id TEXT, time INTEGER, warnings TEXT, PRIMARY KEY (component, id))',
    );
  });

  it('keeps away from what a screen is editing until it is released', async () => {
    blocks.blockOperation('notes', 2);
    blocks.blockOperation('notes', 2, 'player');
    await expect(sync.sync(2)).rejects.toThrow();
    // A direct `sync` rejects for a blocked item, but `syncAll` passes over it without an error.
    await sync.syncAll('a');
    expect(sent()).toEqual(['a1', 'a3']);

    blocks.unblockOperation('notes', 2);
    // A second release under the default name must not lift the block held as "player".
    blocks.unblockOperation('notes', 2);
    expect(blocks.isBlocked('notes', 2), 'the player still has it').toBe(true);
    expect([
      blocks.isBlocked('notes', 2, 'player'),
      blocks.isBlocked('other', 2),
      blocks.isBlocked('notes', 3),
    ]).toEqual([true, false, false]);
    blocks.unblockOperation('notes', 2, 'player');
    blocks.unblockOperation('notes', 99);
    await sync.syncAll('a');
    // Only 2 was still pending, so this round adds just "a2".
    expect(sent()).toEqual(['a1', 'a3', 'a2']);
  });

  it('never sends one item twice at once, and lets screens wait for it', async () => {
    let arrive!: () => void;
    // Holds the first request open until `arrive` is called, which keeps the item in `ongoing`
    // meanwhile.
    sync.post.mockImplementationOnce(() => new Promise<void>((resolve) => (arrive = resolve)));
    const [first, second, waited] = [sync.sync(1), sync.sync(1), vi.fn()];
    void sync.waitForSync(1).then(waited);
    await vi.waitFor(() => expect(sync.post).toHaveBeenCalled());
    expect([sync.isSyncing(1), sync.isSyncing(2), waited.mock.calls.length]).toEqual([true, false, 0]);

    arrive();
    // `run` builds a new object each time, so identity shows that both callers shared one run.
    expect(await first).toBe(await second);
    expect(sync.post).toHaveBeenCalledOnce();
    await vi.waitFor(() => expect(waited).toHaveBeenCalled());
    expect(sync.isSyncing(1)).toBe(false);
  });

  it.each([
    ['a site that does not answer', new CoreNetworkError('no answer')],
    ['a session that has ended', new CoreWSError('invalidtoken', 'no longer signed in')],
    ['a policy that has to be agreed to', new CoreWSError('sitepolicynotagreed', 'read this first')],
    ['a site that is closed for a while', new CoreWSError('sitemaintenance', 'back soon')],
    ['a fault of our own', new TypeError('undefined')],
  ])('keeps what could not be sent because of %s, and goes on with the rest', async (_, error) => {
    sync.post.mockRejectedValueOnce(error);
    // The error of item 1 is kept while 2 and 3 are sent, and thrown only after the loop.
    await expect(sync.syncAll('a')).rejects.toBe(error);
    expect(sent()).toEqual(['a1', 'a2', 'a3']);

    await sync.syncAll('a');
    expect(sent()).toEqual(['a1', 'a2', 'a3', 'a1']);
  });

  it('remembers when it was and what the site refused, until the user has seen it', async () => {
    sync.post.mockRejectedValueOnce(new CoreRefusedError('toolong', 'The note was too long'));
    await sync.syncAll('a');

    expect(await sync.getSyncTime(1)).toBeGreaterThan(Date.now() - 60000);
    expect(sync.announced).toHaveBeenCalledWith(1, { updated: true, warnings: [expect.any(String)] }, 'a');
    expect(sync.pending['a']).toEqual([]);

    // The background round stored the warning without taking it. This call returns it and then
    // clears it, so the next one gets an empty list.
    expect((await sync.sync(1)).warnings, 'the screen is opened later').toHaveLength(1);
    expect((await sync.sync(1)).warnings).toEqual([]);
    expect(await sync.getSyncTime(1)).toBeGreaterThan(0);
    expect(await sync.getReadableSyncTime(99)).toBe('');

    // The warnings here are plain text instead of a stored list; reading them must give an empty
    // list and still keep the time.
    await services
      .get(CoreAppProvider)
      .getDB()
      .insertRecord('sync', { component: 'notes', id: '8', time: 5, warnings: 'an old text' });
    expect(await blocks.getSyncRecord('notes', 8), 'as the previous generation left it').toEqual({
      time: 5,
      warnings: [],
    });
  });
});

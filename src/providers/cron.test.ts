import type { Injector } from '@angular/core';
import { NEVER, Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreConstants } from '@core/constants';

import { Network } from '@platform/plugins';
import { createServices } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreCronDelegate } from './cron';
import { CoreEventsProvider } from './events';
import { CoreOfflineEvents } from './offline/events';
import { CoreSitesProvider } from './sites';

const MINUTE = 60000;

describe('CoreCronDelegate', () => {
  let services: Injector;
  let cron: CoreCronDelegate;
  let connected: Subject<void>;
  let app: CoreAppProvider;

  const start = (from?: Injector): void => {
    connected = new Subject();
    const network = { type: 'wifi', onConnect: () => connected, onDisconnect: () => NEVER };
    services = createServices([
      { provide: Network, useValue: network },
      // The second start finds the databases of the first.
      ...(from ? [{ provide: CoreAppProvider, useValue: from.get(CoreAppProvider) }] : []),
    ]);
    app = services.get(CoreAppProvider);
    const sites = services.get(CoreSitesProvider);
    vi.spyOn(sites, 'getCurrentSiteId').mockReturnValue('a');
    vi.spyOn(sites, 'isLoggedIn').mockReturnValue(true);
    cron = services.get(CoreCronDelegate);
  };

  beforeEach(async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
    start();
    vi.spyOn(app, 'isOnline').mockReturnValue(true);
    await Promise.all([cron.handlersLoaded(), app.getDB().getAllRecords('cron')]);
  });

  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });

  /** Lets time pass, and what it sets off come to an end. */
  const pass = async (minutes: number): Promise<void> => {
    for (let i = 0; i < minutes * 2; i++) {
      await vi.advanceTimersByTimeAsync(MINUTE / 2);
      // The tasks read and write their times in the database.
      await app.getDB().getAllRecords('cron');
      await new Promise((resolve) => setImmediate(resolve));
    }
  };

  it('runs one task at a time, goes on after a failure, and keeps to the intervals', async () => {
    const events: string[] = [];
    let finish!: () => void;
    cron.registerHandler({
      name: 'fails',
      interval: 10 * MINUTE,
      execute: async () => Promise.reject(new Error(`${events.push('fails')}`)),
    });
    cron.registerHandler({
      name: 'slow',
      execute: () => (events.push('slow'), new Promise<void>((resolve) => (finish = resolve))),
    });
    cron.registerHandler({ name: 'last', interval: 30 * MINUTE, execute: async () => events.push('last') });

    await pass(1);
    expect(events).toEqual(['fails', 'slow']);
    finish();
    await pass(1);
    expect(events).toEqual(['fails', 'slow', 'last']);

    await pass(7);
    expect(events).toEqual(['fails', 'slow', 'last', 'fails']);
    await pass(30);
    expect(events.filter((name) => name === 'last')).toHaveLength(2);
    expect(events.filter((name) => name === 'slow')).toHaveLength(1);
  });

  it('does not let a task that never ends stop the others, nor keep offline work waiting', async () => {
    const last = vi.fn(async () => undefined);
    const sync = vi.fn(async () => undefined);
    cron.registerHandler({ name: 'hangs', execute: () => new Promise(() => undefined) });
    cron.registerHandler({ name: 'last', execute: last });
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });

    await pass(1);
    expect(sync).toHaveBeenCalledOnce();
    await pass(4);
    expect(last).toHaveBeenCalledOnce();
  });

  it('waits for a connection, and for Wi-Fi where the user wants that', async () => {
    const sync = vi.fn(async () => undefined);
    const fetch = vi.fn(async () => undefined);
    const local = vi.fn(async () => undefined);
    vi.spyOn(app, 'isOnline').mockReturnValue(false);
    vi.spyOn(app, 'isLimitedConnection').mockReturnValue(true);
    const config = services.get(CoreConfigProvider);
    await config.set(CoreConstants.SETTINGS_SYNC_ONLY_ON_WIFI, 1);
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });
    cron.registerHandler({ name: 'fetch', execute: fetch });
    cron.registerHandler({ name: 'local', usesNetwork: false, execute: local });

    await pass(2);
    expect([sync, fetch, local].map((task) => task.mock.calls.length)).toEqual([0, 0, 1]);

    vi.spyOn(app, 'isOnline').mockReturnValue(true);
    connected.next();
    await pass(1);
    expect([sync, fetch].map((task) => task.mock.calls.length)).toEqual([0, 1]);

    expect(await cron.waitsForWifi()).toBe(true);

    await config.delete(CoreConstants.SETTINGS_SYNC_ONLY_ON_WIFI);
    await pass(1);
    expect(sync, 'mobile data serves unless the user has limited it').toHaveBeenCalledOnce();

    // What was done on the train doesn't wait for its turn.
    connected.next();
    await vi.advanceTimersByTimeAsync(1000);
    await vi.waitFor(() => expect(sync).toHaveBeenCalledTimes(2));
    expect([sync, fetch].map((task) => task.mock.calls.length)).toEqual([2, 1]);
    const events = services.get(CoreEventsProvider);
    events.trigger(CoreEventsProvider.SESSION_RENEWED, {}, 'a');
    await pass(1);
    expect([sync, fetch].map((task) => task.mock.calls.length)).toEqual([3, 1]);
    events.trigger(CoreOfflineEvents.CHANGED, { component: '', syncId: '' }, 'a');
    await pass(1);
    expect([sync, fetch].map((task) => task.mock.calls.length)).toEqual([4, 1]);
  });

  it('sends again what was refused before the user has signed in, though other work was still under way then', async () => {
    let finish!: () => void;
    const sync = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });
    await pass(1);
    services.get(CoreEventsProvider).trigger(CoreEventsProvider.SESSION_RENEWED, {}, 'a');
    finish();
    await pass(1);
    expect(sync).toHaveBeenCalledTimes(2);
    finish();
    await pass(2);
    expect(sync).toHaveBeenCalledTimes(2);
  });

  it('sends offline work while nobody is signed in, and does nothing else then', async () => {
    const sync = vi.fn(async () => undefined);
    const other = vi.fn(async () => undefined);
    vi.spyOn(services.get(CoreSitesProvider), 'getCurrentSiteId').mockReturnValue('');
    vi.spyOn(services.get(CoreSitesProvider), 'isLoggedIn').mockReturnValue(false);
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });
    cron.registerHandler({ name: 'other', execute: other });
    await cron.updateEnabledHandlers();

    await pass(1);
    expect(sync).toHaveBeenCalledOnce();
    expect(other).not.toHaveBeenCalled();
  });

  it("goes on when the device's clock is set back, as by the network that it finds", async () => {
    const sync = vi.fn(async () => undefined);
    const fails = vi.fn(async () => Promise.reject(new Error()));
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });
    cron.registerHandler({ name: 'fails', isSync: true, execute: fails });
    const counts = () => [sync, fails].map((task) => task.mock.calls.length);
    await pass(1);
    connected.next();
    vi.setSystemTime(Date.now() - 180 * MINUTE);
    await pass(1);
    expect(counts()).toEqual([2, 2]);
    await pass(4);
    expect(counts(), 'not each minute').toEqual([2, 2]);
    vi.setSystemTime(Date.now() - 180 * MINUTE);
    await pass(1);
    expect(counts()).toEqual([3, 3]);
  });

  it('runs again after a restart, when it is time', async () => {
    const execute = vi.fn(async () => undefined);
    const task = { name: 'task', interval: 20 * MINUTE, execute };
    cron.registerHandler(task);
    await pass(1);
    expect(execute).toHaveBeenCalledOnce();

    start(services);
    await cron.handlersLoaded();
    cron.registerHandler(task);
    await pass(15);
    expect(execute).toHaveBeenCalledOnce();
    await pass(6);
    expect(execute.mock.calls.length).toBeGreaterThan(1);
  });

  it('sends offline work at once when the user asks for it, and says what went wrong', async () => {
    const sync = vi.fn(async () => undefined);
    const other = vi.fn(async () => undefined);
    cron.registerHandler({ name: 'refused', isSync: true, execute: async () => Promise.reject(new Error('refused')) });
    cron.registerHandler({ name: 'sync', isSync: true, execute: sync });
    cron.registerHandler({ name: 'other', execute: other });
    await cron.updateEnabledHandlers();

    await expect(cron.forceSyncExecution('a')).rejects.toThrow('refused');
    expect(sync).toHaveBeenCalledWith('a');
    expect(other).not.toHaveBeenCalled();
  });
});

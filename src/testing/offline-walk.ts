import { AsyncLocalStorage } from 'node:async_hooks';

import type { Injector } from '@angular/core';

import type { SQLiteDBConnection, SQLiteDBPlugin } from '@classes/sqlitedb';
import { WebDatabases } from '@platform/database/web-databases';
import { WebFiles } from '@platform/files/web-files';
import { CoreSecrets } from '@platform/secrets';
import { CoreAppProvider } from '@providers/app';
import { CoreCronDelegate } from '@providers/cron';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { isUnfinished } from '@providers/offline/item';
import { type CoreOfflineItem, CoreOfflineQueue, PATIENCE } from '@providers/offline/queue';
import { CoreOfflineRetries } from '@providers/offline/retries';
import { CoreOfflineStore } from '@providers/offline/store';
import { OFFLINE_TABLE, type OfflineRow } from '@providers/offline/table';
import { CoreSitesProvider } from '@providers/sites';
import type { PracticeCall, PracticeSite } from '@site/server';

import { MemoryDatabases } from './memory-databases';
import { MemoryFiles } from './memory-files';
import { MemorySecrets, createServices, useKeysAsTexts } from './services';

/** A user with a device. */
export interface OfflineWalker {
  services: Injector;
  /** The device's number, from 0. */
  device: number;
  username: string;
  siteId: string;
  /** Gives a number from 0 to below 1. With the same seed the numbers are the same. */
  random(): number;
  pick<T>(list: readonly T[]): T;
}

export interface OfflineWalk {
  site: PracticeSite;
  /** Their accounts are on each of the devices. */
  users: string[];
  devices?: number;
  /** How many steps to take. `OFFLINE_STEPS` replaces this number, and `OFFLINE_SEED` chooses another walk. */
  steps: number;
  features: CoreFeature[];
  /** Does something that a user can do. The walk doesn't wait for it, and may end the application meanwhile. */
  act(walker: OfflineWalker): Promise<unknown>;
}

interface Action {
  isStored(): void;
}

/** What the running code does it for. */
const ACTION = new AsyncLocalStorage<Action>();
/** What becomes of a call. */
const FAULTS = ['before', 'after', 'late', 'other', 'error', 'closed', 'blocked', 'silent'] as const;

/**
 * Lets several people use a feature's offline work on several devices while everything goes wrong that can: connections
 * break before, during and after a call, answers get lost, calls arrive late, one function is blocked or gets no answer
 * for a while although the site answers others, applications end at any moment and start again, and accounts change. At
 * the end all devices are online, and the test of the feature compares the site with what the users wanted last.
 *
 * @returns What is left on the devices: work that the site has refused, and work that had to come after it.
 */
export async function walkOffline(walk: OfflineWalk): Promise<CoreOfflineItem[]> {
  const { OFFLINE_SEED = 1, OFFLINE_STEPS = walk.steps } = process.env;
  const random = randomFrom(Number(OFFLINE_SEED));
  const network = new BadNetwork(walk.site, random);
  const devices = Array.from({ length: walk.devices ?? 2 }, (_, number) => new Device(number, walk, random));
  const realFetch = globalThis.fetch;
  const realTimeout = globalThis.setTimeout;
  globalThis.fetch = ((_url: string, request: RequestInit) => network.fetch(request)) as typeof fetch;

  try {
    for (const device of devices) {
      await device.install();
    }
    network.isBad = true;
    // Whoever waits for a silent site waits as many milliseconds as it would be seconds.
    globalThis.setTimeout = ((work: () => void, time = 0, ...values: []) =>
      realTimeout(work, time > PATIENCE ? time / 1000 : time, ...values)) as typeof setTimeout;
    for (let step = 0; step < Number(OFFLINE_STEPS); step++) {
      await devices[Math.floor(random() * devices.length)].step();
      network.deliverLate();
      await pass(random);
    }
    network.isBad = false;
    globalThis.setTimeout = realTimeout;
    network.deliverLate(true);
    const left: CoreOfflineItem[] = [];
    for (const device of devices) {
      left.push(...(await device.finish()));
    }

    return left;
  } finally {
    globalThis.fetch = realFetch;
    globalThis.setTimeout = realTimeout;
  }
}

class BadNetwork {
  isBad = false;
  private readonly late: (() => unknown)[] = [];
  /** A function whose calls don't get through for a while, whatever the site answers to others. */
  private blocked?: string;
  /** The same for one whose calls are never answered. */
  private silent?: string;

  constructor(
    private readonly site: PracticeSite,
    private readonly random: () => number,
  ) {}

  async fetch({ body, headers, signal }: RequestInit): Promise<Response> {
    const call = JSON.parse(body as string) as PracticeCall;
    const token = (headers as Record<string, string>)['Authorization']?.replace('Bearer ', '');
    const arrive = async () => JSON.stringify(await this.site.receive(call, this.site.tokens.get(token)));
    if (this.isBad && this.blocked === call.function) {
      this.blocked = this.random() < 0.2 ? undefined : this.blocked;

      return new Response('<h1>Not allowed here</h1>');
    }
    if (this.isBad && this.silent === call.function) {
      this.silent = this.random() < 0.2 ? undefined : this.silent;

      return this.keepSilent(arrive, signal!);
    }
    const fault = this.isBad && this.random() < 0.4 ? FAULTS[Math.floor(this.random() * FAULTS.length)] : undefined;

    switch (fault) {
      case 'late':
        this.late.push(arrive);
        throw new TypeError('The connection has broken');
      case 'before':
        throw new TypeError('There is no connection');
      case 'after':
        await arrive();
        throw new TypeError('The answer got lost');
      case 'blocked':
        this.blocked = call.function;
        throw new TypeError('The connection was reset');
      case 'silent':
        this.silent = call.function;

        return this.keepSilent(arrive, signal!);
      case 'other':
        return new Response('<h1>Welcome to the hotel</h1>');
      case 'error':
        return new Response(JSON.stringify({ error: { errorcode: 'dberror', message: 'Too many visitors' } }));
      case 'closed':
        return new Response(JSON.stringify({ error: { errorcode: 'sitemaintenance', message: 'Back soon' } }));
      default:
        return new Response(await arrive());
    }
  }

  /** The site may take the call, at once or later, but the client hears nothing of it. */
  private keepSilent(arrive: () => Promise<unknown>, signal: AbortSignal): Promise<never> {
    if (this.random() < 0.5) {
      void arrive();
    } else {
      this.late.push(arrive);
    }

    return new Promise((_, reject) =>
      signal.addEventListener('abort', () => reject(new TypeError('There was no answer'))),
    );
  }

  /** Calls that the client has given up reach the site at some time all the same. */
  deliverLate(all = false): void {
    while (this.late.length && (all || this.random() < 0.2)) {
      void this.late.splice(Math.floor(this.random() * this.late.length), 1)[0]();
    }
  }
}

/** The databases of a device, until the application on it ends: from then on nothing that it has begun goes on. */
class MortalDatabases implements SQLiteDBPlugin {
  readonly state;
  /** How many more statements it runs. */
  life = Infinity;
  private end!: () => void;
  readonly hasEnded = new Promise<void>((resolve) => (this.end = resolve));

  constructor(private readonly databases: MemoryDatabases) {
    this.state = databases.state;
  }

  async create(config: { name: string; location: 'default' }): Promise<SQLiteDBConnection> {
    const connection = await this.databases.create(config);
    const live = async <T>(work: () => Promise<T>): Promise<T> => {
      if (this.life-- > 0) {
        return work();
      }

      this.end();

      return new Promise<T>(() => undefined);
    };

    return {
      ...connection,
      executeSql: (sql, params) => live(() => connection.executeSql(sql, params)),
      sqlBatch: (statements) => live(() => connection.sqlBatch(statements)),
    };
  }

  deleteDatabase(config: { name: string }): Promise<void> {
    return this.databases.deleteDatabase(config);
  }

  hasOtherTab(): Promise<boolean> {
    return this.databases.hasOtherTab();
  }
}

class Device {
  private readonly databases = new MemoryDatabases();
  private readonly files = new MemoryFiles();
  private readonly secrets = new MemorySecrets();
  private readonly accounts = new Map<string, string>();
  private running!: MortalDatabases;
  private services!: Injector;
  private username = '';
  private isOnline = true;
  /** What the user does counts once it is stored: until then the application doesn't end. */
  private readonly storing = new Set<Action>();

  constructor(
    private readonly number: number,
    private readonly walk: OfflineWalk,
    private readonly random: () => number,
  ) {}

  async install(): Promise<void> {
    await this.start();
    const sites = this.services.get(CoreSitesProvider);
    for (const username of this.walk.users) {
      const { siteUrl, token } = await sites.getUserToken(this.walk.site.url, username, 'practice');
      this.accounts.set(username, await sites.newSite(siteUrl, token));
      this.username = username;
    }
    // On a busy machine the walk could be over before the features' code has come.
    await Promise.all(this.walk.features.flatMap(({ offline }) => Object.values(offline ?? {}).map((load) => load())));
  }

  async step(): Promise<void> {
    const choice = this.random();
    if (this.running.life <= 0 || choice < 0.02) {
      await this.restart();
    } else if (choice < 0.04) {
      this.running.life = this.storing.size ? Infinity : Math.floor(this.random() * 60);
    } else if (choice < 0.08) {
      await this.changeAccount();
    } else if (choice < 0.16) {
      this.isOnline = !this.isOnline;
    } else if (choice < 0.3) {
      void this.services
        .get(CoreOfflineQueue)
        .sendAll()
        .catch(() => undefined);
    } else {
      this.act();
    }
  }

  /** Everything is sent that can be. */
  async finish(): Promise<CoreOfflineItem[]> {
    this.isOnline = true;
    await this.restart();
    const queue = this.services.get(CoreOfflineQueue);
    const store = this.services.get(CoreOfflineStore);
    for (let round = 0; round < 3; round++) {
      await queue.sendAll();
    }
    const left: CoreOfflineItem[] = [];
    for (const siteId of this.accounts.values()) {
      const db = await this.services.get(CoreSitesProvider).getSiteDb(siteId);
      const rows = await db.getRecords<OfflineRow>(OFFLINE_TABLE.name);
      const stuck = rows.find(({ saved, refused }) => saved && !refused);
      if (stuck) {
        throw new Error(`Device ${this.number} never sends ${JSON.stringify(stuck)}`);
      }
      for (const component of new Set(rows.map((row) => row.component))) {
        left.push(...(await store.getItems(siteId, component)));
      }
      // What was being written when the application ended.
      left.push(...(await store.getAll(siteId)).filter(isUnfinished));
    }

    return left;
  }

  private act(): void {
    const { username, number, random } = this;
    const siteId = this.accounts.get(username)!;
    this.running.life = Infinity;
    const action = { isStored: () => void this.storing.delete(action) };
    this.storing.add(action);

    void ACTION.run(action, () =>
      this.walk.act({
        username,
        siteId,
        random,
        services: this.services,
        device: number,
        pick: (list) => list[Math.floor(random() * list.length)],
      }),
    )
      .catch(() => undefined)
      .then(action.isStored);
  }

  private async changeAccount(): Promise<void> {
    this.username = this.walk.users[Math.floor(this.random() * this.walk.users.length)];
    await Promise.race([
      this.services.get(CoreSitesProvider).loadSite(this.accounts.get(this.username)!),
      this.running.hasEnded,
    ]);
  }

  private async restart(): Promise<void> {
    // What the user has just done is stored by now.
    while (this.storing.size) {
      await pass(this.random);
    }
    this.running.life = 0;
    await this.start();
    await this.services.get(CoreSitesProvider).loadSite(this.accounts.get(this.username)!);
  }

  private async start(): Promise<void> {
    this.running = new MortalDatabases(this.databases);
    this.services = createServices([
      { provide: WebDatabases, useValue: this.running },
      { provide: WebFiles, useValue: this.files },
      { provide: CoreSecrets, useValue: this.secrets },
    ]);
    useKeysAsTexts(this.services);
    this.services.get(CoreAppProvider).isOnline = () => this.isOnline;
    this.services.get(CoreFeaturesProvider).add(this.walk.features);
    // When it is tried again is a matter of the seed, not of the clock.
    const planned = new Set<string>();
    const retries = this.services.get(CoreOfflineRetries);
    retries.plan = (id) => void planned.add(id);
    retries.isPlanned = (id) => planned.has(id) && this.random() < 0.5;
    this.services.get(CoreCronDelegate)['runDueTasks'] = async () => undefined;
    const store = this.services.get(CoreOfflineStore);
    const changed = store.tellChange;
    store.tellChange = (...change) => {
      ACTION.getStore()?.isStored();
      changed.apply(store, change);
    };
  }
}

/** Lets what goes on come a random part of its way. */
async function pass(random: () => number): Promise<void> {
  if (random() < 0.2) {
    await new Promise((resolve) => setImmediate(resolve));
  }
  for (let ticks = random() * 100; ticks > 0; ticks--) {
    await undefined;
  }
}

/** Numbers that look random and are the same for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed >>> 0;

  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);

    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

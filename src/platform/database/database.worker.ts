import initSqlite from '@sqlite.org/sqlite-wasm';
import type { SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm';

import { DatabaseEngine, databaseFailure } from './engine';
import type { DatabaseAnswer, DatabaseRequest } from './protocol';

/**
 * Serves all local databases of the application. Their files lie in a pool that only one worker can hold, so the tabs
 * of a browser pass the pool on: whoever holds the lock holds the pool.
 */
const LOCK = 'calvenor-databases';
const POOL_ATTEMPTS = 50;
const POOL_RETRY_MS = 20;
/** A tab that is being reloaded gives the lock back within this time; a live one answers at once that it has it. */
const FROZEN_TAB_MS = 3000;

const scope = self as unknown as DedicatedWorkerGlobalScope;
const tabs = new BroadcastChannel(LOCK);
const engines = new Map<string, DatabaseEngine>();

let sqlite: Sqlite3Static | undefined;
let pool: SAHPoolUtil | undefined;
let releaseLock: (() => void) | undefined;

const post = (answer: DatabaseAnswer): void => scope.postMessage(answer);

scope.onmessage = ({ data }: MessageEvent<DatabaseRequest>): void => {
  if (data.op === 'start') {
    start(data.wasmUrl, data.takeOver).then(
      (result) => post({ id: data.id, result }),
      (error) => post({ id: data.id, error: databaseFailure(sqlite, error) }),
    );

    return;
  }

  try {
    post({ id: data.id, result: handle(data) });
  } catch (error) {
    post({ id: data.id, error: databaseFailure(sqlite, error) });
  }
};

tabs.onmessage = ({ data }: MessageEvent<'who' | 'held' | 'take'>): void => {
  if (data === 'who' && releaseLock) {
    tabs.postMessage('held');
  } else if (data === 'take' && releaseLock) {
    handOver();
  }
};

function handle(request: Exclude<DatabaseRequest, { op: 'start' }>): unknown {
  if (!releaseLock || !pool) {
    throw Object.assign(new Error('The databases are open in another tab'), { errorcode: 'databaseelsewhere' });
  }

  switch (request.op) {
    case 'run':
      return engine(request.db).run(request.sql, request.params);
    case 'batch':
      return engine(request.db).batch(request.statements);
    case 'delete':
      engines.get(request.db)?.close();
      engines.delete(request.db);

      return pool.unlink(path(request.db));
  }
}

function path(name: string): string {
  return `/${name}`;
}

function engine(name: string): DatabaseEngine {
  let opened = engines.get(name);
  if (!opened) {
    const db = new pool!.OpfsSAHPoolDb(path(name));
    try {
      db.exec('PRAGMA locking_mode=EXCLUSIVE; PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;');
    } catch (error) {
      db.close();
      throw error;
    }
    opened = new DatabaseEngine(sqlite!, db);
    engines.set(name, opened);
    reserveSlots().catch(() => undefined);
  }

  return opened;
}

/** Resolves with whether this tab has the databases now. */
async function start(wasmUrl: string, takeOver: boolean): Promise<boolean> {
  sqlite ??= await (initSqlite as (options: object) => Promise<Sqlite3Static>)({
    locateFile: () => wasmUrl,
    print: () => undefined,
    printErr: () => undefined,
  });

  if (!(await acquireLock(takeOver))) {
    return false;
  }
  try {
    await openPool();

    return true;
  } catch (error) {
    releaseLock?.();
    releaseLock = undefined;
    throw error;
  }
}

function acquireLock(takeOver: boolean): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const giveUp = new AbortController();
    const held = ({ data }: MessageEvent): void => {
      if (data === 'held' && !takeOver) {
        giveUp.abort();
      }
    };
    const timer = setTimeout(() => giveUp.abort(), FROZEN_TAB_MS);
    tabs.addEventListener('message', held);

    const settle = (): void => {
      clearTimeout(timer);
      tabs.removeEventListener('message', held);
    };

    navigator.locks
      .request(LOCK, { signal: giveUp.signal }, () => {
        settle();

        return new Promise<void>((release) => {
          releaseLock = release;
          resolve(true);
        });
      })
      .catch((error: unknown) => {
        settle();
        if ((error as Error).name === 'AbortError') {
          resolve(false);
        } else {
          reject(error);
        }
      });

    tabs.postMessage(takeOver ? 'take' : 'who');
  });
}

/** The previous holder gives its file handles back a moment after the lock. */
async function openPool(): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      if (pool) {
        await pool.unpauseVfs();
      } else {
        pool = await sqlite!.installOpfsSAHPoolVfs({
          initialCapacity: 16,
          // Without it a failed start deletes every database.
          preserveOnInitFailure: true,
          forceReinitIfPreviouslyFailed: true,
          verbosity: 0,
        } as never);
      }
      await reserveSlots();

      return;
    } catch (error) {
      if (attempt === POOL_ATTEMPTS) {
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, POOL_RETRY_MS));
    }
  }
}

/** A database takes two slots of the pool, and opening one can't wait for new slots: keep some free at all times. */
async function reserveSlots(): Promise<void> {
  await pool!.reserveMinimumCapacity(Number(pool!.getFileCount()) + 16);
}

/** Everything asked for before this moment has been done: the worker answers one request after the other. */
function handOver(): void {
  for (const opened of engines.values()) {
    opened.close();
  }
  engines.clear();
  pool?.pauseVfs();
  releaseLock?.();
  releaseLock = undefined;
  post({ event: 'lost' });
}

import initSqlite from '@sqlite.org/sqlite-wasm';
import type { SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm';

import { takeLine } from '../line';
import { DatabaseEngine, databaseFailure } from './engine';
import { forgetFile, isStored, removeStoredFile } from './lost-files';
import {
  APPLICATION_DATABASE,
  type DatabaseAnswer,
  type DatabaseFailure,
  type DatabaseOperation,
  type DatabaseRequest,
} from './protocol';
import { rescue } from './rescue';
import { DELETION, REPLACEABLE, keepReserve, lendReserve } from './reserve';

/**
 * Serves all local databases of the application. Their files lie in a pool that only one worker can hold, so the tabs
 * of a browser pass the pool on: whoever holds the lock holds the pool.
 */
const LOCK = 'calvenor-databases';
/** A live tab answers at once that it has the lock. */
const SILENCE_MS = 3000;
/** The previous holder gives its files back a moment after the lock. */
const POOL_PATIENCE_MS = 10000;
const POOL_RETRY_MS = 20;
/** A database takes two slots of the pool, one for itself and one for its journal, and leaves one for a mark. */
const SLOTS = 3;
const SPARE_SLOTS = 3;
/** When nobody waits for the first screen any more. */
const RESERVE_AFTER_MS = 5000;
/** Where the pool has its files. */
const POOL_FOLDER = '.opfs-sahpool';
/** What belongs to a database, by the end of its name. */
const FILES = ['-wal', '-journal', ''];
/** What could be read of a damaged database, until it has taken its place. */
const RESCUED = '-rescued';
/**
 * Marks a database that may have records of files that were deleted before them. The pool has empty files ready, so that
 * it needs no room, and it is there after a crash.
 */
const LOST = '-lost';
/** Nobody reads it here: it is for whoever can rescue something from it. */
const DAMAGED_FOLDER = 'damaged';

type TabMessage = 'who' | 'held' | 'take';

const scope = self as unknown as DedicatedWorkerGlobalScope;
const tabs = new BroadcastChannel(LOCK);
const engines = new Map<string, DatabaseEngine>();

/** Why the pool could not read or write: the engine itself only says that it could not. */
let poolError: Error | undefined;
let sqlite: Sqlite3Static;
let pool: SAHPoolUtil | undefined;
let releaseLock: (() => void) | undefined;
let lockRequest: { takeOver: boolean; giveUp: AbortController; silence: ReturnType<typeof setTimeout> } | undefined;
let last: Promise<unknown> = Promise.resolve();
let reserving: ReturnType<typeof setTimeout> | undefined;
/** Something has needed the reserve since it was last whole. */
let isReserveUsed = false;

let isNew = false;
let wantEngine: () => void;
const wanted = new Promise<void>((resolve) => (wantEngine = resolve));
/** It is as large as all that the first screen needs, so somebody new gets that first. */
const loading = hasDatabases().then(async (hasSome) => {
  if (!hasSome) {
    isNew = true;
    tellNew();
    await wanted;
    isNew = false;
  }
  await loadEngine();
});
loading.catch(() => undefined);

const post = (answer: DatabaseAnswer): void => scope.postMessage(answer);

scope.onmessage = ({ data }: MessageEvent<DatabaseRequest>): void => {
  if (data.op === 'start') {
    requestLock(data.takeOver);

    return;
  }
  if (data.op === 'load') {
    wantEngine();

    return;
  }
  if (data.op === 'live') {
    void navigator.locks.request(data.lock, () => {
      post({ event: 'lives' });

      return new Promise(() => undefined);
    });

    return;
  }

  const { id } = data;
  inOrder(() => serve(data)).then(
    (result) => post({ id, result }),
    (error) => post({ id, error: failure(error) }),
  );
};

tabs.onmessage = ({ data }: MessageEvent<TabMessage>): void => {
  if (data === 'who' && releaseLock) {
    say('held');
  } else if (data === 'take' && releaseLock) {
    wantEngine();
    void inOrder(handOver);
  } else if (data === 'held' && lockRequest?.takeOver) {
    say('take');
  } else if (data === 'held' && lockRequest) {
    // No use in queueing for it: this tab would get the lock when the other one is only being reloaded.
    lockRequest.giveUp.abort();
    endLockRequest();
    post({ event: 'elsewhere' });
  }
};

requestLock(false);

async function hasDatabases(): Promise<boolean> {
  try {
    await (await navigator.storage.getDirectory()).getDirectoryHandle(POOL_FOLDER);

    return true;
  } catch (error) {
    // Whatever else is wrong, the engine says so.
    return (error as Error).name !== 'NotFoundError';
  }
}

function tellNew(): void {
  if (isNew && releaseLock) {
    post({ event: 'new' });
  }
}

function say(message: TabMessage): void {
  tabs.postMessage(message);
}

function failure(error: unknown): DatabaseFailure {
  const cause = poolError;
  poolError = undefined;

  return databaseFailure(sqlite, error, cause);
}

/** Everything that touches the pool happens in the order in which it was asked for. */
function inOrder<T>(work: () => T | Promise<T>): Promise<T> {
  const done = last.then(work);
  last = done.catch(() => undefined);

  return done;
}

async function loadEngine(): Promise<void> {
  Object.assign(globalThis, {
    sqlite3ApiConfig: {
      error: (...values: unknown[]) => (poolError = values.find((value) => value instanceof Error)),
      warn: () => undefined,
      disable: { vfs: { kvvfs: true, opfs: true, 'opfs-wl': true } },
    },
  });
  const loading = (initSqlite as (options: object) => Promise<Sqlite3Static>)({
    locateFile: () => new URL('assets/sqlite/sqlite3.wasm', scope.location.href).href,
    print: () => undefined,
    printErr: () => undefined,
  });
  sqlite = await takeLine(loading);
}

function requestLock(takeOver: boolean): void {
  if (releaseLock) {
    // The worker has asked for the lock by itself, before the page could listen.
    tellNew();
    void inOrder(() => releaseLock && post({ event: 'ready' }));

    return;
  }
  const silence = setTimeout(() => post({ event: 'silent' }), SILENCE_MS);
  if (lockRequest) {
    clearTimeout(lockRequest.silence);
    Object.assign(lockRequest, { silence, takeOver: takeOver || lockRequest.takeOver });
  } else {
    const giveUp = new AbortController();
    lockRequest = { takeOver, giveUp, silence };
    navigator.locks
      .request(LOCK, { signal: giveUp.signal }, () => {
        endLockRequest();
        const released = new Promise<void>((release) => (releaseLock = release));
        // Tabs that have asked in the meantime learn who has it now.
        say('held');
        tellNew();
        void inOrder(start);

        return released;
      })
      .catch((error: Error) => {
        if (error.name !== 'AbortError') {
          // Nobody is silent: the browser keeps no data.
          endLockRequest();
          post({ event: 'failed', error: failure(error) });
        }
      });
  }
  say(takeOver ? 'take' : 'who');
}

function endLockRequest(): void {
  clearTimeout(lockRequest?.silence);
  lockRequest = undefined;
}

async function start(): Promise<void> {
  try {
    await loading;
    await openPool();
    post({ event: 'ready' });
    reserveLater();
  } catch (error) {
    releaseLock?.();
    releaseLock = undefined;
    post({ event: 'failed', error: failure(error) });

    return;
  }
  // Whoever asks for something learns why it can't be opened.
  await openDatabase(APPLICATION_DATABASE).catch(() => (poolError = undefined));
}

function reserveLater(): void {
  reserving ??= setTimeout(() => {
    reserving = undefined;
    void inOrder(renewReserve);
  }, RESERVE_AFTER_MS);
}

async function renewReserve(): Promise<void> {
  if (releaseLock && (await keepReserve())) {
    isReserveUsed = false;
  }
}

async function openPool(): Promise<void> {
  const giveUpAt = performance.now() + POOL_PATIENCE_MS;

  for (;;) {
    try {
      if (pool) {
        await pool.unpauseVfs();
      } else {
        pool = await sqlite.installOpfsSAHPoolVfs({
          initialCapacity: SLOTS + SPARE_SLOTS,
          // Without it a failed start deletes every database.
          preserveOnInitFailure: true,
          forceReinitIfPreviouslyFailed: true,
          verbosity: 1,
        } as never);
      }

      return;
    } catch (error) {
      if ((error as Error).name === 'QuotaExceededError' && (await lendReserve(true, openPool))) {
        // Without it the next start would fail, so that answers don't get what is left.
        isReserveUsed = true;

        return;
      }
      if ((error as Error).name !== 'NoModificationAllowedError' || performance.now() > giveUpAt) {
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, POOL_RETRY_MS));
    }
  }
}

function handOver(): void {
  if (!releaseLock) {
    return;
  }
  for (const opened of engines.values()) {
    opened.close();
  }
  engines.clear();
  pool?.pauseVfs();
  releaseLock?.();
  releaseLock = undefined;
  post({ event: 'elsewhere' });
}

async function serve(request: DatabaseOperation): Promise<unknown> {
  const isDeletion = isAll(request, DELETION);
  const isReplaceable = isAll(request, REPLACEABLE);
  if (isDeletion || isReserveUsed) {
    // There may soon be room for it.
    reserveLater();
  }
  if (isReplaceable && isReserveUsed) {
    // Whoever has just made room goes on at once.
    await renewReserve();
  }
  if (isReplaceable && isReserveUsed && releaseLock) {
    // A file that has grown has got more than it needed, which is for the next work of the user.
    throw Object.assign(new Error('The rest is reserved'), { errorcode: 'diskfull' });
  }
  try {
    return await handle(request);
  } catch (error) {
    const reason = failure(error);
    if (reason.errorcode !== 'diskfull' || isReplaceable) {
      throw reason;
    }
    const done = await lendReserve(isDeletion, () => {
      isReserveUsed = true;
      emptyLog(request.db);

      return handle(request);
    });
    if (!done) {
      throw reason;
    }

    return done.result;
  }
}

/** Without room, the log of a database can't be moved into it, and would grow with each change. */
function emptyLog(name: string): void {
  try {
    engines.get(name)?.run('PRAGMA wal_checkpoint(RESTART)', []);
  } catch {
    poolError = undefined;
  }
}

function isAll(request: DatabaseOperation, kind: RegExp): boolean {
  return request.op === 'run'
    ? kind.test(request.sql)
    : request.op === 'batch' && request.statements.every(([sql]) => kind.test(sql));
}

function handle(request: DatabaseOperation): unknown {
  if (!releaseLock || !pool) {
    throw Object.assign(new Error('The databases are open in another tab'), { errorcode: 'databaseelsewhere' });
  }

  if (request.op === 'delete') {
    return deleteDatabase(request.db);
  }
  if (request.op === 'setaside') {
    return setAside(request.db);
  }
  if (request.op === 'lose') {
    return lose(request.db, request.paths);
  }
  if (request.op === 'forget') {
    return forgetLost(request.db);
  }

  const opened = engines.get(request.db);

  return opened ? answer(opened, request) : openDatabase(request.db).then((engine) => answer(engine, request));
}

function deleteDatabase(name: string): void {
  engines.get(name)?.close();
  engines.delete(name);

  // A journal left by a killed browser would bring the deleted data back.
  [...FILES, RESCUED, LOST].forEach((suffix) => pool!.unlink(path(name) + suffix));
}

async function lose(name: string, files: string[]): Promise<void> {
  new pool!.OpfsSAHPoolDb(path(name) + LOST).close();
  // The deletion itself finds those that can't be deleted.
  await Promise.allSettled(files.map(removeStoredFile));
  // Answers that come meanwhile must not take the room.
  isReserveUsed = true;
}

/** Deletes the records of files that went before them. What fails now is done when the database is opened next. */
async function forgetLost(name: string): Promise<void> {
  const mark = path(name) + LOST;
  if (!pool!.getFileNames().includes(mark)) {
    return;
  }
  try {
    const { rows } = engines.get(name)!.run('SELECT fileId, path FROM filepool_files', []);
    const areStored = await Promise.all(rows.map((file) => isStored(file['path'] as string)));
    const statements = rows.filter((_, i) => !areStored[i]).flatMap((file) => forgetFile(file['fileId'] as string));
    if (statements.length) {
      await serve({ op: 'batch', db: name, statements });
    }
    pool!.unlink(mark);
  } catch {
    poolError = undefined;
  }
}

async function setAside(name: string): Promise<void> {
  const top = await navigator.storage.getDirectory();
  const folder = await top.getDirectoryHandle(DAMAGED_FOLDER, { create: true });
  const existing = new Set(pool!.getFileNames());
  const copies: string[] = [];

  try {
    for (const suffix of FILES.filter((candidate) => existing.has(path(name) + candidate))) {
      copies.push(`${name}-${Date.now()}${suffix}`);
      const file = await folder.getFileHandle(copies.at(-1)!, { create: true });
      const copy = await file.createWritable();
      await copy.write(pool!.exportFile(path(name) + suffix) as Uint8Array<ArrayBuffer>);
      await copy.close();
    }
    const rescued = readRest(name);
    if (rescued?.length) {
      await keepSlots();
      await pool!.importDb(path(name) + RESCUED, rescued);
    } else {
      deleteDatabase(name);
    }
  } catch (error) {
    // The pool itself says with a plain error that it could only write a part.
    poolError ??= error as Error;
    // The damaged data is still in its place, and each attempt would take more of a full device.
    await Promise.all(copies.map((copy) => folder.removeEntry(copy).catch(() => undefined)));
    throw error;
  }
  await finishRescue(name);
}

/** The application may be killed at any moment, so the next start does this again until all of it is done. */
async function finishRescue(name: string): Promise<void> {
  const rescued = path(name) + RESCUED;
  if (pool!.getFileNames().includes(rescued)) {
    const content = await pool!.exportFile(rescued);
    FILES.forEach((suffix) => pool!.unlink(path(name) + suffix));
    await pool!.importDb(path(name), content);
    pool!.unlink(rescued);
  }
}

/** Gives a new database with what can still be read of a damaged one; nothing when that is nothing. */
function readRest(name: string): Uint8Array | undefined {
  const db = new sqlite.oo1.DB(':memory:');
  const copy = new DatabaseEngine(sqlite, db);
  try {
    engines.get(name)?.close();
    engines.delete(name);
    const damaged = new pool!.OpfsSAHPoolDb(path(name));
    try {
      // A log beside the file can only be read with this.
      damaged.exec('PRAGMA locking_mode=EXCLUSIVE');
      rescue(new DatabaseEngine(sqlite, damaged), copy);
    } finally {
      damaged.close();
    }
  } catch {
    // What came before the failure is whole.
  }
  try {
    return sqlite.capi.sqlite3_js_db_export(db);
  } catch {
    return undefined;
  } finally {
    copy.close();
  }
}

function answer(engine: DatabaseEngine, request: Extract<DatabaseOperation, { op: 'run' | 'batch' }>): unknown {
  return request.op === 'run' ? engine.run(request.sql, request.params) : engine.batch(request.statements);
}

function path(name: string): string {
  return `/${name}`;
}

async function keepSlots(): Promise<void> {
  if (Number(pool!.getCapacity()) - Number(pool!.getFileCount()) < SLOTS) {
    await pool!.reserveMinimumCapacity(Number(pool!.getFileCount()) + SLOTS + SPARE_SLOTS);
  }
}

async function openDatabase(name: string): Promise<DatabaseEngine> {
  await keepSlots();
  await finishRescue(name);

  const db = new pool!.OpfsSAHPoolDb(path(name));
  try {
    db.exec('PRAGMA locking_mode=EXCLUSIVE; PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;');
  } catch (error) {
    db.close();
    throw error;
  }
  const engine = new DatabaseEngine(sqlite, db);
  engines.set(name, engine);
  await forgetLost(name);

  return engine;
}

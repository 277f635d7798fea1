import { Injectable } from '@angular/core';
import { BehaviorSubject, Subject } from 'rxjs';

import type { SQLiteDBConnection, SQLiteDBPlugin, SQLiteDBResult, SQLiteDBStatement } from '@classes/sqlitedb';

import { takeFromSession } from '../session';
import type {
  DatabaseAnswer,
  DatabaseEvent,
  DatabaseFailure,
  DatabaseOperation,
  DatabaseRequest,
  DatabaseRows,
} from './protocol';
import { createDatabaseWorker } from './create-worker';
import { answerFirst } from './first-start';

export type WebDatabasesState =
  | 'starting'
  | 'ready'
  /** Another tab of the same browser has the databases; `takeOver` brings them here. */
  | 'elsewhere'
  /** Another tab has them and doesn't answer. They come here when it is closed. */
  | 'silent'
  | 'failed';

/** How the locks begin that say which workers live: each tab has one. The lock for the databases has no space. */
const LIFE = 'calvenor-databases ';
/** This tab is being loaded again, and has the databases. */
const RELOADS = 'calvenor-reloads';
/** Longest time that somebody new is without the engine, in case the first screen waits for it itself. */
const ENGINE_DELAY_MS = 15000;

interface PendingRequest {
  request: DatabaseOperation & { id: number };
  /** A worker has ended before it answered. */
  hasFailed?: boolean;
  resolve(value: any): void;
  reject(error: unknown): void;
}

/**
 * The web view's own SQL store: one worker that serves every database. While the databases are out of reach, requests
 * wait, so that nothing that was to be written is dropped.
 */
@Injectable({ providedIn: 'root' })
export class WebDatabases implements SQLiteDBPlugin {
  readonly state = new BehaviorSubject<WebDatabasesState>('starting');
  /** Emits when something could not be written because the device is full. */
  readonly full = new Subject<void>();
  /** The name of a database whose file is damaged; `setAside` makes room for a new one. */
  readonly damaged = new BehaviorSubject('');
  /** Another tab may have changed what pages have read. */
  haveLeft = false;

  private worker?: Worker;
  /** The lock that the worker holds as long as it lives. */
  private life = '';
  private lastId = 0;
  /** What the worker has been asked and has not answered. */
  private readonly sent = new Map<number, PendingRequest>();
  private waiting: PendingRequest[] = [];
  /** Nothing is stored but what waits, and the engine isn't there. */
  private isNew = false;

  async create({ name }: { name: string }): Promise<SQLiteDBConnection> {
    return {
      executeSql: (sql, params) => this.request<DatabaseRows>({ op: 'run', db: name, sql, params }).then(toResult),
      sqlBatch: (statements: SQLiteDBStatement[]) => this.request({ op: 'batch', db: name, statements }),
      open: async () => undefined,
      close: async () => undefined,
    };
  }

  async deleteDatabase({ name }: { name: string }): Promise<void> {
    await this.request({ op: 'delete', db: name });
  }

  async setAside(name: string): Promise<void> {
    await this.request({ op: 'setaside', db: name });
  }

  /** Deletes stored files whose records find no room to be deleted. `forgetLost` has to follow. */
  async lose(name: string, paths: string[]): Promise<void> {
    await this.request({ op: 'lose', db: name, paths });
  }

  async forgetLost(name: string): Promise<void> {
    await this.request({ op: 'forget', db: name });
  }

  /** Starts the worker. The first request does the same; whoever knows that requests will come can save time. */
  start(): void {
    if (!this.worker) {
      this.worker = this.createWorker();
      this.post({ op: 'live', lock: (this.life = LIFE + crypto.randomUUID()) });
      this.post({ op: 'start', takeOver: !!takeFromSession(RELOADS) });
    }
  }

  /** Loads the page again, and brings the databases back should another tab take them meanwhile. */
  reloadPage(): void {
    sessionStorage.setItem(RELOADS, 'yes');
    location.reload();
  }

  /** Another tab may have files that nothing stored names yet, so whoever finds some must not delete them. */
  async hasOtherTab(): Promise<boolean> {
    const { held = [] } = (await navigator.locks?.query()) ?? {};

    return held.some(({ name }) => name!.startsWith(LIFE) && name !== this.life);
  }

  /** The first screen shows: what it didn't need can come. */
  loadEngine(): void {
    if (this.isNew) {
      this.post({ op: 'load' });
    }
  }

  /** Brings the databases to this tab; the one that has them says so to its user. */
  takeOver(): void {
    this.start();
    this.post({ op: 'start', takeOver: true });
  }

  /** Takes the databases if no other tab has them any more, or tries again to open them. */
  retry(): void {
    if (this.state.value === 'failed') {
      // What has failed to load stays so in its worker.
      this.worker?.terminate();
      this.worker = undefined;
      this.start();
    } else {
      this.post({ op: 'start', takeOver: false });
    }
  }

  protected createWorker(): Worker {
    const worker = createDatabaseWorker();

    worker.onmessage = ({ data }: MessageEvent<DatabaseAnswer>): void => this.receive(data);
    worker.onerror = (event): void => {
      // The worker itself could not be loaded: it reports everything else in an answer.
      event.preventDefault();
      if (this.state.value !== 'ready') {
        this.change('failed');
      }
    };

    return worker;
  }

  private request<T>(operation: DatabaseOperation): Promise<T> {
    this.start();

    return new Promise<T>((resolve, reject) => {
      const pending = { request: { ...operation, id: ++this.lastId }, resolve, reject };

      if (this.state.value === 'ready') {
        this.send(pending);
      } else if (!this.isNew || !this.answerFirst(pending)) {
        this.waiting.push(pending);
      }
    });
  }

  /** Somebody new needn't wait for the engine to hear that nothing is stored. */
  private answerFirst(pending: PendingRequest): boolean {
    const { request, resolve } = pending;
    const answer = answerFirst(
      request,
      this.waiting.map((other) => other.request),
    );
    if (!answer) {
      if (request.op === 'run' && request.sql.startsWith('SELECT ')) {
        this.loadEngine();
      }

      return false;
    }
    resolve(answer);

    // Tables are still to be made.
    return request.op === 'run';
  }

  private send(pending: PendingRequest): void {
    this.sent.set(pending.request.id, pending);
    this.post(pending.request);
  }

  private post(request: DatabaseRequest): void {
    this.worker!.postMessage(request);
  }

  private receive(answer: DatabaseAnswer): void {
    if ('event' in answer) {
      this.follow(answer);

      return;
    }
    const pending = this.sent.get(answer.id)!;
    this.sent.delete(answer.id);

    if ('result' in answer) {
      pending.resolve(answer.result);
    } else if (answer.error.errorcode === 'databaseelsewhere') {
      // Another tab took the databases while the request was on its way.
      this.waiting.push(pending);
    } else {
      this.noticeFailure(answer.error, pending.request.db);
      pending.reject(answer.error);
    }
  }

  /** The system may end a worker at any time, and nothing else tells. */
  private async replaceWhenEnded(life: string): Promise<void> {
    await navigator.locks.request(life, () => undefined);
    if (life !== this.life) {
      return;
    }
    console.error('The database worker has ended');
    for (const pending of this.sent.values()) {
      if (pending.hasFailed) {
        // It may be the very reason.
        pending.reject({ message: 'The database worker has ended', errorcode: 'databaseerror' });
      } else {
        pending.hasFailed = true;
        this.waiting.push(pending);
      }
    }
    this.sent.clear();
    this.worker = undefined;
    if (this.state.value === 'starting') {
      // The next one may not get any further.
      this.change('failed');
    } else {
      this.change('starting');
      this.start();
    }
  }

  private follow(event: DatabaseEvent): void {
    if (event.event === 'lives') {
      void this.replaceWhenEnded(this.life);

      return;
    }
    this.isNew = event.event === 'new';
    if (event.event === 'new') {
      const waiting = this.waiting.sort((a, b) => a.request.id - b.request.id);
      this.waiting = [];
      waiting.forEach((pending) => this.answerFirst(pending) || this.waiting.push(pending));
      setTimeout(() => this.loadEngine(), ENGINE_DELAY_MS);

      return;
    }
    if (event.event === 'failed') {
      console.error('The databases could not be opened', event.error.message);
    }
    this.change(event.event);
  }

  private change(state: WebDatabasesState): void {
    if (state === 'ready') {
      // Some may have come back from the worker behind newer ones.
      const waiting = this.waiting.sort((a, b) => a.request.id - b.request.id);
      this.waiting = [];
      waiting.forEach((pending) => this.send(pending));
    }
    this.haveLeft ||= this.state.value === 'ready' && state !== 'ready';
    this.state.next(state);
  }

  private noticeFailure(error: DatabaseFailure, name: string): void {
    if (error.errorcode === 'diskfull') {
      this.full.next();
    } else if (error.errorcode === 'databasedamaged') {
      error.announced = true;
      this.damaged.next(name);
    }
  }
}

function toResult({ rows, rowsAffected, insertId }: DatabaseRows): SQLiteDBResult {
  return { rows: { length: rows.length, item: (index) => rows[index] }, rowsAffected, insertId };
}

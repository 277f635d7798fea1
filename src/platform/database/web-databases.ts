import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

import type { SQLiteDBConnection, SQLiteDBPlugin, SQLiteDBResult, SQLiteDBStatement } from '@classes/sqlitedb';

import type { DatabaseAnswer, DatabaseOperation, DatabaseRequest, DatabaseRows } from './protocol';

export type WebDatabasesState =
  | 'starting'
  | 'ready'
  /** Another tab of the same browser has the databases; `takeOver` brings them here. */
  | 'elsewhere'
  /** This tab had them and gave them to another one; what it keeps in memory may be out of date. */
  | 'lost'
  | 'failed';

interface PendingRequest {
  request: DatabaseRequest;
  resolve(value: any): void;
  reject(error: unknown): void;
}

/**
 * The web view's own SQL store: one worker that serves every database. While the databases are in another tab, requests
 * wait, so that nothing that was to be written is dropped.
 */
@Injectable({ providedIn: 'root' })
export class WebDatabases implements SQLiteDBPlugin {
  readonly state = new BehaviorSubject<WebDatabasesState>('starting');
  /** Why the databases can't be opened. */
  failure?: unknown;

  private worker?: Worker;
  private lastId = 0;
  private readonly sent = new Map<number, PendingRequest>();
  private readonly waiting: PendingRequest[] = [];

  async create({ name }: { name: string }): Promise<SQLiteDBConnection> {
    return {
      executeSql: async (sql, params) => this.toResult(await this.request({ op: 'run', db: name, sql, params })),
      sqlBatch: (statements: SQLiteDBStatement[]) => this.request({ op: 'batch', db: name, statements }),
      open: async () => undefined,
      close: async () => undefined,
    };
  }

  async deleteDatabase({ name }: { name: string }): Promise<void> {
    await this.request({ op: 'delete', db: name });
  }

  /** Brings the databases to this tab; the one that has them says so to its user. */
  takeOver(): Promise<void> {
    return this.start(true);
  }

  private request<T>(operation: Exclude<DatabaseOperation, { op: 'start' }>): Promise<T> {
    if (!this.worker) {
      void this.start(false);
    }

    return new Promise<T>((resolve, reject) => {
      const pending = { request: { ...operation, id: ++this.lastId }, resolve, reject };
      const state = this.state.value;

      if (state === 'ready') {
        this.send(pending);
      } else if (state === 'failed') {
        reject(this.failure);
      } else {
        this.waiting.push(pending);
      }
    });
  }

  private async start(takeOver: boolean): Promise<void> {
    this.worker ??= this.createWorker();
    const wasmUrl = new URL('assets/sqlite/sqlite3.wasm', document.baseURI).href;

    try {
      const here = await new Promise<boolean>((resolve, reject) =>
        this.send({ request: { op: 'start', wasmUrl, takeOver, id: ++this.lastId }, resolve, reject }),
      );

      if (here) {
        this.waiting.splice(0).forEach((pending) => this.send(pending));
        this.state.next('ready');
      } else {
        this.state.next('elsewhere');
      }
    } catch (error) {
      this.failure = error;
      this.state.next('failed');
      this.waiting.splice(0).forEach((pending) => pending.reject(error));
    }
  }

  private send(pending: PendingRequest): void {
    this.sent.set(pending.request.id, pending);
    this.worker!.postMessage(pending.request);
  }

  protected createWorker(): Worker {
    const worker = new Worker(new URL('./database.worker', import.meta.url), { type: 'module', name: 'databases' });

    worker.onmessage = ({ data }: MessageEvent<DatabaseAnswer>): void => this.receive(data);
    worker.onerror = (event): void => {
      // The worker itself could not be loaded; single requests report their errors in an answer.
      event.preventDefault();
      const error = { message: event.message || 'The database engine could not be loaded', errorcode: 'databaseerror' };
      this.sent.forEach((pending) => pending.reject(error));
      this.sent.clear();
    };

    return worker;
  }

  private receive(answer: DatabaseAnswer): void {
    if ('event' in answer) {
      this.state.next('lost');

      return;
    }

    const pending = this.sent.get(answer.id);
    this.sent.delete(answer.id);

    if (!pending) {
      return;
    }
    if ('result' in answer) {
      pending.resolve(answer.result);
    } else if (answer.error.errorcode === 'databaseelsewhere') {
      this.waiting.push(pending);
    } else {
      pending.reject(answer.error);
    }
  }

  private toResult({ rows, rowsAffected, insertId }: DatabaseRows): SQLiteDBResult {
    return { rows: { length: rows.length, item: (index) => rows[index] }, rowsAffected, insertId };
  }
}

import initSqlite, { type Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { BehaviorSubject } from 'rxjs';

import type { SQLiteDBConnection, SQLiteDBPlugin, SQLiteDBStatement } from '@classes/sqlitedb';
import { DatabaseEngine, databaseFailure } from '@platform/database/engine';
import type { WebDatabasesState } from '@platform/database/web-databases';

let sqlite: Promise<Sqlite3Static> | undefined;

/** The real database engine with its databases in memory, in place of `WebDatabases`. */
export class MemoryDatabases implements SQLiteDBPlugin {
  readonly state = new BehaviorSubject<WebDatabasesState>('ready');
  readonly engines = new Map<string, DatabaseEngine>();
  /** Makes every statement fail, as a full disk does. */
  failure?: unknown;

  async create({ name }: { name: string }): Promise<SQLiteDBConnection> {
    sqlite ??= (initSqlite as unknown as (options: object) => Promise<Sqlite3Static>)({
      print: () => undefined,
      printErr: () => undefined,
    });
    const loaded = await sqlite;
    const attempt = <T>(work: (engine: DatabaseEngine) => T): T => {
      if (this.failure) {
        throw this.failure;
      }
      let engine = this.engines.get(name);
      if (!engine) {
        engine = new DatabaseEngine(loaded, new loaded.oo1.DB(':memory:'));
        this.engines.set(name, engine);
      }
      try {
        return work(engine);
      } catch (error) {
        throw databaseFailure(loaded, error);
      }
    };

    return {
      executeSql: async (sql, params) => {
        const { rows, rowsAffected, insertId } = attempt((engine) => engine.run(sql, params));

        return { rows: { length: rows.length, item: (index) => rows[index] }, rowsAffected, insertId };
      },
      sqlBatch: async (statements: SQLiteDBStatement[]) => attempt((engine) => engine.batch(statements)),
      open: async () => undefined,
      close: async () => undefined,
    };
  }

  async hasOtherTab(): Promise<boolean> {
    return false;
  }

  loadEngine(): void {
    // It is there.
  }

  /** The file of a database, as somebody finds it who looks through the device. */
  read(name: string): Uint8Array {
    const { sqlite: engine, db } = this.engines.get(name)! as any;

    return engine.capi.sqlite3_js_db_export(db);
  }

  /** Counts the steps that the engine takes in a database from now on. However busy the machine is, they are the same. */
  countSteps(name: string): () => number {
    const { sqlite: engine, db } = this.engines.get(name)! as any;
    let steps = 0;
    engine.capi.sqlite3_progress_handler(db, 1, () => (steps++, 0), 0);

    return () => steps;
  }

  async deleteDatabase({ name }: { name: string }): Promise<void> {
    this.engines.get(name)?.close();
    this.engines.delete(name);
  }
}

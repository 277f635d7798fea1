import initSqlite, { type Database, type Sqlite3Static } from '@sqlite.org/sqlite-wasm';

import { type NativePlugin, fail } from './native';

/** Numbers of the engine's errors, and what the plugin makes of them. */
const ERRORS: Record<number, number> = { 1: 5, 13: 4, 19: 6 };

/** The native side of the plugin for databases. They live as long as the phone. */
export class PhoneDatabases {
  private readonly databases = new Map<string, Database>();

  private constructor(private readonly sqlite: Sqlite3Static) {}

  static async create(): Promise<PhoneDatabases> {
    return new PhoneDatabases(
      await (initSqlite as unknown as (options: object) => Promise<Sqlite3Static>)({ print() {}, printErr() {} }),
    );
  }

  readonly plugin: NativePlugin = {
    open: ([{ name }]) => {
      if (!this.databases.has(name)) {
        this.databases.set(name, new this.sqlite.oo1.DB(':memory:'));
      }
    },
    // A page that goes away in the middle leaves its transaction behind, which ends with the file's closing.
    close: ([{ path }]) => {
      const db = this.databases.get(path);
      if (db && !this.sqlite.capi.sqlite3_get_autocommit(db)) {
        db.exec('ROLLBACK');
      }
    },
    delete: ([{ path }]) => {
      if (!this.databases.delete(path)) {
        fail("couldn't delete database");
      }
    },
    backgroundExecuteSqlBatch: ([{ dbargs, executes }]) => {
      const db = this.databases.get(dbargs.dbname) ?? fail('INTERNAL PLUGIN ERROR: database not open');

      return executes.map(({ sql, params }: { sql: string; params: unknown[] }) => this.execute(db, sql, params));
    },
  };

  private execute(db: Database, sql: string, params: unknown[]): object {
    try {
      const before = Number(db.changes(true));
      const rows = db.exec({
        sql,
        bind: params.length ? (params as never) : undefined,
        rowMode: 'object',
        returnValue: 'resultRows',
      }) as Record<string, unknown>[];
      const rowsAffected = Number(db.changes(true)) - before;
      const insertId = rowsAffected ? Number(this.sqlite.capi.sqlite3_last_insert_rowid(db)) : undefined;

      // Large numbers come as another type, which the way to the page doesn't know.
      return { type: 'success', result: { rows: rows.map(withNumbers), rowsAffected, insertId } };
    } catch (error) {
      const { message, resultCode } = error as { message: string; resultCode: number };

      return { type: 'error', result: { message, code: ERRORS[resultCode & 255] ?? 0 } };
    }
  }
}

function withNumbers(row: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row).map(([name, value]) => [name, typeof value === 'bigint' ? Number(value) : value]),
  );
}

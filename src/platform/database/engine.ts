import type { Database, PreparedStatement, Sqlite3Static } from '@sqlite.org/sqlite-wasm';

import type { SQLiteDBStatement } from '@classes/sqlitedb';

import type { DatabaseFailure, DatabaseRows } from './protocol';

const CACHED_STATEMENTS = 64;

/** One opened database file with the statements that it has prepared so far. */
export class DatabaseEngine {
  private readonly statements = new Map<string, PreparedStatement>();

  constructor(
    private readonly sqlite: Sqlite3Static,
    private readonly db: Database,
  ) {}

  run(sql: string, params: unknown[]): DatabaseRows {
    const statement = this.prepare(sql);

    try {
      if (params.length) {
        statement.bind(params as never);
      }
      const rows: Record<string, unknown>[] = [];
      const names = statement.columnCount ? statement.getColumnNames([]) : [];

      while (statement.step()) {
        const row: Record<string, unknown> = {};
        for (let i = 0; i < names.length; i++) {
          const value = statement.get(i);
          // Numbers went in, so numbers come out; the engine hands large ones back as BigInt.
          row[names[i]] = typeof value === 'bigint' ? Number(value) : value;
        }
        rows.push(row);
      }

      return names.length
        ? { rows, rowsAffected: 0 }
        : {
            rows,
            rowsAffected: this.db.changes() as number,
            insertId: Number(this.sqlite.capi.sqlite3_last_insert_rowid(this.db)),
          };
    } finally {
      statement.reset();
      if (params.length) {
        statement.clearBindings();
      }
    }
  }

  batch(statements: SQLiteDBStatement[]): void {
    this.db.transaction(() => {
      for (const [sql, params = []] of statements) {
        this.run(sql, params);
      }
    });
  }

  close(): void {
    for (const statement of this.statements.values()) {
      statement.finalize();
    }
    this.statements.clear();
    this.db.close();
  }

  private prepare(sql: string): PreparedStatement {
    let statement = this.statements.get(sql);
    if (!statement) {
      statement = this.db.prepare(sql);
      if (this.statements.size >= CACHED_STATEMENTS) {
        const [oldest, unused] = this.statements.entries().next().value!;
        this.statements.delete(oldest);
        unused.finalize();
      }
      this.statements.set(sql, statement);
    }

    return statement;
  }
}

/** The pool can't grow a file on a full disk, which arrives as a failed write. */
const DISK_FULL = new Set(['SQLITE_FULL', 'SQLITE_IOERR_WRITE', 'SQLITE_IOERR_TRUNCATE', 'SQLITE_IOERR_FSYNC']);

export function databaseFailure(sqlite: Sqlite3Static | undefined, error: unknown): DatabaseFailure {
  const { message, resultCode, name, errorcode } = error as Partial<DatabaseFailure & { resultCode: number; name: string }>;
  const code = resultCode && sqlite ? sqlite.capi.sqlite3_js_rc_str(resultCode) : undefined;
  const full = name === 'QuotaExceededError' || (!!code && DISK_FULL.has(code));

  return { message: message ?? String(error), errorcode: errorcode ?? (full ? 'diskfull' : 'databaseerror') };
}

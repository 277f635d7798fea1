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
      let names: string[] | undefined;

      while (statement.step()) {
        // Only now: a table that has changed since the statement was prepared may have other columns.
        names ??= statement.getColumnNames([]);
        const row: Record<string, unknown> = {};
        for (let i = 0; i < names.length; i++) {
          const value = statement.get(i);
          // Numbers went in, so numbers come out; the engine hands large ones back as BigInt.
          row[names[i]] = typeof value === 'bigint' ? Number(value) : value;
        }
        rows.push(row);
      }

      return statement.columnCount
        ? { rows, rowsAffected: 0 }
        : {
            rows,
            rowsAffected: this.db.changes() as number,
            insertId: Number(this.sqlite.capi.sqlite3_last_insert_rowid(this.db)),
          };
    } finally {
      // A failed step has reported its error already.
      statement.resetNoThrow(true);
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

/** Whether the file is no database any more, or a part of it can't be read. The lowest byte has the kind of error. */
function isDamage({ capi }: Sqlite3Static, resultCode = 0): boolean {
  return [capi.SQLITE_CORRUPT, capi.SQLITE_NOTADB].includes((resultCode & 0xff) as never);
}

/**
 * On a full device a write throws or, in some browsers, stores only a part of what it was given; the pool reports that
 * with a plain error of its own.
 */
const FULL = new Set(['QuotaExceededError', 'Error']);

/** @param cause What went wrong in the pool, where the engine only says that it could not read or write. */
export function databaseFailure(sqlite: Sqlite3Static | undefined, error: unknown, cause?: Error): DatabaseFailure {
  const { message, resultCode, name, errorcode } = error as Partial<
    DatabaseFailure & { resultCode: number; name: string }
  >;
  const isFull =
    name === 'QuotaExceededError' ||
    (!!sqlite && resultCode === sqlite.capi.SQLITE_FULL) ||
    (!!cause && FULL.has(cause.name));
  const isDamaged = !!sqlite && isDamage(sqlite, resultCode);
  const kind = isFull ? 'diskfull' : isDamaged ? 'databasedamaged' : 'databaseerror';

  return { message: message ?? String(error), errorcode: errorcode ?? kind };
}

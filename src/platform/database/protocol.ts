import type { SQLiteDBStatement } from '@classes/sqlitedb';

/** What the page asks of the database worker. Every request is answered once, in the order of arrival. */
export type DatabaseOperation =
  | { op: 'start'; wasmUrl: string; takeOver: boolean }
  | { op: 'run'; db: string; sql: string; params: unknown[] }
  | { op: 'batch'; db: string; statements: SQLiteDBStatement[] }
  | { op: 'delete'; db: string };

export type DatabaseRequest = DatabaseOperation & { id: number };

export interface DatabaseRows {
  rows: Record<string, unknown>[];
  rowsAffected: number;
  insertId?: number;
}

export interface DatabaseFailure {
  message: string;
  errorcode: DatabaseErrorCode;
}

export type DatabaseErrorCode = 'databaseelsewhere' | 'diskfull' | 'databaseerror';

export type DatabaseAnswer =
  | { id: number; result: unknown }
  | { id: number; error: DatabaseFailure }
  /** Another tab has taken the databases over. */
  | { event: 'lost' };

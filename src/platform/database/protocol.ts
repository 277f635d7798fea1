import type { SQLiteDBStatement } from '@classes/sqlitedb';

/** The one that belongs to no account. Every start needs it, so it is opened before anybody asks. */
export const APPLICATION_DATABASE = 'Calvenor';

/** What the page asks of the database worker. Every one is answered once, in the order of arrival. */
export type DatabaseOperation =
  | { op: 'run'; db: string; sql: string; params: unknown[] }
  | { op: 'batch'; db: string; statements: SQLiteDBStatement[] }
  | { op: 'delete'; db: string }
  /** Puts a copy of a damaged database aside, and makes a new one of what can still be read. */
  | { op: 'setaside'; db: string }
  /** Deletes files before the records of them, which find no room. */
  | { op: 'lose'; db: string; paths: string[] }
  /** Deletes what is left of the records of such files. The same happens when the database is opened next. */
  | { op: 'forget'; db: string };

export type DatabaseRequest =
  | (DatabaseOperation & { id: number })
  /** Asks for the databases; an event tells what came of it. */
  | { op: 'start'; takeOver: boolean }
  /** Somebody new has their first screen, so that the engine can come. */
  | { op: 'load' }
  /** Asks the worker to hold a lock as long as it lives: the page learns from that when it has ended. */
  | { op: 'live'; lock: string };

export interface DatabaseRows {
  rows: Record<string, unknown>[];
  rowsAffected: number;
  insertId?: number;
}

export interface DatabaseFailure {
  message: string;
  errorcode: DatabaseErrorCode;
  /** The user is being told already. */
  announced?: boolean;
}

export type DatabaseErrorCode = 'databaseelsewhere' | 'databasedamaged' | 'diskfull' | 'databaseerror';

export type DatabaseEvent =
  | { event: 'ready' }
  /** The worker holds the lock that the page has named. */
  | { event: 'lives' }
  /** Nothing is stored yet. The engine comes once it is asked for. */
  | { event: 'new' }
  /** Another tab has the databases. */
  | { event: 'elsewhere' }
  /** Something has them but doesn't answer: a tab that is frozen, or one that is closing. */
  | { event: 'silent' }
  | { event: 'failed'; error: DatabaseFailure };

export type DatabaseAnswer = { id: number; result: unknown } | { id: number; error: DatabaseFailure } | DatabaseEvent;

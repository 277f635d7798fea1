import type { SQLiteDBStatement } from '@classes/sqlitedb';

import type { DatabaseOperation, DatabaseRows } from './protocol';

const LOOKUP = /^SELECT [\w*, ]+ FROM (\w+)(?: WHERE \w+ = \?)?(?: LIMIT 0, 1)?$/;
const TABLES = /^SELECT name, sql FROM sqlite_master WHERE sql IS NOT NULL AND tbl_name IN \([?,]+\)$/;
const CREATION = /^CREATE (TABLE|INDEX) IF NOT EXISTS /;
const INSERTION = /^INSERT OR REPLACE INTO \w+ \([\w,]+\) VALUES \([?,]+\)$/;

/**
 * Answers for databases that are certain to be empty, while the engine is still on its way: the first screens of somebody
 * new only find out that nothing is stored yet.
 *
 * @param waiting What will be in the databases before the request has its turn.
 * @returns Nothing when only the engine can know.
 */
export function answerFirst(request: DatabaseOperation, waiting: DatabaseOperation[]): DatabaseRows | undefined {
  const nothing = { rows: [], rowsAffected: 0 };
  if (request.op === 'batch') {
    return request.statements.every(([sql]) => CREATION.test(sql)) ? nothing : undefined;
  }
  if (request.op !== 'run') {
    return undefined;
  }
  const { sql, params } = request;
  const before = waiting.filter(({ db }) => db === request.db);
  if (before.some(({ op }) => op !== 'run' && op !== 'batch')) {
    return undefined;
  }
  const statements = before.flatMap((other) => statementsOf(other));
  if (TABLES.test(sql)) {
    return statements.some(([other]) => params.some((table) => mentions(other, String(table)))) ? undefined : nothing;
  }
  const table = LOOKUP.exec(sql)?.[1];
  const mayFind = ([other, values = []]: SQLiteDBStatement): boolean =>
    !CREATION.test(other) &&
    !other.startsWith('SELECT ') &&
    mentions(other, table!) &&
    // A row that is looked up by a value only comes with that value.
    !(params.length && INSERTION.test(other) && !values.some((value) => String(value) === String(params[0])));

  return table && !statements.some(mayFind) ? nothing : undefined;
}

function statementsOf(request: DatabaseOperation): SQLiteDBStatement[] {
  return request.op === 'run' ? [[request.sql, request.params]] : request.op === 'batch' ? request.statements : [];
}

function mentions(sql: string, name: string): boolean {
  return new RegExp(`\\b${name}\\b`).test(sql);
}

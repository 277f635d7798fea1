import { expect, it } from 'vitest';

import { answerFirst } from './first-start';
import type { DatabaseOperation } from './protocol';

const run = (sql: string, ...params: unknown[]): DatabaseOperation => ({ op: 'run', db: 'Calvenor', sql, params });
const INSERT = 'INSERT OR REPLACE INTO core_config (name,value) VALUES (?,?)';
const LOOKUP = 'SELECT * FROM core_config WHERE name = ?';
const MASTER = 'SELECT name, sql FROM sqlite_master WHERE sql IS NOT NULL AND tbl_name IN (?)';
const create: DatabaseOperation = {
  op: 'batch',
  db: 'Calvenor',
  statements: [['CREATE TABLE IF NOT EXISTS core_config (name TEXT PRIMARY KEY, value)']],
};

it.each<[string, DatabaseOperation, DatabaseOperation[], boolean]>([
  ['a new table', create, [], true],
  ['a row of a new table', run(LOOKUP, 'lang'), [create], true],
  ['another row than the one that waits', run(LOOKUP, 'lang'), [create, run(INSERT, 'version', 1)], true],
  ['the row that waits', run(LOOKUP, 'lang'), [create, run(INSERT, 'lang', 'de')], false],
  ['all rows, when one waits', run('SELECT * FROM core_config'), [run(INSERT, 'lang', 'de')], false],
  ['a row after a change of many', run(LOOKUP, 'lang'), [run("UPDATE core_config SET name = 'lang'")], false],
  ['tables, when others wait', run(MASTER, 'sites'), [create], true],
  ['a table that waits', run(MASTER, 'core_config'), [create], false],
  ['a number of rows, which is a row itself', run("SELECT COUNT('x') FROM sites"), [], false],
  ['something that is written', run(INSERT, 'lang', 'de'), [], false],
  ['a table after its database was deleted', run(LOOKUP, 'lang'), [{ op: 'delete', db: 'Calvenor' }], false],
])('knows without the engine: %s', (_, request, waiting, isKnown) => {
  expect(answerFirst(request, waiting)).toEqual(isKnown ? { rows: [], rowsAffected: 0 } : undefined);
});

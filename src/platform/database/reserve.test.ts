import { expect, test } from 'vitest';

import { SQLiteDB, type SQLiteDBConnection } from '@classes/sqlitedb';

import { DELETION, REPLACEABLE } from './reserve';

test('recognises answers and deletions as the application writes them', async () => {
  const statements: string[] = [];
  const connection: SQLiteDBConnection = {
    open: async () => undefined,
    close: async () => undefined,
    executeSql: async (sql) => {
      statements.push(sql);

      return { rows: { length: 0, item: () => undefined } };
    },
    sqlBatch: async (batch) => statements.push(...batch.map(([sql]) => sql)),
  };
  const db = new SQLiteDB('test', { create: async () => connection }, { ready: async () => undefined });

  await db.insertRecord('wscache', { id: 1 });
  await db.insertRecords('users', [{ id: 1 }]);
  await db.insertRecord('drafts', { id: 1 });
  await db.insertRecord('filepool_packages', { status: '' });
  await db.updateRecords('course_status', { status: '' });
  await db.deleteRecords('drafts');

  expect(statements.map((sql) => [REPLACEABLE.test(sql), DELETION.test(sql)])).toEqual([
    [true, false],
    [true, false],
    [false, false],
    [false, true],
    [false, true],
    [false, true],
  ]);
});

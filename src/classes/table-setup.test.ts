/*
 * Checks that changing a table's schema keeps its rows, ids and indexes. Each test starts from a
 * table with two rows and opens the same stored databases again with another schema, so that the
 * setup either adds columns in place or rebuilds the table.
 */
import { beforeEach, expect, it, vi } from 'vitest';

import { MemoryDatabases } from '../testing/memory-databases';
import { type CoreDbTableSchema, SQLiteDB } from './sqlitedb';

const MARKS: CoreDbTableSchema = {
  name: 'marks',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
    { name: 'user', type: 'INTEGER', notNull: true },
    { name: 'mark', type: 'REAL' },
  ],
  uniqueKeys: [['user']],
};
const ROWS = [
  { id: 1, user: 7, mark: 1.5 },
  { id: 2, user: 8, mark: null },
];

let databases: MemoryDatabases;

/** The database as the application finds it at its next start. */
const open = () => new SQLiteDB('test', databases, { ready: async () => undefined });
const withColumns = (columns: CoreDbTableSchema['columns'], uniqueKeys = MARKS.uniqueKeys): CoreDbTableSchema => ({
  ...MARKS,
  columns: [...MARKS.columns, ...columns],
  uniqueKeys,
});

beforeEach(async () => {
  databases = new MemoryDatabases();
  const db = open();
  // Not awaited: the call registers its work before it returns, so the insert below waits for the
  // table.
  void db.createTableFromSchema(MARKS);
  // The third row is there only to be deleted: it moves the autoincrement counter to 3, so the
  // next id must be 4 although the highest one left is 2.
  await db.insertRecords('marks', [...ROWS, { id: 3, user: 9 }]);
  await db.deleteRecords('marks', { id: 3 });
});

// The first three columns can be added in place; the unique one and the one in a key need a
// rebuild.
it.each<[string, CoreDbTableSchema, object]>([
  ['nothing', withColumns([{ name: 'note', type: 'TEXT' }]), { note: null }],
  ['a default', withColumns([{ name: 'note', type: 'TEXT', notNull: true, default: "'-'" }]), { note: '-' }],
  ['an empty value', withColumns([{ name: 'attempt', type: 'INTEGER', notNull: true }]), { attempt: 0 }],
  ['a key of its own', withColumns([{ name: 'code', type: 'TEXT', unique: true }]), { code: null }],
  [
    'a place in the key',
    withColumns([{ name: 'attempt', type: 'INTEGER', default: 1 }], [['user', 'attempt']]),
    { attempt: 1 },
  ],
])('rows stay when an update brings a column with %s', async (_name, schema, value) => {
  const db = open();
  void db.createTableFromSchema(schema);
  expect(await db.getRecords('marks', null, 'id')).toEqual(ROWS.map((row) => ({ ...row, ...value })));

  // The id of a row that is gone belongs to nobody else.
  const [[column]] = Object.entries(value);
  // User 7 is there already. With a key on the user alone this replaces row 1; with the attempt in
  // the key, 5 differs from the stored 1 and both rows stay.
  await db.insertRecord('marks', { user: 7, [column]: 5 });
  expect(await db.getRecord('marks', { id: 4 })).toMatchObject({ user: 7 });
  // One mark for each user, or for each of their attempts.
  expect(await db.countRecords('marks')).toBe(schema.uniqueKeys![0].length === 2 ? 3 : 2);
});

it('an application that ends in the middle of a change finds everything at its next start', async () => {
  const schema = withColumns([{ name: 'attempt', type: 'INTEGER', default: 1 }], [['user', 'attempt']]);
  const first = open();
  await first.execute('CREATE INDEX by_mark ON marks (mark)');
  const { create } = databases;

  // The rebuild is a batch of six statements, the last of which restores by_mark. Each round runs
  // the first 1 to 5 and then an invalid one, so the whole batch must be undone.
  for (const steps of [1, 2, 3, 4, 5]) {
    vi.spyOn(databases, 'create').mockImplementationOnce(async (config) => {
      const connection = await create.call(databases, config);
      const { sqlBatch } = connection;

      return { ...connection, sqlBatch: (statements) => sqlBatch([...statements.slice(0, steps), ['killed']]) };
    });
    const killed = open();
    await expect(killed.createTableFromSchema(schema)).rejects.toBeDefined();
    expect(await killed.getAllRecords('marks')).toEqual(ROWS);
  }

  const db = open();
  await db.createTableFromSchema(schema);
  expect(await db.getAllRecords('marks')).toEqual(ROWS.map((row) => ({ ...row, attempt: 1 })));
  expect(await db.countRecordsSql("SELECT COUNT(*) FROM sqlite_master WHERE name = 'by_mark'")).toBe(1);
});

it('an older version leaves the columns of a newer one alone', async () => {
  const newer = withColumns([{ name: 'note', type: 'TEXT' }]);
  await open().createTableFromSchema(newer);
  const db = open();
  await db.updateRecords('marks', { note: 'kept' });
  await db.createTableFromSchema(withColumns([{ name: 'code', type: 'TEXT', unique: true }]));
  expect(await db.getRecord('marks', { id: 1 })).toEqual({ ...ROWS[0], note: 'kept', code: null });
});

// The list grows before the setup runs. Without a copy of it, the call would look for the result
// of a table that it never passed on.
it('a list of tables may grow while they are made', async () => {
  const schemas = [MARKS];
  const made = open().createTablesFromSchema(schemas);
  schemas.push({ ...MARKS, name: 'later' });
  await expect(made).resolves.toBeUndefined();
});

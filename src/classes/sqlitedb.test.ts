import { beforeEach, describe, expect, it, vi } from 'vitest';

import { MemoryDatabases } from '../testing/memory-databases';
import { SQLiteDB } from './sqlitedb';

const PLATFORM = { ready: async () => undefined };

describe('SQLiteDB', () => {
  let databases: MemoryDatabases;
  let db: SQLiteDB;

  beforeEach(async () => {
    databases = new MemoryDatabases();
    db = new SQLiteDB('test', databases, PLATFORM);
    await db.createTableFromSchema({
      name: 'notes',
      columns: [
        { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
        { name: 'author', type: 'TEXT' },
        { name: 'text', type: 'TEXT', default: "'-'" },
      ],
      uniqueKeys: [['author', 'text'], []],
    });
  });

  const ids = (records: { id: number }[]): number[] => records.map(({ id }) => id);
  const fill = () =>
    db.insertRecords(
      'notes',
      Array.from({ length: 12 }, (_, i) => ({ id: i + 1, author: i % 2 ? 'Ana' : null, text: `${i}` })),
    );

  it('builds tables from their schemas', async () => {
    expect(
      db.buildCreateTableSql(
        'grades',
        [
          { name: 'id', type: 'INTEGER', primaryKey: true, autoIncrement: true },
          { name: 'user', type: 'TEXT', notNull: true, unique: true, check: "user <> ''", default: "'nobody'" },
          { name: 'value', autoIncrement: true, default: 0 },
        ],
        ['id', 'user'],
        [['user', 'value'], []],
        [{ columns: ['user'], table: 'users', foreignColumns: ['name'], actions: 'ON DELETE CASCADE' }],
        'value >= 0',
      ),
    ).toBe(
      'CREATE TABLE IF NOT EXISTS grades (id INTEGER PRIMARY KEY AUTOINCREMENT, ' +
        "user TEXT NOT NULL UNIQUE CHECK (user <> '') DEFAULT 'nobody', value DEFAULT 0, PRIMARY KEY (id, user), " +
        'UNIQUE (user, value), CHECK (value >= 0), FOREIGN KEY (user) REFERENCES users (name) ON DELETE CASCADE)',
    );

    await db.createTableFromSchema({
      name: 'broken',
      columns: [{ name: 'a' }],
      foreignKeys: [{ columns: [], table: 'notes' }],
    });
    await expect(db.getAllRecords('broken')).rejects.toMatchObject({ errorcode: 'databaseerror' });
  });

  it('finds a record by what it was inserted with, and replaces it by its key', async () => {
    const record = { author: null, text: 'first' };
    await db.insertRecord('notes', record);
    expect(await db.getRecord('notes', record)).toEqual({ id: 1, ...record });

    await db.insertRecord('notes', { id: 1, author: 'Ana', text: true });
    await db.insertRecord('notes', { id: 2, author: undefined });
    expect(await db.getAllRecords('notes')).toEqual([
      { id: 1, author: 'Ana', text: '1' },
      { id: 2, author: null, text: '-' },
    ]);
    await expect(db.getRecord('notes', { id: 9 })).rejects.toBeUndefined();
    expect(await db.getRecords('notes', { id: 9 })).toEqual([]);
  });

  it.each([
    [0, 0, [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]],
    [10, 0, [11, 12]],
    [0, 2, [1, 2]],
    [3, 2, [4, 5]],
    [-4, 1.9, [1]],
    [NaN, -1, [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]],
  ])('gives the records from %d on, %d of them', async (from, count, expected) => {
    await fill();
    expect(ids(await db.getRecords('notes', null, 'id', 'id', from, count))).toEqual(expected);
  });

  it('selects, counts, changes and deletes by conditions', async () => {
    await fill();
    expect(await db.countRecords('notes')).toBe(12);
    expect(await db.countRecords('notes', { author: null })).toBe(6);
    expect(await db.countRecordsSelect('notes', 'id > ?', [4], 'COUNT(DISTINCT author)')).toBe(1);
    expect(ids(await db.getRecordsList('notes', 'id', [3, 5, 99], 'id DESC'))).toEqual([5, 3]);
    expect(await db.getRecordsList('notes', 'id', [])).toEqual([]);

    await db.updateRecords('notes', { author: 'Bo' }, { id: 3 });
    await db.updateRecordsWhere('notes', { author: null }, `id ${db.getInOrEqual([2, 4])[0]}`, [2, 4]);
    await db.updateRecords('notes', {});
    expect(ids(await db.getRecords('notes', { author: null }, 'id'))).toEqual([1, 2, 4, 5, 7, 9, 11]);

    await db.deleteRecordsList('notes', 'id', []);
    await db.deleteRecordsList('notes', 'id', [1, 2]);
    await db.deleteRecords('notes', { author: 'Bo' });
    expect(await db.countRecords('notes')).toBe(9);
    await db.deleteRecords('notes');
    expect(await db.countRecords('notes')).toBe(0);
  });

  it.each([
    [[[]], ['', []]],
    [
      [[], true, null],
      [' IS NULL', []],
    ],
    [
      [[], false, null],
      [' IS NOT NULL', []],
    ],
    [
      [[], true, 7],
      ['= ?', [7]],
    ],
    [
      ['a', false],
      ['<> ?', ['a']],
    ],
    [[['a']], ['= ?', ['a']]],
    [
      [['a', 'b'], false],
      ['NOT IN (?,?)', ['a', 'b']],
    ],
  ])('compares with %j', (given, expected) => {
    expect(db.getInOrEqual(...(given as [unknown]))).toEqual(expected);
  });

  it('writes several records or none', async () => {
    await db.insertRecord('notes', { id: 1, text: 'kept' });
    await expect(db.insertRecords('notes', [{ id: 2 }, { id: 3, missing: 1 }])).rejects.toMatchObject({
      errorcode: 'databaseerror',
    });
    expect(ids(await db.getAllRecords('notes'))).toEqual([1]);
  });

  it('gives back numbers as they were and sees columns that were added later', async () => {
    await db.insertRecord('notes', { id: 2 ** 40, text: 'x' });
    await db.getAllRecords('notes');
    await db.execute('ALTER TABLE notes ADD COLUMN grade REAL');
    await db.updateRecords('notes', { grade: 7.25 });
    expect(await db.getAllRecords('notes')).toEqual([{ id: 2 ** 40, author: null, text: 'x', grade: 7.25 }]);
  });

  it('waits until it is open, and tells everybody who asks why it could not be', async () => {
    const create = vi.fn(async () => Promise.reject(new Error('no space')));
    const broken = new SQLiteDB('broken', { create }, PLATFORM);
    await expect(broken.execute('SELECT 1')).rejects.toThrow('no space');
    await expect(broken.getAllRecords('notes')).rejects.toThrow('no space');
    expect(create).toHaveBeenCalledOnce();
  });
});

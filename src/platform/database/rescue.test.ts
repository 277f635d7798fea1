import initSqlite from '@sqlite.org/sqlite-wasm';
import { expect, test, vi } from 'vitest';

import { DatabaseEngine, databaseFailure } from './engine';
import { rescue } from './rescue';

test('what can be read beside damaged pages is rescued, and no id is given twice', async () => {
  // The engine reports every page that it can't read.
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  const sqlite = await initSqlite();
  const { capi, oo1, wasm } = sqlite;
  const before = new oo1.DB(':memory:');
  before.exec(`CREATE TABLE gone (id TEXT PRIMARY KEY, value);
    CREATE TABLE offline_work (id INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT, key TEXT UNIQUE);
    CREATE INDEX by_text ON offline_work (text);
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000)
      INSERT INTO offline_work (text, key) SELECT 'Text ' || i, i FROM n;
    INSERT INTO gone SELECT 'a' || id, zeroblob(500) FROM offline_work LIMIT 100;
    DELETE FROM offline_work WHERE id > 2990;`);
  for (let number = 0; number < 200; number++) {
    before.exec(`CREATE TABLE table_${number} (${'a'.repeat(100)})`);
  }
  const pagesOf = (name: string): number[] =>
    before.selectValues('SELECT pageno FROM dbstat WHERE name = ? ORDER BY pageno', [name]) as number[];
  const size = before.selectValue('PRAGMA page_size') as number;
  const leaves = pagesOf('offline_work').slice(1);
  const damagedPages = [
    leaves[0],
    leaves[9],
    leaves.at(-1)!,
    ...pagesOf('gone'),
    ...pagesOf('by_text'),
    pagesOf('sqlite_schema').at(-1)!,
  ];
  const bytes = capi.sqlite3_js_db_export(before);
  damagedPages.forEach((page) => bytes.fill(7, (page - 1) * size, page * size));
  // A page that was never written still has what stood there before.
  bytes.copyWithin((leaves[5] - 1) * size, (leaves[3] - 1) * size, leaves[3] * size);

  const db = new oo1.DB(':memory:');
  const memory = wasm.allocFromTypedArray(bytes);
  capi.sqlite3_deserialize(db, 'main', memory, bytes.length, bytes.length, capi.SQLITE_DESERIALIZE_FREEONCLOSE);
  const damaged = new DatabaseEngine(sqlite, db);
  const read = (): unknown => damaged.run('SELECT text FROM offline_work ORDER BY text', []);
  expect(read).toThrow();
  try {
    read();
  } catch (error) {
    expect(databaseFailure(sqlite, error)).toMatchObject({ errorcode: 'databasedamaged' });
  }

  const copy = new DatabaseEngine(sqlite, new oo1.DB(':memory:'));
  rescue(damaged, copy);
  const { rows } = copy.run('SELECT id, text, key FROM offline_work ORDER BY id', []);
  const lost = 2990 - rows.length;
  // Four of the pages, and nothing around them.
  expect(lost).toBeGreaterThan(0);
  expect(lost).toBeLessThan((4 * 2990) / (leaves.length - 1));
  expect(rows.every(({ id, text, key }) => text === `Text ${id}` && key === String(id))).toBe(true);
  expect(copy.run('SELECT * FROM gone', []).rows).toEqual([]);
  expect(copy.run("INSERT INTO offline_work (text) VALUES ('New')", []).insertId).toBe(3001);
});

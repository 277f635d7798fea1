import type { DatabaseEngine } from './engine';

/** What exists nowhere else, and what lets the user in. If the memory ends, the rest is lost. */
const FIRST = ['offline_work', 'sites', 'current_site'];
const ROWS_AT_ONCE = 200;

/**
 * Copies the tables of a damaged database into an empty one, with all rows that can still be read. Whoever uses the tables
 * makes the indexes again.
 */
export function rescue(damaged: DatabaseEngine, copy: DatabaseEngine): void {
  // Otherwise no table can be read when a part of their list is damaged.
  damaged.run('PRAGMA writable_schema = ON', []);
  const schema = [...readRows(damaged, 'sqlite_master')] as { type: string; name: string; sql: string }[];
  const tables = schema.filter(({ type, name }) => type === 'table' && !name.startsWith('sqlite_'));
  const place = ({ name }: { name: string }): number => (FIRST.includes(name) ? FIRST.indexOf(name) : FIRST.length);

  for (const { name, sql } of tables.sort((a, b) => place(a) - place(b))) {
    copy.run(sql, []);
    for (const row of readRows(damaged, name)) {
      const columns = Object.keys(row);
      copy.run(
        `INSERT OR IGNORE INTO "${name}" (${columns.map((column) => `"${column}"`)}) VALUES (${columns.map(() => '?')})`,
        Object.values(row),
      );
    }
  }
  if (schema.some(({ name }) => name === 'sqlite_sequence')) {
    // The ids of deleted rows must not be given again.
    for (const { name, seq } of readRows(damaged, 'sqlite_sequence')) {
      copy.run('DELETE FROM sqlite_sequence WHERE name = ?', [name]);
      copy.run('INSERT INTO sqlite_sequence (name, seq) VALUES (?, ?)', [name, seq]);
    }
  }
}

function* readRows(db: DatabaseEngine, table: string): Generator<Record<string, unknown>> {
  // Most numbers are close to 0, and few are below.
  yield* readRange(db, table, 0, Number.MAX_SAFE_INTEGER);
  yield* readRange(db, table, -Number.MAX_SAFE_INTEGER, -1);
}

/** Reads rows in the order of their numbers. Where that fails, it looks for the next number from which it works. */
function* readRange(
  db: DatabaseEngine,
  table: string,
  first: number,
  last: number,
): Generator<Record<string, unknown>> {
  const sql = `SELECT rowid AS "row number", * FROM "${table}" WHERE rowid BETWEEN ? AND ? ORDER BY rowid LIMIT ?`;
  const read = (from: number, count: number): Record<string, unknown>[] | undefined => {
    try {
      const { rows } = db.run(sql, [from, last, count]);
      // An older state of a page can be read, too, and its numbers would lead back for ever.
      const isInOrder = rows.every(
        (row, i) => Number(row['row number']) >= (i ? Number(rows[i - 1]['row number']) + 1 : from),
      );

      return isInOrder ? rows : undefined;
    } catch {
      return undefined;
    }
  };
  let next = first;

  for (;;) {
    const rows = read(next, ROWS_AT_ONCE) ?? read(next, 1);
    if (rows?.length === 0) {
      return;
    }
    for (const { 'row number': number, ...row } of rows ?? []) {
      next = Number(number) + 1;
      yield row;
    }
    if (!rows) {
      let damaged = next;
      for (let step = 1; !read(next, 1); step *= 2) {
        damaged = next;
        next += step;
        if (next > last) {
          return;
        }
      }
      while (next - damaged > 1) {
        const middle = Math.floor((damaged + next) / 2);
        if (read(middle, 1)) {
          next = middle;
        } else {
          damaged = middle;
        }
      }
    }
  }
}

import type { CoreDbColumnSchema, CoreDbTableSchema, SQLiteDBStatement } from './sqlitedb';

/** How the tables of a database are read and changed. */
interface Access {
  select(sql: string, params: unknown[]): Promise<any[]>;
  /** Runs every statement or none. */
  batch(statements: SQLiteDBStatement[]): Promise<unknown>;
  /** The statement that creates a table, if there is one. */
  createSql(schema: CoreDbTableSchema): string | undefined;
}

interface StoredColumn {
  name: string;
  type: string;
}

/**
 * Creates the tables that are missing, and adds to the others the columns that an update of the application has brought.
 * Rows stay, and so do columns that the schema doesn't know: a newer version may have made them.
 *
 * @returns What came of each.
 */
export async function setUpTables(
  schemas: CoreDbTableSchema[],
  access: Access,
): Promise<Map<CoreDbTableSchema, PromiseSettledResult<void>>> {
  // What SQLite makes by itself has no statement.
  const stored: { name: string; sql: string }[] = await access.select(
    `SELECT name, sql FROM sqlite_master WHERE sql IS NOT NULL AND tbl_name IN (${schemas.map(() => '?').join(',')})`,
    schemas.map(({ name }) => name),
  );
  const definitions = new Map(stored.map(({ name, sql }) => [name, definitionIn(sql)]));
  const plans = schemas.map((schema) => {
    const sql = access.createSql(schema);
    const definition = definitions.get(schema.name);
    const indexes = sql ? indexesOf(schema).filter(({ name }) => !definitions.has(name)) : [];

    return {
      schema,
      isOld: !!sql && !!definition && definition !== definitionIn(sql),
      missing: [...(sql && !definition ? [sql] : []), ...indexes.map((index) => index.sql)],
    };
  });
  // A new account lacks all of them, and each transaction takes as long as their statements together.
  const together = plans.flatMap(({ isOld, missing }) => (isOld ? [] : missing));
  const areMade = await run(together, access).then(
    () => true,
    () => false,
  );
  // A table that fails must not take the others with it.
  const results = await Promise.allSettled(
    plans.map(async ({ schema, isOld, missing }) => {
      if (isOld) {
        await addColumns(schema, access);
      }
      if (isOld || !areMade) {
        for (const statement of missing) {
          await run([statement], access);
        }
      }
    }),
  );

  return new Map(schemas.map((schema, index) => [schema, results[index]]));
}

async function run(statements: string[], { batch }: Access): Promise<void> {
  if (statements.length) {
    await batch(statements.map((sql) => [sql]));
  }
}

export function columnSql(column: CoreDbColumnSchema): string {
  return [
    column.name || '',
    column.type,
    column.primaryKey && (column.autoIncrement ? 'PRIMARY KEY AUTOINCREMENT' : 'PRIMARY KEY'),
    column.notNull && 'NOT NULL',
    column.unique && 'UNIQUE',
    column.check && `CHECK (${column.check})`,
    column.default !== undefined && `DEFAULT ${column.default}`,
  ]
    .filter((part, index) => index === 0 || part)
    .join(' ');
}

function indexesOf({ name: table, indexes = [] }: CoreDbTableSchema): { name: string; sql: string }[] {
  return indexes.map((columns) => {
    const name = `${table}_${columns.join('_')}`;

    return { name, sql: `CREATE INDEX IF NOT EXISTS ${name} ON ${table} (${columns.join(', ')})` };
  });
}

/** What follows the table's name in the statement that creates it. */
function definitionIn(sql: string): string {
  return sql.slice(sql.indexOf('('));
}

async function addColumns(schema: CoreDbTableSchema, access: Access): Promise<void> {
  const stored: StoredColumn[] = await access.select('SELECT name, type FROM pragma_table_info(?)', [schema.name]);
  const known = new Set(stored.map(({ name }) => name));
  const added = schema.columns.filter(({ name }) => !known.has(name)).map(withValue);

  if (added.some((column) => needsNewTable(column, schema))) {
    await rebuild(schema, stored, added, access);
  } else {
    await access.batch(added.map((column) => [`ALTER TABLE ${schema.name} ADD COLUMN ${columnSql(column)}`]));
  }
}

/** Moves the rows into a table with other keys. */
async function rebuild(
  schema: CoreDbTableSchema,
  stored: StoredColumn[],
  added: CoreDbColumnSchema[],
  { select, batch, createSql }: Access,
): Promise<void> {
  const { name, columns } = schema;
  const copy = `${name}_copy`;
  const kept = stored.map((column) => columns.find((wanted) => wanted.name === column.name) ?? column);
  const fields = stored.map((column) => column.name).join(', ');
  const others: { sql: string }[] = await select(
    "SELECT sql FROM sqlite_master WHERE type IN ('index', 'trigger') AND tbl_name = ? AND sql IS NOT NULL",
    [name],
  );

  const statements: SQLiteDBStatement[] = [
    [createSql({ ...schema, name: copy, columns: [...kept, ...added] })!],
    [`INSERT INTO ${copy} (${fields}) SELECT ${fields} FROM ${name}`],
    [`DROP TABLE ${name}`],
    [`ALTER TABLE ${copy} RENAME TO ${name}`],
    ...others.map(({ sql }): SQLiteDBStatement => [sql]),
  ];
  if (columns.some(({ autoIncrement }) => autoIncrement)) {
    // Ids of rows that are gone must not be given again.
    statements.splice(1, 0, [
      `INSERT INTO sqlite_sequence SELECT '${copy}', seq FROM sqlite_sequence WHERE name = '${name}'`,
    ]);
  }
  await batch(statements);
}

/** The rows that are there need a value where nothing isn't allowed. */
function withValue(column: CoreDbColumnSchema): CoreDbColumnSchema {
  const nothing = /INT|REAL|NUM/i.test(column.type ?? '') ? 0 : "''";

  return column.notNull && column.default === undefined ? { ...column, default: nothing } : column;
}

/** Keys and computed defaults can't be added to a table that is there. */
function needsNewTable(column: CoreDbColumnSchema, { primaryKeys = [], uniqueKeys = [] }: CoreDbTableSchema): boolean {
  return (
    !!column.primaryKey ||
    !!column.unique ||
    [...primaryKeys, ...uniqueKeys.flat()].includes(column.name) ||
    /^(\(|current_)/i.test(String(column.default))
  );
}

import { CoreCanceledError } from './errors';
import { columnSql, setUpTables } from './table-setup';

export interface CoreDbColumnSchema {
  name: string;
  type?: string;
  primaryKey?: boolean;
  /** Only read together with `primaryKey`. */
  autoIncrement?: boolean;
  notNull?: boolean;
  unique?: boolean;
  check?: string;
  /** Goes into the statement as it stands: a text carries its own quotes. */
  default?: unknown;
}

export interface CoreDbForeignKey {
  columns: string[];
  table: string;
  foreignColumns?: string[];
  actions?: string;
}

export interface CoreDbTableSchema {
  name: string;
  columns: CoreDbColumnSchema[];
  primaryKeys?: string[];
  uniqueKeys?: string[][];
  /** Columns by which rows are looked up. */
  indexes?: string[][];
  foreignKeys?: CoreDbForeignKey[];
  tableCheck?: string;
}

export type SQLiteDBRecord = Record<string, any>;

export interface SQLiteDBResult {
  rows: { length: number; item(index: number): any };
  rowsAffected?: number;
  insertId?: number;
}

/** One statement with its parameters. */
export type SQLiteDBStatement = [sql: string, params?: unknown[]];

/** An opened database, as the device plugin gives it and as every other store of ours imitates it. */
export interface SQLiteDBConnection {
  executeSql(sql: string, params: unknown[]): Promise<SQLiteDBResult>;
  /** Runs every statement or none. */
  sqlBatch(statements: SQLiteDBStatement[]): Promise<unknown>;
  open(): Promise<unknown>;
  close(): Promise<unknown>;
}

export interface SQLiteDBPlugin {
  create(config: { name: string; location: 'default' }): Promise<SQLiteDBConnection>;
}

/** What the database class needs of the platform: to know when plugins can be called. */
export interface SQLiteDBPlatform {
  ready(): Promise<unknown>;
}

/**
 * A local database. It opens itself when it is created, and every operation waits until it is open.
 *
 * Table, column and sort texts go into the statements as they are and come from the application's own code only;
 * values always travel as parameters.
 */
export class SQLiteDB {
  private opening: Promise<SQLiteDBConnection>;
  private tables: Promise<unknown> = Promise.resolve();
  /** Tables that are set up together, as soon as what is being set up is done. */
  private nextTables?: { schemas: CoreDbTableSchema[]; results: ReturnType<typeof setUpTables> };

  constructor(
    readonly name: string,
    sqlPlugin: SQLiteDBPlugin,
    platform: SQLiteDBPlatform,
  ) {
    this.opening = platform.ready().then(() => sqlPlugin.create({ name, location: 'default' }));
    // The failure reaches whoever uses the database; without a first user it must not count as unhandled.
    this.opening.catch(() => undefined);
  }

  async open(): Promise<void> {
    await (await this.opening).open();
  }

  async close(): Promise<void> {
    await (await this.opening).close();
  }

  /** Refuses everything from now on: an operation that comes late would bring a deleted database back. */
  discard(): void {
    this.opening = Promise.reject(new CoreCanceledError());
    this.opening.catch(() => undefined);
  }

  async execute(sql: string, params: unknown[] = []): Promise<SQLiteDBResult> {
    await this.tables;

    return this.run(sql, params);
  }

  /** Runs the statements in one transaction: either all of them take effect or none. */
  async executeBatch(statements: SQLiteDBStatement[]): Promise<void> {
    await this.tables;
    await this.runBatch(statements);
  }

  /** Deleted rows stay readable in the file until something is written over them. */
  async wipeDeleted(): Promise<void> {
    await this.execute('PRAGMA secure_delete = ON');
    await this.execute('VACUUM');
    await this.execute('PRAGMA wal_checkpoint(TRUNCATE)');
  }

  /** Creates a table, or adds the columns that it lacks. */
  createTableFromSchema(schema: CoreDbTableSchema): Promise<void> {
    return this.createTablesFromSchema([schema]);
  }

  async createTablesFromSchema(schemas: CoreDbTableSchema[]): Promise<void> {
    // Services that are made meanwhile may add theirs to the list.
    const wanted = [...schemas];
    this.nextTables ??= this.planTables();
    this.nextTables.schemas.push(...wanted);
    const results = await this.nextTables.results;

    for (const schema of wanted) {
      const result = results.get(schema)!;
      if (result.status === 'rejected') {
        throw result.reason;
      }
    }
  }

  /** Many services bring tables while the application starts: one question after the other would hold it up. */
  private planTables(): NonNullable<typeof this.nextTables> {
    const schemas: CoreDbTableSchema[] = [];
    const results = this.tables.then(() => {
      this.nextTables = undefined;

      return setUpTables(schemas, {
        select: async (sql, params) => rowsOf(await this.run(sql, params)),
        batch: (statements) => this.runBatch(statements),
        createSql: (schema) =>
          this.buildCreateTableSql(
            schema.name,
            schema.columns,
            schema.primaryKeys,
            schema.uniqueKeys,
            schema.foreignKeys,
            schema.tableCheck,
          ),
      });
    });
    // Callers needn't wait: what they ask for from now on comes after the tables.
    this.tables = results.catch(() => undefined);

    return { schemas, results };
  }

  /** The statement, or nothing when a foreign key names no column. */
  buildCreateTableSql(
    name: string,
    columns: CoreDbColumnSchema[],
    primaryKeys?: string[],
    uniqueKeys?: string[][],
    foreignKeys?: CoreDbForeignKey[],
    tableCheck?: string,
  ): string | undefined {
    if (foreignKeys?.some((key) => !key.columns?.length)) {
      return undefined;
    }

    const parts = columns.map(columnSql);

    if (primaryKeys?.length) {
      parts.push(`PRIMARY KEY (${primaryKeys.join(', ')})`);
    }
    for (const key of uniqueKeys ?? []) {
      if (key?.length) {
        parts.push(`UNIQUE (${key.join(', ')})`);
      }
    }
    if (tableCheck) {
      parts.push(`CHECK (${tableCheck})`);
    }
    for (const key of foreignKeys ?? []) {
      const foreign = key.foreignColumns?.length ? `(${key.foreignColumns.join(', ')})` : '';
      const actions = key.actions ? ` ${key.actions}` : '';
      parts.push(`FOREIGN KEY (${key.columns.join(', ')}) REFERENCES ${key.table} ${foreign}${actions}`);
    }

    return `CREATE TABLE IF NOT EXISTS ${name} (${parts.join(', ')})`;
  }

  getSqlInsertQuery(table: string, data: SQLiteDBRecord): [string, unknown[]] {
    const fields = Object.keys(data);
    const marks = fields.map(() => '?').join(',');

    return [`INSERT OR REPLACE INTO ${table} (${fields.join(',')}) VALUES (${marks})`, Object.values(data)];
  }

  /** A row with the same primary or unique key is replaced. */
  insertRecord(table: string, data: SQLiteDBRecord): Promise<SQLiteDBResult> {
    return this.execute(...this.getSqlInsertQuery(table, data));
  }

  /** Inserts all records or, when one of them fails, none. */
  async insertRecords(table: string, dataList: SQLiteDBRecord[]): Promise<void> {
    await this.executeBatch(dataList.map((data) => this.getSqlInsertQuery(table, data)));
  }

  async getRecord<T = any>(table: string, conditions?: SQLiteDBRecord | null, fields = '*'): Promise<T> {
    const [select, params] = this.whereClause(conditions);

    return this.getRecordSelect<T>(table, select, params, fields);
  }

  async getRecordSelect<T = any>(table: string, select = '', params: unknown[] = [], fields = '*'): Promise<T> {
    return this.getRecordSql<T>(`SELECT ${fields} FROM ${table}${select && ` WHERE ${select}`}`, params);
  }

  /** Rejects without a value when no row matches. */
  async getRecordSql<T = any>(sql: string, params: unknown[] = []): Promise<T> {
    const [record] = await this.getRecordsSql<T>(sql, params, 0, 1);

    return record ?? Promise.reject();
  }

  async getRecords<T = any>(
    table: string,
    conditions?: SQLiteDBRecord | null,
    sort = '',
    fields = '*',
    limitFrom = 0,
    limitNum = 0,
  ): Promise<T[]> {
    const [select, params] = this.whereClause(conditions);

    return this.getRecordsSelect<T>(table, select, params, sort, fields, limitFrom, limitNum);
  }

  async getAllRecords<T = any>(table: string): Promise<T[]> {
    return this.getRecords<T>(table);
  }

  async getRecordsList<T = any>(
    table: string,
    field: string,
    values: unknown[],
    sort = '',
    fields = '*',
    limitFrom = 0,
    limitNum = 0,
  ): Promise<T[]> {
    const [select, params] = this.whereClauseList(field, values);

    return this.getRecordsSelect<T>(table, select, params, sort, fields, limitFrom, limitNum);
  }

  async getRecordsSelect<T = any>(
    table: string,
    select = '',
    params: unknown[] = [],
    sort = '',
    fields = '*',
    limitFrom = 0,
    limitNum = 0,
  ): Promise<T[]> {
    const where = select && ` WHERE ${select}`;
    const order = sort && ` ORDER BY ${sort}`;

    return this.getRecordsSql<T>(`SELECT ${fields} FROM ${table}${where}${order}`, params, limitFrom, limitNum);
  }

  async getRecordsSql<T = any>(sql: string, params: unknown[] = [], limitFrom = 0, limitNum = 0): Promise<T[]> {
    const from = wholeNumber(limitFrom);
    const count = wholeNumber(limitNum);
    const limit = from || count ? ` LIMIT ${from}, ${count < 1 ? -1 : count}` : '';

    return rowsOf(await this.execute(sql + limit, params));
  }

  async countRecords(table: string, conditions?: SQLiteDBRecord | null): Promise<number> {
    const [select, params] = this.whereClause(conditions);

    return this.countRecordsSelect(table, select, params);
  }

  async countRecordsSelect(
    table: string,
    select = '',
    params: unknown[] = [],
    countItem = "COUNT('x')",
  ): Promise<number> {
    return this.countRecordsSql(`SELECT ${countItem} FROM ${table}${select && ` WHERE ${select}`}`, params);
  }

  async countRecordsSql(sql: string, params: unknown[] = []): Promise<number> {
    const record = await this.getRecordSql<SQLiteDBRecord>(sql, params);

    return Number(Object.values(record)[0]) || 0;
  }

  async updateRecords(table: string, data: SQLiteDBRecord, conditions?: SQLiteDBRecord | null): Promise<void> {
    await this.updateRecordsWhere(table, data, ...this.whereClause(conditions));
  }

  async updateRecordsWhere(
    table: string,
    data: SQLiteDBRecord,
    where = '',
    whereParams: unknown[] = [],
  ): Promise<void> {
    const fields = Object.keys(data ?? {});

    if (fields.length) {
      const sets = fields.map((field) => `${field} = ?`).join(', ');
      await this.execute(`UPDATE ${table} SET ${sets}${where && ` WHERE ${where}`}`, [
        ...Object.values(data),
        ...whereParams,
      ]);
    }
  }

  /** Without conditions the table is emptied. */
  async deleteRecords(table: string, conditions?: SQLiteDBRecord | null): Promise<void> {
    await this.deleteRecordsSelect(table, ...this.whereClause(conditions));
  }

  async deleteRecordsList(table: string, field: string, values: unknown[]): Promise<void> {
    await this.deleteRecordsSelect(table, ...this.whereClauseList(field, values));
  }

  async deleteRecordsSelect(table: string, select = '', params: unknown[] = []): Promise<void> {
    await this.execute(`DELETE FROM ${table}${select && ` WHERE ${select}`}`, params);
  }

  /**
   * The comparison that follows a field name: `= ?` for one item, `IN (?,?)` for several.
   *
   * @param onEmptyItems What an empty list stands for: false for no comparison at all, null for NULL, or a value.
   */
  getInOrEqual(items: unknown, equal = true, onEmptyItems: unknown = false): [string, unknown[]] {
    if (!Array.isArray(items)) {
      return [equal ? '= ?' : '<> ?', [items]];
    }
    if (!items.length) {
      if (onEmptyItems === false) {
        return ['', []];
      }
      if (onEmptyItems === null) {
        return [equal ? ' IS NULL' : ' IS NOT NULL', []];
      }

      return [equal ? '= ?' : '<> ?', [onEmptyItems]];
    }
    if (items.length === 1) {
      return [equal ? '= ?' : '<> ?', items];
    }

    return [`${equal ? '' : 'NOT '}IN (${items.map(() => '?').join(',')})`, items];
  }

  /** Every field must match, a null value included, so that a row is found by the record it was inserted with. */
  whereClause(conditions?: SQLiteDBRecord | null): [string, unknown[]] {
    const entries = Object.entries(conditions ?? {});

    return [
      entries.map(([field, value]) => (value == null ? `${field} IS NULL` : `${field} = ?`)).join(' AND '),
      entries.filter(([, value]) => value != null).map(([, value]) => value),
    ];
  }

  whereClauseList(field: string, values: unknown[]): [string, unknown[]] {
    if (!values?.length) {
      return ['1 = 2', []];
    }
    const [comparison, params] = this.getInOrEqual(values);

    return [`${field} ${comparison}`, params];
  }

  private async run(sql: string, params: unknown[]): Promise<SQLiteDBResult> {
    return (await this.opening).executeSql(sql, params.map(storable));
  }

  private async runBatch(statements: SQLiteDBStatement[]): Promise<void> {
    if (statements.length) {
      await (
        await this.opening
      ).sqlBatch(statements.map(([sql, params = []]) => [sql, params.map(storable)] as SQLiteDBStatement));
    }
  }
}

function rowsOf({ rows }: SQLiteDBResult): any[] {
  return Array.from({ length: rows.length }, (_, index) => rows.item(index));
}

/** Databases store no booleans and no absent values. */
function storable(value: unknown): unknown {
  return value === undefined ? null : typeof value === 'boolean' ? Number(value) : value;
}

function wholeNumber(value: number): number {
  return Math.max(0, Math.trunc(Number(value)) || 0);
}

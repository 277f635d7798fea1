import { Injectable, inject } from '@angular/core';

import type { CoreDbTableSchema, SQLiteDBResult } from '@classes/sqlitedb';
import { CoreSecrets } from '@platform/secrets';

import { CoreAppProvider } from './app';

export const CONFIG_TABLE: CoreDbTableSchema = {
  name: 'core_config',
  columns: [{ name: 'name', type: 'TEXT', primaryKey: true }, { name: 'value' }],
};

/** Keeps the settings of the application, each under its name. */
@Injectable({ providedIn: 'root' })
export class CoreConfigProvider {
  private readonly db = inject(CoreAppProvider).getDB();
  private readonly ready = this.db.createTableFromSchema(CONFIG_TABLE);
  private readonly secrets = inject(CoreSecrets);

  constructor() {
    // The error reaches those who read a setting.
    this.ready.catch(() => undefined);
  }

  /** Without a default a missing setting rejects. */
  async get<T = any>(name: string, defaultValue?: T): Promise<T> {
    await this.ready;
    const [record] = await this.db.getRecords<{ value: T }>(CONFIG_TABLE.name, { name });

    if (record) {
      return record.value;
    }

    return defaultValue === undefined ? Promise.reject() : defaultValue;
  }

  async set(name: string, value: number | string | boolean): Promise<void> {
    await this.ready;
    await this.db.insertRecord(CONFIG_TABLE.name, { name, value });
  }

  /** Changes a text in one step: what others store meanwhile, also in another tab, is the next thing to be changed. */
  async change(name: string, initial: string, change: (value: string) => string): Promise<void> {
    let result: SQLiteDBResult;
    do {
      const value = await this.get(name, initial);
      result = await this.db.execute(
        `INSERT OR REPLACE INTO ${CONFIG_TABLE.name} (name, value) SELECT ?, ?
          WHERE coalesce((SELECT value FROM ${CONFIG_TABLE.name} WHERE name = ?), ?) = ?`,
        [name, change(value), name, initial, value],
      );
    } while (result.rowsAffected === 0);
  }

  /** Gives a value that `setSecret` has stored. If the key of the web view is gone, the value is lost. */
  async getSecret<T>(name: string, defaultValue: T): Promise<T> {
    const text = await this.get<string>(name, '');

    return text ? JSON.parse(await this.secrets.decrypt(text)) : defaultValue;
  }

  /** Keeps a value that must not stand in the database in the clear. */
  async setSecret(name: string, value: unknown): Promise<void> {
    await this.set(name, await this.secrets.encrypt(JSON.stringify(value)));
  }

  async delete(name: string): Promise<void> {
    await this.ready;
    await this.db.deleteRecords(CONFIG_TABLE.name, { name });
  }
}

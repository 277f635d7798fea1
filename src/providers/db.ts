import { Injectable, inject } from '@angular/core';
import { Platform } from '@ionic/angular/platform';

import { SQLiteDB } from '@classes/sqlitedb';
import { SQLiteDBMock } from '@platform/database/sqlitedb-mock';
import { WebDatabases } from '@platform/database/web-databases';
import { isDevice } from '@platform/environment';
import { SQLite } from '@platform/plugins';

/** Hands out one database object per database name. */
@Injectable({ providedIn: 'root' })
export class CoreDbProvider {
  private readonly platform = inject(Platform);
  private readonly sqlPlugin = inject(SQLite);
  private readonly webDatabases = inject(WebDatabases);
  private readonly databases = new Map<string, SQLiteDB>();

  getDB(name: string): SQLiteDB {
    let db = this.databases.get(name);
    if (!db) {
      db = isDevice()
        ? new SQLiteDB(name, this.sqlPlugin as never, this.platform)
        : new SQLiteDBMock(name, this.webDatabases);
      this.databases.set(name, db);
    }

    return db;
  }

  /** Deletes the database with everything in it. */
  async deleteDB(name: string): Promise<void> {
    const db = this.databases.get(name);
    this.databases.delete(name);

    if (isDevice()) {
      // One that could not be opened can't be closed either, and has to go all the same.
      await db?.close().catch(() => undefined);
      db?.discard();
      await this.sqlPlugin.deleteDatabase({ name, location: 'default' } as never);
    } else {
      db?.discard();
      await this.webDatabases.deleteDatabase({ name });
    }
  }
}

import { SQLiteDB } from '@classes/sqlitedb';

import { WebDatabases } from './web-databases';

let shared: WebDatabases | undefined;

/** A local database in the web view's own store, for every run outside a device. */
export class SQLiteDBMock extends SQLiteDB {
  constructor(name: string, store: WebDatabases = (shared ??= new WebDatabases())) {
    super(name, store, { ready: async () => undefined });
  }

  /** The store opens a database when it is first used and keeps it open. */
  override async open(): Promise<void> {
    // Nothing to do.
  }

  override async close(): Promise<void> {
    // Nothing to do.
  }
}

import { Injectable } from '@angular/core';

export type LegacyRecord = Record<string, any>;

/** One database of the previous generation of the application: tables of records. */
export interface LegacyStore {
  /** Gives the records of a table in portions, so that a large one fits into memory. */
  read(table: string): AsyncIterable<LegacyRecord[]>;
  close(): void;
}

const PORTION = 500;

/** Finds what the previous generation of the application left in the web view. It is only ever read. */
@Injectable({ providedIn: 'root' })
export class LegacyStores {
  /** Nothing when there is no such store; asking for it must not create one. */
  async open(name: string): Promise<LegacyStore | undefined> {
    if (!globalThis.indexedDB) {
      return undefined;
    }
    const opening = indexedDB.open(name);
    opening.onupgradeneeded = () => opening.transaction!.abort();
    const db = await settled(opening).catch((error: Error) => {
      if (error.name === 'AbortError') {
        return undefined;
      }
      throw error;
    });

    return db && { read: (table) => read(db, table), close: () => db.close() };
  }
}

async function* read(db: IDBDatabase, table: string): AsyncGenerator<LegacyRecord[]> {
  if (!db.objectStoreNames.contains(table)) {
    return;
  }
  let range: IDBKeyRange | undefined;

  for (;;) {
    const store = db.transaction(table).objectStore(table);
    const [records, keys] = await Promise.all([
      settled<LegacyRecord[]>(store.getAll(range, PORTION)),
      settled(store.getAllKeys(range, PORTION)),
    ]);
    if (!records.length) {
      return;
    }
    yield records;
    range = IDBKeyRange.lowerBound(keys.at(-1), true);
  }
}

function settled<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = (event) => {
      event.preventDefault();
      reject(request.error);
    };
  });
}

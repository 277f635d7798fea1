import type { PackageResult } from './protocol';

const NAME = 'journal';
const TABLE = 'results';

/** The results of one launch that the application hasn't taken yet. They outlive the browser, however it ends. */
export class Journal {
  private constructor(
    private readonly db: IDBDatabase,
    private readonly launch: string,
  ) {}

  static async open(launch: string): Promise<Journal> {
    const request = indexedDB.open(NAME, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(TABLE);

    return new Journal(await resultOf(request), launch);
  }

  async read(): Promise<PackageResult[]> {
    const range = IDBKeyRange.bound([this.launch], [this.launch, []]);

    return resultOf(this.db.transaction(TABLE).objectStore(TABLE).getAll(range));
  }

  /** In place of what was kept under the same key. */
  keep(entries: PackageResult[]): Promise<void> {
    return this.change((table) => entries.forEach((entry) => table.put(entry, [this.launch, entry.key])));
  }

  remove(key: string): Promise<void> {
    return this.change((table) => table.delete([this.launch, key]));
  }

  private change(act: (table: IDBObjectStore) => unknown): Promise<void> {
    return new Promise((resolve, reject) => {
      // Without it a power cut may take what was kept a moment ago.
      const transaction = this.db.transaction(TABLE, 'readwrite', { durability: 'strict' });
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error);
      act(transaction.objectStore(TABLE));
    });
  }
}

function resultOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

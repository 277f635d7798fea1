import { Injectable, inject } from '@angular/core';

import type { CoreDbTableSchema } from '@classes/sqlitedb';

import { CoreAppProvider } from '../app';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import { CorePackagesProvider } from './packages';

/** Whose results they are, and what their feature needs to know of them. */
export interface StoredLaunch {
  siteId: string;
  results: string;
  context: unknown;
}

interface ResultRow {
  id: string;
  siteId: string;
  results: string;
  /** `context` and `result`. */
  data: string;
}

const RESULTS_TABLE: CoreDbTableSchema = {
  name: 'package_results',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'siteId', type: 'TEXT', notNull: true },
    { name: 'results', type: 'TEXT', notNull: true },
    { name: 'data', type: 'TEXT' },
  ],
};

/** Keeps what packages say until their feature has taken it. */
@Injectable({ providedIn: 'root' })
export class CorePackageResults {
  private readonly db = inject(CoreAppProvider).getDB();
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackageResults');
  private readonly packages = inject(CorePackagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly ready = this.db.createTableFromSchema(RESULTS_TABLE);
  private delivering: Promise<void> = Promise.resolve();

  /** @param id The same when a result comes again. Ids grow from result to result. */
  async store(id: string, { siteId, results, context, result }: StoredLaunch & { result: unknown }): Promise<void> {
    await this.ready;
    await this.db.insertRecord(RESULTS_TABLE.name, { id, siteId, results, data: JSON.stringify({ context, result }) });
  }

  /** Hands everything over in its order. What is refused waits, and with it what the same feature gets after it. */
  deliver(): Promise<void> {
    const run = async (): Promise<void> => {
      const refused = new Set<string>();
      for (const row of await this.db.getAllRecords<ResultRow>(RESULTS_TABLE.name).then(sort)) {
        const receiver = `${row.siteId}/${row.results}`;
        if (!refused.has(receiver)) {
          await this.handOver(row).catch((error) => {
            refused.add(receiver);
            this.logger.error('A result of a package waits', error);
          });
        }
      }
    };
    this.delivering = this.delivering
      .then(() => this.ready)
      .then(run)
      .catch((error) => this.logger.error('Results of packages could not be read', error));

    return this.delivering;
  }

  private async handOver({ id, siteId, results, data }: ResultRow): Promise<void> {
    // Nobody waits for the results of an account that was deleted.
    if ((await this.sites.getSitesIds()).includes(siteId)) {
      const take = await this.packages.getTaker(results);
      if (!take) {
        throw new Error(`Nobody takes the results of "${results}"`);
      }
      const { context, result } = JSON.parse(data);
      await take(result, context, siteId);
    }
    await this.db.deleteRecords(RESULTS_TABLE.name, { id });
  }
}

function sort(rows: ResultRow[]): ResultRow[] {
  return rows.sort((a, b) => (a.id < b.id ? -1 : 1));
}

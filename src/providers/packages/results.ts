import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreDbTableSchema } from '@classes/sqlitedb';

import { CoreAppProvider } from '../app';
import { CoreFeaturesProvider } from '../features';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';

/** Whose results they are, and what their feature needs to know of them. */
export interface StoredLaunch {
  siteId: string;
  /** `CorePackageApi.name` */
  name: string;
  context: unknown;
  /** On which the journal lies. */
  origin: string;
}

interface ResultRow {
  id: string;
  siteId: string;
  name: string;
  /** `context` and `result`. */
  data: string;
}

const RESULTS_TABLE: CoreDbTableSchema = {
  name: 'package_results',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    { name: 'siteId', type: 'TEXT', notNull: true },
    { name: 'name', type: 'TEXT', notNull: true },
    { name: 'data', type: 'TEXT' },
  ],
};

/** Stores the results of packages until their feature has taken them. */
@Injectable({ providedIn: 'root' })
export class CorePackageResults {
  private readonly db = inject(CoreAppProvider).getDB();
  private readonly features = inject(CoreFeaturesProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackageResults');
  private readonly sites = inject(CoreSitesProvider);
  private readonly zone = inject(NgZone);
  private readonly ready = this.db.createTableFromSchema(RESULTS_TABLE);
  private delivering: Promise<void> = Promise.resolve();

  /** @param id The same when a result comes again. Ids grow from result to result. */
  async store(id: string, { siteId, name, context }: Omit<StoredLaunch, 'origin'>, result: unknown): Promise<void> {
    await this.ready;
    await this.db.insertRecord(RESULTS_TABLE.name, { id, siteId, name, data: JSON.stringify({ context, result }) });
  }

  /** Hands all results to their features, in order. When a feature rejects one, its later results wait, too. */
  deliver(): Promise<void> {
    this.delivering = this.delivering
      .then(() => this.handOverAll())
      .catch((error) => this.logger.error('Results of packages could not be read', error));

    return this.delivering;
  }

  private async handOverAll(): Promise<void> {
    await this.ready;
    const rows = await this.db.getRecords<ResultRow>(RESULTS_TABLE.name, undefined, 'id');
    const refused = new Set<string>();
    for (const row of rows) {
      const receiver = `${row.siteId}/${row.name}`;
      if (!refused.has(receiver)) {
        await this.handOver(row).catch((error) => {
          refused.add(receiver);
          this.logger.error('A result of a package waits', error);
        });
      }
    }
  }

  private async handOver({ id, siteId, name, data }: ResultRow): Promise<void> {
    // Nobody waits for the results of an account that was deleted.
    if ((await this.sites.getSitesIds()).includes(siteId)) {
      const taker = await this.features.getPackageResultsTaker(name);
      const { context, result } = JSON.parse(data);
      // Frames speak outside of the zone, and screens show what has come.
      await this.zone.run(() => taker.take(result, context, siteId));
    }
    await this.db.deleteRecords(RESULTS_TABLE.name, { id });
  }
}

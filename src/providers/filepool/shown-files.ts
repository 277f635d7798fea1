import { Injectable, inject } from '@angular/core';

import { batchCalls } from '@classes/batch-calls';

import type { Pool } from './pools';
import { CoreDownloadQueue } from './queue';
import type { CoreFileLink, CoreFilepoolFileRecord } from './types';

interface ShownFile {
  pool: Pool;
  id: string;
}

/** Batches the database work for files that are shown, because a page may show the pictures of a hundred people. */
@Injectable({ providedIn: 'root' })
export class CoreShownFiles {
  private readonly queue = inject(CoreDownloadQueue);

  readonly download = batchCalls((downloads: Parameters<CoreDownloadQueue['add']>[0]) => this.queue.add(downloads));

  private readonly findAll = batchCalls(async (files: ShownFile[]) => {
    const found = await Promise.all(
      bySite(files).map(async ([{ siteId, records }, own]) => {
        const stored = await records.getMany([...new Set(own.map(({ id }) => id))]);

        return [siteId, stored] as const;
      }),
    );

    return new Map(found);
  });

  private readonly linkAll = batchCalls(async (files: (ShownFile & { link: CoreFileLink })[]) => {
    await Promise.all(bySite(files).map(([{ records }, own]) => records.linkEach(own)));
  });

  async find(pool: Pool, id: string): Promise<CoreFilepoolFileRecord | undefined> {
    return (await this.findAll({ pool, id })).get(pool.siteId)?.get(id);
  }

  link(pool: Pool, id: string, link: CoreFileLink): Promise<void> {
    return this.linkAll({ pool, id, link });
  }
}

function bySite<File extends ShownFile>(files: File[]): [Pool, File[]][] {
  const pools = new Map(files.map(({ pool }) => [pool.siteId, pool]));

  return [...pools.values()].map((pool) => [pool, files.filter((file) => file.pool.siteId === pool.siteId)]);
}

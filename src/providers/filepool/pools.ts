import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import { CoreSite } from '@classes/site';

import { CoreSitesProvider } from '../sites';
import { type FileIdentity, identify } from './identity';
import { StoredFileRecords } from './records';
import type { CoreFileDownloadOptions, CoreFilepoolFileRecord } from './types';

/** A site with what the pool needs of it. */
export interface Pool {
  site: CoreSite;
  siteId: string;
  records: StoredFileRecords;
}

@Injectable({ providedIn: 'root' })
export class CoreFilePools {
  private readonly sites = inject(CoreSitesProvider);

  async open(siteId: string): Promise<Pool> {
    const site = await this.sites.getSite(siteId);

    return { site, siteId: site.getId(), records: new StoredFileRecords(site.getDb()) };
  }

  async find(siteId: string, fileUrl: string): Promise<FileIdentity & { pool: Pool }> {
    const pool = await this.open(siteId);

    return { pool, ...(await identify(pool.site, fileUrl)) };
  }
}

export function hasRevision(record: CoreFilepoolFileRecord, { revision }: CoreFileDownloadOptions): boolean {
  return revision === undefined || record.revision === String(revision);
}

export function isCurrent(
  record: CoreFilepoolFileRecord,
  options: CoreFileDownloadOptions,
  ignoreStale = false,
): boolean {
  return (
    (ignoreStale || !record.stale) &&
    hasRevision(record, options) &&
    (options.timemodified ?? 0) <= (record.timemodified ?? 0)
  );
}

/** Where the files of a site lie that have no place of their own. */
export function poolFolder(siteId: string): string {
  return `${CoreSite.folderPath(siteId)}/filepool`;
}

/** Where files lie until they have arrived whole, by their ids. */
export function partsFolder(siteId: string): string {
  return `${CoreSite.folderPath(siteId)}/parts`;
}

/** The place of a file in the folder of its site. */
export function placeBelow(siteId: string, path: string): string {
  const parts = path.split('/').filter((part) => part && part !== '.');
  if (parts.includes('..')) {
    throw new CoreError(`Not a path: ${path}`);
  }

  return `${CoreSite.folderPath(siteId)}/${parts.join('/')}`;
}

import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';

import { CoreEventsProvider } from '../events';
import { CoreSitesProvider } from '../sites';
import { PACKAGES_TABLE } from './tables';
import type { CoreFileLink, CoreFilepoolPackageRecord, CorePackageStatusChange } from './types';

/** Keeps the status of packages: files that a feature downloads as a whole. */
@Injectable({ providedIn: 'root' })
export class CorePackageStatuses {
  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly zone = inject(NgZone);
  /**
   * When each running download has begun, by the site's clock. Packages that were being downloaded when the application
   * was closed aren't in here.
   */
  private readonly downloading = new Map<string, number>();

  async getAll(siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    const site = await this.sites.getSite(siteId);
    const records = await site.getDb().getAllRecords<CoreFilepoolPackageRecord>(PACKAGES_TABLE.name);

    return records.map((record) => this.withInterruptedStatus(site.getId(), record));
  }

  /** Gives the packages that were being downloaded when the application was closed. */
  async getInterrupted(siteId: string): Promise<CoreFilepoolPackageRecord[]> {
    const site = await this.sites.getSite(siteId);
    const records = await site
      .getDb()
      .getRecords<CoreFilepoolPackageRecord>(PACKAGES_TABLE.name, { status: CoreConstants.DOWNLOADING });

    return records.filter((record) => !this.downloading.has(keyOf(site.getId(), record)));
  }

  /**
   * Marks a download as interrupted, because the connection has ended. It is continued later, and until then the
   * package has its earlier status.
   */
  async interrupt(siteId: string, link: CoreFileLink): Promise<void> {
    const old = await this.get(siteId, link);
    if (old?.status === CoreConstants.DOWNLOADING) {
      // Another download of the package is still running. If the application ends, that one counts as interrupted, too.
      return;
    }
    const db = (await this.sites.getSite(siteId)).getDb();
    await db.insertRecord(PACKAGES_TABLE.name, {
      ...old,
      ...link,
      status: CoreConstants.DOWNLOADING,
      previous: old?.status ?? CoreConstants.NOT_DOWNLOADED,
    });
  }

  async get(siteId: string, link: CoreFileLink): Promise<CoreFilepoolPackageRecord | undefined> {
    const site = await this.sites.getSite(siteId);
    const [record] = await site.getDb().getRecords<CoreFilepoolPackageRecord>(PACKAGES_TABLE.name, { ...link });

    return record && this.withInterruptedStatus(site.getId(), record);
  }

  async store(siteId: string, link: CoreFileLink, status: CoreDownloadStatus, extra?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const old = await this.get(siteId, link);
    const isDownloaded = status === CoreConstants.DOWNLOADED;
    // Another tab may have gone on with it and stored its status, of which the screens here know nothing.
    const startedAt = this.downloading.get(keyOf(site.getId(), link));
    const shown = startedAt ? CoreConstants.DOWNLOADING : (old?.status ?? CoreConstants.NOT_DOWNLOADED);
    this.noteDownload(site, link, status);

    await site.getDb().insertRecord(PACKAGES_TABLE.name, {
      ...link,
      status,
      previous:
        (old?.status === CoreConstants.DOWNLOADING ? old.previous : old?.status) ?? CoreConstants.NOT_DOWNLOADED,
      // The download may lack what the site has changed since it began.
      downloadTime: isDownloaded ? (startedAt ?? site.now()) : (old?.downloadTime ?? 0),
      previousDownloadTime: isDownloaded ? (old?.downloadTime ?? 0) : (old?.previousDownloadTime ?? 0),
      // What was deleted with the package must not count as stored.
      extra: status === CoreConstants.NOT_DOWNLOADED ? null : (extra ?? old?.extra),
    });
    if (status !== shown) {
      this.triggerChange(site.getId(), link, status);
    }
  }

  async restore(siteId: string, link: CoreFileLink): Promise<CoreDownloadStatus> {
    const site = await this.sites.getSite(siteId);
    const status = (await this.get(siteId, link))?.previous ?? CoreConstants.NOT_DOWNLOADED;
    this.noteDownload(site, link, status);
    await site.getDb().updateRecords(PACKAGES_TABLE.name, { status }, { ...link });
    this.triggerChange(site.getId(), link, status);

    return status;
  }

  async clear(siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const records = await this.getAll(siteId);
    const status = CoreConstants.NOT_DOWNLOADED;
    await site.getDb().updateRecords(PACKAGES_TABLE.name, {
      status,
      previous: status,
      downloadTime: 0,
      previousDownloadTime: 0,
      extra: null,
    });

    for (const { component, componentId } of records.filter((record) => record.status !== status)) {
      this.noteDownload(site, { component, componentId }, status);
      this.triggerChange(site.getId(), { component, componentId }, status);
    }
  }

  private withInterruptedStatus(siteId: string, record: CoreFilepoolPackageRecord): CoreFilepoolPackageRecord {
    return record.status === CoreConstants.DOWNLOADING && !this.downloading.has(keyOf(siteId, record))
      ? { ...record, status: record.previous ?? CoreConstants.NOT_DOWNLOADED }
      : record;
  }

  private noteDownload(site: CoreSite, link: CoreFileLink, status: CoreDownloadStatus): void {
    if (status === CoreConstants.DOWNLOADING) {
      this.downloading.set(keyOf(site.getId(), link), site.now());
    } else {
      this.downloading.delete(keyOf(site.getId(), link));
    }
  }

  private triggerChange(siteId: string, { component, componentId }: CoreFileLink, status: CoreDownloadStatus): void {
    const change: CorePackageStatusChange = { component, componentId, status };
    this.zone.run(() => this.events.trigger(CoreEventsProvider.PACKAGE_STATUS_CHANGED, change, siteId));
  }
}

function keyOf(siteId: string, { component, componentId }: CoreFileLink): string {
  return JSON.stringify([siteId, component, componentId]);
}

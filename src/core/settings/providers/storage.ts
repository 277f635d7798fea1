import { Injectable, inject } from '@angular/core';

import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { INBOX_FOLDER } from '@platform/files/addresses';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';

/** What an account takes up on the device, as far as the site can give it again. */
export interface CoreSiteStorageUsage {
  /** Of its files, in bytes. */
  spaceUsage: number;
  /** Stored answers of the site. */
  cacheEntries: number;
}

/** Beside the folders of the sites. */
const OWN_FOLDERS = ['sharedfiles', INBOX_FOLDER, 'offline', 'drafts'];

/** Measures and deletes what is stored of the sites. */
@Injectable({ providedIn: 'root' })
export class CoreSettingsStorageProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly downloads = inject(CoreCourseModulePrefetchDelegate);
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly sites = inject(CoreSitesProvider);

  async getUsage(siteId: string): Promise<CoreSiteStorageUsage> {
    const site = await this.sites.getSite(siteId);
    const [spaceUsage, ...entries] = await Promise.all([
      site.getSpaceUsage(),
      ...this.sites.getSiteTableSchemasToClear().map((table) => site.getDb().countRecords(table)),
    ]);

    return { spaceUsage, cacheEntries: entries.reduce((sum, count) => sum + count, 0) };
  }

  /** What exists nowhere else takes up, in bytes: shared files, and what has not been sent. */
  async getOwnUsage(): Promise<number> {
    const sizes = await Promise.all(OWN_FOLDERS.map((folder) => this.file.getFolderSize(folder).catch(() => 0)));

    return sizes.reduce((sum, size) => sum + size, 0);
  }

  /**
   * Deletes what the site can give again. What the user has made or shared into the application lies elsewhere. It rejects
   * when some files are still there; whatever else depends on them knows that by then.
   */
  async deleteSiteStorage(siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    try {
      await this.filepool.makeRoom(siteId, async () => {
        await this.downloads.endAllDownloads(siteId);
        // With the answers go the contents of all activities, so none of them counts as stored any more.
        await Promise.all([this.filepool.clearAllPackagesStatus(siteId), this.course.clearAllCoursesStatus(siteId)]);
        await Promise.all(this.sites.getSiteTableSchemasToClear().map((table) => site.getDb().deleteRecords(table)));
        await this.filepool.clearFilepool(siteId);
      });
    } finally {
      this.events.trigger(CoreEventsProvider.SITE_STORAGE_DELETED, {}, siteId);
    }
  }
}

/*
 * Lists the folders of the private and the site area, reads how much the private files take up,
 * and tells what the user may see or upload. A list starts from an `AddonFilesFolder`; each folder
 * in the answer carries a link that `openLink` turns back into the next one to list. Answers may
 * come from what is stored, so `invalidateFiles` has to run after a change before the lists are
 * read again.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonFilesArea, AddonFilesPrivateInfoRecord, AddonFilesRecord } from '../server';

/** A folder of an area. */
export interface AddonFilesFolder {
  area: AddonFilesArea;
  path: string;
}

/** An entry as the list shows it. */
export type AddonFilesEntry = AddonFilesRecord & {
  /** Of a folder: what lists it. */
  link?: string;
  imgPath?: string;
};

/** Reads the files that the site keeps for the user and for everybody. */
@Injectable({ providedIn: 'root' })
export class AddonFilesProvider {
  static readonly PRIVATE_FILES_COMPONENT = 'AddonFilesPrivate';
  static readonly SITE_FILES_COMPONENT = 'AddonFilesSite';

  private readonly sites = inject(CoreSitesProvider);

  canViewPrivateFiles(site = this.sites.getCurrentSite()): boolean {
    return canView('private', site);
  }

  canViewSiteFiles(site = this.sites.getCurrentSite()): boolean {
    return canView('site', site);
  }

  canUploadFiles(site = this.sites.getCurrentSite()): boolean {
    // `canView` is false without a site, so `site!` is reached only when there is one.
    return canView('private', site) && site!.canUploadFiles();
  }

  async versionCanUploadFiles(siteId?: string): Promise<boolean> {
    // Asks only whether the site has the function. Whether this user may use it is left to
    // `canUploadFiles`.
    return (await this.sites.getSite(siteId)).wsAvailable('core_files_add_private_files');
  }

  /** Each folder has its own `link`, with which `openLink` finds it again. */
  async getFiles(folder: AddonFilesFolder, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<AddonFilesEntry[]> {
    const { files } = await (await this.site(siteId)).read('core_files_get_files', folder, preSets);

    // The area is carried over and the path grows by one name: "2026" in "/Lab reports/" links to
    // "/Lab reports/2026/". The closing slash is needed, as the next name is appended directly to
    // it.
    return files.map((file) =>
      file.isdir
        ? {
            ...file,
            link: JSON.stringify({ ...folder, path: `${folder.path}${file.filename}/` }),
            imgPath: 'assets/img/files/folder-64.png',
          }
        : file,
    );
  }

  openLink(link: string): AddonFilesFolder {
    return JSON.parse(link);
  }

  async getPrivateFilesInfo(siteId?: string, preSets?: CoreSiteWSPreSets): Promise<AddonFilesPrivateInfoRecord> {
    return (await this.site(siteId)).read('core_files_get_private_files_info', {}, preSets);
  }

  async invalidateFiles(area: AddonFilesArea, siteId?: string): Promise<void> {
    const site = await this.site(siteId);
    // The count and total size exist for private files only; for the site area the second entry is
    // just `false`, which `Promise.all` accepts.
    await Promise.all([
      site.invalidate('core_files_get_files', { area }),
      area === 'private' && site.invalidate('core_files_get_private_files_info'),
    ]);
  }

  private site(siteId?: string): Promise<CoreSite> {
    return this.sites.getSite(siteId);
  }
}

function canView(area: AddonFilesArea, site?: CoreSite): boolean {
  // A site that does not say which areas are open counts as opening both, while an empty list
  // closes them. Without a site the answer is false.
  return !!site?.wsAvailable('core_files_get_files') && (site.getInfo()?.fileareas?.includes(area) ?? true);
}

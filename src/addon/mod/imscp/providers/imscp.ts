/*
 * Reads the record of a package and works out the address of each item's page. `getPackage`
 * fetches the record and the module's files, then lets `CorePackageStore.choose` decide between
 * the copy on the device and the site. Items and addresses are both taken from the chosen side,
 * and `addresses` has the same length and order as `items`. `invalidateImscp` drops the answers
 * for both the record and the module, because the result rests on both.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreFileProvider } from '@providers/file';
import {
  type CorePackageOnSite,
  CorePackageStore,
  type CoreStoredPackage,
  filesInPackage,
  placeInPackage,
} from '@providers/packages/store';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModImscpRecord, AddonModImscpTocItem } from '../server';

/** A package that can be read: the version on the device, or what the site has. */
export interface AddonModImscpPackage {
  record: AddonModImscpRecord;
  items: AddonModImscpTocItem[];
  /** The page of each item; empty for headings, and where the author forgot the page. */
  addresses: string[];
  /** Nothing when the pages come from the device. */
  onSite?: CorePackageOnSite;
  stored?: CoreStoredPackage<AddonModImscpTocItem[]>;
}

@Injectable({ providedIn: 'root' })
export class AddonModImscpProvider {
  static readonly COMPONENT = 'AddonModImscp';

  private readonly course = inject(CoreCourseProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly packages = inject(CorePackageStore);
  private readonly sites = inject(CoreSitesProvider);

  /**
   * Gives the record alone, without choosing between site and device.
   */
  async getImscp(moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModImscpRecord> {
    return read(await this.sites.getSite(siteId), moduleId, preSets);
  }

  /** @param answersLate See `CorePackageStore.choose`. */
  async getPackage(
    moduleId: number,
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
    answersLate?: () => void,
  ): Promise<AddonModImscpPackage> {
    const site = await this.sites.getSite(siteId);
    const owner = { siteId: site.getId(), component: AddonModImscpProvider.COMPONENT, moduleId };
    // The record brings the table of contents, the module brings the files. If either can't be
    // read, the whole call fails.
    const [record, { contents }] = await Promise.all([
      read(site, moduleId, preSets),
      this.course.getModuleWithFiles(moduleId, courseId, site.getId(), preSets),
    ]);
    const content = { files: filesInPackage(contents), about: record.items };
    const { stored, onSite } = await this.packages.choose(owner, content, answersLate);

    if (stored) {
      // The site may have other items by now. They fit to its files, not to these.
      const items: AddonModImscpTocItem[] = stored.about;
      // The files are looked up side by side. `Promise.all` keeps the order of the items, on which
      // their places rest.
      const addresses = items.map(async ({ href }) => {
        const [path, rest] = split(href);
        const place = placeInPackage(path);
        // A heading stays empty, and so does an href like "#walls", whose path is empty. An item
        // on the web keeps its whole href and isn't looked for on the device.
        if (!path || isOnWeb(href)) {
          return path && href;
        }
        // A failed lookup counts as a missing page, so that one lost file doesn't make the whole
        // package unreadable.
        const isThere = await this.file.getFile(`${stored.folder}/${place}`).catch(() => undefined);

        return isThere ? stored.getAddress(place) + rest : '';
      });

      return { record, items, stored, addresses: await Promise.all(addresses) };
    }

    return {
      record,
      items: record.items,
      onSite,
      addresses: record.items.map(({ href }) => {
        const [path, rest] = split(href);
        const address = path && onSite.getAddress(placeInPackage(path));

        // The site's address is taken to have a query already, so the item's own is joined to it:
        // "?b=1#c" is added as "&b=1#c".
        return isOnWeb(href) ? href : address ? address + rest.replace('?', '&') : '';
      }),
    };
  }

  async invalidateImscp(moduleId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_imscp_get_package', { cmid: moduleId }),
      this.course.invalidateModule(moduleId, site.getId()),
    ]);
  }
}

async function read(site: CoreSite, cmid: number, preSets: CoreSiteWSPreSets): Promise<AddonModImscpRecord> {
  return (await site.read('mod_imscp_get_package', { cmid }, preSets)).package;
}

function isOnWeb(href: string): boolean {
  return /^https?:\/\//i.test(href);
}

/** "cells/first.html" and "#walls". */
function split(href: string): [path: string, rest: string] {
  // The rest keeps its ? or #, so both parts together are the href again: "a.html?b#c" gives
  // "a.html" and "?b#c".
  const [path] = href.split(/[?#]/);

  return [path, href.slice(path.length)];
}

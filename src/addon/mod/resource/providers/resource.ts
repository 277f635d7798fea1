/*
 * Joins two answers of the site, the record of a resource and the contents of its course module,
 * into one object. `mainFile` picks the file to show from the contents, and `isPage` tells whether
 * it needs its neighbours. Both are plain functions, so the helper and the download decide by the
 * same rules.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseModuleContentRecord } from '@core/course/server';
import { filesInPackage } from '@providers/packages/store';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModResourceRecord } from '../server';

/** A resource with its file. */
export interface AddonModResourceWithFile extends AddonModResourceRecord {
  file?: CoreCourseModuleContentRecord;
  /** All of them. */
  files: CoreCourseModuleContentRecord[];
}

@Injectable({ providedIn: 'root' })
export class AddonModResourceProvider {
  static readonly COMPONENT = 'AddonModResource';

  private readonly course = inject(CoreCourseProvider);
  private readonly sites = inject(CoreSitesProvider);

  async getResource(
    moduleId: number,
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModResourceWithFile> {
    const site = await this.sites.getSite(siteId);
    // The two requests don't depend on each other and run side by side; if either fails, the whole
    // call does.
    const [{ resource }, { contents }] = await Promise.all([
      site.read('mod_resource_get_resource', { cmid: moduleId }, preSets),
      this.course.getModuleWithFiles(moduleId, courseId, site.getId(), preSets),
    ]);

    return { ...resource, file: mainFile(contents), files: filesInPackage(contents) };
  }

  async invalidateResource(moduleId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // `getResource` reads from both, so both must be invalidated, or a new record could be joined
    // with old files.
    await Promise.all([
      site.invalidate('mod_resource_get_resource', { cmid: moduleId }),
      this.course.invalidateModule(moduleId, site.getId()),
    ]);
  }
}

export function mainFile(contents: CoreCourseModuleContentRecord[] = []): CoreCourseModuleContentRecord | undefined {
  // Entries of other types are left out and can't become the main file, whatever their order.
  const files = contents.filter(({ type }) => type === 'file');

  // The highest `sortorder` wins, a missing one counts as 0, and the earlier file wins a tie: with
  // 0, 1, 1 it is the second. No files give undefined.
  return files.reduce<CoreCourseModuleContentRecord | undefined>(
    (main, file) => (main && (main.sortorder ?? 0) >= (file.sortorder ?? 0) ? main : file),
    undefined,
  );
}

/** Whether the file is a page, which needs the files beside it. */
export function isPage(file: CoreCourseModuleContentRecord | undefined): boolean {
  // Either sign is enough: a name that ends in `.htm`, `.html` or `.xhtml` in any case, or a type
  // that contains "html". No file gives false.
  return /\.x?html?$/i.test(file?.filename ?? '') || /html/.test(file?.mimetype ?? '');
}

/*
 * Tells the download of course modules what a resource consists of. Whether the main file is a
 * page decides if the module is a package; if so, `describePackage` names the page that it starts
 * with. The record is read and invalidated through the same provider that the screen uses, so both
 * work with the same requests.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreCourseDownloadOptions } from '@core/course/classes/module-prefetch-handler';
import { CoreCoursePackagePrefetchHandler } from '@core/course/classes/package-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { pathInPackage } from '@providers/packages/store';

import { AddonModResourceProvider, isPage, mainFile } from './resource';

/** Makes files readable offline. A page comes with all that belongs to it. */
@Injectable({ providedIn: 'root' })
export class AddonModResourcePrefetchHandler extends CoreCoursePackagePrefetchHandler {
  readonly name = 'AddonModResource';
  readonly modName = 'resource';
  readonly component = AddonModResourceProvider.COMPONENT;

  private readonly resources = inject(AddonModResourceProvider);

  override async invalidateContent(moduleId: number, _courseId: number, siteId: string): Promise<void> {
    await this.resources.invalidateResource(moduleId, siteId);
  }

  protected override isPackage({ contents }: CoreCourseModuleRecord): boolean {
    // A module without files has no main file, and then this is false.
    return isPage(mainFile(contents));
  }

  /** The page to begin with. */
  protected override async describePackage({ contents }: CoreCourseModuleRecord): Promise<string> {
    // Needs a main file, which is certain only where `isPackage` has said yes.
    return pathInPackage(mainFile(contents)!);
  }

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    // The answer is dropped; the call is made for the reading itself, under the `preSets` of the
    // download.
    await this.resources.getResource(id, courseId, siteId, preSets);
  }
}

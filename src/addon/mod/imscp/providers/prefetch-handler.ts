/*
 * Fits packages of pages into the download that the base class carries out. It adds how their
 * cached answers are dropped and which items are kept beside the files.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreCourseDownloadOptions } from '@core/course/classes/module-prefetch-handler';
import { CoreCoursePackagePrefetchHandler } from '@core/course/classes/package-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import type { AddonModImscpTocItem } from '../server';
import { AddonModImscpProvider } from './imscp';

/** Brings a package to the device, with its table of contents. */
@Injectable({ providedIn: 'root' })
export class AddonModImscpPrefetchHandler extends CoreCoursePackagePrefetchHandler {
  readonly name = 'AddonModImscp';
  readonly modName = 'imscp';
  /**
   * Has to be the name that `getPackage` puts in its owner, since a stored package is looked up by
   * it.
   */
  readonly component = AddonModImscpProvider.COMPONENT;

  private readonly imscp = inject(AddonModImscpProvider);

  override async invalidateContent(moduleId: number, _courseId: number, siteId: string): Promise<void> {
    await this.imscp.invalidateImscp(moduleId, siteId);
  }

  /**
   * The items are stored with the files they belong to, and `getPackage` reads them back as
   * `stored.about`.
   */
  protected override async describePackage(
    { id }: CoreCourseModuleRecord,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<AddonModImscpTocItem[]> {
    return (await this.imscp.getImscp(id, siteId, preSets)).items;
  }
}

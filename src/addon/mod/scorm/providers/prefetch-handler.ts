import { Injectable, inject } from '@angular/core';

import type { CoreCourseDownloadOptions } from '@core/course/classes/module-prefetch-handler';
import { CoreCoursePackagePrefetchHandler } from '@core/course/classes/package-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CorePackagesProvider } from '@providers/packages/packages';

import type { AddonModScormPackageRecord } from '../server';
import { AddonModScormProvider } from './scorm';

/** Brings a package to the device, with its contents and the user's attempts. */
@Injectable({ providedIn: 'root' })
export class AddonModScormPrefetchHandler extends CoreCoursePackagePrefetchHandler {
  readonly name = 'AddonModScorm';
  readonly modName = 'scorm';
  readonly component = AddonModScormProvider.COMPONENT;

  private readonly players = inject(CorePackagesProvider);
  private readonly scorms = inject(AddonModScormProvider);

  /** Nobody needs a package that can't be played. */
  override isEnabled(): boolean {
    return this.players.runsStored;
  }

  override async invalidateContent(moduleId: number, _courseId: number, siteId: string): Promise<void> {
    await this.scorms.invalidateAllScormData(moduleId, undefined, siteId);
  }

  protected override async downloadContent(
    { instance }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    await this.scorms.getAttempts(instance, siteId, preSets);
  }

  /** The entries name pages of this version. */
  protected override async describePackage(
    { id }: CoreCourseModuleRecord,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<Pick<AddonModScormPackageRecord, 'organizations' | 'scoes'>> {
    const { organizations, scoes } = await this.scorms.getScorm(id, siteId, preSets);

    return { organizations, scoes };
  }
}

/*
 * Tells the shared download code what belongs to a page. The base class calls for the content, and
 * this class answers with the text from AddonModPageProvider.
 */
import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModPageProvider } from './page';

/** Makes pages readable offline, with their pictures. */
@Injectable({ providedIn: 'root' })
export class AddonModPagePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModPage';
  readonly modName = 'page';
  readonly component = AddonModPageProvider.COMPONENT;
  override readonly isResource = true;

  private readonly page = inject(AddonModPageProvider);

  /**
   * The page's record is invalidated along with whatever the base class covers, or the old text
   * could be read again.
   */
  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.page.invalidatePage(moduleId, siteId),
    ]);
  }

  /**
   * The markup goes back as a text, not as a list of files. The course id isn't needed, since
   * getPage goes by the module's id.
   */
  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    return { texts: [(await this.page.getPage(id, siteId, preSets)).content] };
  }
}

import { Injectable, inject } from '@angular/core';

import {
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

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.page.invalidatePage(moduleId, siteId),
    ]);
  }

  protected override async getTexts({ id }: CoreCourseModuleRecord, siteId: string): Promise<string> {
    return (await this.page.getPage(id, siteId)).content;
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { content } = await this.page.getPage(module.id, options.siteId, options.preSets);
    // The text's pictures may lie anywhere on the site.
    await this.downloadFiles(module, await this.getEmbeddedFiles(content, options.siteId), options);
  }
}

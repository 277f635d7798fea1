import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreCourseModuleBasePrefetchHandler } from '@core/course/classes/module-prefetch-handler';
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

  override async invalidateContent(moduleId: number, courseId: number): Promise<void> {
    await Promise.all([super.invalidateContent(moduleId, courseId), this.page.invalidatePages(courseId)]);
  }

  /** The text's pictures may lie anywhere on the site. */
  override async getFiles(module: CoreCourseModuleRecord, courseId: number, ignoreCache = false): Promise<CoreSiteFile[]> {
    const files = await super.getFiles(module, courseId, ignoreCache);
    const preSets = ignoreCache ? { getFromCache: false, emergencyCache: false } : {};
    const { content } = await this.page.getPage(courseId, module.id, undefined, preSets);
    const known = new Set(files.map(({ fileurl }) => fileurl));

    return [...files, ...this.getEmbeddedFiles(content).filter(({ fileurl }) => !known.has(fileurl))];
  }
}

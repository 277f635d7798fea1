import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModBookProvider } from './book';

/** Makes books readable offline, with their pictures. */
@Injectable({ providedIn: 'root' })
export class AddonModBookPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModBook';
  readonly modName = 'book';
  readonly component = AddonModBookProvider.COMPONENT;

  private readonly books = inject(AddonModBookProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.books.invalidateBook(moduleId, siteId),
    ]);
  }

  protected override async getTexts({ id }: CoreCourseModuleRecord, siteId: string): Promise<string> {
    const chapters = await this.books.downloadTexts(await this.books.getBook(id, siteId), siteId);

    return chapters.map(({ content }) => content).join('');
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const texts = await this.books.downloadTexts(await this.books.getBook(module.id, siteId, preSets), siteId, preSets);
    const files = await Promise.all(texts.map(({ content }) => this.getEmbeddedFiles(content, siteId)));
    await this.downloadFiles(module, files.flat(), options);
  }
}

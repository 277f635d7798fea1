import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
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

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const book = await this.books.getBook(id, siteId, preSets);
    const chapters = await this.books.downloadTexts(book, siteId, preSets);

    return { texts: chapters.map(({ content }) => content) };
  }
}

/*
 * Collects what a course download has to store for a glossary: it reads the settings and all
 * entries, and hands their definitions and attachments to the base class. The reads themselves
 * leave the answers on the device from which the provider later builds its lists.
 */
import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModGlossaryProvider } from './glossary';

/** Takes glossaries along, with all entries and their files. */
@Injectable({ providedIn: 'root' })
export class AddonModGlossaryPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModGlossary';
  readonly modName = 'glossary';
  readonly component = AddonModGlossaryProvider.COMPONENT;

  private readonly glossaries = inject(AddonModGlossaryProvider);

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    // Has to come first, because entries are requested by the glossary's own id, while the module
    // passed in carries only the course module's id here.
    const { glossary } = await this.glossaries.getGlossary(id, siteId, preSets);
    const entries = await this.glossaries.downloadEntries(glossary, siteId, preSets);

    return {
      texts: entries.map(({ definition }) => definition),
      files: entries.flatMap(({ attachments = [] }) => attachments),
    };
  }
}

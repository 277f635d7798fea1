import { Injectable, inject } from '@angular/core';

import {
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

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const { glossary } = await this.glossaries.getGlossary(module.id, siteId, preSets);
    const entries = await this.glossaries.downloadEntries(glossary, siteId, preSets);
    await this.downloadFiles(
      module,
      [
        ...entries.flatMap(({ attachments = [] }) => attachments),
        ...(await this.getEmbeddedFiles(entries.map(({ definition }) => definition).join(''), siteId)),
      ],
      options,
    );
  }
}

import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModSurveyProvider } from './survey';

@Injectable({ providedIn: 'root' })
export class AddonModSurveyPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModSurvey';
  readonly modName = 'survey';
  readonly component = AddonModSurveyProvider.COMPONENT;
  private readonly surveys = inject(AddonModSurveyProvider);

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    await this.surveys.getSurvey(id, siteId, preSets);
  }
}

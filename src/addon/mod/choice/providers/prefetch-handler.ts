import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModChoiceProvider } from './choice';

@Injectable({ providedIn: 'root' })
export class AddonModChoicePrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModChoice';
  readonly modName = 'choice';
  readonly component = AddonModChoiceProvider.COMPONENT;
  private readonly choices = inject(AddonModChoiceProvider);

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    await this.choices.getChoice(id, siteId, preSets);
  }
}

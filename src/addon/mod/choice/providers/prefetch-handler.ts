import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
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

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { options } = await this.choices.getChoice(id, siteId, preSets);

    return { texts: options.map(({ text }) => text) };
  }
}

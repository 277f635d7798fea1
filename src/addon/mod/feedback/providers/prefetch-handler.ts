import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreGroupsProvider } from '@providers/groups';

import { AddonModFeedbackProvider } from './feedback';

/** Makes a form answerable without a connection, and its analysis readable. */
@Injectable({ providedIn: 'root' })
export class AddonModFeedbackPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModFeedback';
  readonly modName = 'feedback';
  readonly component = AddonModFeedbackProvider.COMPONENT;

  private readonly feedbacks = inject(AddonModFeedbackProvider);
  private readonly groups = inject(CoreGroupsProvider);

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const { items, access, feedback } = await this.feedbacks.getFeedback(module.id, siteId, preSets);
    if (access.canviewanalysis) {
      const { groups } = await this.groups.getActivityGroupInfo(module.id, siteId, preSets);
      const groupIds = groups.length ? groups.map(({ id }) => id) : [0];
      await Promise.all(groupIds.map((id) => this.feedbacks.getAnalysis(module.id, id, siteId, preSets)));
    }
    const texts = items.map(({ name, presentation = '', choices = [] }) => [name, presentation, ...choices].join(''));
    await this.downloadFiles(
      module,
      [
        ...items.flatMap(({ itemfiles = [] }) => itemfiles),
        ...(await this.getEmbeddedFiles([feedback.page_after_submit, ...texts].join(''), siteId)),
      ],
      options,
    );
  }
}

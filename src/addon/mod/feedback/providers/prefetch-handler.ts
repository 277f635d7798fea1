/*
 * Supplies what a download of a feedback activity needs: the texts and files of the form, and then
 * the analysis for users who may see it. Both steps start from the same form answer, one for its
 * items and the other for its access rights. The analysis is read for its own sake, as its result
 * is not used here.
 */
import { Injectable, inject } from '@angular/core';

import { unlessRefused } from '@classes/errors';
import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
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

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { items, feedback } = await this.feedbacks.getFeedback(id, siteId, preSets);

    // Only multichoice items have `choices`, hence the check of `typ` before they are spread. An
    // item without `itemfiles` adds no files.
    return {
      texts: [
        feedback.page_after_submit,
        ...items.flatMap((item) => [item.name, item.presentation, ...(item.typ === 'multichoice' ? item.choices : [])]),
      ],
      files: items.flatMap(({ itemfiles = [] }) => itemfiles),
    };
  }

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    // Needed just for the access rights, so it goes with `JUST_READ` in place of the download's
    // own presets, which the reads below use.
    const { access } = await this.feedbacks.getFeedback(id, siteId, JUST_READ);
    if (access.canviewanalysis) {
      const { groups } = await this.groups.getActivityGroupInfo(id, siteId, preSets);
      // With groups 3 and 5 the analysis is read for 3 and for 5, but not for 0. Without groups it
      // is read once, for 0.
      const groupIds = groups.length ? groups.map((group) => group.id) : [0];
      await Promise.all(
        groupIds.map((groupId) => unlessRefused(this.feedbacks.getAnalysis(id, groupId, siteId, preSets))),
      );
    }
  }
}

import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreGroupsProvider } from '@providers/groups';

import { AddonModWorkshopProvider } from './workshop';

/** As many submissions as the site gives at once. */
const AT_ONCE = 20;

/** Takes workshops along, with all that the user may read and assess in them. */
@Injectable({ providedIn: 'root' })
export class AddonModWorkshopPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModWorkshop';
  readonly modName = 'workshop';
  readonly component = AddonModWorkshopProvider.COMPONENT;

  private readonly groups = inject(CoreGroupsProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.workshops.invalidateWorkshopData(moduleId, siteId),
    ]);
  }

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { workshop } = await this.workshops.getWorkshop(id, siteId, preSets);

    return { texts: [workshop.instructauthors, workshop.instructreviewers, workshop.conclusion] };
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const { workshop, access, submission } = await this.workshops.getWorkshop(module.id, siteId, JUST_READ);
    const { id, phase } = workshop;
    const [assessments, published, report] = await Promise.all([
      access.canassess && phase >= AddonModWorkshopProvider.PHASE_ASSESSMENT
        ? this.workshops.getReviewerAssessments(id, siteId, preSets)
        : [],
      phase >= AddonModWorkshopProvider.PHASE_CLOSED
        ? this.workshops.getAllSubmissions(id, 'published', siteId, preSets)
        : [],
      access.canviewallsubmissions ? this.workshops.getAllSubmissions(id, 'report', siteId, preSets) : [],
      access.canviewallsubmissions && this.groups.getActivityGroupInfo(module.id, siteId, preSets),
    ]);
    const known = [submission, ...assessments.map((assessment) => assessment.submission), ...published, ...report];
    const ids = [...new Set(known.flatMap((other) => other?.id ?? []))];

    for (let from = 0; from < ids.length; from += AT_ONCE) {
      const whole = await this.workshops.downloadSubmissions(ids.slice(from, from + AT_ONCE), siteId);
      const all = whole.flatMap((info) => info.assessments);
      const files = [
        ...whole.flatMap((info) => info.submission.attachmentfiles ?? []),
        ...all.flatMap(({ feedbackattachmentfiles = [] }) => feedbackattachmentfiles),
        ...(await this.getEmbeddedFiles(
          [...whole.map((info) => info.submission.content), ...all.map(({ feedbackauthor }) => feedbackauthor)].join(
            '\n',
          ),
          siteId,
        )),
      ];
      await this.downloadFiles(module, files, options);
    }
    // What criteria show is the same in all assessments.
    const [first] = assessments;
    if (first) {
      const { form } = await this.workshops.getAssessment(first.id, siteId);
      const criteria = (form?.fields ?? []).flatMap(({ description, fields = [] }) => [
        description,
        ...fields.map(({ definition }) => definition),
      ]);
      await this.downloadFiles(module, await this.getEmbeddedFiles(criteria.join('\n'), siteId), options);
    }
  }
}

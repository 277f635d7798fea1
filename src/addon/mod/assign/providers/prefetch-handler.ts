/*
 * Downloads an assignment for use without a connection, as far as the viewer's rights go. The
 * intro and its attachments come from one path, while a second collects submission statuses and
 * fetches the files of their plugins. Whoever can view all submissions gets every listed
 * participant's status; someone who can only view their own gets that one. The same right decides
 * whether a download size may count as complete.
 */
import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseDownloadSize } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreGroupsProvider } from '@providers/groups';

import type { AddonModAssignSubmissionStatusRecord } from '../server';
import { AddonModAssignProvider } from './assign';

/** Takes assignments along: with what the user has handed in, or with all that there is to grade. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModAssign';
  readonly modName = 'assign';
  readonly component = AddonModAssignProvider.COMPONENT;

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly groups = inject(CoreGroupsProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    // The second call takes the course and not the module, so it isn't limited to this one
    // assignment.
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.assignments.invalidateAssignments(courseId, siteId),
    ]);
  }

  /** Nobody knows how large the files of a whole course are before they are listed. */
  override async getDownloadSize(
    module: CoreCourseModuleRecord,
    courseId: number,
    siteId: string,
  ): Promise<CoreCourseDownloadSize> {
    const { size, total } = await super.getDownloadSize(module, courseId, siteId);
    const assign = await this.assignments.getAssignment(courseId, module.id, siteId);

    // For a viewer of all submissions, a base result of 5000 with a true total becomes 5000 with
    // false: the size stays, but no longer counts as the whole.
    return { size, total: total && !assign.canviewallsubmissions };
  }

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { intro, introattachments } = await this.assignments.getAssignment(courseId, id, siteId, preSets);

    return { texts: [intro], files: introattachments };
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const assign = await this.assignments.getAssignment(courseId, module.id, siteId, JUST_READ);
    // With neither right the list of statuses stays empty, and no plugin files are collected.
    const own = assign.canviewownsubmission && !assign.canviewallsubmissions;
    const statuses = assign.canviewallsubmissions
      ? await this.downloadAll(assign.id, module.id, options)
      : await Promise.all(own ? [this.assignments.getSubmissionStatus(assign.id, 0, siteId, preSets)] : []);
    // Each of the three parts may be absent. A status with two submission plugins, no previous
    // attempt and one feedback plugin yields three.
    const plugins = statuses
      .flatMap(({ submission, previousattempt, feedback }) => [submission, previousattempt, feedback])
      .flatMap((part) => part?.plugins ?? []);
    const texts = plugins.map((plugin) => this.assignments.getPluginText(plugin));
    // Files come from the plugins directly and from their texts, which are joined so that one call
    // searches them all.
    const files = [
      ...plugins.flatMap((plugin) => this.assignments.getPluginFiles(plugin)),
      ...(await this.getEmbeddedFiles(texts.join(''), siteId)),
    ];
    await this.downloadFiles(module, files, options);
  }

  /** What a teacher needs to grade without a connection. */
  private async downloadAll(
    assignId: number,
    moduleId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<AddonModAssignSubmissionStatusRecord[]> {
    // The group info is requested but not used here; if either request fails, no submission is
    // downloaded.
    const [participants] = await Promise.all([
      this.assignments.getSubmissions(assignId, siteId, preSets),
      this.groups.getActivityGroupInfo(moduleId, siteId, preSets),
    ]);

    return this.assignments.downloadSubmissions(
      assignId,
      participants.map(({ submitid }) => submitid),
      siteId,
    );
  }
}

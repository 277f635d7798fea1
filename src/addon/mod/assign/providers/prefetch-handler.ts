import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModAssignProvider } from './assign';

/** Takes assignments along, with what the user has handed in. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModAssign';
  readonly modName = 'assign';
  readonly component = AddonModAssignProvider.COMPONENT;

  private readonly assignments = inject(AddonModAssignProvider);

  override async invalidateContent(moduleId: number, courseId: number, siteId: string): Promise<void> {
    await Promise.all([
      super.invalidateContent(moduleId, courseId, siteId),
      this.assignments.invalidateAssignments(courseId, siteId),
    ]);
  }

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const assign = await this.assignments.getAssignment(courseId, module.id, siteId, preSets);
    const status = await this.assignments.getSubmissionStatus(assign.id, 0, 0, siteId, preSets);
    const plugins = [status.submission, status.previousattempt, status.feedback].flatMap((part) => part?.plugins ?? []);
    const texts = [assign.intro, ...plugins.map((plugin) => this.assignments.getPluginText(plugin))];
    const files = [
      ...(assign.introattachments ?? []),
      ...plugins.flatMap((plugin) => this.assignments.getPluginFiles(plugin)),
      ...(await this.getEmbeddedFiles(texts.join(''), siteId)),
    ];
    await this.downloadFiles(module, files, options);
  }
}

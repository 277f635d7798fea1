import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
  JUST_READ,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreGroupsProvider } from '@providers/groups';

import { AddonModDataProvider } from './data';

/** Takes databases along, with all entries and their files. */
@Injectable({ providedIn: 'root' })
export class AddonModDataPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModData';
  readonly modName = 'data';
  readonly component = AddonModDataProvider.COMPONENT;

  private readonly data = inject(AddonModDataProvider);
  private readonly groups = inject(CoreGroupsProvider);

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const database = await this.data.getDatabase(courseId, id, siteId, preSets);
    const { listtemplateheader, listtemplate, listtemplatefooter, singletemplate, addtemplate } = database;
    const entries = await this.data.downloadEntries(database.id, siteId, preSets);
    const contents = entries.flatMap((entry) => Object.values(entry.contents));

    return {
      texts: [
        listtemplateheader,
        listtemplate,
        listtemplatefooter,
        singletemplate,
        addtemplate,
        ...contents.flatMap(({ content }) => (/<\w/.test(content) ? [content] : [])),
      ],
      files: contents.flatMap(({ files = [] }) => files),
    };
  }

  protected override async downloadContent(
    { id }: CoreCourseModuleRecord,
    courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<void> {
    const database = await this.data.getDatabase(courseId, id, siteId, JUST_READ);
    await Promise.all([
      this.data.getFields(database.id, siteId, preSets),
      this.groups.getActivityGroupInfo(id, siteId, preSets),
    ]);
  }
}

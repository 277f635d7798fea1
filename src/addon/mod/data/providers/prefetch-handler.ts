import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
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

  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<void> {
    const { siteId, preSets } = options;
    const database = await this.data.getDatabase(courseId, module.id, siteId, preSets);
    await Promise.all([
      this.data.getFields(database.id, siteId, preSets),
      this.groups.getActivityGroupInfo(module.id, siteId, preSets),
    ]);
    const contents = (await this.data.downloadEntries(database.id, siteId, preSets)).flatMap(({ contents: all }) =>
      Object.values(all),
    );
    const { listtemplateheader, listtemplate, listtemplatefooter, singletemplate, addtemplate } = database;
    const texts = [listtemplateheader, listtemplate, listtemplatefooter, singletemplate, addtemplate];
    texts.push(...contents.flatMap(({ content }) => (/<\w/.test(content) ? [content] : [])));
    await this.downloadFiles(
      module,
      [...contents.flatMap(({ files = [] }) => files), ...(await this.getEmbeddedFiles(texts.join(''), siteId))],
      options,
    );
  }
}

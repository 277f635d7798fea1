import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseDownloadOptions,
  CoreCourseModuleBasePrefetchHandler,
} from '@core/course/classes/module-prefetch-handler';
import type { CoreCourseModuleRecord } from '@core/course/server';

import { AddonModWikiProvider } from './wiki';

/** Takes wikis along, with all pages that the user may read. */
@Injectable({ providedIn: 'root' })
export class AddonModWikiPrefetchHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'AddonModWiki';
  readonly modName = 'wiki';
  readonly component = AddonModWikiProvider.COMPONENT;

  private readonly wikis = inject(AddonModWikiProvider);

  /** @returns Which versions are stored, so that the next download reads only what has changed since. */
  protected override async downloadContent(
    module: CoreCourseModuleRecord,
    _courseId: number,
    options: CoreCourseDownloadOptions,
  ): Promise<string> {
    const { siteId, preSets } = options;
    const [{ id: wikiid, subwikis }, data] = await Promise.all([
      this.wikis.getWiki(module.id, siteId, preSets),
      this.filepoolProvider.getPackageData(siteId, this.component, module.id),
    ]);
    const known: Record<number, number> = JSON.parse(data?.extra || '{}');
    const versions: Record<number, number> = {};

    for (const { groupid, userid } of subwikis) {
      const pages = await this.wikis.getPages({ wikiid, groupid, userid }, siteId, preSets);
      const changed = pages.filter(({ id, version }) => known[id!] !== version).map(({ id }) => id!);
      const contents = await this.wikis.downloadPages(changed, siteId);
      const texts = contents.map(({ content }) => content).join('');
      await this.downloadFiles(module, await this.getEmbeddedFiles(texts, siteId), options);
      pages.forEach(({ id, version }) => (versions[id!] = version!));
    }

    return JSON.stringify(versions);
  }
}

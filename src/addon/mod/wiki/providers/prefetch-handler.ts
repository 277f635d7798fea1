/*
 * Collects the texts of a wiki for a download, going from the wiki to its subwikis, from each to
 * its list of pages, and from there to their contents.
 */
import { Injectable, inject } from '@angular/core';

import {
  type CoreCourseActivityContent,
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

  protected override async readContent(
    { id }: CoreCourseModuleRecord,
    _courseId: number,
    { siteId, preSets }: CoreCourseDownloadOptions,
  ): Promise<CoreCourseActivityContent> {
    const { id: wikiid, subwikis } = await this.wikis.getWiki(id, siteId, preSets);
    const texts: string[] = [];
    for (const { groupid, userid } of subwikis) {
      // `downloadPages` compares the versions in this list with the stored pages, so an outdated
      // list would leave outdated texts in place.
      const pages = await this.wikis.getPages({ wikiid, groupid, userid }, siteId, preSets);
      // Stored pages come back along with the newly read ones, so the texts are complete even when
      // nothing had to be fetched.
      texts.push(...(await this.wikis.downloadPages(pages, siteId)).map(({ content }) => content));
    }

    return { texts };
  }
}

import { Injectable, inject } from '@angular/core';

import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreContentLinksAction } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonModWikiPageRecord, AddonModWikiPlace } from '../server';
import { AddonModWikiProvider, isSameTitle } from './wiki';

/** Opens addresses of wikis: pages, their editors, and those of pages that nobody has written yet. */
@Injectable({ providedIn: 'root' })
export class AddonModWikiLinksProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly helper = inject(CoreContentLinksHelperProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly wikis = inject(AddonModWikiProvider);

  async getActions(
    path: string,
    params: Record<string, string>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreContentLinksAction[]> {
    if (path === '/wiki/create') {
      const subwiki = {
        wikiid: Number(params['wikiid']),
        groupid: Number(params['groupid']),
        userid: Number(params['userid']),
      };
      const isWanted = ({ title }: AddonModWikiPageRecord): boolean => isSameTitle(title, params['title']);
      const [place, pages] = await Promise.all([
        this.locate(subwiki, siteId),
        this.wikis.getPagesWith(isWanted, subwiki, siteId).catch((): AddonModWikiPageRecord[] => []),
      ]);
      const written = pages.find(isWanted);
      if (written) {
        // Somebody was quicker than the text with this link.
        const page = { pageId: written.id, pageTitle: written.title };

        return [this.helper.pageAction('AddonModWikiIndexPage', { ...place, ...page })];
      }

      return [this.helper.pageAction('AddonModWikiEditPage', { ...place, pageTitle: params['title'] })];
    }
    const page = await this.wikis.getPageContents(Number(params['id']), siteId);
    const place = { ...(await this.locate(page, siteId)), pageId: page.id, pageTitle: page.title };

    return path === '/wiki/edit'
      ? [this.helper.pageAction('AddonModWikiEditPage', { ...place, section: params['section'] })]
      : [this.helper.pageAction('AddonModWikiIndexPage', place)];
  }

  private async locate({ wikiid, groupid, userid }: AddonModWikiPlace, siteId: string) {
    const module = await this.course.getModuleBasicInfoByInstance(wikiid, 'wiki', siteId);

    return { module, courseId: module.course, wikiId: wikiid, groupId: groupid, userId: userid };
  }
}

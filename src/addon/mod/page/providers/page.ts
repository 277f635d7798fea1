import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import type { AddonModPageRecord } from '../server';

/** Gives the texts of page activities. */
@Injectable({ providedIn: 'root' })
export class AddonModPageProvider {
  static readonly COMPONENT = 'AddonModPage';

  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getPage(courseId: number, moduleId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModPageRecord> {
    const site = await this.sites.getSite(siteId);
    const { pages } = await site.read('mod_page_get_pages', { courseids: [courseId] }, { cacheKey: cacheKey(courseId), ...preSets });
    const page = pages.find(({ cmid }) => cmid === moduleId);
    if (!page) {
      throw new CoreError(this.translate.instant('addon.mod_page.errorwhileloadingthepage'));
    }

    return page;
  }

  async invalidatePages(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidateWsCacheForKey(cacheKey(courseId));
  }
}

function cacheKey(courseId: number): string {
  return `AddonModPage:pages:${courseId}`;
}

/*
 * Asks the site for comments and their number, and marks the cached answers as outdated. A list of
 * comments is named by a `CoreCommentsArea`; the methods that take its fields one by one build it
 * through `areaOf`, while `getComments` and `invalidateArea` expect it ready-made. Adding and
 * deleting aren't done here, only the check whether adding is available.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreCommentsArea, CoreCommentsCommentRecord } from '../server';

export interface CoreCommentsPart extends CoreListPart<CoreCommentsCommentRecord> {
  canPost: boolean;
}

/** Ids of an address or a template are texts. */
export function areaOf(
  contextLevel: string,
  instanceId: number | string,
  componentName: string,
  itemId: number | string,
  area = '',
): CoreCommentsArea {
  // Number('12') and 12 give the same area, so both forms name one list. An id that isn't numeric
  // becomes NaN. The default of `area` covers only undefined; `??` also turns a null into an empty
  // text.
  return {
    contextlevel: contextLevel,
    instanceid: Number(instanceId),
    component: componentName,
    itemid: Number(itemId),
    area: area ?? '',
  };
}

/** Reads, writes and deletes the comments on whatever can have some. */
@Injectable({ providedIn: 'root' })
export class CoreCommentsProvider {
  static readonly COMMENTS_PER_PAGE = 20;

  private readonly sites = inject(CoreSitesProvider);

  /** Whether the site has comments at all. */
  areCommentsEnabledInSite(site = this.sites.getCurrentSite()): boolean {
    // Without a current site this is false, since the optional call gives undefined.
    return !!site?.wsAvailable('core_comment_get_comments') && site.canUseAdvancedFeature('usecomments');
  }

  async isAddCommentsAvailable(siteId?: string): Promise<boolean> {
    return (await this.sites.getSite(siteId)).wsAvailable('core_comment_add_comment');
  }

  async getComments(
    area: CoreCommentsArea,
    from = 0,
    count = CoreCommentsProvider.COMMENTS_PER_PAGE,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCommentsPart> {
    const site = await this.sites.getSite(siteId);
    const { comments, total, canpost } = await site.read(
      'core_comment_get_comments',
      { ...area, from, count },
      preSets,
    );

    // With a total of 45, from 20 and 20 comments received, 40 < 45 leaves more to load; from 40
    // with 5 received, 45 < 45 ends it.
    return { items: comments, total, canLoadMore: from + comments.length < total, canPost: canpost };
  }

  async countItemComments(
    contextLevel: string,
    instanceId: number | string,
    componentName: string,
    itemId: number | string,
    area?: string,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<number> {
    const site = await this.sites.getSite(siteId);
    const params = areaOf(contextLevel, instanceId, componentName, itemId, area);

    return (await site.read('core_comment_count_comments', params, preSets)).total;
  }

  async invalidateCommentsData(
    contextLevel: string,
    instanceId: number | string,
    componentName: string,
    itemId: number | string,
    area?: string,
    siteId?: string,
  ): Promise<void> {
    await this.invalidateArea(
      areaOf(contextLevel, instanceId, componentName, itemId, area),
      await this.sites.getSite(siteId),
    );
  }

  async invalidateArea(area: CoreCommentsArea, site: CoreSite): Promise<void> {
    // A written or deleted comment changes the list and the count alike, so both go together.
    await Promise.all([
      site.invalidate('core_comment_get_comments', area),
      site.invalidate('core_comment_count_comments', area),
    ]);
  }
}

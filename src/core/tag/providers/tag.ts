/*
 * Reads a site's tag collections, its tag cloud and the things that carry a tag, and invalidates
 * each of these answers. Every method takes the site by id and resolves it first. Each reading
 * method has an invalidating partner that must build the same parameters, defaults included. For
 * the index, both go through `toQuery`, and only the reading adds page and size.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreTagCloudRecord, CoreTagCollectionRecord, CoreTagIndexAreaRecord, CoreTagIndexQuery } from '../server';

/** Gives the tags of a site and what carries them. */
@Injectable({ providedIn: 'root' })
export class CoreTagProvider {
  /**
   * The index page counts on it: it fetches page 0 with this size and has the next page begin at
   * 1, which only fits while the size is the same.
   */
  static readonly ITEMS_PER_PAGE = 20;
  private static readonly CLOUD_SIZE = 150;

  private readonly sites = inject(CoreSitesProvider);

  /**
   * False without a current site, as well as when the site lacks the function or has the feature
   * turned off.
   */
  areTagsAvailableInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_tag_get_index_per_area') && site.canUseAdvancedFeature('usetags');
  }

  async getTagCollections(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<CoreTagCollectionRecord[]> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('core_tag_get_collections', {}, preSets)).collections;
  }

  async invalidateTagCollections(siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_tag_get_collections');
  }

  /** @param collectionId 0 for all. */
  async getTagCloud(
    collectionId = 0,
    isStandard = false,
    limit = CoreTagProvider.CLOUD_SIZE,
    query = '',
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreTagCloudRecord> {
    const site = await this.sites.getSite(siteId);
    // `invalidateTagCloud` builds the same object. A field or default changed in one has to change
    // in the other.
    const params = { collectionid: collectionId, search: query, limit, standardonly: isStandard };

    return site.read('core_tag_get_cloud', params, preSets);
  }

  async invalidateTagCloud(
    collectionId = 0,
    isStandard = false,
    limit = CoreTagProvider.CLOUD_SIZE,
    query = '',
    siteId?: string,
  ): Promise<void> {
    const params = { collectionid: collectionId, search: query, limit, standardonly: isStandard };
    await (await this.sites.getSite(siteId)).invalidate('core_tag_get_cloud', params);
  }

  /** One page of what carries a tag, for each kind of thing. Whatever is left out stands for all. */
  async getTagIndexPerArea(
    tagId = 0,
    tagName = '',
    collectionId = 0,
    areaId = 0,
    fromContextId = 0,
    contextId = 0,
    recursive = true,
    page = 0,
    perPage = CoreTagProvider.ITEMS_PER_PAGE,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreTagIndexAreaRecord[]> {
    const site = await this.sites.getSite(siteId);
    const query = toQuery(tagId, tagName, collectionId, areaId, fromContextId, contextId, recursive);

    // Page and size are added here, outside the shared query, which names just the tag and the
    // place.
    return (await site.read('core_tag_get_index_per_area', { ...query, page, perpage: perPage }, preSets)).areas;
  }

  /**
   * Takes no page, as the query it passes doesn't tell pages apart.
   */
  async invalidateTagIndexPerArea(
    tagId = 0,
    tagName = '',
    collectionId = 0,
    areaId = 0,
    fromContextId = 0,
    contextId = 0,
    recursive = true,
    siteId?: string,
  ): Promise<void> {
    const query = toQuery(tagId, tagName, collectionId, areaId, fromContextId, contextId, recursive);
    await (await this.sites.getSite(siteId)).invalidate('core_tag_get_index_per_area', query);
  }
}

/**
 * Four of the arguments are plain numbers, so the compiler won't notice two that are swapped: tag,
 * name, collection, area, the context come from, context.
 */
function toQuery(
  tagid: number,
  tagname: string,
  collectionid: number,
  areaid: number,
  fromcontextid: number,
  contextid: number,
  recursive: boolean,
): CoreTagIndexQuery {
  return { tagid, tagname, collectionid, areaid, fromcontextid, contextid, recursive };
}

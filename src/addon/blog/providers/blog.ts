import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import { CoreSite, type CoreSiteWSPreSets } from '@classes/site';
import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreUserRecord } from '@core/user/server';
import type { CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonBlogFilter, AddonBlogServerEntry } from '../server';

export interface AddonBlogEntryRecord extends AddonBlogServerEntry {
  /** The author, if the user may know of them. */
  user?: CoreUserRecord;
  /** Names the text "addon.blog.…" that says who may read the entry. */
  publishTranslated: string;
}

const PUBLISH_STATES: Record<AddonBlogServerEntry['publishstate'], string> = {
  draft: 'publishtonoone',
  site: 'publishtosite',
  public: 'publishtoworld',
};

/** Gives the entries of blogs. */
@Injectable({ providedIn: 'root' })
export class AddonBlogProvider {
  static readonly COMPONENT = 'blog';
  static readonly ENTRIES_PER_PAGE = 10;

  private readonly sites = inject(CoreSitesProvider);
  private readonly users = inject(CoreUserProvider);

  /** The entries with their authors, each of whom is asked for once. */
  async getEntries(
    filter: AddonBlogFilter,
    from = 0,
    count = AddonBlogProvider.ENTRIES_PER_PAGE,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreListPart<AddonBlogEntryRecord>> {
    const site = await this.sites.getSite(siteId);
    const { entries, total } = await site
      .read('core_blog_get_entries', { ...filter, from, count }, preSets)
      .catch((error) => {
        if (!(error instanceof CoreNetworkError) || !filter.userid) {
          throw error;
        }

        return this.findKnownEntries(site, filter, from, count, error);
      });
    // Nobody can see a name or a picture changing, and each author is a call of its own.
    const rarely = { ...preSets, updateFrequency: CoreSite.FREQUENCY_SOMETIMES };
    const authors = new Map(
      await Promise.all(
        [...new Set(entries.map(({ userid }) => userid))].map(
          async (id) =>
            [id, await this.users.getProfileOrName(id, undefined, siteId, rarely).catch(() => undefined)] as const,
        ),
      ),
    );

    return {
      items: entries.map((entry) => ({
        ...entry,
        user: authors.get(entry.userid),
        publishTranslated: PUBLISH_STATES[entry.publishstate],
      })),
      total,
      canLoadMore: from + entries.length < total,
    };
  }

  /** Those of one user among the entries of all that the device has. */
  private async findKnownEntries(
    site: CoreSite,
    { userid, ...others }: AddonBlogFilter,
    from: number,
    count: number,
    error: CoreNetworkError,
  ): Promise<{ entries: AddonBlogServerEntry[]; total: number }> {
    const known: AddonBlogServerEntry[] = [];
    for (let start = 0, total = 1; start < total; start += AddonBlogProvider.ENTRIES_PER_PAGE) {
      const part = { ...others, from: start, count: AddonBlogProvider.ENTRIES_PER_PAGE };
      const answer = await site.read('core_blog_get_entries', part, { lastKnown: true }).catch(() => undefined);
      if (!answer && !start) {
        throw error;
      }
      known.push(...(answer?.entries ?? []));
      total = answer?.total ?? 0;
    }
    const own = known.filter((entry) => entry.userid === userid);

    return { entries: own.slice(from, from + count), total: own.length };
  }

  /** The entries, their authors, and how many comments each has. */
  async invalidateEntries(filter: AddonBlogFilter, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('core_blog_get_entries', filter),
      site.invalidate('core_user_get_profile'),
      site.invalidate('core_comment_count_comments', { component: AddonBlogProvider.COMPONENT }),
    ]);
  }
}

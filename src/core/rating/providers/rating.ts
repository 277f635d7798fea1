import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreRatingInfoRecord, CoreRatingItemRecord, CoreRatingPlace, CoreRatingRecord } from '../server';
import { CoreRatingOfflineProvider, type CoreRatingWork } from './offline';

/** Knows where a feature keeps what its items are rated with, so that a new rating is seen there without a connection. */
export interface CoreRatingOwner {
  /** As in the `ratinginfo` of its items. */
  component: string;
  /** @param change Takes the `ratinginfo` of the stored answer that holds the item. */
  amend(
    site: CoreSite,
    item: CoreRatingWork,
    change: (ratingInfo: CoreRatingInfoRecord | undefined) => void,
  ): Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreRatingProvider: CoreRatingOwner;
  }
}

/** Reads and sends ratings. */
@Injectable({ providedIn: 'root' })
export class CoreRatingProvider {
  /** The site has a rating of the user; `item` has what is known of how the item is rated now. */
  static readonly AGGREGATE_CHANGED = 'rating_aggregate_changed' as CoreSiteEvent<{
    place: CoreRatingPlace;
    item: Partial<CoreRatingItemRecord>;
  }>;

  private readonly events = inject(CoreEventsProvider);
  private readonly offline = inject(CoreRatingOfflineProvider);
  private readonly owners = inject(CoreFeaturesProvider).makeHandlers('CoreRatingProvider');
  private readonly sites = inject(CoreSitesProvider);

  areRatingsEnabledInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable('core_rating_rate_item');
  }

  /**
   * @param base What the user has seen as their rating on the site, if that is to be replaced and nothing newer.
   * @returns How the item is rated now; nothing when the rating has to wait on the device.
   */
  async addRating(
    work: CoreRatingWork,
    siteId?: string,
    base?: Pick<CoreRatingWork, 'rating'>,
  ): Promise<CoreRatingItemRecord | undefined> {
    return (await this.offline.save(work, { base: base && { work: { ...work, ...base } } }, siteId))?.item;
  }

  /** Who has given what. */
  async getItemRatings(
    place: CoreRatingPlace,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreRatingRecord[]> {
    return (await (await this.sites.getSite(siteId)).read('core_rating_get_ratings', place, preSets)).ratings;
  }

  async invalidateItemRatings(place: CoreRatingPlace, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_rating_get_ratings', place);
  }

  /** The site has taken a rating, or has told of a newer one. */
  async ratingChanged(work: CoreRatingWork, item: Partial<CoreRatingItemRecord>, site: CoreSite): Promise<void> {
    const { contextlevel, instanceid, component, area, itemid } = work;
    const place = { contextlevel, instanceid, component, area, itemid };
    await Promise.all([
      this.invalidateItemRatings(place, site.getId()),
      ...this.owners
        .filter((owner) => owner.component === component)
        .map((owner) =>
          owner.amend(site, work, (ratingInfo) => {
            Object.assign(ratingInfo?.items.find(({ id }) => id === itemid) ?? {}, item);
          }),
        ),
    ]);
    this.events.trigger(CoreRatingProvider.AGGREGATE_CHANGED, { place, item }, site.getId());
  }
}

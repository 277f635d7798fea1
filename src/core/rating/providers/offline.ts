import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { CoreRatingItemRecord, CoreRatingPlace } from '../server';

/** What the user thinks of an item. */
export interface CoreRatingWork extends CoreRatingPlace {
  /** Null takes back what the user has given before. */
  rating: number | null;
  /** What the item belongs to: the discussion of a post; 0 where there is nothing between item and activity. */
  itemsetid: number;
  courseid: number;
  /** Who has written the item; 0 when that is not known. */
  userid: number;
}

/** Keeps ratings on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class CoreRatingOfflineProvider extends CoreOfflineBaseProvider<
  CoreRatingWork,
  string,
  { item: CoreRatingItemRecord }
> {
  readonly component = 'CoreRating';

  /** The ratings of an activity are sent together. */
  syncIdOf({ contextlevel, instanceid }: Pick<CoreRatingPlace, 'contextlevel' | 'instanceid'>): string {
    return `${contextlevel} ${instanceid}`;
  }

  protected override keyOf({ contextlevel, instanceid, component, area, itemid }: CoreRatingPlace): string {
    return [contextlevel, instanceid, component, area, itemid].join(' ');
  }

  async getRating(place: CoreRatingPlace, siteId?: string): Promise<CoreOfflineItem<CoreRatingWork> | undefined> {
    const items = await this.getItems(this.syncIdOf(place), siteId);

    return items.find(({ work }) => this.keyOf(work) === this.keyOf(place));
  }

  /**
   * Whether ratings of an activity wait on the device.
   *
   * @param itemSetId Only those of its items that belong together, such as the posts of a discussion.
   */
  async hasRatings(
    contextLevel: string,
    instanceId: number | string,
    itemSetId?: number | string,
    siteId?: string,
  ): Promise<boolean> {
    const syncId = this.syncIdOf({ contextlevel: contextLevel, instanceid: Number(instanceId) });
    const items = await this.getItems(syncId, siteId);

    return items.some(({ work }) => itemSetId === undefined || work.itemsetid === Number(itemSetId));
  }
}

import type { CoreOfflineItem } from '@providers/offline/item';

import type { CoreRatingWork } from './providers/offline';
import type { CoreRatingInfoRecord, CoreRatingItemRecord, CoreRatingPlace } from './server';

/** What a widget knows of the item that it stands below. Ids that a template gives are texts. */
export interface CoreRatingInputs {
  ratingInfo?: CoreRatingInfoRecord | null;
  contextLevel: string;
  instanceId: number | string;
  itemId: number | string;
}

export function placeOf({ ratingInfo, contextLevel, instanceId, itemId }: CoreRatingInputs): CoreRatingPlace {
  return {
    contextlevel: contextLevel,
    instanceid: Number(instanceId),
    component: ratingInfo?.component ?? '',
    area: ratingInfo?.area ?? '',
    itemid: Number(itemId),
  };
}

export function itemOf({ ratingInfo, itemId }: CoreRatingInputs): CoreRatingItemRecord | undefined {
  return ratingInfo?.items.find(({ id }) => id === Number(itemId));
}

export function isSamePlace(a: CoreRatingPlace, b: CoreRatingPlace): boolean {
  return (
    a.itemid === b.itemid &&
    a.area === b.area &&
    a.component === b.component &&
    a.instanceid === b.instanceid &&
    a.contextlevel === b.contextlevel
  );
}

/**
 * Used in a loader's `addOwnWork`: adds what the site has made of the user's ratings since it was asked. Ratings that
 * wait are shown by the widgets below the items.
 */
export function addTakenRatings<T extends CoreRatingInfoRecord | undefined>(
  ratingInfo: T,
  items: CoreOfflineItem<CoreRatingWork>[],
): T {
  const taken = new Map<number, CoreRatingItemRecord>(
    items
      .filter(({ work: { component, area }, isTaken }) => {
        return isTaken && component === ratingInfo?.component && area === ratingInfo.area;
      })
      .map(({ work, answer }) => [work.itemid, answer.item]),
  );

  return ratingInfo && { ...ratingInfo, items: ratingInfo.items.map((item) => ({ ...item, ...taken.get(item.id) })) };
}

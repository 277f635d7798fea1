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

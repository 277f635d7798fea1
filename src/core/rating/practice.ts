/*
 * Plays the site's part in rating, with everything kept in memory. A feature registers rules for
 * its kind of item, and each call first looks these up by component and area, which throws when
 * nobody has registered them. Ratings lie in one list per world, in the order in which they were
 * given. Records and aggregates are worked out from that list whenever they are asked for, so
 * nothing else has to be updated after a change.
 */
import { PracticeError, type PracticeContext, definePractice } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../user/practice';
import { AGGREGATES } from './aggregates';
import type { CoreRatingInfoRecord, CoreRatingItemRecord, CoreRatingPlace, CoreRatingScaleRecord } from './server';

interface PracticeRating {
  key: string;
  userid: number;
  rating: number;
  timemodified: number;
}

/** How an item is rated, and what the user may do and see. */
export interface PracticeRatingRules {
  /** Who has written the item: nobody rates their own. */
  author: number;
  /** As the activity has them. */
  assessed: number;
  scale: number;
  rate: boolean;
  viewAggregate: boolean;
  /** They may see who has given what. */
  viewAll: boolean;
  /** Called when somebody has rated it. */
  rated?(): void;
}

/** Scales of words, by the `scale` of the activities that use them. Those above 0 go up to that number. */
const SCALES: Partial<Record<number, string[]>> = {
  [-1]: ['Mostly separate knowing', 'Separate and connected', 'Mostly connected knowing'],
  [-2]: ['Needs work', 'Good', 'Excellent'],
};

/**
 * The ratings hang on their world, so worlds don't see each other's and a list can be collected
 * together with its world. The owners below are shared by all worlds.
 */
const ratings = new WeakMap<PracticeWorld, PracticeRating[]>();
const owners = new Map<string, (place: CoreRatingPlace, context: PracticeContext) => PracticeRatingRules>();

/**
 * Lets the items of a feature be rated. Called in the `setup` of its practice.
 *
 * @param enter Refuses whoever may not see the item.
 */
export function allowRatings(
  component: string,
  area: string,
  enter: (place: CoreRatingPlace, context: PracticeContext) => PracticeRatingRules,
): void {
  // Registering the same component and area again replaces the earlier rules.
  owners.set(`${component} ${area}`, enter);
}

/** The `ratinginfo` that comes with items; nothing when they aren't rated. */
export function ratingInfoOf(
  place: Omit<CoreRatingPlace, 'itemid'>,
  itemids: number[],
  context: PracticeContext,
): CoreRatingInfoRecord | undefined {
  // Every id goes through `enter`, so one item that its owner refuses makes the whole call throw.
  // Items whose `assessed` is 0 are left out without an error.
  const rated = itemids
    .map((itemid) => ({ ...place, itemid }))
    .map((item) => ({ item, rules: enter(item, context) }))
    .filter(({ rules }) => rules.assessed);

  // The scale and `canviewall` come from the first rated item alone, so items that are asked for
  // together have to share these rules.
  return rated.length
    ? {
        component: place.component,
        area: place.area,
        canviewall: rated[0].rules.viewAll,
        scales: [scaleOf(rated[0].rules.scale)],
        items: rated.map(({ item, rules }) => itemRecord(item, rules, context)),
      }
    : undefined;
}

/**
 * Replaces the user's rating of an item, or only removes it when `rating` is null. It checks
 * neither rules nor scale; `core_rating_rate_item` does that before calling it.
 */
export function addRating(world: PracticeWorld, place: CoreRatingPlace, userid: number, rating: number | null): void {
  const list = listOf(world);
  const key = keyOf(place);
  const known = list.findIndex((other) => other.key === key && other.userid === userid);
  if (known >= 0) {
    list.splice(known, 1);
  }
  // A changed rating goes to the end of the list, not to its old position: if A rates, then B,
  // then A again, the order is B, A. The newest-first answer of `core_rating_get_ratings` rests on
  // this.
  if (rating !== null) {
    list.push({ key, userid, rating, timemodified: world.time });
  }
}

function listOf(world: PracticeWorld): PracticeRating[] {
  const list = ratings.get(world) ?? [];
  // Stores the list on first use, so that what a caller pushes into it is kept. Callers get the
  // list itself, not a copy.
  ratings.set(world, list);

  return list;
}

function keyOf({ contextlevel, instanceid, component, area, itemid }: CoreRatingPlace): string {
  return [contextlevel, instanceid, component, area, itemid].join(' ');
}

function ratingsOf(place: CoreRatingPlace, { world }: PracticeContext): PracticeRating[] {
  const key = keyOf(place);

  // `filter` makes a new array, so a caller may reverse the result without turning the stored list
  // round.
  return listOf(world).filter((rating) => rating.key === key);
}

function enter(place: CoreRatingPlace, context: PracticeContext): PracticeRatingRules {
  const owner = owners.get(`${place.component} ${place.area}`);
  if (!owner) {
    throw new PracticeError('noratings', "This can't be rated.");
  }
  const rules = owner(place, context);

  // Narrows what the owner allows: even with `rate` true, nobody may rate an item that isn't
  // assessed or that they have written. Callers can therefore rely on `rate` alone.
  return { ...rules, rate: rules.rate && !!rules.assessed && rules.author !== context.user.id };
}

function scaleOf(id: number): CoreRatingScaleRecord {
  // Words count from 1, numbers from 0. Scale -2 gives "Needs work" as 1 up to "Excellent" as 3,
  // while scale 100 has no words and gives the 101 values from 0 to 100.
  const items = SCALES[id]?.map((name, index) => ({ value: index + 1, name }));

  return { id, items: items ?? Array.from({ length: id + 1 }, (_, value) => ({ value, name: String(value) })) };
}

function itemRecord(
  place: CoreRatingPlace,
  { assessed, scale, rate, viewAggregate }: PracticeRatingRules,
  context: PracticeContext,
): CoreRatingItemRecord {
  // The user's own rating is told in any case; the aggregate and the count are blanked to an empty
  // text and 0 for those who may not see them.
  const given = ratingsOf(place, context);
  const values = given.map(({ rating }) => rating);

  return {
    id: place.itemid,
    canrate: rate,
    rating: given.find(({ userid }) => userid === context.user.id)?.rating ?? null,
    canviewaggregate: viewAggregate,
    aggregatestr: viewAggregate && values.length ? sumUp(values, assessed, scale) : '',
    count: viewAggregate ? values.length : 0,
  };
}

/**
 * Needs at least one value, which `itemRecord` makes sure of: an average of none would divide by
 * zero.
 */
function sumUp(values: number[], assessed: number, scale: number): string {
  const sum = values.reduce((total, value) => total + value, 0);
  const method = AGGREGATES[assessed];
  if (method === 'count' || method === 'sum') {
    return String(method === 'sum' ? sum : values.length);
  }
  const value = { average: sum / values.length, maximum: Math.max(...values), minimum: Math.min(...values) }[method!];

  // On a scale of words the result is rounded to the nearest word: 2 and 3 on scale -2 average
  // 2.5, which rounds to 3, "Excellent". Otherwise it keeps one decimal: 70, 75 and 75 give
  // "73.3".
  return SCALES[scale]?.[Math.round(value) - 1] ?? String(Math.round(value * 10) / 10);
}

export default definePractice({
  current: {
    core_rating_rate_item: (place, context) => {
      const rules = enter(place, context);

      // Who can't rate anew learns that instead.
      return rules.rate ? { rating: itemRecord(place, rules, context).rating } : {};
    },
  },

  functions: {
    core_rating_get_ratings: (place, context) => {
      const { viewAll, scale } = enter(place, context);
      if (!viewAll) {
        throw new PracticeError('nopermissions', 'You may not see who has rated this.');
      }
      const { items } = scaleOf(scale);

      return {
        ratings: ratingsOf(place, context)
          .reverse()
          .map(({ userid, rating, timemodified }) => {
            const { fullname, profileimageurl } = summaryOf(context.world.getUser(userid)!, context);

            return {
              userid,
              userfullname: fullname,
              userpictureurl: profileimageurl,
              rating: items.find(({ value }) => value === rating)?.name ?? String(rating),
              timemodified,
            };
          }),
      };
    },

    core_rating_rate_item: ({ rating, ...place }, context) => {
      const rules = enter(place, context);
      if (!rules.rate) {
        throw new PracticeError('nopermissions', 'You may not rate this.');
      }
      // Null takes a rating back and is no value of a scale, so it skips this check.
      if (rating !== null && !scaleOf(rules.scale).items.some(({ value }) => value === rating)) {
        throw new PracticeError('invalidnum', 'The scale has no such rating.');
      }
      addRating(context.world, place, context.user.id, rating);
      rules.rated?.();

      // Built after the rating has been stored, so the answer already counts it.
      return { item: itemRecord(place, rules, context) };
    },
  },
});

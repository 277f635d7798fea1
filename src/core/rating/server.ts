/** What is rated. Ids that a template gives may be texts. */
export interface CoreRatingPlace {
  /** Level and instance of what holds the item: "module" with the id of a course module. */
  contextlevel: string;
  instanceid: number;
  /** The two names by which the site calls the kind of item: "mod_forum" and "post". */
  component: string;
  area: string;
  itemid: number;
}

/** How one item is rated. */
export interface CoreRatingItemRecord {
  id: number;
  canrate: boolean;
  /** The user's own rating; null or missing for none. */
  rating?: number | null;
  canviewaggregate: boolean;
  /** All ratings in one, as the site writes it. */
  aggregatestr?: string;
  /** How many there are. */
  count: number;
}

export interface CoreRatingScaleRecord {
  /** The `scale` of the activities that use it. */
  id: number;
  items: { value: number; name: string }[];
}

/** How the items of a screen are rated. It comes as `ratinginfo` with the items. */
export interface CoreRatingInfoRecord extends Pick<CoreRatingPlace, 'component' | 'area'> {
  /** The user may see who has given what. */
  canviewall: boolean;
  scales: CoreRatingScaleRecord[];
  items: CoreRatingItemRecord[];
}

/** What one user has given. */
export interface CoreRatingRecord {
  userid: number;
  userfullname: string;
  userpictureurl?: string;
  /** As it is shown. */
  rating: string;
  /** In seconds. */
  timemodified?: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The newest first. */
    core_rating_get_ratings: { params: CoreRatingPlace; answer: { ratings: CoreRatingRecord[] } };
    /** A user has one rating of an item: a newer one takes its place, and null takes it back. */
    core_rating_rate_item: {
      params: CoreRatingPlace & { rating: number | null };
      answer: { item: CoreRatingItemRecord };
    };
  }
}

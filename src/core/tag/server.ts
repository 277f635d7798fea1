/** A tag, as the things that carry it name it. */
export interface CoreTagRecord {
  id: number;
  /** In small letters: what tells it from the other tags of its collection. */
  name: string;
  /** As it was written. */
  rawname: string;
  collectionid?: number;
  /** The context of what carries the tag. */
  contextid?: number;
}

export interface CoreTagCollectionRecord {
  id: number;
  name: string;
}

/** A tag with its weight among the others. */
export interface CoreTagCloudTagRecord {
  name: string;
  /** From 0 to 20. */
  size: number;
  /** Address of the tag's page on the site. */
  viewurl: string;
}

export interface CoreTagCloudRecord {
  tags: CoreTagCloudTagRecord[];
  /** How many there are, with those that are not in the list. */
  totalcount: number;
}

/** Which tag, and where to look for what carries it. A tag is named by its id, or by its name and collection. */
export interface CoreTagIndexQuery {
  tagid: number;
  tagname: string;
  /** 0: all. */
  collectionid: number;
  /** 0: all. */
  areaid: number;
  /** From where the user has come. */
  fromcontextid: number;
  /** 0: the whole site. */
  contextid: number;
  /** Looks below the context too. */
  recursive: boolean;
}

/** Things of one kind that carry a tag. */
export interface CoreTagIndexAreaRecord {
  id: number;
  component: string;
  itemtype: string;
  /** Some of them. What they look like is up to the feature that they belong to. */
  items: object[];
  total: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    core_tag_get_collections: { params: Record<string, never>; answer: { collections: CoreTagCollectionRecord[] } };
    /** Tags whose names hold a text, the most used ones of them, in the order of the alphabet. */
    core_tag_get_cloud: {
      params: { collectionid: number; search: string; limit: number; standardonly: boolean };
      answer: CoreTagCloudRecord;
    };
    /** Kinds without anything that the user may see are left out. */
    core_tag_get_index_per_area: {
      params: CoreTagIndexQuery & { page: number; perpage: number };
      answer: { areas: CoreTagIndexAreaRecord[] };
    };
  }
}

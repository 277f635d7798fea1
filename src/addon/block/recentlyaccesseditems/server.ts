export interface AddonBlockRecentlyAccessedItemRecord {
  id: number;
  name: string;
  cmid: number;
  courseid: number;
  coursename: string;
  modname: string;
  /** The activity's page on the site. */
  viewurl: string;
  /** In seconds. */
  timeaccess: number;

  /** Added here: the picture of the activity's type. */
  iconUrl?: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The activities that the user opened last, the latest first. */
    core_course_get_recent_items: {
      params: Record<string, never>;
      answer: { items: AddonBlockRecentlyAccessedItemRecord[] };
    };
  }
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** What the site's front page lists below its own section, in order, and where the site's news are. */
    core_sitehome_get_items: {
      params: Record<string, never>;
      answer: {
        /** "all-course-list", "categories", "course-search", "enrolled-course-list" or "news". */
        items: string[];
        /** Id of the forum that holds the site's news. */
        newsforumid?: number;
      };
    };
  }
}

export interface CoreSiteHomeItemsRecord {
  items: string[];
  newsforumid?: number;
}

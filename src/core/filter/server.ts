export interface CoreFilterActiveRecord {
  /** Names of the filters of the course's own texts. */
  filters: string[];
  /** Activities with filters of their own. */
  modules: { cmid: number; filters: string[] }[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** Which text filters are on in a course; the course of the site home stands for everything outside of courses. */
    core_filter_get_active_filters: { params: { courseid: number }; answer: CoreFilterActiveRecord };
  }
}

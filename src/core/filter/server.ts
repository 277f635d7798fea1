/** Names of filters that are on in a place. */
export interface CoreFilterContextRecord {
  contextlevel: 'coursecat' | 'course' | 'module';
  instanceid: number;
  filters: string[];
}

export interface CoreFilterActiveRecord {
  /** Those of the site, wherever nothing else is said. */
  filters: string[];
  /** Places that the user can see and where other filters are on. */
  contexts: CoreFilterContextRecord[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    core_filter_get_active_filters: { params: Record<string, never>; answer: CoreFilterActiveRecord };
  }
}

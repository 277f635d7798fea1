declare module '@classes/server' {
  interface ServerFunctions {
    mod_page_get_page: { params: { cmid: number }; answer: { page: AddonModPageRecord } };
  }
}

export interface AddonModPageRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  /** Markup, with the addresses of its files in full. */
  content: string;
  /** In seconds. */
  timemodified?: number;
  /** Whether the description stands above the text. */
  displaydescription?: boolean | number;
  displaytimemodified?: boolean | number;
}

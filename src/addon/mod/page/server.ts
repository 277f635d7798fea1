import type { CoreWSWarning } from '@classes/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_page_get_pages: {
      params: { courseids: number[] };
      answer: { pages: AddonModPageRecord[]; warnings?: CoreWSWarning[] };
    };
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

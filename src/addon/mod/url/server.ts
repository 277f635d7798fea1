declare module '@classes/server' {
  interface ServerFunctions {
    mod_url_get_url: { params: { cmid: number }; answer: { url: AddonModUrlRecord } };
  }
}

export interface AddonModUrlRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  externalurl: string;
  /** "frame": the page in a frame; "embed": what it is, such as a film; otherwise the user opens it. */
  display?: 'open' | 'frame' | 'embed';
  /** The type of what is there, for an address that doesn't show it. */
  mimetype?: string;
  /** The page refuses to be shown in frames of others. */
  refusesframes?: boolean;
  /** Whether the description stands above the address. */
  displaydescription?: boolean | number;
}

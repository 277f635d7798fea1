declare module '@classes/server' {
  interface ServerFunctions {
    mod_imscp_get_package: { params: { cmid: number }; answer: { package: AddonModImscpRecord } };
  }
}

/** The files themselves are the contents of the course module. */
export interface AddonModImscpRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  /** In reading order. */
  items: AddonModImscpTocItem[];
}

export interface AddonModImscpTocItem {
  /** The item's page, as a link in the package's folder would name it. Empty for a heading above other items. */
  href: string;
  /** Plain text. */
  title: string;
  /** How deep it stands below other items, from 0. */
  level: number;
}

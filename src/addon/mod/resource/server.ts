declare module '@classes/server' {
  interface ServerFunctions {
    mod_resource_get_resource: { params: { cmid: number }; answer: { resource: AddonModResourceRecord } };
  }
}

/** The files themselves are the contents of the course module; the one with the highest `sortorder` is the main one. */
export interface AddonModResourceRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  /** "open": with the system's own program, also what the application could show, unless it is a page of several files. */
  display?: 'auto' | 'open';
  /** Whether the description stands above the file. */
  displaydescription?: boolean | number;
}

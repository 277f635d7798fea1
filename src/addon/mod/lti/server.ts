declare module '@classes/server' {
  interface ServerFunctions {
    mod_lti_get_tool: { params: { cmid: number }; answer: { tool: AddonModLtiRecord } };
    /** Makes an address that opens the tool for the user, once and within a minute. */
    mod_lti_launch: { params: { cmid: number }; answer: { url: string } };
  }
}

export interface AddonModLtiRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  /** Whether the description stands above the button that opens the tool. */
  showdescriptionlaunch?: boolean | number;
}

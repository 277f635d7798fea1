declare module '@classes/server' {
  interface ServerFunctions {
    /** What the site adds to this application for the user. */
    tool_mobile_get_plugins: { params: Record<string, never>; answer: { plugins: CoreSitePluginsPluginRecord[] } };
    /** What a method of a plugin has to show. */
    tool_mobile_get_plugin_content: {
      params: { component: string; method: string; args: Record<string, unknown> };
      answer: CoreSitePluginsContentRecord;
    };
  }
}

/** One plugin, as the site lists it. */
export interface CoreSitePluginsPluginRecord {
  /** Its component on the server: "local_lab". */
  component: string;
  /** Tells the parts apart that one component has for this application. */
  addon: string;
  /** Changes with everything that the plugin has to say at the start. */
  version: string | number;
  /** JSON: handler schemas by the names of the handlers. */
  handlers: string;
  parsedHandlers?: Record<string, CoreSitePluginsHandlerSchema>;
  /** Texts by key, by language. Titles are such keys. */
  lang: Record<string, Record<string, string>>;
}

type Flag = boolean | number | string | null;

/** What a plugin adds at one place. */
export interface CoreSitePluginsHandlerSchema {
  /** What it extends, such as "CoreMainMenuDelegate". */
  delegate: string;
  /** The method that is asked once, at the start. */
  init?: string;
  /** The method that gives what is shown. */
  method?: string;
  displaydata?: { title?: string; icon?: string; class?: string; type?: string };
  priority?: number;
  /** The component that it serves, where that isn't the plugin's own. */
  tarnelcomponent?: string;
  styles?: { url?: string; version?: string | number };
  /** The methods and web services that are asked ahead, for the time without a connection, are its keys. */
  offlinefunctions?: Record<string, unknown>;
  /** Of a user's profile: see `CoreUserDelegate`. */
  type?: string;
  ismenuhandler?: Flag;
  isresource?: Flag;
  updatesnames?: string;
  restricttoenrolledcourses?: Flag;
  restricttocurrentuser?: Flag;
  canviewallsections?: Flag;
  displayenabledownload?: Flag;
  displaysectionselector?: Flag;
}

/** Where a handler is for some courses or people only. */
export interface CoreSitePluginsRestriction {
  courses?: number[];
  users?: number[];
}

/** What a method answers. */
export interface CoreSitePluginsContentRecord {
  /** The first is shown. */
  templates?: { id?: string; html: string }[];
  /** Runs with the template. */
  javascript?: string;
  /** Everything else that the template shows. */
  otherdata?: Record<string, any>;
  restrict?: CoreSitePluginsRestriction;
  /** Of the call at the start: the user has no use for the handler. */
  disabled?: boolean;
}

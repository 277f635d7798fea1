/**
 * The functions of a site's server, by name. Each feature adds the ones that it calls in a `server.ts` beside its
 * provider:
 *
 *     declare module '@classes/server' {
 *       interface ServerFunctions {
 *         mod_page_get_pages: { params: { courseids: number[] }; answer: { pages: PageRecord[] } };
 *       }
 *     }
 *
 * `CoreSite.read` and `CoreSite.call` know these functions only, and the practice site checks its answers against it. For
 * names that a site gives there are `readByName` and `callByName`.
 */
export interface ServerFunctions {
  core_site_get_info: { params: Record<string, never>; answer: CoreSiteInfoRecord & { filekey: string } };
  /** The answer of a call that the site has carried out. One that it doesn't know it will never carry out. */
  core_site_withdraw_call: { params: { callid: string }; answer: { answer?: unknown } };
  tool_mobile_get_config: { params: Record<string, never>; answer: CoreSiteConfigRecord };
  tool_mobile_get_public_config: { params: Record<string, never>; answer: CoreSitePublicConfigRecord };
  tool_mobile_create_autologin_key: { params: { privatetoken: string }; answer: { autologinurl: string; key: string } };
  core_auth_create_token: {
    params: { username: string; password: string; service: string };
    answer: { token: string; privatetoken: string };
  };
  /** Ends the token that calls, with everything that came with it or was opened with it. */
  core_auth_end_login: { params: { privatetoken: string }; answer: Record<string, never> };
  core_group_get_course_user_groups: {
    params: { courseid: number; userid: number };
    answer: { groups: CoreGroupRecord[]; warnings?: CoreWSWarning[] };
  };
  /** `groupmode`: 0 no groups, 1 separate groups, 2 visible groups. */
  core_group_get_activity_groupmode: {
    params: { cmid: number };
    answer: { groupmode: 0 | 1 | 2; warnings?: CoreWSWarning[] };
  };
  core_group_get_activity_allowed_groups: {
    params: { cmid: number; userid: number };
    answer: { groups: CoreGroupRecord[]; canaccessallgroups?: boolean; warnings?: CoreWSWarning[] };
  };
}

export type ServerFunctionName = keyof ServerFunctions;

export type ServerParams<N extends ServerFunctionName> = ServerFunctions[N]['params'];

export type ServerAnswer<N extends ServerFunctionName> = ServerFunctions[N]['answer'];

/** A note of the server beside an answer that is otherwise good. */
export interface CoreWSWarning {
  item?: string;
  itemid?: number;
  warningcode?: string;
  message: string;
}

export interface CoreGroupRecord {
  id: number;
  name: string;
  courseid?: number;
}

/** What the server tells a signed-in account about the site and the user. */
export interface CoreSiteInfoRecord {
  siteurl: string;
  sitename: string;
  username: string;
  fullname: string;
  firstname?: string;
  lastname?: string;
  userid: number;
  userpictureurl: string;
  /** 0: the user starts on the site home. */
  userhomepage?: number;
  /** Of the private files, in bytes; 0 for none. */
  userquota?: number;
  /** The file areas that the user may see, "private" and "site"; both unless given. */
  fileareas?: string[];
  lang?: string;
  /** Course id of the site home. */
  siteid: number;
  /** Major and minor version with anything behind them, as in "3.9.2+". */
  release: string;
  version?: string;
  functions: { name: string }[];
  downloadfiles?: boolean | number;
  uploadfiles?: boolean | number;
  usermaxuploadfilesize?: number;
  advancedfeatures?: { name: string; value: boolean | number }[];
  /**
   * Opens the user's files in addresses that can carry no header. It opens nothing else. The device may have lost it, and
   * asks the site again.
   */
  filekey?: string;
  userissiteadmin?: boolean;
}

/** Named settings of the site, for signed-in users. */
export interface CoreSiteConfigRecord {
  /** Names of features that the site switches off in this application, separated by commas. */
  tool_mobile_disabledfeatures?: string;
  /** Entries that the site adds to the more page, one a line: "label|address|type|language|icon". */
  tool_mobile_custommenuitems?: string;
  tool_mobile_apppolicy?: string;
  sitepolicy?: string;
  [name: string]: any;
}

export interface CoreLoginIdentityProviderRecord {
  name: string;
  iconurl?: string;
  url: string;
}

/** What a site publishes about itself before anyone signs in. */
export interface CoreSitePublicConfigRecord {
  wwwroot?: string;
  sitename?: string;
  logourl?: string;
  compactlogourl?: string;
  authinstructions?: string;
  /** "email": users may register by e-mail. */
  registerauth?: string;
  /** How users sign in: 1 in the application, 2 in the system's browser, 3 in an embedded browser. */
  typeoflogin?: number;
  launchurl?: string;
  forgottenpasswordurl?: string;
  identityproviders?: CoreLoginIdentityProviderRecord[];
  tool_mobile_disabledfeatures?: string;
  /** The oldest version of this application that the site accepts. */
  tool_mobile_minimumversion?: string;
  /** The site is closed for maintenance. */
  maintenanceenabled?: boolean | number;
  maintenancemessage?: string;
  enablewebservices?: boolean | number;
  country?: string;
  lang?: string;
  [name: string]: any;
}

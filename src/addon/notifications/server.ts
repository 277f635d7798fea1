/** Something that the site has told the user. */
export interface AddonNotificationsNotificationRecord {
  id: number;
  /** 0 when the site itself speaks. */
  useridfrom: number;
  userfromfullname?: string;
  profileimageurlfrom?: string;
  /** Address of a picture of what it is about. */
  iconurl?: string;
  /** Plain text. */
  subject: string;
  /** Site text. */
  mobiletext: string;
  /** In seconds; `timeread` is 0 until the user has read it. */
  timecreated: number;
  timeread?: number;
  /** The feature that it comes from and what happened there, as in pushed notifications. */
  component: string;
  eventtype: string;
  /** Address of what it is about; `appurl` is the better one for the application. */
  contexturl?: string;
  courseid?: number;
  customdata?: { appurl?: string; [name: string]: unknown };
}

/** When a kind of notification is delivered: while the user is logged in, and while not. */
export type AddonNotificationsState = 'loggedin' | 'loggedoff';

export interface AddonNotificationsStateRecord {
  /** The end of the name of the preference. */
  name: string;
  checked: boolean;
  /** Set on the device while a change is being saved. */
  updating?: boolean;
}

/** How one output treats one kind of notification. */
export type AddonNotificationsKindProcessorRecord = Record<AddonNotificationsState, AddonNotificationsStateRecord> & {
  name: string;
  /** The site has decided, and the user can't. */
  locked: boolean;
};

export interface AddonNotificationsKindRecord {
  displayname: string;
  /** The beginning of the names of its preferences: "<preferencekey>_<name of the state>". */
  preferencekey: string;
  processors: AddonNotificationsKindProcessorRecord[];
}

export interface AddonNotificationsPreferencesRecord {
  enableall: boolean;
  /** The outputs of the site, such as mail. */
  processors: { name: string; displayname: string }[];
  components: { displayname: string; notifications: AddonNotificationsKindRecord[] }[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The user's own, the newest first. `total` counts them all, `unread` those that were not read yet. */
    core_notifications_get_notifications: {
      params: { from: number; count: number };
      answer: { notifications: AddonNotificationsNotificationRecord[]; total: number; unread: number };
    };
    /** Asked every minute. `newestid` is 0 without notifications. */
    core_notifications_get_unread_count: {
      params: Record<string, never>;
      answer: { count: number; newestid: number };
    };
    core_notifications_mark_read: { params: { notificationid: number }; answer: Record<string, never> };
    /** Those that have come after the one with the id `newestid` stay unread: the user hasn't seen them. */
    core_notifications_mark_all_read: { params: { newestid: number }; answer: Record<string, never> };
    /** They are changed with `core_user_update_preferences`: the names of the outputs, joined by commas, or "none". */
    core_notifications_get_preferences: {
      params: Record<string, never>;
      answer: AddonNotificationsPreferencesRecord;
    };
  }
}

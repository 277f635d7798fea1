import type { CoreUserProfileFieldRecord } from './providers/profile-field-delegate';

export interface CoreUserRoleRecord {
  roleid: number;
  /** Ready to be shown. */
  name: string;
  shortname?: string;
}

/** A user, as lists of other things name them. Whatever is about a user has these fields, with `userid` for `id`. */
export interface CoreUserSummaryRecord {
  id: number;
  fullname: string;
  /**
   * Address of the picture; empty without one. A course has an id and a full name, too: by this field the application
   * knows a user, and remembers the name for the time offline.
   */
  profileimageurl: string;
}

/** What a site shows of a user to whoever asks. */
export interface CoreUserRecord extends CoreUserSummaryRecord {
  email?: string;
  phone1?: string;
  phone2?: string;
  address?: string;
  city?: string;
  /** The server gives the code of two letters, the user service the name. */
  country?: string;
  /** Web page of the user. */
  url?: string;
  interests?: string;
  /** Site text. */
  description?: string;
  /** In the course that was asked for. */
  roles?: CoreUserRoleRecord[];
  customfields?: CoreUserProfileFieldRecord[];
}

/** One of the people in a course. */
export interface CoreUserParticipantRecord extends CoreUserSummaryRecord {
  /** When the user was last on the site and in the course, in seconds; 0 for never. */
  lastaccess?: number;
  lastcourseaccess?: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** `courseid` 0: outside any course. Without `user` there is no such user any more. */
    core_user_get_profile: { params: { userid: number; courseid: number }; answer: { user?: CoreUserRecord } };
    /** Says that a profile was looked at. Refused with "userdeleted" and "notenrolledprofile". */
    core_user_view_profile: { params: { userid: number; courseid: number }; answer: Record<string, never> };
    /** In the order of their names. `total` counts them all. */
    core_user_get_participants: {
      params: { courseid: number; from: number; count: number };
      answer: { users: CoreUserParticipantRecord[]; total: number };
    };
    /** The same for those whose full names hold a text, whatever its case. */
    core_user_search_participants: {
      params: { courseid: number; search: string; from: number; count: number };
      answer: { users: CoreUserParticipantRecord[]; total: number };
    };
    /** Takes the picture from the files of a draft area. */
    core_user_update_picture: { params: { userid: number; draftitemid: number }; answer: { profileimageurl: string } };
    /** `disablenotifications` switches all notifications of the user off or on. */
    core_user_update_preferences: {
      params: { preferences: { name: string; value: string }[]; disablenotifications?: boolean };
      answer: Record<string, never>;
    };
  }
}

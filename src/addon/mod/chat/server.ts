declare module '@classes/server' {
  interface ServerFunctions {
    mod_chat_get_chat: { params: { cmid: number }; answer: AddonModChatRecord };
    /** Begins a session of the user, or goes on with the one that is open. Others see that somebody has come. */
    mod_chat_login_user: { params: { chatid: number }; answer: { chatsid: string } };
    /**
     * What was written from this time on, in the order in which the site got it. It also says that the user is still
     * there. A session that has ended is refused (`invalidsession`).
     */
    mod_chat_get_latest_messages: {
      params: { chatsid: string; chatlasttime: number };
      answer: { messages: (AddonModChatMessage & { system: boolean })[]; chatnewlasttime?: number };
    };
    /** `message` is plain text. `beep` is the id of a user to call, without a message. */
    mod_chat_send_message: {
      params: { chatsid: string; message: string; beep?: number | string };
      answer: { messageid: number };
    };
    mod_chat_get_users: { params: { chatsid: string }; answer: { users: AddonModChatUserRecord[] } };
    /** The newest first. `showall` also gives those in which nobody has answered. */
    mod_chat_get_sessions: {
      params: { chatid: number; groupid: number; showall: boolean };
      answer: { sessions: AddonModChatSession[] };
    };
    mod_chat_get_session_messages: {
      params: { chatid: number; groupid: number; sessionstart: number; sessionend: number };
      answer: { messages: (AddonModChatMessage & { issystem: boolean })[] };
    };
  }
}

export interface AddonModChatRecord {
  id: number;
  name: string;
  /** When people are expected, in seconds; 0 for no such time. */
  nextsession: number;
  /** The user may read past sessions. */
  canviewsessions: boolean;
}

export interface AddonModChatMessage {
  /** Later messages have higher ones. */
  id: number;
  userid: number;
  /** Markup; "enter" or "exit" of a message of the system, when somebody has come or gone. */
  message: string;
  /** "all", the id of whoever is called, or nothing. */
  beep?: string;
  /** In seconds. */
  timestamp: number;
}

export interface AddonModChatUserRecord {
  id: number;
  fullname: string;
  profileimageurl?: string;
}

export interface AddonModChatSession {
  /** In seconds. */
  sessionstart: number;
  sessionend: number;
  users: { userid: number; userfullname: string; messagecount: number }[];
}

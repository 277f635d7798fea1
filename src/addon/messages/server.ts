import type { CoreUserSummaryRecord } from '@core/user/server';

/** A user, and how the current user stands to them. */
export interface AddonMessagesConversationMemberRecord extends CoreUserSummaryRecord {
  showonlinestatus: boolean;
  isonline: boolean;
  /** The current user has blocked them. */
  isblocked: boolean;
  iscontact: boolean;
  /** The current user may write to them now. */
  canmessage: boolean;
  /** They take messages only from their contacts. */
  requirescontact: boolean;
  /** The current user has asked them to be a contact, and waits for the answer. */
  contactrequestsent: boolean;
  /** They have asked the current user, who hasn't answered yet. */
  contactrequestreceived: boolean;
}

/** A user who was found by name. */
export interface AddonMessagesFoundUserRecord extends AddonMessagesConversationMemberRecord {
  /** The conversation with them, where there is one. */
  conversationid?: number;
}

export interface AddonMessagesMessageRecord {
  id: number;
  useridfrom: number;
  /** Site text. */
  text: string;
  /** In seconds. */
  timecreated: number;
  /** The id under which its author's application sent it. Others don't get it. */
  clientid?: string;
}

export interface AddonMessagesConversationRecord {
  id: number;
  /** `AddonMessagesProvider.MESSAGE_CONVERSATION_TYPE_…` */
  type: number;
  /** Site text. That of an individual conversation is the other user's name. */
  name: string;
  subname: string;
  imageurl: string;
  membercount: number;
  isfavourite: boolean;
  ismuted: boolean;
  isblocked: boolean;
  unreadcount: number;
  /** Site text; empty as long as nobody has written. */
  lastmessage: string;
  /** In seconds; 0 as long as nobody has written. */
  lastmessagedate: number;
  sentfromcurrentuser: boolean;
  /** The author of the last message. */
  members: AddonMessagesConversationMemberRecord[];
  /** The other member of an individual conversation: the user in the one with oneself. Only groups have none. */
  otherUser?: AddonMessagesConversationMemberRecord;
  showonlinestatus: boolean;
}

/** Some messages of a conversation, the oldest first. */
export interface AddonMessagesMessagesRecord {
  messages: AddonMessagesMessageRecord[];
  /** Who wrote them, and the other user of an individual conversation. */
  members: AddonMessagesConversationMemberRecord[];
  /** There are older ones. */
  canloadmore: boolean;
  /** The oldest message of others that the user hasn't read; 0 for none. */
  unreadfrom: number;
}

/** A message that was found by its text. */
export interface AddonMessagesMessageSearchResultRecord {
  /** Id of the message. */
  id: number;
  /** Whom the entry shows: the other user, in a group the author. */
  userid: number;
  fullname: string;
  profileimageurl?: string;
  isblocked: boolean;
  conversationid: number;
  lastmessage: string;
  lastmessagedate: number;
  sentfromcurrentuser: boolean;
}

/** Whether a kind of notification reaches the user on one way, while they use the site and while they don't. */
export interface AddonMessagesProcessorRecord {
  /** Such as "email". */
  name: string;
  displayname: string;
  /** The site decides. */
  locked: boolean;
  lockedmessage: string;
  loggedin: { checked: boolean };
  loggedoff: { checked: boolean };
}

export interface AddonMessagesNotificationPreferenceRecord {
  displayname: string;
  /** The preferences of the user that hold it are this with "_loggedin" and "_loggedoff": names of processors. */
  preferencekey: string;
  processors: AddonMessagesProcessorRecord[];
}

export interface AddonMessagesPreferencesRecord {
  /** `AddonMessagesProvider.MESSAGE_PRIVACY_…`; on sites before version 3.6 whether only contacts may write. */
  blocknoncontacts: number | boolean;
  disableall: boolean;
  components: { displayname: string; notifications: AddonMessagesNotificationPreferenceRecord[] }[];
}

/** What the user and one other have written to each other, on a site without conversations. */
export interface AddonMessagesDiscussionRecord {
  fullname: string;
  profileimageurl?: string;
  showonlinestatus: boolean;
  isonline: boolean;
  unread: boolean;
  /** The last one; `user` is the other user, `message` site text, and `timecreated` in milliseconds. */
  message: { user: number; message: string; timecreated: number };
}

/** A conversation is favourite, else one of a group, else individual: it stands in one section. */
export type AddonMessagesSection = 'favourites' | 'group' | 'individual';

export interface AddonMessagesCountsRecord {
  /** How many conversations there are, and how many of them have messages that the user hasn't read. */
  sections: Record<AddonMessagesSection, { count: number; unread: number }>;
  /** Id of the newest message in any of them. */
  newest: number;
  /** Contact requests that wait for the user's answer. */
  requests: number;
}

/** A conversation by its id, or the one with a user. */
export type AddonMessagesPlace = { conversationid: number } | { userid: number };

interface Part {
  from: number;
  count: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** What lists and badges show, and by what an application notices that there is something new. */
    core_message_get_counts: { params: Record<string, never>; answer: AddonMessagesCountsRecord };
    /** The one with the newest message comes first. */
    core_message_get_conversations: {
      params: Part & { section: AddonMessagesSection };
      answer: { conversations: AddonMessagesConversationRecord[]; canloadmore: boolean };
    };
    /** Without `conversation` the two users have none yet. Refused with "nosuchconversation" to those who aren't in it. */
    core_message_get_conversation: {
      params: AddonMessagesPlace;
      answer: { conversation?: AddonMessagesConversationRecord };
    };
    core_message_get_members: {
      params: Part & { conversationid: number };
      answer: { members: AddonMessagesConversationMemberRecord[]; canloadmore: boolean };
    };
    /** The newest messages that are older than the message `before`; 0: the newest of all. */
    core_message_get_messages: {
      params: AddonMessagesPlace & { before: number; count: number };
      answer: AddonMessagesMessagesRecord;
    };
    /**
     * `text` is plain, as it was typed. The first message to a user begins a conversation. Refused with "cannotmessage"
     * when the other user takes no messages from the writer. `clientid` comes back with the message, so that the
     * application knows it again when the answer was lost.
     */
    core_message_send_message: {
      params: AddonMessagesPlace & { text: string; clientid: string };
      answer: { message: AddonMessagesMessageRecord; conversationid: number };
    };
    /** For the current user alone. */
    core_message_delete_message: { params: { messageid: number }; answer: Record<string, never> };
    core_message_delete_conversation: { params: { conversationid: number }; answer: Record<string, never> };
    /** The user has read everything up to this message. */
    core_message_mark_read: {
      params: AddonMessagesPlace & { messageid: number };
      answer: Record<string, never>;
    };
    core_message_set_favourite: {
      params: { conversationid: number; favourite: boolean };
      answer: Record<string, never>;
    };
    core_message_set_muted: { params: { conversationid: number; muted: boolean }; answer: Record<string, never> };

    core_message_get_user: { params: { userid: number }; answer: { user: AddonMessagesConversationMemberRecord } };
    core_message_set_blocked: { params: { userid: number; blocked: boolean }; answer: Record<string, never> };
    /** When both have asked, they are contacts. */
    core_message_request_contact: { params: { userid: number }; answer: Record<string, never> };
    core_message_answer_contact_request: {
      params: { userid: number; accept: boolean };
      answer: Record<string, never>;
    };
    core_message_remove_contact: { params: { userid: number }; answer: Record<string, never> };
    core_message_get_contacts: {
      params: Part;
      answer: { users: AddonMessagesConversationMemberRecord[]; canloadmore: boolean };
    };
    core_message_get_contact_requests: {
      params: Part;
      answer: { users: AddonMessagesConversationMemberRecord[]; canloadmore: boolean };
    };
    /** For sites without conversations. The one with the newest message comes first. */
    core_message_get_discussions: {
      params: Record<string, never>;
      answer: { discussions: AddonMessagesDiscussionRecord[] };
    };
    /** The same for the people in them. Deleted users have no `profileimageurl`, not even an empty one. */
    core_message_get_contact_lists: {
      params: Record<string, never>;
      answer: Record<'contacts' | 'strangers', AddonMessagesConversationMemberRecord[]>;
    };
    core_message_get_preferences: {
      params: Record<string, never>;
      answer: { preferences: AddonMessagesPreferencesRecord };
    };
    /** Among the contacts, or among everybody else whom the user may find. */
    core_message_search_users: {
      params: Part & { search: string; contacts: boolean };
      answer: { users: AddonMessagesFoundUserRecord[]; canloadmore: boolean };
    };
    /** The newest first. */
    core_message_search_messages: {
      params: Part & { search: string };
      answer: { messages: AddonMessagesMessageSearchResultRecord[]; canloadmore: boolean };
    };
  }
}

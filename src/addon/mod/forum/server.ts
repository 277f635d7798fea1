import type { CoreSiteFile } from '@classes/attachment';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import type { CoreTagRecord } from '@core/tag/server';

/** A forum, and what the user may do in it. */
export interface AddonModForumRecord {
  id: number;
  cmid: number;
  course: number;
  name: string;
  /** Site text. */
  intro: string;
  /** "single": the forum is one discussion. */
  type: string;
  /** 0: posts carry no files. */
  maxattachments: number;
  /** Of one file, in bytes. */
  maxbytes: number;
  /** How ratings are summed up, and their scale; 0: posts aren't rated. */
  assessed: number;
  scale: number;
  /** In seconds; 0 for none. */
  duedate: number;
  cutoffdate: number;
  /** Which posts the user has read is remembered. */
  istracked: boolean;
}

export interface AddonModForumAccessInfoRecord {
  canstartdiscussion: boolean;
  canpindiscussions: boolean;
  canpostprivatereply: boolean;
  cancanposttomygroups: boolean;
}

/** A post. */
export interface AddonModForumPostRecord {
  /** Missing for a reply that the site doesn't have yet. */
  id?: number;
  /** The post that it answers; 0 for the first one of a discussion. */
  parent: number;
  /** Site texts. */
  subject: string;
  message: string;
  userid: number;
  userfullname: string;
  userpictureurl?: string;
  groupname?: string;
  /** In seconds. */
  created?: number;
  modified?: number;
  postread?: boolean;
  pinned?: boolean;
  starred?: boolean;
  isprivatereply?: boolean;
  canreply?: boolean;
  canedit?: boolean;
  candelete?: boolean;
  wordcount?: number;
  /** Its address on the site. */
  url?: string;
  attachments?: CoreSiteFile[];
  tags?: CoreTagRecord[];
  /** The message as its author has written it, for those who may edit it, where the site's filters have changed it. */
  written?: string;
  /** Set by the screen: its replies. */
  children?: AddonModForumPostRecord[];
}

/** A post that the site has: only the site knows what the user may do with it, and whether they have read it. */
export interface AddonModForumSitePost extends AddonModForumPostRecord {
  id: number;
  postread: boolean;
  canreply: boolean;
  canedit: boolean;
  candelete: boolean;
}

/** A discussion, together with its first post. */
export interface AddonModForumDiscussionRecord extends AddonModForumSitePost {
  /** Id of the discussion. */
  discussion: number;
  forum: number;
  /** -1: for all participants; 0 in forums without groups. */
  groupid: number;
  created: number;
  /** When the last post was written, in seconds. */
  timemodified: number;
  /** Another one after each change of a post. */
  revision: number;
  numreplies: number;
  numunread: number;
  pinned: boolean;
  starred: boolean;
  locked: boolean;
  canlock: boolean;
  canfavourite: boolean;
}

export interface AddonModForumPostsRecord {
  courseid: number;
  cmid: number;
  discussion: AddonModForumDiscussionRecord;
  /** All other posts that the user may read, the oldest first. */
  posts: AddonModForumSitePost[];
  /** Missing where posts aren't rated. */
  ratinginfo?: CoreRatingInfoRecord;
}

/** What the user writes. `itemid` is the area with the files. */
export interface AddonModForumPostContent {
  /** Markup: what was typed has to be escaped. */
  subject: string;
  message: string;
  itemid: number;
}

/** What can be changed of a discussion without a new post. `starred` is the user's own. */
export type AddonModForumDiscussionState = Partial<
  Pick<AddonModForumDiscussionRecord, 'locked' | 'pinned' | 'starred'>
>;

declare module '@classes/server' {
  interface ServerFunctions {
    mod_forum_get_forum: {
      params: { cmid: number };
      answer: { forum: AddonModForumRecord; access: AddonModForumAccessInfoRecord };
    };
    /** Pinned discussions come first, whatever the order (`AddonModForumProvider.getAvailableSortOrders`). */
    mod_forum_get_discussions: {
      params: { forumid: number; sortorder: number; from: number; count: number };
      answer: { discussions: AddonModForumDiscussionRecord[]; canloadmore: boolean };
    };
    /** Whole discussions, at most 20 at once. Those that are gone are left out. */
    mod_forum_get_posts: {
      params: { discussionids: number[] };
      answer: { discussions: AddonModForumPostsRecord[] };
    };
    mod_forum_get_discussion: { params: { discussionid: number }; answer: AddonModForumPostsRecord };
    /** The user has read a discussion up to a post. Ids grow with time. */
    mod_forum_view_discussion: { params: { discussionid: number; lastpostid: number }; answer: null };
    mod_forum_set_discussion_state: {
      params: AddonModForumDiscussionState & { discussionid: number };
      answer: AddonModForumDiscussionRecord;
    };
    /** Whether the user may start a discussion for a group, or for all participants (-1). */
    mod_forum_can_add_discussion: {
      params: { forumid: number; groupid: number };
      answer: { status: boolean; canpindiscussions: boolean; cancreateattachment: boolean };
    };
    /**
     * Starts one discussion for each group; 0 stands for a forum without groups, -1 for all participants. With the
     * `discussionids` of an earlier answer it brings those discussions to the new state instead, and deletes the ones
     * whose groups are no longer named.
     */
    mod_forum_save_discussions: {
      params: AddonModForumPostContent & {
        forumid: number;
        groupids: number[];
        subscribe: boolean;
        pinned: boolean;
        discussionids?: number[];
      };
      answer: { discussionids: number[] };
    };
    mod_forum_add_post: {
      params: AddonModForumPostContent & { parent: number; isprivatereply: boolean };
      answer: AddonModForumSitePost;
    };
    mod_forum_update_post: {
      params: AddonModForumPostContent & { postid: number };
      answer: AddonModForumSitePost;
    };
    /** With the first post the whole discussion goes. */
    mod_forum_delete_post: { params: { postid: number }; answer: null };
  }
}

/** One list of comments: on an entry, a submission, a post. Ids that a template gives may be texts. */
export interface CoreCommentsArea {
  /** Level and instance of what holds the item: "module" with the id of a course module, "user" with that of a user. */
  contextlevel: string;
  instanceid: number;
  component: string;
  itemid: number;
  area: string;
}

export interface CoreCommentsCommentRecord {
  id: number;
  /** Site text. */
  content: string;
  userid: number;
  fullname: string;
  profileimageurl?: string;
  /** In seconds. */
  timecreated: number;
  /** The current user may delete it. */
  delete: boolean;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The newest first. `canpost` says whether the user may write one. */
    core_comment_get_comments: {
      params: CoreCommentsArea & { from: number; count: number };
      answer: { comments: CoreCommentsCommentRecord[]; total: number; canpost: boolean };
    };
    core_comment_count_comments: { params: CoreCommentsArea; answer: { total: number } };
    /** `content` is plain text, as it was typed. */
    core_comment_add_comment: {
      params: CoreCommentsArea & { content: string };
      answer: { comment: CoreCommentsCommentRecord };
    };
    core_comment_update_comment: {
      params: { commentid: number; content: string };
      answer: { comment: CoreCommentsCommentRecord };
    };
    /** Does nothing when it is gone already. */
    core_comment_delete_comment: { params: { commentid: number }; answer: Record<string, never> };
  }
}

import type { CoreSiteFile } from '@classes/attachment';
import type { CoreTagRecord } from '@core/tag/server';

/** Which entries are wanted; all of the site without any of them. */
export interface AddonBlogFilter {
  userid?: number;
  courseid?: number;
  /** Course module. */
  cmid?: number;
  entryid?: number;
  groupid?: number;
  tagid?: number;
}

export interface AddonBlogServerEntry {
  id: number;
  /** The author. */
  userid: number;
  /** Missing for an entry that belongs to no course. */
  courseid?: number;
  /** Site texts. */
  subject: string;
  summary: string;
  /** Who may read it: only the author, everybody on the site, or everybody. */
  publishstate: 'draft' | 'site' | 'public';
  /** In seconds. */
  created: number;
  lastmodified: number;
  /** Address of the page that the entry was taken from; empty for one that was written here. */
  uniquehash: string;
  attachmentfiles?: CoreSiteFile[];
  tags?: CoreTagRecord[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The newest first. */
    core_blog_get_entries: {
      params: AddonBlogFilter & { from: number; count: number };
      answer: { entries: AddonBlogServerEntry[]; total: number };
    };
  }
}

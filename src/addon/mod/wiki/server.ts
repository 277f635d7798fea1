import type { CoreTagRecord } from '@core/tag/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_wiki_get_wiki: { params: { cmid: number }; answer: AddonModWikiRecord };
    mod_wiki_get_pages: { params: AddonModWikiPlace; answer: { pages: AddonModWikiSitePage[] } };
    mod_wiki_get_page_contents: { params: { pageid: number }; answer: { page: AddonModWikiPageContents } };
    /** At most 50 at once, for downloads. */
    mod_wiki_get_pages_contents: { params: { pageids: number[] }; answer: { pages: AddonModWikiPageContents[] } };
    /**
     * The page's source, or that of one section, which belongs to the user for some minutes then. With `lockonly` the
     * user goes on writing, and needs no `content`; an empty page may have none either. Refused while it belongs to
     * somebody else (`locked`).
     */
    mod_wiki_get_page_for_editing: {
      params: { pageid: number; section?: string; lockonly?: boolean };
      answer: { title: string; content?: string; version: number };
    };
    /** A title stands in a subwiki once: refused (`titletaken`) with what is wrong at the field `title`. */
    mod_wiki_new_page: {
      params: AddonModWikiPlace & { title: string; content: string };
      answer: { page: AddonModWikiPageContents };
    };
    /** `content` is the source of the section, or of the whole page. */
    mod_wiki_edit_page: {
      params: { pageid: number; section?: string; content: string };
      answer: { page: AddonModWikiPageContents };
    };
  }
}

/** Names a subwiki, also one that has no page yet. */
export interface AddonModWikiPlace {
  wikiid: number;
  /** 0 where it belongs to no group, or to no single user. */
  groupid: number;
  userid: number;
}

export interface AddonModWikiRecord {
  id: number;
  name: string;
  /** Of the first page of each subwiki. */
  firstpagetitle: string;
  /** Those that the user may read. The user's own, or the first that may be written in, comes first. */
  subwikis: AddonModWikiSubwikiInfo[];
}

export interface AddonModWikiSubwikiInfo extends Omit<AddonModWikiPlace, 'wikiid'> {
  /** Below 0 while it has no page. */
  id: number;
  /** Of the group and of the user, where there are any. */
  groupname?: string;
  userfullname?: string;
  canedit: boolean;
}

export interface AddonModWikiPageRecord {
  /** Missing for a page that the site doesn't have yet. */
  id?: number;
  /** Markup. */
  title: string;
  firstpage?: boolean;
}

export interface AddonModWikiSitePage extends AddonModWikiPageRecord {
  id: number;
  firstpage: boolean;
  version: number;
}

export interface AddonModWikiPageContents extends AddonModWikiSitePage, AddonModWikiPlace {
  /** Markup. Links behind the headings lead to the editor of the section. */
  content: string;
  caneditpage: boolean;
  /** Name of whoever is writing in it now. */
  lockedby?: string;
  tags?: CoreTagRecord[];
}

import type { CoreSiteFile } from '@classes/attachment';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import type { CoreTagRecord } from '@core/tag/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_glossary_get_glossary: { params: { cmid: number }; answer: AddonModGlossaryAnswer };
    /**
     * Entries in the order of a mode, from the place `from` on. Texts count as they are shown in the language `lang`.
     * "all" gives whole entries in any order, for downloads, and how they are rated.
     */
    mod_glossary_get_entries: {
      params: {
        glossaryid: number;
        mode: AddonModGlossaryMode | 'all';
        query: string;
        lang: string;
        from: number;
        count: number;
      };
      answer: AddonModGlossaryEntriesAnswer;
    };
    mod_glossary_get_entry: {
      params: { entryid: number };
      answer: {
        entry: AddonModGlossaryEntryRecord;
        glossary: AddonModGlossaryRecord;
        ratinginfo?: CoreRatingInfoRecord;
      };
    };
    /** A concept that is there already is refused (`concepttaken`) where the glossary wants each of them once. */
    mod_glossary_add_entry: {
      params: {
        glossaryid: number;
        concept: string;
        definition: string;
        itemid: number;
        options: AddonModGlossaryEntryOptions;
      };
      answer: { entryid: number };
    };
  }
}

/** In what order entries are listed. "search" takes those that hold the query. */
export type AddonModGlossaryMode = 'author' | 'category' | 'letter' | 'newest' | 'search' | 'updated';

export interface AddonModGlossaryEntriesAnswer {
  entries: AddonModGlossaryListedEntry[];
  total: number;
  ratinginfo?: CoreRatingInfoRecord;
}

export interface AddonModGlossaryAnswer {
  glossary: AddonModGlossaryRecord;
  categories: AddonModGlossaryCategoryRecord[];
  canaddentry: boolean;
}

export interface AddonModGlossaryRecord {
  id: number;
  name: string;
  /** Both are the id of the course module. */
  cmid: number;
  coursemodule: number;
  courseid: number;
  allowcomments: boolean;
  assessed: number;
  scale: number;
  /** Its concepts become links in the texts of the course. */
  usedynalink: boolean;
  allowduplicatedentries: boolean;
}

export interface AddonModGlossaryCategoryRecord {
  id: number;
  name: string;
}

export interface AddonModGlossaryListedEntry {
  id: number;
  /** Markup. */
  concept: string;
  userid: number;
  userfullname: string;
  /** In seconds. */
  timecreated: number;
  timemodified: number;
  /** What stands above the entry in this mode: a letter, a category, an author. */
  heading?: string;
}

export interface AddonModGlossaryEntryRecord extends AddonModGlossaryListedEntry {
  definition: string;
  profileimageurl?: string;
  categoryids: number[];
  /** Other words for it. */
  aliases: string[];
  attachment: boolean;
  attachments?: CoreSiteFile[];
  tags?: CoreTagRecord[];
  commentscount?: number;
  /** Others see it only then. */
  approved: number;
}

export interface AddonModGlossaryEntryOptions {
  /** One in each line. */
  aliases: string;
  /** Ids, joined by commas. */
  categories: string;
  /** These three are 1 or 0, and there only where they count. */
  usedynalink?: number;
  casesensitive?: number;
  fullmatch?: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    mod_book_get_book: { params: { cmid: number }; answer: { book: AddonModBookRecord } };
    /** The texts of some chapters, in any order. Chapters that are gone are left out. */
    mod_book_get_chapters: {
      params: { cmid: number; chapterids: number[] };
      answer: { chapters: AddonModBookChapterText[] };
    };
  }
}

export interface AddonModBookRecord {
  id: number;
  /** Id of the course module. */
  cmid: number;
  course: number;
  name: string;
  intro?: string;
  /** In their order. */
  chapters: AddonModBookChapter[];
}

export interface AddonModBookChapter {
  id: number;
  /** Site text. */
  title: string;
  /** As it stands in front of the title: "2.1". */
  number?: string;
  /** 0: a chapter, 1: a part of one. */
  level: number;
  /** Only those see it who write the book. */
  hidden?: boolean | number;
  /** In seconds. */
  timemodified?: number;
}

export interface AddonModBookChapterText {
  id: number;
  /** Site text. */
  content: string;
}

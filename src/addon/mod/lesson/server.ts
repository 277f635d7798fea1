import type { CoreSiteFile } from '@classes/attachment';

declare module '@classes/server' {
  interface ServerFunctions {
    /** The lesson, and what the user has done in it. The right password opens it, and its files, to the user. */
    mod_lesson_get_lesson: { params: { lessonid: number; password?: string }; answer: AddonModLessonAccess };
    /** All that is needed to take the lesson without a connection. */
    mod_lesson_download: { params: { lessonid: number; password?: string }; answer: AddonModLessonDownload };
    mod_lesson_get_menu: {
      params: { lessonid: number; retakeid?: string };
      answer: { pages: AddonModLessonMenuPage[] };
    };
    /**
     * Begins an attempt, takes what was done in it, or ends it. What the site has already counts once: steps are known by
     * their place in the attempt.
     */
    mod_lesson_take: { params: AddonModLessonTaking; answer: AddonModLessonPlace };
    /** Takes back an attempt in which nothing was done. */
    mod_lesson_discard_retake: { params: { lessonid: number; retakeid: string }; answer: null };
    mod_lesson_get_retake: { params: { lessonid: number; retakeid: string }; answer: AddonModLessonRetakeRecord };
    /** A page of an attempt that is over, with what the user has answered. */
    mod_lesson_get_review_page: {
      params: { lessonid: number; retakeid: string; pageid: number };
      answer: AddonModLessonReviewPage;
    };
    /** Nothing when nobody of the group has taken the lesson. 0 stands for all groups. */
    mod_lesson_get_report: {
      params: { lessonid: number; groupid: number };
      answer: { overview?: AddonModLessonReportRecord | null };
    };
    mod_lesson_get_user_retakes: {
      params: { lessonid: number; userid: number };
      answer: { student: AddonModLessonReportUser; retakes: AddonModLessonHead[] };
    };
    mod_lesson_get_user_retake: {
      params: { lessonid: number; userid: number; retake: number };
      answer: AddonModLessonUserRetake;
    };
  }
}

/** A lesson as its teacher has set it up. Flags may be 1 and 0. */
export interface AddonModLessonRecord {
  id: number;
  course: number;
  coursemodule: number;
  name: string;
  intro?: string;
  /** Counted up when its pages change. An attempt is taken to its end in the version in which it was begun. */
  version: number;
  /** When it opens and closes, in seconds; 0 for never. */
  available: number;
  deadline: number;
  /** For one attempt, in seconds; 0 for none. */
  timelimit: number;
  /** It may be taken again. */
  retake: boolean | number;
  /** How often a question may be answered in one attempt; 0 for as often as one likes. */
  maxtries: number;
  /** After a wrong answer the user may choose to try again. */
  tryagain: boolean | number;
  /** Says of each answer whether it is right, also where its author has written no response. */
  feedback: boolean | number;
  /** Shows the points while the lesson is taken. */
  ongoing: boolean | number;
  progressbar: boolean | number;
  /** Shows the list of pages, from which the user goes where they like. */
  displaymenu: boolean | number;
  slideshow: boolean | number;
  /** Of a slideshow, in pixels. */
  width: number;
  height: number;
  /** Best grade; 0 for a lesson without grades. */
  grade: number;
  /** Questions that have to be answered for the full grade. */
  minquestions: number;
  /** How long the user should take at least, in seconds. */
  mintime: number;
  /** The user may look at an attempt again. */
  review: boolean | number;
  /** It may be taken without a connection. Then devices get what its questions are judged by. */
  allowoffline: boolean | number;
  mediafile?: CoreSiteFile;
  /** Where its end leads. */
  activitylink?: { name: string; url: string };
}

export type AddonModLessonPageType =
  'content' | 'truefalse' | 'multichoice' | 'shortanswer' | 'numerical' | 'matching' | 'essay';

/** The id of a page, or a way that names none. */
export type AddonModLessonJump = number | 'this' | 'next' | 'previous' | 'end';

/** What follows from an answer. */
export interface AddonModLessonOutcome {
  /** Markup. */
  response?: string;
  jumpto?: AddonModLessonJump;
  /** Above 0 for a right answer. */
  score?: number;
}

/** A button of a content page, a choice, a text that counts as an answer, or the first half of a pair. */
export interface AddonModLessonAnswer extends AddonModLessonOutcome {
  id: number;
  /** Markup; plain for buttons and for texts to compare with. */
  text: string;
  /** The other half of a pair, plain. */
  match?: string;
}

export interface AddonModLessonPage {
  id: number;
  type: AddonModLessonPageType;
  title: string;
  /** Markup. */
  contents: string;
  /** Several choices belong to the right answer. */
  multi?: boolean;
  /** Capitals count in short answers. */
  usecase?: boolean;
  answers: AddonModLessonAnswer[];
  /** Where no single answer decides: what follows from all pairs together, and from what is none of the answers. */
  right?: AddonModLessonOutcome;
  wrong?: AddonModLessonOutcome;
  /** It stands in the menu. */
  display: boolean;
  displayinmenublock: boolean;
}

/** A page without what would give the right answer away. */
export interface AddonModLessonShownPage extends Pick<AddonModLessonPage, 'id' | 'type' | 'title' | 'contents'> {
  /** Several choices can be made. */
  multi: boolean;
  answers: Pick<AddonModLessonAnswer, 'id' | 'text'>[];
  /** The second halves of pairs, in an order of their own. */
  choices?: string[];
}

export type AddonModLessonMenuPage = Pick<AddonModLessonPage, 'id' | 'title' | 'display' | 'displayinmenublock'>;

/** What the user gives a page: a button, choices, a text, or pairs by the ids of their first halves. */
export interface AddonModLessonGiven {
  button?: number;
  answers?: number[];
  text?: string;
  pairs?: Record<number, string>;
  /** The user goes to another page without an answer; 0 stands for the first one. */
  jump?: number;
}

export interface AddonModLessonStep extends AddonModLessonGiven {
  pageid: number;
  /** When it was done, in milliseconds of the site. */
  time: number;
}

/** What is known of an attempt from its first moment, on whichever device it begins. */
export interface AddonModLessonStart {
  id: string;
  version: number;
  /** In seconds. */
  timestart: number;
}

export interface AddonModLessonFinish {
  /** In seconds. */
  time: number;
  /** The time was up. */
  isoutoftime?: boolean;
  /** The user has left a lesson that can't be entered again. */
  isleft?: boolean;
}

export interface AddonModLessonTaking {
  lessonid: number;
  password?: string;
  retake: AddonModLessonStart;
  /** How many steps came before these. */
  from: number;
  steps: AddonModLessonStep[];
  finish?: AddonModLessonFinish;
}

/** One attempt of the user in a list. */
export interface AddonModLessonHead extends AddonModLessonStart {
  /** From 1, in the order in which they were begun. */
  number: number;
  /** How many steps were taken. */
  count: number;
  /** When its time is up, in seconds; 0 for never. */
  endtime: number;
  finish?: AddonModLessonFinish;
  /** In percent, once it is over and graded. */
  grade?: number;
}

export interface AddonModLessonAccess {
  lesson: AddonModLessonRecord;
  /** The user has to give the password first. */
  askpassword: boolean;
  canmanage: boolean;
  canviewreports: boolean;
  /** False for somebody who may only look at what others have done. */
  cantake?: boolean;
  /** The user's own attempts. */
  retakes: AddonModLessonHead[];
}

export interface AddonModLessonPoints {
  points: number;
  maximum: number;
}

/** What became of the last step. */
export interface AddonModLessonResult {
  pageid: number;
  /** Where it leads: a page, the end or 0 for out of the lesson. */
  newpageid: number;
  /** Nothing where the lesson goes on without a word. All of it is markup. */
  feedback?: {
    question: string;
    answer: string[];
    response: string;
    /** Nothing for what a teacher has to read first. */
    iscorrect?: boolean;
    /** The user has had all tries, so it changes nothing. */
    isextra: boolean;
  };
  /** The user may try again. */
  canretry: boolean;
}

export interface AddonModLessonEnd extends AddonModLessonPoints, AddonModLessonFinish {
  /** In seconds. */
  timetaken: number;
  answered: number;
  correct: number;
  /** Answers that a teacher has to read first. */
  essays: number;
  /** What came after the end of the time, and doesn't count. */
  late: number;
  /** When the lesson closed, in seconds, if that has ended the attempt. */
  closed?: number;
  /** Up to that of the lesson; nothing without grades. */
  grade?: number;
  progress: number;
  /** The first page, where the user may look at all of it again. */
  reviewpageid?: number;
}

/** Where the user is in an attempt. */
export interface AddonModLessonPlace {
  retake: AddonModLessonHead;
  /** In milliseconds of the site. */
  timenow: number;
  /** Of the lesson, in percent. */
  progress: number;
  score?: AddonModLessonPoints;
  result?: AddonModLessonResult;
  /** The page that comes now; nothing at the end. */
  page?: AddonModLessonShownPage;
  end?: AddonModLessonEnd;
}

export interface AddonModLessonRetakeRecord extends AddonModLessonPlace {
  steps: AddonModLessonStep[];
}

export interface AddonModLessonReviewPage {
  page: AddonModLessonShownPage;
  /** What the user has given last; nothing on a page without an answer. */
  given?: AddonModLessonGiven;
  /** Where it goes on. */
  newpageid: number;
  /** Where the buttons of a content page lead, by their ids. */
  ways: Record<number, number>;
}

export interface AddonModLessonDownload {
  access: AddonModLessonAccess;
  /** The pages of the lesson, and of the version in which an attempt is under way. */
  contents: { version: number; pages: AddonModLessonPage[] }[];
  /** The attempt that is under way. */
  retake?: AddonModLessonRetakeRecord;
}

export interface AddonModLessonReportUser {
  id: number;
  fullname: string;
  profileimageurl?: string;
  /** In percent. */
  bestgrade: number;
}

/** Of the attempts that have come to their end. Scores are in percent, times in seconds; missing for unknown. */
export interface AddonModLessonReportRecord {
  lessonscored: boolean;
  numofattempts: number;
  avescore?: number | null;
  highscore?: number | null;
  lowscore?: number | null;
  avetime?: number | null;
  hightime?: number | null;
  lowtime?: number | null;
  students: AddonModLessonReportUser[];
}

export interface AddonModLessonUserRetake {
  retake: AddonModLessonHead;
  /** Nothing while it goes on. */
  end?: AddonModLessonEnd;
  pages: AddonModLessonReportPage[];
}

/** A page of somebody's attempt. */
export interface AddonModLessonReportPage extends AddonModLessonShownPage {
  /** Nothing on a page that was not answered. */
  given?: AddonModLessonGiven;
  /** Markup. */
  response?: string;
  /** Nothing for what a teacher has to read first, and on pages without points. */
  score?: AddonModLessonPoints;
  /** Which part of all who have answered chose it, in percent, by the ids of the answers. */
  shares: Record<number, number>;
}

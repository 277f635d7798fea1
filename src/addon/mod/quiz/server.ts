import type { CoreWSWarning } from '@classes/server';
import type { CoreQuestionAnswers, CoreQuestionRecord, CoreQuestionSequenceCheck } from '@core/question/server';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_quiz_get_quizzes_by_courses: {
      params: { courseids: number[] };
      answer: { quizzes: AddonModQuizRecord[]; warnings?: CoreWSWarning[] };
    };
    mod_quiz_get_quiz_access_information: {
      params: { quizid: number };
      answer: AddonModQuizAccessRecord;
    };
    /** The user's attempts, with the newest at the end. */
    mod_quiz_get_user_attempts: {
      params: { quizid: number };
      answer: { attempts: AddonModQuizAttemptRecord[]; warnings?: CoreWSWarning[] };
    };
    mod_quiz_get_user_result: {
      params: { quizid: number };
      answer: AddonModQuizResultRecord;
    };
    mod_quiz_get_combined_review_options: {
      params: { quizid: number };
      answer: AddonModQuizCombinedReviewOptionsRecord;
    };
    /** Refuses a second attempt beside one that is in progress. */
    mod_quiz_start_attempt: {
      params: { quizid: number; preflightdata: AddonModQuizPreflightData };
      answer: AddonModQuizProgress;
    };
    mod_quiz_get_attempt_data: {
      params: { attemptid: number; page: number; preflightdata?: AddonModQuizPreflightData };
      answer: AddonModQuizAttemptDataRecord;
    };
    mod_quiz_get_attempt_summary: {
      params: { attemptid: number };
      answer: AddonModQuizAttemptSummaryRecord;
    };
    /** Stores answers as a draft, which is no step of the attempt. */
    mod_quiz_save_attempt: {
      params: { attemptid: number; data: CoreQuestionAnswers; preflightdata: AddonModQuizPreflightData };
      answer: AddonModQuizProgress;
    };
    mod_quiz_process_attempt: {
      params: {
        attemptid: number;
        data: CoreQuestionAnswers;
        preflightdata: AddonModQuizPreflightData;
        finishattempt: boolean;
        /** The client thinks that the time is up. The site goes by its own clock. */
        timeup: boolean;
      };
      answer: AddonModQuizProgress;
    };
    /** `page` -1 stands for all of them. */
    mod_quiz_get_attempt_review: {
      params: { attemptid: number; page: number };
      answer: AddonModQuizAttemptReviewRecord;
    };
  }
}

/** What the access rules want to know before an attempt, by the names of their fields. */
export type AddonModQuizPreflightData = Record<string, string>;

export interface AddonModQuizRecord {
  id: number;
  course: number;
  coursemodule: number;
  name: string;
  intro?: string;
  /** In seconds; 0 for none. */
  timeopen?: number;
  timeclose?: number;
  timelimit?: number;
  /** How many a user may make; 0 for any number. */
  attempts?: number;
  /** 1: the highest grade counts, 2: the average, 3: the first attempt, 4: the last one. */
  grademethod?: number;
  /** The best grade, and the sum of all marks; 0 without grades. */
  grade: number;
  sumgrades: number;
  decimalpoints?: number;
  /** "sequential": the user goes from page to page and never back. */
  navmethod: 'free' | 'sequential';
  preferredbehaviour?: string;
  hasquestions?: number;
  /** In seconds; 0 for none. */
  autosaveperiod?: number;
  allowofflineattempts?: boolean | number;
  /** Added here from `navmethod`. */
  isSequential?: boolean;
}

export interface AddonModQuizAccessRecord {
  /** What governs the access, in words. */
  accessrules: string[];
  /** Components of the rules that are in force. */
  activerulenames: string[];
  /** Why the user can neither begin an attempt nor go on with one. */
  preventaccessreasons: string[];
  preventnewattemptreasons: string[];
  questiontypes: string[];
}

export type AddonModQuizAttemptState = 'inprogress' | 'overdue' | 'finished' | 'abandoned';

export interface AddonModQuizAttemptRecord {
  id: number;
  /** Of the questions that were drawn for it. */
  uniqueid: number;
  quiz: number;
  attempt: number;
  preview?: boolean | number;
  state: AddonModQuizAttemptState;
  currentpage: number;
  /** In seconds. */
  timestart: number;
  timefinish: number;
  /** Marks, and the grade that they give; missing while the user may not know them. */
  sumgrades?: number | null;
  grade?: number | null;
  /** Markup. */
  feedback?: string;
}

/** What the site says with each answer about an attempt. */
export interface AddonModQuizProgress {
  attempt: AddonModQuizAttemptRecord;
  /** The site's clock, in milliseconds. Set to 0 in an answer that was stored. */
  timenow: number;
  /** In seconds on that clock; 0 for no end. */
  endtime: number;
}

export interface AddonModQuizAttemptDataRecord extends AddonModQuizProgress {
  questions: CoreQuestionRecord[];
  /** -1: the summary follows. */
  nextpage: number;
}

export interface AddonModQuizAttemptSummaryRecord extends AddonModQuizProgress {
  questions: AddonModQuizSummaryQuestion[];
}

export interface AddonModQuizSummaryQuestion extends Pick<
  CoreQuestionRecord,
  'slot' | 'type' | 'page' | 'number' | 'state' | 'status' | 'answered'
> {
  /** Missing only where no answers are taken any more: what was answered on a device is given up then. */
  sequencecheck?: CoreQuestionSequenceCheck;
}

/** How the player and the review list a question. */
export interface AddonModQuizNavigationEntry extends Pick<
  CoreQuestionRecord,
  'slot' | 'type' | 'page' | 'number' | 'state' | 'status'
> {
  /** Style class of its state. */
  stateClass?: string;
}

export interface AddonModQuizResultRecord {
  /** Missing while the user has none or may not know it. */
  grade?: number | null;
  /** A teacher has set it in the course's grades. */
  overridden?: boolean;
  /** Markup. */
  gradebookfeedback?: string;
  overallfeedback?: string;
}

export interface AddonModQuizCombinedReviewOptionsRecord {
  /** What at least one attempt shows, by name. See `AddonModQuizProvider.QUESTION_OPTIONS_…`. */
  someoptions: { marks: number; feedback: number; attempt: number };
}

export interface AddonModQuizAttemptReviewRecord extends AddonModQuizProgress {
  grade?: number | null;
  /** Further lines of the summary: a title in plain text, and markup. */
  additionaldata?: { title: string; content: string }[];
  questions: CoreQuestionRecord[];
  /** How many the attempt has. */
  pages: number;
}

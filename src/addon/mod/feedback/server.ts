import type { CoreSiteFile } from '@classes/attachment';

import type { AddonModFeedbackAnswers } from './classes/way';

declare module '@classes/server' {
  interface ServerFunctions {
    mod_feedback_get_feedback: { params: { cmid: number }; answer: AddonModFeedbackContent };
    /**
     * The whole response as it is by now, so that the user can go on with it elsewhere. With `finish` it is complete: the
     * site checks every answer, and leaves out those that no longer belong to the way through the form. `attempt` is the
     * number of responses that the user had given before: another device may have been first.
     */
    mod_feedback_save_response: {
      params: {
        cmid: number;
        attempt: number;
        answers: AddonModFeedbackAnswers;
        page: number;
        finish: boolean;
        captcha?: string;
      };
      answer: { completed: boolean };
    };
    /** What a group has answered. A group that is too small gets a `warning` in place of the answers. */
    mod_feedback_get_analysis: { params: { cmid: number; groupid: number }; answer: AddonModFeedbackAnalysis };
    mod_feedback_get_responses: {
      params: { cmid: number; groupid: number; anonymous: boolean; from: number; count: number };
      answer: { attempts: AddonModFeedbackAttemptRecord[]; total: number };
    };
    mod_feedback_get_non_respondents: {
      params: { cmid: number; groupid: number; from: number; count: number };
      answer: { users: AddonModFeedbackNonRespondentRecord[]; total: number };
    };
  }
}

export interface AddonModFeedbackContent {
  feedback: AddonModFeedbackRecord;
  access: AddonModFeedbackAccessInfoRecord;
  /** In their order, with the breaks between pages. */
  items: AddonModFeedbackItemRecord[];
  /** How many responses the user has given. */
  attempt: number;
  /** What the user has begun. */
  saved?: { answers: AddonModFeedbackAnswers; page: number };
}

export interface AddonModFeedbackRecord {
  id: number;
  coursemodule: number;
  name: string;
  autonumbering: boolean;
  /** Several responses of one user count. */
  multiple_submit: boolean;
  /** Markup that is shown once a response is complete, and where the user goes on then. */
  page_after_submit: string;
  site_after_submit: string;
  /** In seconds, 0 for none. */
  timeopen: number;
  timeclose: number;
  completedCount?: number;
  itemsCount?: number;
}

export interface AddonModFeedbackAccessInfoRecord {
  isanonymous: boolean;
  canviewanalysis: boolean;
  canviewreports: boolean;
  isempty: boolean;
  cancomplete: boolean;
  cansubmit: boolean;
  isopen: boolean;
  canedititems: boolean;
}

export type AddonModFeedbackItemRecord = AddonModFeedbackItemBase &
  (
    | { typ: 'captcha' | 'label' | 'numeric' | 'pagebreak' | 'textarea' | 'textfield' }
    | {
        typ: 'multichoice';
        /** Markup. */
        choices: string[];
        /** "r": one of them, "c": several, "d": one out of a menu. */
        choicekind: 'c' | 'd' | 'r';
      }
  );

interface AddonModFeedbackItemBase {
  id: number;
  /** Markup. */
  name: string;
  /** Of a label: markup, with the files that it refers to. */
  presentation?: string;
  itemfiles?: CoreSiteFile[];
  required: boolean;
  itemnumber: number;
  /** The item belongs to the form only when that one was answered with `dependvalue`. 0 for always. */
  dependitem: number;
  dependvalue: string;
  maxlength?: number;
  rangefrom?: number | null;
  rangeto?: number | null;
  postfix?: string;
  recaptchapublickey?: string;
}

/** Of an anonymous response only `id`, `number` and `responses` are known. */
export interface AddonModFeedbackAttemptRecord {
  id: number;
  number: number;
  userid?: number;
  fullname?: string;
  profileimageurl?: string;
  courseid?: number;
  /** In seconds. */
  timemodified?: number;
  /** Plain text. */
  responses: { id: number; printval: string }[];
}

export interface AddonModFeedbackNonRespondentRecord {
  id: number;
  fullname: string;
  profileimageurl?: string;
  started: boolean;
}

export interface AddonModFeedbackAnalysis {
  completedcount: number;
  itemscount: number;
  /** Ready text. */
  warning?: string;
  items: AddonModFeedbackAnalysedItem[];
}

export type AddonModFeedbackAnalysedItem = AddonModFeedbackAnalysedBase &
  (
    | {
        template: 'chart';
        /** How often each choice was taken. */
        chartData: number[];
        labels: string[];
      }
    | {
        template: 'list' | 'numeric';
        /** Plain texts, or numbers. */
        data: (number | string)[];
      }
  );

interface AddonModFeedbackAnalysedBase {
  id: number;
  number: number;
  /** Markup. */
  name: string;
  label: string;
  average?: number;
}

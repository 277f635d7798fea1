/** How far the user has come with a question, and how good the answer is once that may be known. */
export type CoreQuestionState =
  | 'notyetanswered'
  | 'invalid'
  | 'complete'
  | 'notanswered'
  | 'requiresgrading'
  | 'correct'
  | 'partiallycorrect'
  | 'incorrect';

/** One question of an attempt. Each type of question adds here what it finds in the markup. */
export interface CoreQuestionRecord {
  /** Its position in the attempt. */
  slot: number;
  type: string;
  page: number;
  /** Missing for what only informs. */
  number?: number;
  /** The whole question as the server draws it, with the fields of its form. */
  html: string;
  name?: string;
  /** How it is answered and marked, without "qbehaviour_": some fields belong to that. Missing: as the quiz says. */
  behaviour?: string;
  state?: CoreQuestionState;
  /** The state in the words of the site. */
  status?: string;
  /** Missing or null while the user may not know it, or nobody has given one. */
  mark?: number | null;
  maxmark?: number;
  /**
   * When the answer was given, in milliseconds on the site's clock; 0 or missing for never. Of two answers the later one
   * counts.
   */
  answered?: number;
  /** What some types need beside their markup: by name, or on newer sites by position. */
  initObjects?: Record<string, any>;
  amdArgs?: any[];

  /** Added here: the question's text. Nothing is shown until it is set. */
  text?: string;
  readOnly?: boolean;
  /** What is wrong with the answer. */
  validationError?: string;
  behaviourButtons?: CoreQuestionBehaviourButton[];
  feedbackHtml?: string;
  commentHtml?: string;
}

/** A button such as "Check", which takes effect when its name and value are sent with the answers. */
export interface CoreQuestionBehaviourButton {
  name: string;
  value: string;
  disabled: boolean;
}

/** The site refuses answers to a question that has changed since it gave this. */
export interface CoreQuestionSequenceCheck {
  name: string;
  value: string;
}

/** Values by the names that the server gave the fields. */
export type CoreQuestionAnswers = Record<string, string>;

import type { CoreQuestionRecord, CoreQuestionSequenceCheck } from '../server';
import {
  type PracticeQuestion,
  type PracticeQuestionView,
  type PracticeResponse,
  attributes,
  escapeText,
  getQuestionType,
} from './questions';

/** Which behaviours mark a question as soon as the user presses "Check", and how often it may be tried. */
const TRIES: Record<string, number> = {
  immediatefeedback: 1,
  immediatecbm: 1,
  interactive: 3,
  adaptive: Infinity,
  adaptivenopenalty: Infinity,
};
const PENALTY = 1 / 3;
const CERTAINTIES = ['Not very (less than 67%)', 'Fairly (more than 67%)', 'Very (more than 80%)'];
/** What a right and a wrong answer are worth, by certainty. */
const CERTAINTY_MARKS = [
  [1, 0],
  [2, -2],
  [3, -6],
];

const STATUS = {
  notyetanswered: 'Not yet answered',
  notanswered: 'Not answered',
  invalid: 'Incomplete answer',
  complete: 'Answer saved',
  tryagain: 'Try again',
  requiresgrading: 'Requires grading',
  correct: 'Correct',
  partiallycorrect: 'Partially correct',
  incorrect: 'Incorrect',
} as const;

/** What a review may show. */
export interface PracticeReviewOptions {
  marks: boolean;
  correctness: boolean;
  feedback: boolean;
}

/** A question in somebody's attempt: what was answered, and what it is worth. */
export class PracticeAttemptQuestion {
  response: PracticeResponse = {};
  /** When the user gave the answer, in milliseconds. Of two devices the later one counts. */
  answered = 0;
  comment = '';

  private sequence = 1;
  private certainty = 0;
  private isSeen = false;
  private tries = 0;
  /** Between "Check" and "Try again". */
  private isPaused = false;
  private isFinished = false;
  private fraction?: number;
  /** The answer that was marked last. */
  private marked?: PracticeResponse;
  private problem = '';
  /** How it stood when the attempt was finished. */
  private open?: Partial<PracticeAttemptQuestion>;

  constructor(
    private readonly prefix: string,
    readonly question: PracticeQuestion,
    readonly slot: number,
    readonly page: number,
    readonly number: number | undefined,
    readonly behaviour: string,
  ) {}

  get maxMark(): number {
    return this.number ? (this.question.mark ?? 1) : 0;
  }

  get mark(): number | undefined {
    return this.fraction === undefined ? undefined : this.fraction * this.maxMark;
  }

  get needsGrading(): boolean {
    return this.isFinished && !!this.number && this.fraction === undefined;
  }

  /** Whether the user may see what the last try was worth. Whoever tries again begins anew. */
  private get isMarked(): boolean {
    return this.isFinished || this.isPaused || (this.tries > 0 && TRIES[this.behaviour] === Infinity);
  }

  /** The fields of this question among those of a form, without what its own names begin with. */
  fieldsOf(data: PracticeResponse): PracticeResponse | undefined {
    const own = Object.entries(data).filter(([name]) => name.startsWith(this.prefix));

    return own.length
      ? Object.fromEntries(own.map(([name, value]) => [name.slice(this.prefix.length), value]))
      : undefined;
  }

  get sequenceCheck(): CoreQuestionSequenceCheck {
    return { name: `${this.prefix}:sequencecheck`, value: String(this.sequence) };
  }

  isOutOfSequence(fields: PracticeResponse): boolean {
    return Number(fields[':sequencecheck']) !== this.sequence;
  }

  /** @param isStep The user goes on; a draft of an answer is no step of its own. */
  answer(fields: PracticeResponse, answered: number, isStep: boolean): void {
    if (this.isFinished) {
      return;
    }
    if (this.isPaused) {
      this.isPaused = !('-tryagain' in fields);
      this.sequence += this.isPaused ? 0 : 1;
      return;
    }
    const response = Object.fromEntries(Object.entries(fields).filter(([name]) => !/^[-:]/.test(name)));
    const certainty = Number(fields['-certainty'] || this.certainty);
    const isSeen = this.isSeen || '-seen' in fields;
    const isNew =
      JSON.stringify([response, certainty, isSeen]) !== JSON.stringify([this.response, this.certainty, this.isSeen]);
    if (answered >= this.answered) {
      // The same answer given again is newer, too: one that was given in between may still arrive.
      this.answered = answered;
      Object.assign(this, isNew && { response, certainty, isSeen, problem: '' });
    }
    if ('-submit' in fields) {
      this.check();
    } else if (isNew && isStep) {
      this.sequence++;
    }
  }

  finish(): void {
    if (!this.isFinished) {
      const { isPaused, sequence, fraction, marked } = this;
      this.open = { isFinished: false, isPaused, sequence, fraction, marked } as Partial<PracticeAttemptQuestion>;
      this.isFinished = true;
      this.isPaused = false;
      this.sequence++;
      if (this.response !== this.marked) {
        this.markAnswer();
      }
    }
  }

  /** Takes back `finish`: an answer that was given before has come late. */
  reopen(): void {
    Object.assign(this, this.open);
    this.open = undefined;
  }

  /** A teacher marks it. */
  setMark(mark: number, comment: string): void {
    this.fraction = mark / this.maxMark;
    this.comment = comment;
  }

  /** @param review What may be shown now that the attempt is over; nothing while it is not. */
  toRecord(review?: PracticeReviewOptions): CoreQuestionRecord {
    const showsMark = review ? review.marks : this.tries > 0;

    return {
      slot: this.slot,
      type: this.question.type,
      page: this.page,
      number: this.number,
      behaviour: this.behaviour,
      html: this.render(review),
      amdArgs: getQuestionType(this.question.type).amdArgs?.(this.question, this.viewFor(review)),
      answered: this.answered,
      ...this.getState(review),
      maxmark: this.maxMark || undefined,
      mark: showsMark && this.maxMark ? (this.mark ?? null) : undefined,
    };
  }

  getState(review?: PracticeReviewOptions): Pick<CoreQuestionRecord, 'state' | 'status'> {
    const state = this.findState(review);

    return this.number
      ? { state: state === 'tryagain' ? 'incorrect' : state, status: STATUS[state] }
      : { state: undefined, status: undefined };
  }

  private findState(review?: PracticeReviewOptions): keyof typeof STATUS {
    const isShown = review ? review.correctness : this.isMarked;
    if (this.isPaused) {
      return 'tryagain';
    }
    if (this.needsGrading && this.isAnswered) {
      return 'requiresgrading';
    }
    if (isShown && this.fraction !== undefined && this.isAnswered) {
      return this.fraction > 0.999 ? 'correct' : this.fraction > 0 ? 'partiallycorrect' : 'incorrect';
    }

    return !this.isAnswered
      ? this.isFinished
        ? 'notanswered'
        : 'notyetanswered'
      : this.isComplete
        ? 'complete'
        : 'invalid';
  }

  private get isAnswered(): boolean {
    const type = getQuestionType(this.question.type);

    return type.isAnswered?.(this.response) ?? Object.values(this.response).some((value) => value.trim());
  }

  private get isComplete(): boolean {
    return getQuestionType(this.question.type).isComplete?.(this.question, this.response) ?? true;
  }

  private grade(): number | undefined {
    const { grade } = getQuestionType(this.question.type);
    const fraction = this.isAnswered || !grade ? grade?.(this.question, this.response) : 0;
    if (fraction === undefined || !this.behaviour.endsWith('cbm')) {
      return fraction;
    }
    const [right, wrong] = CERTAINTY_MARKS[Math.max(0, this.certainty - 1)];

    return fraction > 0.5 ? fraction * right : wrong;
  }

  private check(): void {
    if (!this.isAnswered || !this.isComplete) {
      this.problem = 'Please answer all parts of the question.';
      return;
    }
    const tries = TRIES[this.behaviour] ?? 0;
    const fraction = this.markAnswer();
    this.tries++;
    this.sequence++;
    this.isFinished = this.tries >= tries || (tries < Infinity && fraction > 0.999);
    this.isPaused = !this.isFinished && tries < Infinity;
  }

  /** @returns What the answer would be worth at the first try. */
  private markAnswer(): number {
    const fraction = this.grade();
    const penalty = this.behaviour === 'adaptivenopenalty' ? 0 : this.tries * PENALTY;
    const worth = fraction && fraction > 0 ? Math.max(0, fraction - penalty) : fraction;
    // Who may try as often as they like keeps the best try.
    this.fraction = TRIES[this.behaviour] === Infinity ? Math.max(this.fraction ?? 0, worth ?? 0) : worth;
    this.marked = this.response;

    return fraction ?? 0;
  }

  private viewFor(review?: PracticeReviewOptions): PracticeQuestionView {
    const showsResult = review ? review.correctness : this.isMarked;

    return {
      name: (field) => this.prefix + field,
      response: this.response,
      readOnly: !!review || this.isFinished || this.isPaused,
      showsResult,
      resultClass: (fraction) =>
        !showsResult ? '' : fraction > 0.999 ? 'correct' : fraction > 0 ? 'partiallycorrect' : 'incorrect',
    };
  }

  private render(review?: PracticeReviewOptions): string {
    const type = getQuestionType(this.question.type);
    const view = this.viewFor(review);
    const { readOnly } = view;
    const hidden = (field: string, value: string | number): string =>
      `<input ${attributes({ type: 'hidden', name: this.prefix + field, value })}>`;
    const explains = review ? review.feedback : this.isFinished;
    const right = explains && type.rightAnswer?.(this.question);

    return `<div class="que ${this.question.type} ${this.behaviour}">
      ${readOnly && !this.isPaused ? '' : hidden(':sequencecheck', this.sequence)}
      <div class="qtext">${type.text?.(this.question, view) ?? this.question.text}</div>
      ${type.controls?.(this.question, view) ?? ''}
      ${this.problem ? `<div class="validationerror">${this.problem}</div>` : ''}
      ${this.number || this.isSeen || review ? '' : hidden('-seen', 1)}
      ${this.behaviour.endsWith('cbm') && this.number ? this.renderCertainty(readOnly) : ''}
      ${this.renderButton(review)}
      ${explains && (this.question.feedback || right) ? `<div class="feedback">${this.question.feedback ?? ''}${right ? `<p class="rightanswer">The correct answer is: ${escapeText(right)}</p>` : ''}</div>` : ''}
      ${this.comment && review?.feedback ? `<div class="comment">${this.comment}</div>` : ''}
    </div>`;
  }

  private renderCertainty(readOnly: boolean): string {
    const name = `${this.prefix}-certainty`;

    return `<div class="certainty">${CERTAINTIES.map((text, index) => {
      const value = index + 1;
      const id = `${name}${value}`;

      return `<input ${attributes({ type: 'radio', name, id, value, checked: this.certainty === value, disabled: readOnly })}> <label for="${id}">${text}</label>`;
    }).join('')}</div>`;
  }

  private renderButton(review?: PracticeReviewOptions): string {
    if (review || this.isFinished || !(this.behaviour in TRIES) || !this.number) {
      return '';
    }
    const [field, value] = this.isPaused ? ['-tryagain', 'Try again'] : ['-submit', 'Check'];

    return `<div class="controls"><input ${attributes({ type: 'submit', name: this.prefix + field, value })}></div>`;
  }
}

/** A question as its teacher has made it. Each type adds what it needs. */
export interface PracticeQuestion {
  type: string;
  /** Markup. */
  text: string;
  /** 1 unless it says otherwise. */
  mark?: number;
  /** Markup that explains the answer. */
  feedback?: string;
  [field: string]: any;
}

/** Values by field, as the form gave them. */
export type PracticeResponse = Record<string, string>;

/** What a type needs to draw a question of an attempt. */
export interface PracticeQuestionView {
  /** The form name of a field. */
  name(field: string): string;
  response: PracticeResponse;
  readOnly: boolean;
  /** Right and wrong may be shown. */
  showsResult: boolean;
  /** Class of a part that is right, wrong or in between; empty while that may not be shown. */
  resultClass(fraction: number): string;
}

/** One type of question. Its `practice.ts` adds it with `addQuestionType`. */
export interface PracticeQuestionType<Q extends PracticeQuestion = any> {
  /** Stands in the quiz that shows every type. */
  example?: Q;
  /** The question's text, where fields stand in it. */
  text?(question: Q, view: PracticeQuestionView): string;
  /** Markup below the text. */
  controls?(question: Q, view: PracticeQuestionView): string;
  /** What the type needs beside its markup. */
  amdArgs?(question: Q, view: PracticeQuestionView): unknown[];
  /** Unless a type says otherwise, whatever isn't empty is an answer. */
  isAnswered?(response: PracticeResponse): boolean;
  /** Whether everything is answered. It is asked only when something is. */
  isComplete?(question: Q, response: PracticeResponse): boolean;
  /** From 0 to 1; nothing when a teacher has to mark it. Types without it take no answers. */
  grade?(question: Q, response: PracticeResponse): number | undefined;
  rightAnswer?(question: Q): string;
}

const types = new Map<string, PracticeQuestionType>();

export function addQuestionType<Q extends PracticeQuestion>(type: string, definition: PracticeQuestionType<Q>): void {
  types.set(type, definition);
}

export function getQuestionType(type: string): PracticeQuestionType {
  return types.get(type) ?? { grade: () => 0 };
}

export function exampleQuestions(): PracticeQuestion[] {
  return [...types.values()].flatMap(({ example }) => example ?? []);
}

export function escapeText(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Attributes for markup; those without a value are left out. */
export function attributes(values: Record<string, string | number | boolean | undefined>): string {
  return Object.entries(values)
    .filter(([, value]) => value !== undefined && value !== false)
    .map(([name, value]) => (value === true ? name : `${name}="${escapeText(String(value))}"`))
    .join(' ');
}

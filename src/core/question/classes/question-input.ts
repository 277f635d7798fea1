import { resultOfField } from './result';

/** A box for an answer of one line, as types of questions show it. */
export interface CoreQuestionInput {
  name: string;
  value: string;
  readOnly: boolean;
  /** It stands in the question's text, and the text shows it. */
  isInline: boolean;
  /** Empty unless it may be known whether the answer is right. */
  correctIcon: string;
  correctIconColor: string;
  /** Style class of the result. */
  resultClass: string;
  /** Markup: what the site says to this answer. */
  feedback: string;
}

const RESULTS: Record<string, [icon: string, colour: string]> = {
  correct: ['fa-check', 'success'],
  partiallycorrect: ['fa-check-square', 'warning'],
  incorrect: ['fa-remove', 'danger'],
};

/** Finds the box in the markup of a question. */
export function readInput(element: HTMLElement): CoreQuestionInput | undefined {
  const inputs = Array.from(
    element.querySelectorAll<HTMLInputElement>('.qtext input[type="text"], .answer input[type="text"]'),
  );
  // A text may hold other fields, so the box below it comes first.
  const input = inputs.find((candidate) => !candidate.closest('.qtext')) ?? inputs[0];
  const result = input && resultOfField(input);
  const [correctIcon, correctIconColor] = RESULTS[result ?? ''] ?? ['', ''];

  return input
    ? {
        name: input.name,
        value: input.value,
        readOnly: input.readOnly || input.disabled,
        isInline: !!input.closest('.qtext'),
        correctIcon,
        correctIconColor,
        resultClass: result ? `core-question-${result}` : '',
        feedback: readFeedback(element),
      }
    : undefined;
}

/** What stands in the question's text, or in the feedback to the whole question, is shown there. */
function readFeedback(element: HTMLElement): string {
  return Array.from(element.querySelectorAll('.specificfeedback'))
    .filter((feedback) => !feedback.closest('.qtext, .feedback'))
    .map(({ innerHTML }) => innerHTML.trim())
    .join('');
}

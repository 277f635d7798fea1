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
}

const RESULTS: Record<string, [icon: string, colour: string]> = {
  correct: ['fa-check', 'success'],
  partiallycorrect: ['fa-check-square', 'warning'],
  incorrect: ['fa-remove', 'danger'],
};

/** Finds the box in the markup of a question. */
export function readInput(element: HTMLElement): CoreQuestionInput | undefined {
  const input = element.querySelector<HTMLInputElement>('.qtext input[type="text"], .answer input[type="text"]');
  const result = Object.keys(RESULTS).find((name) => input?.classList.contains(name));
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
      }
    : undefined;
}

import { asMark, resultOfField } from './result';

/** A field with choices, as types of questions show it. */
export interface CoreQuestionSelect {
  id: string;
  name: string;
  options: { value: string; label: string }[];
  /** The value of the chosen one. */
  selected: string;
  disabled: boolean;
  /** 1 or 0 when it is marked. */
  isCorrect?: number;
  accessibilityLabel: string;
}

/** @param element The markup of the question, in which the field stands. */
export function readSelect(element: HTMLElement, select: HTMLSelectElement): CoreQuestionSelect {
  const { id, name, disabled } = select;

  return {
    id,
    name,
    disabled,
    options: Array.from(select.options, (option) => ({ value: option.value, label: option.text })),
    selected: select.value,
    isCorrect: asMark(resultOfField(select)),
    accessibilityLabel: element.querySelector(`label[for="${CSS.escape(id)}"]`)?.textContent?.trim() ?? '',
  };
}

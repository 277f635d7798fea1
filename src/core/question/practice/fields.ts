import { type PracticeQuestionView, attributes, escapeText } from './questions';

/** A field with choices. The first, which stands for none, has no value. */
export function drawSelect(
  view: PracticeQuestionView,
  field: string,
  options: [value: string, text: string][],
  fraction: number,
  more: Record<string, string> = {},
): string {
  const value = view.response[field] ?? '';
  const rows = [['', ''], ...options].map(
    ([option, text]) =>
      `<option ${attributes({ value: option, selected: option === value })}>${escapeText(text)}</option>`,
  );
  const given = { name: view.name(field), disabled: view.readOnly, class: value && view.resultClass(fraction) };

  return `<select ${attributes({ ...given, ...more })}>${rows.join('')}</select>`;
}

/** A box for an answer of one line. */
export function drawInput(view: PracticeQuestionView, field: string, fraction: number, size?: number): string {
  const value = view.response[field] ?? '';

  return `<input ${attributes({
    type: 'text',
    name: view.name(field),
    value,
    size,
    readonly: view.readOnly,
    class: value && view.resultClass(fraction),
  })}>`;
}

/** The icon of an answer in a text that is right or wrong. */
export function drawResult(view: PracticeQuestionView, field: string, isRight: boolean): string {
  const result = view.response[field] && view.resultClass(Number(isRight));

  return result ? `<span class="resulticon ${result}"></span>` : '';
}

/** A field in a text. No line ends between it and its icon. */
export function withIcon(drawn: string, icon: string): string {
  return icon
    ? `<span style="display: inline-flex; align-items: center; gap: 4px; max-width: 100%">${drawn}${icon}</span>`
    : drawn;
}

/** What is right of several parts that count alike. */
export function share(results: boolean[]): number {
  return results.filter(Boolean).length / (results.length || 1);
}

/** Choices in an order, and so with numbers, that says nothing of where they belong. */
export function mixed(choices: string[]): string[] {
  return [...choices].sort();
}

/** The places of a text that says "[[1]]" where the first of the words belongs, and the word for each. */
export class PracticeGaps {
  private static readonly GAP = /\[\[(\d+)\]\]/g;
  readonly choices: string[];
  readonly answers: string[];

  constructor(
    private readonly text: string,
    words: string[],
  ) {
    this.choices = mixed(words);
    this.answers = Array.from(text.matchAll(PracticeGaps.GAP), ([, number]) => words[Number(number) - 1]);
  }

  /** @param draw Gives the markup of a gap, which has a field "p1", "p2" and so on. */
  draw(draw: (field: string, number: number) => string): string {
    let number = 0;

    return this.text.replace(PracticeGaps.GAP, () => draw(`p${++number}`, number));
  }

  isRight(number: number, response: Record<string, string>): boolean {
    return this.choices[Number(response[`p${number}`]) - 1] === this.answers[number - 1];
  }

  isComplete(response: Record<string, string>): boolean {
    return this.answers.every((_, index) => Number(response[`p${index + 1}`]));
  }

  grade(response: Record<string, string>): number {
    return share(this.answers.map((_, index) => this.isRight(index + 1, response)));
  }
}

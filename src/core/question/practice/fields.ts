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

/** What is right of several parts that count alike. */
export function share(results: boolean[]): number {
  return results.filter(Boolean).length / (results.length || 1);
}

export const INPUTS = 'input, select, textarea, [contenteditable]';

/** A field is called like its place in the work, or like the last part of that. */
export function findField(form: HTMLElement, path: string): HTMLElement | undefined {
  const fields = [...form.querySelectorAll<HTMLElement>('[name]')];
  const nameOf = (field: HTMLElement): string => field.getAttribute('name') || '-';

  return fields.find((field) => nameOf(field) === path) ?? fields.find((field) => path.endsWith(`.${nameOf(field)}`));
}

/** What the user calls a field: as it is told to screen readers. */
export function labelOf(field: HTMLElement): string {
  const control = field.matches(INPUTS) ? field : field.querySelector<HTMLElement>(INPUTS);
  const label = (control as HTMLInputElement | null)?.labels?.[0] ?? field;
  // Neither what stands in the field, nor that it is required.
  const ownText = [...label.childNodes]
    .filter((node) => node.nodeType === Node.TEXT_NODE)
    .map(({ textContent }) => textContent)
    .join(' ');
  const named = [control, field].map((element) => element?.getAttribute('aria-label'));

  return (named.find(Boolean) ?? ownText).replace(/\s+/g, ' ').trim();
}

export const INPUTS = 'input, select, textarea, [contenteditable]';

/** A field is called like its place in the work, or like the last part of that. */
export function findField(form: HTMLElement, path: string): HTMLElement | undefined {
  const fields = [...form.querySelectorAll<HTMLElement>('[name]')];
  const nameOf = (field: HTMLElement): string => field.getAttribute('name') || '-';

  return fields.find((field) => nameOf(field) === path) ?? fields.find((field) => path.endsWith(`.${nameOf(field)}`));
}

/** What the user calls a field. */
export function labelOf(field: HTMLElement): string {
  const control = field.matches(INPUTS) ? field : field.querySelector<HTMLElement>(INPUTS);
  const before = field.previousElementSibling;
  const label = (control as HTMLInputElement | null)?.labels?.[0] ?? (before?.matches('.core-label') ? before : field);
  // Neither what stands in the field, nor that it is required.
  const text = [...label.childNodes]
    .map((node) => (node.nodeType === Node.TEXT_NODE ? node.textContent : ''))
    .join(' ');

  return (text.trim() || control?.getAttribute('aria-label') || '').replace(/\s+/g, ' ').trim();
}

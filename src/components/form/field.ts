export const INPUTS = 'input, select, textarea, [contenteditable]';

/** A field is called like its place in the work, or like the last part of that. */
export function findField(form: HTMLElement, path: string): HTMLElement | undefined {
  const fields = [...form.querySelectorAll<HTMLElement>('[name]')];
  const nameOf = (field: HTMLElement): string => field.getAttribute('name') || '-';

  return fields.find((field) => nameOf(field) === path) ?? fields.find((field) => path.endsWith(`.${nameOf(field)}`));
}

/** What takes the focus of a field, or of a label around it. */
export function controlOf(field: HTMLElement): HTMLElement {
  // An `ion-select` has it in its inside.
  const inner = field.shadowRoot?.querySelector<HTMLElement>('button');

  return inner ?? (field.matches(INPUTS) ? field : (field.querySelector<HTMLElement>(INPUTS) ?? field));
}

/** What the user calls a field. */
export function labelOf(field: HTMLElement): string {
  const legend = field.matches('fieldset') && field.querySelector('legend');
  if (legend) {
    return (legend.textContent ?? '').replace(/\s+/g, ' ').trim();
  }
  const control = field.matches(INPUTS) ? field : field.querySelector<HTMLElement>(INPUTS);
  const before = field.previousElementSibling;
  const label = (control as HTMLInputElement | null)?.labels?.[0] ?? (before?.matches('.core-label') ? before : field);
  // Neither what stands in the field, nor that it is required.
  const text = [...label.childNodes]
    .map((node) => (node.nodeType === Node.TEXT_NODE ? node.textContent : ''))
    .join(' ');

  return (text.trim() || control?.getAttribute('aria-label') || '').replace(/\s+/g, ' ').trim();
}

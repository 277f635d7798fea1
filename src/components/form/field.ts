export const INPUTS = 'input, select, textarea, [contenteditable]';

/** Finds the field for a path in the work. Its name is the whole path, or the last part of it. */
export function findField(form: HTMLElement, path: string): HTMLElement | undefined {
  const fields = [...form.querySelectorAll<HTMLElement>('[name]')];
  const nameOf = (field: HTMLElement): string => field.getAttribute('name') || '-';

  return fields.find((field) => nameOf(field) === path) ?? fields.find((field) => path.endsWith(`.${nameOf(field)}`));
}

/** Gives the element that takes the focus: the field itself, or the input inside it. */
export function controlOf(field: HTMLElement): HTMLElement {
  // An `ion-select` has it in its inside.
  const inner = field.shadowRoot?.querySelector<HTMLElement>('button');

  return inner ?? (field.matches(INPUTS) ? field : (field.querySelector<HTMLElement>(INPUTS) ?? field));
}

/** Gives the label of a field, as the user reads it. */
export function labelOf(field: HTMLElement): string {
  const legend = field.matches('fieldset') && field.querySelector('legend');
  if (legend) {
    return (legend.textContent ?? '').replace(/\s+/g, ' ').trim();
  }
  const control = field.matches(INPUTS) ? field : field.querySelector<HTMLElement>(INPUTS);
  const before = field.previousElementSibling;
  const label = (control as HTMLInputElement | null)?.labels?.[0] ?? (before?.matches('.core-label') ? before : field);
  // Leaves out the value of the field and the mark for required ones. A browser that translates puts words into a FONT.
  const text = [...label.childNodes]
    .map((node) => (/^(#text|FONT)$/.test(node.nodeName) ? node.textContent : ''))
    .join(' ');

  return (text.trim() || control?.getAttribute('aria-label') || '').replace(/\s+/g, ' ').trim();
}

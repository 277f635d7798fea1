import type { CoreQuestionAnswers } from '../server';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const FIELDS = 'input[name], select[name], textarea[name]';
/** Members of a form that hold no answer. */
const NO_ANSWER = /^(submit|button|reset|image|file)$/;
const HOST = 'core-question';
const SEQUENCE_CHECK = 'sequencecheck';

export function findSequenceCheck(element: Element): HTMLInputElement | null {
  return element.querySelector<HTMLInputElement>(`input[type="hidden"][name*="${SEQUENCE_CHECK}"]`);
}

/** What the names of a question's own fields begin with, known from that of its sequence check. */
export function prefixOf(sequenceCheckName: string): string {
  return sequenceCheckName.slice(0, sequenceCheckName.indexOf(SEQUENCE_CHECK)).replace(/:$/, '');
}

/**
 * What a submission of the form would send for the fields in an element. Texts of questions may hold fields as well: in
 * a question only its own count.
 */
export function readFields(element: Element): CoreQuestionAnswers {
  const answers: CoreQuestionAnswers = {};
  const prefixes = new Map<Element, string | undefined>();

  for (const field of Array.from(element.querySelectorAll<Field>(FIELDS))) {
    const host = field.closest(HOST);
    if (host && !prefixes.has(host)) {
      const check = findSequenceCheck(host);
      prefixes.set(host, check ? prefixOf(check.name) : undefined);
    }
    const isOwn = !host || (prefixes.get(host) !== undefined && field.name.startsWith(prefixes.get(host)!));
    const isOff = /^(checkbox|radio)$/.test(field.type) && !(field as HTMLInputElement).checked;
    if (isOwn && !isOff && !field.disabled && !NO_ANSWER.test(field.type)) {
      answers[field.name] = field.value;
    }
  }

  return answers;
}

/** Puts answers into the fields of markup that is about to be shown. */
export function writeFields(element: Element, answers: CoreQuestionAnswers): void {
  for (const field of Array.from(element.querySelectorAll<Field>(FIELDS))) {
    const value = answers[field.name];
    if (value === undefined || field.name.includes(SEQUENCE_CHECK)) {
      continue;
    }
    if (field.tagName === 'SELECT') {
      Array.from((field as HTMLSelectElement).options).forEach((option) =>
        option.toggleAttribute('selected', option.value === value),
      );
    } else if (field.tagName === 'TEXTAREA') {
      field.textContent = value;
    } else if (/^(checkbox|radio)$/.test(field.type)) {
      field.toggleAttribute('checked', field.value === value);
    } else if (!hasBox(element, field)) {
      field.setAttribute('value', value);
    }
  }
}

/** Beside a box to tick stands a hidden field with what is sent for an empty one. */
function hasBox(element: Element, field: Field): boolean {
  return field.type === 'hidden' && !!findBox(element, field.name);
}

export function findBox(element: Element, name: string): HTMLInputElement | null {
  return element.querySelector(`input[type="checkbox"][name="${CSS.escape(name)}"]`);
}

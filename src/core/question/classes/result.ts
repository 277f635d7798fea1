/** How good an answer is, in the site's words. */
const RESULTS = ['correct', 'partiallycorrect', 'incorrect'] as const;

export type CoreQuestionResult = (typeof RESULTS)[number];

const FIELDS = 'input:not([type="hidden"]), select, textarea';

export function resultOf(element?: Element | null): CoreQuestionResult | undefined {
  return RESULTS.find((name) => element?.classList.contains(name));
}

/** What the markup says of a field: at the field itself, or at what stands around it and around no other of its kind. */
export function resultOfField(field: Element): CoreQuestionResult | undefined {
  const { tagName } = field;
  const type = field.getAttribute('type');
  const isAlone = (element: Element): boolean =>
    Array.from(element.querySelectorAll(FIELDS)).every(
      (other) => other === field || other.tagName !== tagName || other.getAttribute('type') !== type,
    );

  for (let element: Element | null = field; element && isAlone(element); element = element.parentElement) {
    const result = resultOf(element);
    if (result || element.matches('.answer, .qtext')) {
      return result;
    }
  }

  return undefined;
}

/** 1 or 0 for what is right or wrong, and nothing for what is neither. */
export function asMark(result?: CoreQuestionResult): number | undefined {
  return result === 'correct' ? 1 : result === 'incorrect' ? 0 : undefined;
}

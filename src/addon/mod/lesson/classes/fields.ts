import type { AddonModLessonGiven } from '../server';

/** What stands in the form of a question, by the names of its fields. */
export type AddonModLessonValues = Record<string, string | number | boolean | undefined>;

/** Fields that belong to one choice or one pair have its id behind these. */
export const CHOICE = 'answer-';
export const PAIR = 'pair-';

/** What the fields hold, as the site gets it. */
export function givenIn(values: AddonModLessonValues): AddonModLessonGiven {
  const filled = (kind: string): [id: number, value: string][] =>
    Object.entries(values).flatMap(([name, value]) =>
      value && name.startsWith(kind) ? [[Number(name.slice(kind.length)), String(value)]] : [],
    );
  const pairs = filled(PAIR);
  const choices = filled(CHOICE);
  const { answer } = values;
  if (pairs.length) {
    return { pairs: Object.fromEntries(pairs) };
  }
  if (typeof answer === 'number') {
    return { answers: [answer] };
  }

  return choices.length ? { answers: choices.map(([id]) => id) } : { text: String(answer ?? '') };
}

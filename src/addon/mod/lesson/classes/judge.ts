import { toPlainDigits } from '@classes/digits';

import type {
  AddonModLessonAnswer,
  AddonModLessonGiven,
  AddonModLessonOutcome,
  AddonModLessonPage,
  AddonModLessonShownPage,
} from '../server';

/** What a page makes of an answer. */
export interface AddonModLessonVerdict {
  outcome: AddonModLessonOutcome;
  score: number;
  /** The points that the question has. */
  maximum: number;
  /** Nothing for what a teacher has to read first. */
  iscorrect?: boolean;
}

/** Whether there is anything to judge: an empty form costs no try. */
export function isAnswered(
  { type, answers }: Pick<AddonModLessonShownPage, 'answers' | 'type'>,
  given: AddonModLessonGiven,
): boolean {
  switch (type) {
    case 'content':
      return answers.some(({ id }) => id === given.button);
    case 'matching':
      return Object.values(given.pairs ?? {}).some((text) => !!text);
    case 'essay':
      return hasContent(given.text);
    case 'shortanswer':
    case 'numerical':
      return !!tidy(given.text);
    default:
      return chosenOf(answers, given).length > 0;
  }
}

export function judge(page: AddonModLessonPage, given: AddonModLessonGiven): AddonModLessonVerdict {
  const { type, answers, multi, right = {}, wrong = {} } = page;
  const best = answers.filter(isRight);
  const maximum = pointsOf(page);
  const verdict = (outcome: AddonModLessonOutcome, iscorrect: boolean, score = outcome.score ?? 0) => ({
    outcome: { ...outcome, jumpto: outcome.jumpto ?? (iscorrect ? 'next' : 'this') },
    score: Math.max(0, score),
    maximum,
    iscorrect,
  });

  if (type === 'essay') {
    return { outcome: { jumpto: 'next', ...answers[0] }, score: 0, maximum };
  }
  if (type === 'matching') {
    const isComplete = answers.every(({ id, match }) => given.pairs?.[id] === match);

    return isComplete ? verdict(right, true, maximum) : verdict(wrong, false);
  }
  if (multi) {
    const chosen = chosenOf(answers, given);
    const isSame = chosen.length === best.length && chosen.every(isRight);

    return isSame
      ? verdict(best[0] ?? right, true, maximum)
      : verdict(chosen.find((answer) => !isRight(answer)) ?? wrong, false, 0);
  }
  const found =
    type === 'shortanswer' || type === 'numerical'
      ? answers.find(({ text }) => (type === 'numerical' ? isNumber(text, given) : isText(text, given, page)))
      : chosenOf(answers, given)[0];

  return found ? verdict(found, isRight(found)) : verdict(wrong, false);
}

/** The best that an answer to the page can bring. */
export function pointsOf({ type, answers, right }: AddonModLessonPage): number {
  if (type === 'content') {
    return 0;
  }
  if (type === 'matching' || type === 'essay') {
    return (type === 'essay' ? answers[0] : right)?.score ?? 1;
  }

  return Math.max(0, ...answers.map(({ score = 0 }) => score));
}

function isRight({ score = 0 }: AddonModLessonAnswer): boolean {
  return score > 0;
}

function chosenOf<T extends { id: number }>(answers: T[], given: AddonModLessonGiven): T[] {
  return answers.filter(({ id }) => given.answers?.includes(id));
}

/** A picture or a formula is an answer, too. */
function hasContent(markup = ''): boolean {
  return /<(img|video|audio|math|svg)\b/i.test(markup) || !!tidy(markup.replace(/<[^>]*>|&nbsp;/g, ' '));
}

function tidy(text: unknown = ''): string {
  return String(text ?? '')
    .normalize('NFC')
    .replace(/[\s\u200e\u200f]+/g, ' ')
    .trim();
}

/** An asterisk of the author stands for any text. */
function isText(pattern: string, { text }: AddonModLessonGiven, { usecase }: AddonModLessonPage): boolean {
  const write = (value?: string): string => (usecase ? tidy(value) : tidy(value).toLowerCase());
  const [first, ...parts] = write(pattern).split('*');
  const answer = write(text);
  const last = parts.pop();
  if (last === undefined) {
    return answer === first;
  }
  // What stands between asterisks is found from the left, which finds it if it can be found at all.
  let position = first.length;
  for (const part of parts) {
    const found = answer.indexOf(part, position);
    if (found < 0) {
      return false;
    }
    position = found + part.length;
  }

  return answer.startsWith(first) && answer.endsWith(last) && answer.length - last.length >= position;
}

/** An answer of the author may be a range: "3.1:3.3". */
function isNumber(pattern: string, { text }: AddonModLessonGiven): boolean {
  const value = toNumber(text);
  const [from, to = from] = pattern.split(':').map(toNumber);

  return value >= from && value <= to;
}

/** Learners write numbers with the digits and the decimal sign of their language. */
function toNumber(text?: string): number {
  const written = toPlainDigits(tidy(text)).replace(',', '.').replace(/ /g, '');

  return written ? Number(written) : NaN;
}

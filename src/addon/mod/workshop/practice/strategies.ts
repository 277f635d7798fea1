import type { AddonModWorkshopCriterionRecord } from '../server';

export interface PracticeCriterion {
  title: string;
  description?: string;
  /** The best grade. */
  maximum?: number;
  /** What can be said of it: the bad news first. */
  answers?: [string, string];
  /** From the worst to the best. */
  levels?: { id: number; text: string }[];
}

type Answers = Record<string, any>;

/** How a strategy looks at the answers to one criterion. */
interface PracticeStrategy {
  describe(criterion: PracticeCriterion): Partial<AddonModWorkshopCriterionRecord>;
  /** From 0 to 1; nothing when the answer is missing, or none that there is. */
  judge(answers: Answers, index: number, criterion: PracticeCriterion): number | undefined;
}

const isFilled = (text: unknown): boolean => !!String(text ?? '').replace(/<[^>]*>|\s/g, '');

/** By name. Other features add theirs. */
export const STRATEGIES = new Map<string, PracticeStrategy>([
  [
    'accumulative',
    {
      describe: ({ maximum = 10 }) => ({
        grades: Array.from({ length: maximum + 1 }, (_, index) => ({
          value: maximum - index,
          label: `${maximum - index} out of ${maximum}`,
        })),
      }),
      judge: (answers, index, { maximum = 10 }) => {
        const grade = Number(answers[`grade_${index}`] === '' ? NaN : answers[`grade_${index}`]);

        return Number.isInteger(grade) && grade >= 0 && grade <= maximum ? grade / maximum : undefined;
      },
    },
  ],
  [
    'comments',
    { describe: () => ({}), judge: (answers, index) => (isFilled(answers[`peercomment_${index}`]) ? 1 : undefined) },
  ],
  [
    'numerrors',
    {
      describe: ({ answers: [grade0, grade1] = ['No', 'Yes'] }) => ({ grade0, grade1 }),
      judge: (answers, index) => [0, undefined, 1][Number(answers[`grade_${index}`] || 0) + 1],
    },
  ],
  [
    'rubric',
    {
      describe: ({ levels = [] }) => ({ fields: levels.map(({ id, text }) => ({ levelid: id, definition: text })) }),
      judge: (answers, index, { levels = [] }) => {
        const level = levels.findIndex(({ id }) => String(id) === String(answers[`chosenlevelid_${index}`]));

        return level < 0 ? undefined : level / Math.max(1, levels.length - 1);
      },
    },
  ],
]);

/** What all answers come to, from 0 to 1; nothing when one is missing. */
export function judge(strategy: string, criteria: PracticeCriterion[], answers: Answers): number | undefined {
  const shares = criteria.map((criterion, index) => STRATEGIES.get(strategy)?.judge(answers, index, criterion));

  return shares.some((share) => share === undefined)
    ? undefined
    : shares.reduce<number>((sum, share) => sum + share!, 0) / Math.max(1, shares.length);
}

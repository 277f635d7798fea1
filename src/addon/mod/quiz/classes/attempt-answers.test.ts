import { expect, it } from 'vitest';

import type { CoreQuestionAnswers, CoreQuestionRecord } from '@core/question/server';

import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';
import { answeredAt } from './answers';
import { AddonModQuizAttemptAnswers } from './attempt-answers';

const PREFIX = 'q7:1_';
const SUBMIT = `${PREFIX}-submit`;

it('a changed answer is newer than the one before on a device whose clock is behind, and presses no button again', async () => {
  let form: CoreQuestionAnswers = { [`${PREFIX}:sequencecheck`]: '1', [`${PREFIX}answer`]: 'first' };
  const kept = { ...form, [`${PREFIX}:answered`]: '5001', [SUBMIT]: 'Check' };
  const answers = new AddonModQuizAttemptAnswers(
    {} as AddonModQuizRecord,
    {} as AddonModQuizAttemptRecord,
    '',
    {
      getPrefix: () => PREFIX,
      getSavedAnswers: () => form,
      getAnswersFromForm: () => form,
      prepareAnswers: async (_: unknown, given: CoreQuestionAnswers) => ({ ...given }),
      restoreAnswers: () => undefined,
    } as never,
    { getItem: async () => ({ work: { answers: kept, button: SUBMIT } }) } as never,
    () => 1000,
  );
  await answers.show([{ slot: 1, answered: 5000 } as CoreQuestionRecord]);
  expect(answers.unsent).not.toHaveProperty(SUBMIT);

  form = { ...form, [`${PREFIX}answer`]: 'second' };
  await answers.read(() => ({ querySelector: () => null }) as never);
  expect(answers.unsent[`${PREFIX}answer`]).toBe('second');
  expect(answeredAt(PREFIX, answers.unsent)).toBeGreaterThan(5001);
});

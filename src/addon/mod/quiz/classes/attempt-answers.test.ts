import { expect, it } from 'vitest';

import type { CoreQuestionAnswers, CoreQuestionRecord } from '@core/question/server';

import type { AddonModQuizWork } from '../providers/offline';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';
import { answeredAt } from './answers';
import { AddonModQuizAttemptAnswers } from './attempt-answers';

const PREFIX = 'q7:1_';
const SUBMIT = `${PREFIX}-submit`;

/** @param form What stands in the only question of the page; nothing once that takes no more answers. */
function create(
  form: () => CoreQuestionAnswers | undefined,
  work?: Partial<AddonModQuizWork>,
): AddonModQuizAttemptAnswers {
  return new AddonModQuizAttemptAnswers(
    {} as AddonModQuizRecord,
    {} as AddonModQuizAttemptRecord,
    '',
    {
      getPrefix: () => form() && PREFIX,
      getSavedAnswers: form,
      getAnswersFromForm: form,
      prepareAnswers: async (_: unknown, given: CoreQuestionAnswers) => ({ ...given }),
      restoreAnswers: () => undefined,
    } as never,
    { getItem: async () => work && { work } } as never,
    () => 1000,
  );
}

it('a changed answer is newer than the one before on a device whose clock is behind, and presses no button again', async () => {
  let form: CoreQuestionAnswers = { [`${PREFIX}:sequencecheck`]: '1', [`${PREFIX}answer`]: 'first' };
  const kept = { ...form, [`${PREFIX}:answered`]: '5001', [SUBMIT]: 'Check' };
  const answers = create(() => form, { answers: kept, button: SUBMIT });
  await answers.show([{ slot: 1, answered: 5000 } as CoreQuestionRecord]);
  expect(answers.unsent).not.toHaveProperty(SUBMIT);

  form = { ...form, [`${PREFIX}answer`]: 'second' };
  await answers.read(() => ({ querySelector: () => null }) as never);
  expect(answers.unsent[`${PREFIX}answer`]).toBe('second');
  expect(answeredAt(PREFIX, answers.unsent)).toBeGreaterThan(5001);
});

it('a question is as before when the site has what was sent from here, and not when it was answered or closed elsewhere', async () => {
  const check = { [`${PREFIX}:sequencecheck`]: '1' };
  const mine = { ...check, [`${PREFIX}answer`]: 'mine' };
  for (const [later, isAsBefore] of [
    [mine, true],
    [check, false],
    [{ ...check, [`${PREFIX}answer`]: 'theirs' }, false],
    [undefined, false],
  ] as const) {
    let form: CoreQuestionAnswers | undefined = check;
    const answers = create(() => form);
    await answers.show([{ slot: 1 } as CoreQuestionRecord]);
    answers.sent(mine);
    form = later;
    await answers.show([{ slot: 1 } as CoreQuestionRecord]);
    expect(answers.isAsBefore(1), JSON.stringify(later)).toBe(isAsBefore);
  }
});

it('an answer from here that arrives while its writer goes on is none from elsewhere', async () => {
  let form: CoreQuestionAnswers = { [`${PREFIX}:sequencecheck`]: '1' };
  const answers = create(() => form);
  await answers.show([{ slot: 1 } as CoreQuestionRecord]);
  const times = [];
  for (const text of ['Os', 'Osmosis']) {
    form = { ...form, [`${PREFIX}answer`]: text };
    await answers.read(() => ({}) as never);
    times.push(answeredAt(PREFIX, answers.unsent));
  }
  form = { ...form, [`${PREFIX}answer`]: 'Os' };
  for (const answered of [times[0], times[0] - 1]) {
    await answers.show([{ slot: 1, answered } as CoreQuestionRecord]);
    expect(answers.isAsBefore(1)).toBe(answered === times[0]);
    form = { ...form, [`${PREFIX}answer`]: 'Diffusion' };
  }
});

it.each([
  [5001, 'mine', true],
  [5002, 'theirs', false],
])('what waits here gives way to a newer answer of the site, and not to itself, %s', async (answered, text, waits) => {
  const form = { [`${PREFIX}:sequencecheck`]: '1', [`${PREFIX}answer`]: text };
  const mine = { ...form, [`${PREFIX}answer`]: 'mine', [`${PREFIX}:answered`]: '5001' };
  const answers = create(() => form, { answers: mine });
  await answers.show([{ slot: 1, answered } as CoreQuestionRecord]);
  expect(answers.isEmpty).toBe(!waits);
});

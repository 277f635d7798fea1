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
  clock = createClock(),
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
    { getItem: async () => work && { work }, keep: async () => ({ work }) } as never,
    clock,
  );
}

function createClock() {
  let time = 1000;

  return { end: 0, now: () => (time += 10) };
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

it('what was typed before the end counts although it is read after it, and nothing later takes its place', async () => {
  const clock = { end: 10, now: () => 0 };
  let form: CoreQuestionAnswers = {};
  const answers = create(() => form, undefined, clock);
  await answers.show([{ slot: 1 } as CoreQuestionRecord]);
  const readAt = async (time: number, answer: string): Promise<string> => {
    clock.now = () => time;
    form = { [`${PREFIX}:sequencecheck`]: '1', [`${PREFIX}answer`]: answer };
    await answers.read(() => ({ querySelector: () => null }) as never);

    return answers.unsent[`${PREFIX}answer`];
  };
  expect(await readAt(9900, 'Osm')).toBe('Osm');
  expect(await readAt(10200, 'Osmo')).toBe('Osmo');
  expect(answeredAt(PREFIX, answers.unsent)).toBeLessThan(10000);
  expect(await readAt(10500, 'Osmos')).toBe('Osmo');

  clock.end = 20;
  expect(await readAt(10800, 'Osmosi'), 'a teacher has given more time').toBe('Osmosi');
  expect(await readAt(3600000, 'Osmosis'), 'the device has slept').toBe('Osmosi');
  clock.end = 0;
  expect(await readAt(3600000, 'Osmosis'), 'there is no end').toBe('Osmosis');
});

const CHECK = { [`${PREFIX}:sequencecheck`]: '1' };
const MINE = { ...CHECK, [`${PREFIX}answer`]: 'mine', [`${PREFIX}:answered`]: '900' };
const THEIRS = { ...CHECK, [`${PREFIX}answer`]: 'theirs' };

it.each<[what: string, later: CoreQuestionAnswers | undefined, more: Partial<CoreQuestionRecord>, isChanged: boolean]>([
  ['the site has what was sent from here', MINE, { answered: 900, state: 'complete' }, false],
  ['it was answered elsewhere', THEIRS, { answered: 1011, state: 'complete' }, true],
  ['the answer was checked elsewhere', MINE, { answered: 900, state: 'incorrect', mark: 0 }, true],
  ['it was closed elsewhere', undefined, { answered: 900 }, true],
])('a question is only drawn anew when it looks different: %s', async (_, later, more, isChanged) => {
  let form: CoreQuestionAnswers | undefined = CHECK;
  const answers = create(() => form);
  await answers.show([{ slot: 1, state: 'notyetanswered' } as CoreQuestionRecord]);
  form = MINE;
  await answers.read(() => ({}) as never);
  answers.sent(answers.unsent);
  form = later;
  const question = { slot: 1, ...more } as CoreQuestionRecord;
  expect((await answers.show([question])).changed.has(1)).toBe(isChanged);
  expect((await answers.show([question])).changed.size).toBe(0);
});

it('what another tab has written and not sent yet takes the place of what is shown, once', async () => {
  const work: Partial<AddonModQuizWork> = { answers: {} };
  const answers = create(() => CHECK, work);
  const show = async () => [...(await answers.show([{ slot: 1 } as CoreQuestionRecord])).changed];
  await show();
  work.answers = { ...THEIRS, [`${PREFIX}:answered`]: '5001' };
  expect([await show(), await show()]).toEqual([[1], []]);
});

it('an older answer that still stands in the form does not take the place of what another tab has written', async () => {
  const work: Partial<AddonModQuizWork> = { answers: {} };
  let form: CoreQuestionAnswers = CHECK;
  const answers = create(() => form, work);
  await answers.show([{ slot: 1 } as CoreQuestionRecord]);
  form = MINE;
  await answers.read(() => ({}) as never);
  work.answers = { ...THEIRS, [`${PREFIX}:answered`]: '5001' };
  await answers.keep();
  expect(await answers.read(() => ({}) as never)).toBe(false);
  expect(answers.unsent[`${PREFIX}answer`]).toBe('theirs');
  expect([...(await answers.show([{ slot: 1 } as CoreQuestionRecord])).changed]).toEqual([1]);

  // Whoever goes on from there hears nothing of another answer when the site has got that one.
  form = { ...THEIRS, [`${PREFIX}answer`]: 'theirs and mine' };
  await answers.read(() => ({}) as never);
  form = THEIRS;
  expect(await answers.show([{ slot: 1, answered: 5001 } as CoreQuestionRecord])).toMatchObject({ replaced: [] });
});

it('an older answer that the page still shows does not take the place of what another device has sent', async () => {
  let form: CoreQuestionAnswers = MINE;
  const answers = create(() => form);
  await answers.show([{ slot: 1, answered: 900 } as CoreQuestionRecord]);
  form = THEIRS;
  const { changed } = await answers.show([{ slot: 1, answered: 5001 } as CoreQuestionRecord], undefined, true);
  form = MINE;
  expect(await answers.read(() => ({}) as never)).toBe(false);
  answers.drawn(changed);
  form = THEIRS;
  expect(await answers.read(() => ({}) as never)).toBe(false);
  form = MINE;
  expect(await answers.read(() => ({}) as never)).toBe(true);
});

it('an answer from here that arrives while its writer goes on is none from elsewhere', async () => {
  let form: CoreQuestionAnswers = CHECK;
  const answers = create(() => form);
  await answers.show([{ slot: 1 } as CoreQuestionRecord]);
  const type = async (text: string): Promise<number> => {
    form = { ...form, [`${PREFIX}answer`]: text };
    await answers.read(() => ({}) as never);

    return answeredAt(PREFIX, answers.unsent);
  };
  const first = await type('Os');
  const last = await type('Osmosis');
  const read = async (text: string, answered: number) => {
    form = { ...form, [`${PREFIX}answer`]: text };

    return (await answers.show([{ slot: 1, number: 1, answered } as CoreQuestionRecord])).replaced;
  };
  expect(await read('Os', first)).toEqual([]);
  expect(await read('Diffusion', (first + last) / 2)).toEqual([{ number: 1, text: 'Diffusion' }]);
});

it('a text that the site got only after the later answer was given is given back, and one that it had before or that was gone on with is not', async () => {
  const texts = [];
  for (const [answered, later] of [
    [1005, 'theirs'],
    [2000, 'theirs'],
    [1005, '<p>mi&nbsp;and more ne</p>'],
  ] as const) {
    let form: CoreQuestionAnswers = CHECK;
    const answers = create(() => form);
    await answers.show([{ slot: 1, number: 1 } as CoreQuestionRecord]);
    answers.sent(MINE);
    form = { ...THEIRS, [`${PREFIX}answer`]: later };
    texts.push((await answers.show([{ slot: 1, number: 1, answered } as CoreQuestionRecord])).left);
  }
  expect(texts).toEqual([[{ number: 1, text: 'mine' }], [], []]);
});

it('a text in a question that takes no answers any more is given back', async () => {
  let form: CoreQuestionAnswers | undefined = CHECK;
  const answers = create(() => form);
  await answers.show([{ slot: 1, number: 1 } as CoreQuestionRecord]);
  form = MINE;
  await answers.read(() => ({}) as never);
  form = undefined;
  expect((await answers.show([{ slot: 1, number: 1 } as CoreQuestionRecord])).left).toEqual([
    { number: 1, text: 'mine' },
  ]);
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

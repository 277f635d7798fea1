import { expect, it } from 'vitest';

import { PracticeSite } from '@site/server';

import type { AddonModQuizProgress } from '../server';
import { attemptsAt, findByName } from './quizzes';

/** What only a result or an explanation has in it. */
const GIVEN_AWAY = /correct|feedback|fraction|"mark":/i;

async function begin(name: string) {
  const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  const quizid = findByName(site.world, name).module.instance;
  const { attempt } = await site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} });
  const answer = (slot: number, value: string, sequence = 1, finishattempt = false): Promise<AddonModQuizProgress> =>
    site.callAs('mina', 'mod_quiz_process_attempt', {
      attemptid: attempt.id,
      data: {
        [`q${attempt.uniqueid}:${slot}_:sequencecheck`]: String(sequence),
        [`q${attempt.uniqueid}:${slot}_answer`]: value,
      },
      preflightdata: {},
      finishattempt,
      timeup: false,
    });

  return { site, quizid, attemptid: attempt.id, answer };
}

it('gives nothing away before the attempt is over', async () => {
  const { site, attemptid, answer } = await begin('Every kind of question');
  await answer(12, 'Osmosis');

  for (let page = 0; page < 12; page++) {
    const { questions } = await site.callAs('mina', 'mod_quiz_get_attempt_data', { attemptid, page });
    expect(JSON.stringify(questions).replaceAll('deferredfeedback', '')).not.toMatch(GIVEN_AWAY);
  }
  const { questions } = await site.callAs('mina', 'mod_quiz_get_attempt_summary', { attemptid });
  expect(JSON.stringify(questions).replaceAll('deferredfeedback', '')).not.toMatch(GIVEN_AWAY);
  await expect(site.callAs('mina', 'mod_quiz_get_attempt_review', { attemptid, page: -1 })).rejects.toThrow();
  await site.stop();
});

it('lets nobody see or answer the attempt of somebody else, and nobody answer twice', async () => {
  const { site, quizid, attemptid, answer } = await begin('For the train');
  await expect(site.callAs('omar', 'mod_quiz_get_attempt_data', { attemptid, page: 0 })).rejects.toThrow(
    'somebody else',
  );
  await expect(site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} })).rejects.toThrow(
    'in progress',
  );
  await answer(2, 'Osmosis');
  await expect(answer(2, 'Diffusion')).rejects.toThrow('has gone on');
  await answer(2, 'Osmosis', 2, true);
  await expect(answer(2, 'Diffusion', 2)).rejects.toThrow('already been finished');
  await site.stop();
});

it('has a desk where a teacher grants time and closes an attempt, and a student does not', async () => {
  const { site, attemptid } = await begin('Five minutes');
  const [attempt] = attemptsAt(site.world);
  const act = async (username: string, what: string): Promise<void> => {
    const body = new URLSearchParams({ username, password: 'practice', attempt: String(attemptid), do: what });
    await (await fetch(`${site.url}/quiz/desk`, { method: 'POST', body })).text();
  };
  await act('omar', 'prolong');
  expect(attempt.extra).toBe(0);
  await act('ada', 'prolong');
  expect(attempt.extra).toBe(300);
  await act('ada', 'close');
  expect(attempt.timefinish).toBeGreaterThan(0);
  await site.stop();
});

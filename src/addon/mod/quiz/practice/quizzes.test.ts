/*
 * Runs the quiz functions against a real practice site, called as its users would call them. Each
 * test begins with a site and an attempt of its own and stops the site at the end, so no state
 * passes between tests. Some tests also hold the attempt object from the site's memory and move
 * the world's clock, which lets hours pass without waiting.
 */
import { expect, it } from 'vitest';

import { PracticeSite } from '@site/server';

import type { AddonModQuizProgress } from '../server';
import { attemptsAt, findByName } from './quizzes';

/** What only a result or an explanation has in it. */
const GIVEN_AWAY = /correct|feedback|fraction|"mark":/i;

/**
 * Starts the attempt as mina and returns a helper that hands in one answer for it. The field names
 * must have the prefix that startAttempt gives each question, made of the usage and the slot. The
 * sequence has to match the question's present one, which is 1 before the first answer.
 */
async function begin(name: string) {
  const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  const quizid = findByName(site.world, name).module.instance;
  const { attempt } = await site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} });
  const answer = (
    slot: number,
    value: string,
    sequence = 1,
    finishattempt = false,
    answered = '',
  ): Promise<AddonModQuizProgress> =>
    site.callAs('mina', 'mod_quiz_process_attempt', {
      attemptid: attempt.id,
      data: {
        [`q${attempt.uniqueid}:${slot}_:sequencecheck`]: String(sequence),
        [`q${attempt.uniqueid}:${slot}_answer`]: value,
        [`q${attempt.uniqueid}:${slot}_:answered`]: answered,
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
    // The name of the behaviour contains the word feedback and would match the pattern, so it is
    // taken out first.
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
  // The first answer moved the question on, so a second form with sequence 1 is out of date. The
  // next call sends 2 and hands the attempt in, after which even a matching form is refused.
  await expect(answer(2, 'Diffusion')).rejects.toThrow('has gone on');
  await answer(2, 'Osmosis', 2, true);
  await expect(answer(2, 'Diffusion', 2)).rejects.toThrow('already been finished');
  await site.stop();
});

it('counts what was answered in time, however late it comes, until its writer has seen the results', async () => {
  const { site, attemptid, answer } = await begin('Quiz: membranes');
  // This is the object the site itself works on, so later changes can be read from it without
  // another call.
  const [attempt] = attemptsAt(site.world);
  const start = site.world.milliseconds;
  // A moment as the client reports it: milliseconds since the start of the attempt, as text.
  const minute = (count: number): string => String(start + count * 60000);
  await answer(3, 'Diffusion', 1, false, minute(0));
  // Far beyond the 1200 seconds and the 60 of grace, so the next call that enters the attempt
  // closes it.
  site.world.pass(7200);

  // It was closed at the end of its twenty minutes.
  await site.callAs('mina', 'mod_quiz_get_attempt_summary', { attemptid });
  const { timefinish } = attempt;
  expect(timefinish).toBe(attempt.timestart + 1200);
  // Given after 10 of 20 minutes, so it replaces the wrong answer and earns its mark, while the
  // finish stays where it was. Closing moved the questions on, but takeLateAnswers puts in the
  // current sequence checks.
  expect((await answer(3, 'Osmosis', 2, true, minute(10))).attempt).toMatchObject({ sumgrades: 1, timefinish });
  // Minute 30 lies after the end, so this is no late answer and meets the usual refusal.
  await expect(answer(5, '2', 1, true, minute(30))).rejects.toThrow('already been finished');

  // Looking at the review as the owner ends the taking of late answers. Minute 15 would have
  // counted before.
  await site.callAs('mina', 'mod_quiz_get_attempt_review', { attemptid, page: -1 });
  await expect(answer(5, '2', 1, true, minute(15))).rejects.toThrow('already been finished');
  await site.stop();
});

it('lets nobody change what they have left behind where they go from page to page', async () => {
  const { site, attemptid, answer } = await begin('Page by page');
  const [{ questions }] = attemptsAt(site.world);
  // A second before page 1 is opened, so this answer to page 0 still counts although it arrives
  // afterwards.
  const before = String(site.world.milliseconds - 1000);
  for (const page of [0, 1]) {
    await site.callAs('mina', 'mod_quiz_get_attempt_data', { attemptid, page });
  }
  await answer(1, '1', 1, false, before);
  site.world.pass(60);
  // Given after page 1 was opened, so it is dropped without an error. That happens before the
  // sequence is checked, which is why the old sequence 1 does not make the call fail.
  await answer(1, '2', 1, false, String(site.world.milliseconds));
  expect(questions[0].response['answer']).toBe('1');
  await site.stop();
});

it('has a desk where a teacher grants time and closes an attempt, and a student does not', async () => {
  const { site, attemptid } = await begin('Five minutes');
  const [attempt] = attemptsAt(site.world);
  const act = async (username: string, what: string): Promise<void> => {
    const body = new URLSearchParams({ username, password: 'practice', attempt: String(attemptid), do: what });
    // Reading the reply to its end makes sure the desk has acted before the test looks at the
    // attempt.
    await (await fetch(`${site.url}/quiz/desk`, { method: 'POST', body })).text();
  };
  await act('omar', 'prolong');
  expect(attempt.extra).toBe(0);
  await act('ada', 'prolong');
  expect(attempt.extra).toBe(300);
  // Has to come last, because the desk only finds attempts that are still open.
  await act('ada', 'close');
  expect(attempt.timefinish).toBeGreaterThan(0);
  await site.stop();
});

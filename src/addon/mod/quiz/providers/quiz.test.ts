// @vitest-environment jsdom
import { DestroyRef, runInInjectionContext } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../../testing/services';
import { withTime } from '../classes/answers';
import { AddonModQuizSitting } from '../classes/sitting';
import { findByName } from '../practice/quizzes';
import { AddonModQuizModule } from '../quiz.module';
import type { AddonModQuizRecord } from '../server';
import { AddonModQuizOfflineProvider } from './offline';
import { AddonModQuizPrefetchHandler } from './prefetch-handler';
import { AddonModQuizProvider } from './quiz';

let site: PracticeSite;
let services: ReturnType<typeof createServices>;
let quizzes: AddonModQuizProvider;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  services = createServices([{ provide: DestroyRef, useValue: { onDestroy: () => undefined } }]);
  services.get(CoreFeaturesProvider).add([AddonModQuizModule]);
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
  quizzes = services.get(AddonModQuizProvider);
});

afterEach(() => site.stop());

async function begin(name = 'For the train') {
  const { module, course } = findByName(site.world, name);
  const quiz = { id: module.instance, course: course.id, name } as AddonModQuizRecord;
  const { attempt } = await quizzes.startAttempt(quiz.id, {});

  return { quiz, attempt, module, courseId: course.id };
}

test('who frees space on the device is told of an attempt that needs what is stored', async () => {
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const { module, course } = findByName(site.world, 'For the train');
  await quizzes.getQuiz(course.id, module.id);
  await quizzes.getUserAttempts(module.instance);
  expect(await quizzes.getNamesUnderWay(siteId)).toEqual([]);
  await begin('For the train');
  expect(await quizzes.getNamesUnderWay(siteId)).toEqual(['For the train']);
});

test('without a connection no old answer passes for the clock of the site', async () => {
  const { attempt } = await begin('Five minutes');
  const read = () => Promise.all([quizzes.getAttemptData(attempt.id, 0), quizzes.getAttemptSummary(attempt.id)]);
  expect((await read()).every(({ timenow }) => timenow > 0)).toBe(true);

  site.faults.set('*', { kind: 'drop' });
  expect((await read()).map(({ timenow }) => timenow)).toEqual([0, 0]);
});

test('without a connection an answer that the site has got is still there', async () => {
  const { quiz, attempt } = await begin();
  await Promise.all([quizzes.getAttemptData(attempt.id, 0), quizzes.getAttemptSummary(attempt.id)]);
  const prefix = `q${attempt.uniqueid}:2_`;
  const given = { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: 'Osmosis' };
  await quizzes.processAttempt(quiz, attempt, withTime(prefix, given, Date.now()), {});

  site.faults.set('*', { kind: 'drop' });
  const clock = { take: () => undefined } as unknown as CoreCourseAttemptClock;
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const sitting = runInInjectionContext(services, () => new AddonModQuizSitting(quiz, attempt, {}, clock, siteId));
  const { questions } = await sitting.getPage(0, 5000);
  await sitting.loadSummary();
  expect(questions.map(({ html }) => html.includes('value="Osmosis"'))).toEqual([false, true]);
  expect(sitting.getNavigation().map(({ state }) => state === 'complete')).toEqual([false, true, false, false]);
  expect(sitting.hasUnsent).toBe(false);
});

test('an attempt that was handed in later and is refused then does not pass for handed in', async () => {
  const { quiz, attempt } = await begin();
  site.faults.set('mod_quiz_process_attempt', { kind: 'drop' });
  await quizzes.processAttempt(quiz, attempt, {}, {}, true);

  site.faults.set('mod_quiz_process_attempt', { kind: 'error', errorcode: 'hidden', message: 'No.', final: true });
  await services.get(CoreOfflineQueue).sendAll();
  expect(await services.get(AddonModQuizOfflineProvider).getItem(quiz.id, attempt.id)).toMatchObject({
    isRefused: true,
    work: { finish: true },
  });
});

test('an attempt that may not be reviewed yet keeps no quiz from being taken along', async () => {
  const { quiz, attempt, module, courseId } = await begin();
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  await quizzes.processAttempt(quiz, attempt, {}, {}, true);

  site.faults.set('mod_quiz_get_attempt_review', { kind: 'error', errorcode: 'noreview', message: 'No.', final: true });
  await services.get(AddonModQuizPrefetchHandler).prefetch(module as never, courseId, false, undefined, siteId);
});

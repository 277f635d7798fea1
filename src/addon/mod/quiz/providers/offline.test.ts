import { runInInjectionContext } from '@angular/core';
import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import { withTime } from '../classes/answers';
import { attemptsAt } from '../practice/quizzes';
import { AddonModQuizModule } from '../quiz.module';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';
import { AddonModQuizOfflineProvider, workOf } from './offline';
import { AddonModQuizProvider } from './quiz';
import { AddonModQuizSyncProvider } from './sync';

test(
  'whatever goes wrong, the site has the answer that was given last to each question',
  { timeout: 120000 },
  async () => {
    const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
    const { module, course } = { ...site.world.getModule(quizNamed(site, 'For the train'))! };
    const quiz = { id: module.instance, course: course.id, name: module.name } as AddonModQuizRecord;
    const attempts = new Map<string, AddonModQuizAttemptRecord>();
    for (const username of ['mina', 'omar']) {
      const { attempt } = await site.callAs(username, 'mod_quiz_start_attempt', { quizid: quiz.id, preflightdata: {} });
      attempts.set(username, attempt);
    }
    const latest = new Map<string, { time: number; answer: string }>();
    let time = 0;

    const left = await walkOffline({
      site,
      users: ['mina', 'omar'],
      steps: 400,
      features: [AddonModQuizModule],
      act: async ({ services, username, siteId, random, pick }) => {
        const attempt = attempts.get(username)!;
        const offline = services.get(AddonModQuizOfflineProvider);
        const provider = services.get(AddonModQuizProvider);
        const prefix = `q${attempt.uniqueid}:${pick([2, 4])}_`;
        const answer = String(Math.floor(random() * 1000));
        const given = { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: answer };
        const now = ++time;
        const answers = withTime(prefix, given, now);
        // What the application did not live to store was never there.
        await offline.keep({ ...workOf(quiz, attempt), answers }, {}, siteId);
        // Of two devices the one that is slower to store it may have been answered on first.
        if (now > (latest.get(prefix)?.time ?? 0)) {
          latest.set(prefix, { time: now, answer });
        }
        if (random() < 0.6) {
          await (random() < 0.5
            ? provider.saveAttempt(quiz, attempt, answers, {}, false, siteId)
            : provider.processAttempt(quiz, attempt, answers, {}, false, false, false, siteId));
        }
      },
    });

    expect(left).toEqual([]);
    for (const { usage, questions } of attemptsAt(site.world)) {
      for (const slot of [2, 4]) {
        expect(questions[slot - 1].response['answer'], `question ${slot}`).toBe(
          latest.get(`q${usage}:${slot}_`)?.answer,
        );
      }
    }
    await site.stop();
  },
);

test('two tabs that store an answer at the same moment keep both', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  const services = createServices();
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
  const tabs = [1, 2].map(() => runInInjectionContext(services, () => new AddonModQuizOfflineProvider()));
  const store = (tab: number, answer: string) => {
    const answers = withTime(`q7:${tab}_`, { [`q7:${tab}_:sequencecheck`]: '1', [`q7:${tab}_answer`]: answer }, 1);

    return tabs[tab - 1].keep({ quizid: 1, courseid: 1, name: 'Exam', attemptid: 7, page: 0, answers });
  };
  for (const answer of ['first', 'second']) {
    await Promise.all([store(1, answer), store(2, answer)]);
    expect((await tabs[0].getItem(1, 7))?.work.answers).toMatchObject({
      'q7:1_answer': answer,
      'q7:2_answer': answer,
    });
  }
  await site.stop();
});

test('what is stored after an attempt was handed in does not open it again', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  const services = createServices();
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
  const offline = services.get(AddonModQuizOfflineProvider);
  const work = { quizid: 1, courseid: 1, name: 'Exam', attemptid: 7, page: 0, answers: {} };
  await offline.keep({ ...work, finish: true });
  await offline.keep(work);

  expect((await offline.getItem(1, 7))?.work.finish).toBe(true);
  await site.stop();
});

test('choices that the site refuses for a changed password stay, and go out with the new one', async () => {
  const { site, services, module, quiz } = await install('Behind a password');
  const provider = services.get(AddonModQuizProvider);
  const { attempt } = await provider.startAttempt(quiz.id, { quizpassword: 'nucleus' });
  const prefix = `q${attempt.uniqueid}:1_`;
  const answers = withTime(prefix, { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: '1' }, 1);

  module.data['password'] = 'vacuole';
  const sending = provider.processAttempt(quiz, attempt, answers, { quizpassword: 'nucleus' }, true);
  await expect(sending).rejects.toThrow('password');
  await provider.processAttempt(quiz, attempt, {}, { quizpassword: 'vacuole' });

  const [{ questions, timefinish }] = attemptsAt(site.world);
  expect(questions[0].response['answer']).toBe('1');
  // Who was refused hands in anew.
  expect(timefinish).toBe(0);
  await site.stop();
});

test('a long text that gives way to a later answer from elsewhere is given back to its writer once', async () => {
  const { site, services, quiz } = await install('For the train');
  const { attempt } = await services.get(AddonModQuizProvider).startAttempt(quiz.id, {});
  const given = (slot: number, answer: string, time: number) => {
    const prefix = `q${attempt.uniqueid}:${slot}_`;

    return withTime(prefix, { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: answer }, time);
  };
  // A draft is no step of the attempt, so nothing is refused.
  const data = given(2, 'Short.', 2);
  await site.callAs('mina', 'mod_quiz_save_attempt', { attemptid: attempt.id, data, preflightdata: {} });
  const answers = { ...given(2, 'Small cells have a lot of surface.', 1), ...given(4, 'Osmosis moves the water.', 1) };
  await services.get(AddonModQuizOfflineProvider).keep({ ...workOf(quiz, attempt), answers });

  // The connection breaks in between.
  site.faults.set('mod_quiz_get_attempt_summary', { kind: 'drop' });
  const sync = services.get(AddonModQuizSyncProvider);
  await sync.sync(quiz.id).catch(() => undefined);
  site.faults.clear();
  const { warnings } = await sync.sync(quiz.id);
  expect(warnings).toEqual([expect.stringContaining('a lot of surface')]);
  expect((await sync.sync(quiz.id)).warnings).toEqual([]);
  expect(attemptsAt(site.world)[0].questions.map(({ response }) => response['answer'])).toEqual([
    undefined,
    'Short.',
    undefined,
    'Osmosis moves the water.',
  ]);
  await site.stop();
});

async function install(name: string) {
  const site = await PracticeSite.start({ content: ['addon/mod/quiz'] });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModQuizModule]);
  await services.get(CoreSitesProvider).newSite(site.url, site.createToken(site.world.getUser('mina')!));
  const { module, course } = site.world.getModule(quizNamed(site, name))!;

  return {
    site,
    services,
    module,
    quiz: { id: module.instance, course: course.id, name: module.name } as AddonModQuizRecord,
  };
}

function quizNamed(site: PracticeSite, name: string): number {
  return site.world.getModules('quiz').find((module) => module.name === name)!.id;
}

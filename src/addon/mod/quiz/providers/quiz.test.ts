// @vitest-environment jsdom
import { DestroyRef, runInInjectionContext } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { CoreCourseAttemptClock } from '@core/course/classes/attempt-clock';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSyncProvider } from '@providers/sync';
import { PracticeError } from '@site/practice';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../../testing/services';
import { withTime } from '../classes/answers';
import { AddonModQuizSitting } from '../classes/sitting';
import { attemptsAt, findByName } from '../practice/quizzes';
import { AddonModQuizModule } from '../quiz.module';
import type { AddonModQuizAttemptRecord, AddonModQuizPreflightData, AddonModQuizRecord } from '../server';
import { AddonModQuizAccessRuleDelegate } from './access-rules-delegate';
import { AddonModQuizHelperProvider } from './helper';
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

const stoppedClock = () => ({ updateEnd: vi.fn(), ensureNotBefore: vi.fn(), end: 0, now: () => Date.now() });

/** Opens the attempt, as after a restart. */
function sit(quiz: AddonModQuizRecord, attempt: AddonModQuizAttemptRecord, clock = stoppedClock()) {
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();

  return runInInjectionContext(
    services,
    () => new AddonModQuizSitting(quiz, { ...attempt }, {}, clock as Partial<CoreCourseAttemptClock> as never, siteId),
  );
}

test('who frees space on the device is told of an attempt that needs what is stored', async () => {
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const { module, course } = findByName(site.world, 'For the train');
  await quizzes.getQuiz(course.id, module.id);
  await quizzes.getUserAttempts(module.instance);
  expect(await quizzes.getUnderWay(siteId)).toEqual([]);
  await begin('For the train');
  expect(await quizzes.getUnderWay(siteId)).toEqual([{ cmid: module.id, name: 'For the train' }]);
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
  const sitting = sit(quiz, attempt);
  const { questions } = await sitting.getPage(0);
  await sitting.loadSummary();
  expect(questions.map(({ html }) => html.includes('value="Osmosis"'))).toEqual([false, true]);
  expect(sitting.getNavigation().map(({ state }) => state === 'complete')).toEqual([false, true, false, false]);
  expect(sitting.hasUnsent).toBe(false);
});

test('opened without a connection, an attempt stands where it was and ends when the site has said last', async () => {
  const { quiz, attempt } = await begin('Page by page');
  Object.assign(quiz, { isSequential: true });
  const { data } = findByName(site.world, 'Page by page').module;
  data.timelimit = 600;
  const sitting = sit(quiz, attempt);
  await sitting.getPage(await sitting.findPage());
  await sitting.getPage(1);
  // More time is granted once the pages are on the device.
  attemptsAt(site.world)[0].extra = 300;
  await sitting.loadSummary();

  site.faults.set('*', { kind: 'drop' });
  const clock = stoppedClock();
  const again = sit(quiz, attempt, clock);
  expect(await again.findPage()).toBe(1);
  await again.getPage(1);
  expect(clock.updateEnd).toHaveBeenLastCalledWith({ timenow: 0, endtime: attempt.timestart + 900 });
  expect(clock.ensureNotBefore).toHaveBeenCalledWith(attempt.timestart * 1000);
});

test('where nobody goes back, a device that is behind goes on where the other one is', async () => {
  const { quiz, attempt } = await begin('Page by page');
  Object.assign(quiz, { isSequential: true });
  const sitting = sit(quiz, attempt);
  // Without a connection it has come further than the site knows.
  expect((await sitting.getPage(2)).page).toBe(2);
  expect((await sitting.getPage(1)).page).toBe(2);

  // What it answers on its old page wouldn't count.
  const behind = sit(quiz, attempt);
  await behind.saveDraft();
  expect(behind.isOvertaken).toBe(true);
});

test.each([
  ['mod_quiz_save_attempt', (sitting: AddonModQuizSitting) => sitting.saveDraft()],
  ['mod_quiz_process_attempt', (sitting: AddonModQuizSitting) => sitting.send(() => undefined)],
] as const)('what is typed while %s is on its way makes no failure of the sending', async (name, send) => {
  const { quiz, attempt } = await begin();
  const sitting = sit(quiz, attempt);
  const { questions } = await sitting.getPage(0);
  const prefix = `q${attempt.uniqueid}:2_`;
  const form = document.createElement('div');
  const type = async (answer: string): Promise<void> => {
    form.innerHTML = questions[1].html;
    form.querySelector(`[name="${prefix}answer"]`)!.setAttribute('value', answer);
    await sitting.store((slot) => (slot === 2 ? form : undefined));
  };
  await type('Osm');
  const release = site.hold(name);
  const saving = send(sitting);
  await vi.waitFor(() => expect(site.calls).toContain(name));
  await type('Osmosis');
  release();

  expect(await saving).toBe(true);
  expect(sitting.hasUnsent).toBe(true);
  expect(await sitting.saveDraft()).toBe(true);
  expect(attemptsAt(site.world)[0].questions[1].response['answer']).toBe('Osmosis');
});

test.each([
  ['another question has gone on', [1]],
  ['its answer has gone to the site before, together with another', [1, 2]],
])('a press of a button counts although %s', async (_, slots) => {
  const { quiz, attempt } = await begin('Hear at once what was right');
  const give = (slot: number, answer: string): Record<string, string> => {
    const prefix = `q${attempt.uniqueid}:${slot}_`;

    return withTime(prefix, { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: answer }, Date.now());
  };
  await quizzes.processAttempt(quiz, attempt, Object.assign({}, ...slots.map((slot) => give(slot, '0'))), {});
  const button = `q${attempt.uniqueid}:2_-submit`;
  const answers = { ...give(1, '1'), ...give(2, 'Osmosis'), [button]: 'Check' };
  await quizzes.processAttempt(quiz, attempt, answers, {}, false, false, false, undefined, button);

  expect(attemptsAt(site.world)[0].questions[1].mark).toBe(1);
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

test('an open attempt is taken along with what its rules have heard, and they ask again when the site refuses it', async () => {
  const { module, course } = findByName(site.world, 'For the train');
  const quiz = { id: module.instance, course: course.id } as AddonModQuizRecord;
  const rule = 'quizaccess_promise';
  Object.assign(module.data, {
    rules: [rule],
    checkPreflight: ({ promise }: AddonModQuizPreflightData) => {
      if (promise !== word) {
        throw new PracticeError('nopromise', 'Promise first.');
      }
    },
  });
  let word = 'a';
  services
    .get(AddonModQuizAccessRuleDelegate)
    .registerHandler({ name: rule, ruleName: rule, isPreflightCheckRequired: () => true });
  const ask = vi.spyOn(services.get(CoreNavigatorProvider), 'openModal').mockResolvedValue({ data: { promise: 'a' } });
  const given = {};
  await services
    .get(AddonModQuizHelperProvider)
    .withPreflightData(quiz, [rule], undefined, given, () => quizzes.startAttempt(quiz.id, given));
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const takeAlong = () =>
    services.get(AddonModQuizPrefetchHandler).prefetch(module as never, course.id, false, undefined, siteId);
  await takeAlong();
  expect(ask).toHaveBeenCalledOnce();

  word = 'b';
  await expect(takeAlong()).rejects.toThrow('Promise first.');
  ask.mockResolvedValue({ data: { promise: 'b' } });
  await takeAlong();
  expect(ask).toHaveBeenCalledTimes(2);
});

test('a site that tells the grade and not the marks makes nobody read of 0%', () => {
  const helper = services.get(AddonModQuizHelperProvider);
  const quiz = { grade: 20, sumgrades: 8, decimalpoints: 1 } as AddonModQuizRecord;
  const describe = (marks?: number) =>
    Object.values(helper.describeGrade(quiz, { sumgrades: marks } as AddonModQuizAttemptRecord, { grade: 15 })).join();
  expect(describe(6)).toBe('addon.mod_quiz.outofshort,addon.mod_quiz.outofpercent');
  expect(describe()).toBe(',addon.mod_quiz.outof');
});

test('an attempt that may not be reviewed yet keeps no quiz from being taken along', async () => {
  const { quiz, attempt, module, courseId } = await begin();
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  await quizzes.processAttempt(quiz, attempt, {}, {}, true);

  site.faults.set('mod_quiz_get_attempt_review', { kind: 'error', errorcode: 'noreview', message: 'No.', final: true });
  await services.get(AddonModQuizPrefetchHandler).prefetch(module as never, courseId, false, undefined, siteId);
});

test('an attempt whose time was up without a connection is handed in as soon as there is one', async () => {
  const { data } = findByName(site.world, 'For the train').module;
  Object.assign(data, { timelimit: 300, graceperiod: 3600 });
  const { quiz, attempt } = await begin();
  const prefix = `q${attempt.uniqueid}:2_`;
  const given = { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: 'Osmosis' };
  site.faults.set('mod_quiz_process_attempt', { kind: 'drop' });
  await quizzes.processAttempt(quiz, attempt, withTime(prefix, given, site.world.milliseconds), {}, false, true);
  await sit(quiz, attempt).leaveToDevice();

  site.world.pass(600);
  site.faults.clear();
  await services.get(CoreOfflineQueue).sendAll();
  const [{ timefinish, questions }] = attemptsAt(site.world);
  expect(timefinish).toBeGreaterThan(0);
  expect(questions[1].response['answer']).toBe('Osmosis');
  expect(await services.get(AddonModQuizOfflineProvider).getItem(quiz.id, attempt.id)).toBeUndefined();
});

test('an attempt that was left is handed in once its last answers come after the time, and never before', async () => {
  const { data } = findByName(site.world, 'For the train').module;
  const isHandedIn = async (graceperiod: number, leave: (quizId: number) => void): Promise<boolean> => {
    Object.assign(data, { timelimit: 300, grace: 3600, graceperiod });
    const { quiz, attempt } = await begin();
    const prefix = `q${attempt.uniqueid}:2_`;
    const given = { [`${prefix}:sequencecheck`]: '1', [`${prefix}answer`]: 'Osmosis' };
    const answers = withTime(prefix, given, site.world.milliseconds);
    leave(quiz.id);
    await quizzes.saveAttempt(quiz, attempt, answers, {});
    site.world.pass(600);
    site.faults.clear();
    const known = attemptsAt(site.world).at(-1)!;
    known.extra = extra;
    await services.get(CoreOfflineQueue).sendAll();
    expect(known.questions[1].response['answer']).toBe('Osmosis');
    expect(await services.get(AddonModQuizOfflineProvider).getItem(quiz.id, attempt.id)).toBeUndefined();
    const isOver = known.timefinish > 0;
    known.timefinish ||= site.world.time;

    return isOver;
  };
  let extra = 0;
  const drop = () => site.faults.set('*', { kind: 'drop' });
  const loseAnswer = () => {
    drop();
    site.faults.set('mod_quiz_save_attempt', { kind: 'lost' });
  };

  expect(await isHandedIn(0, drop), 'the site does it').toBe(true);
  expect(await isHandedIn(3600, drop), 'nobody else would do it').toBe(true);
  expect(await isHandedIn(3600, loseAnswer), 'the site says again what it said in time').toBe(true);
  extra = 3600;
  const loseLateAnswer = () => {
    site.world.pass(400);
    loseAnswer();
  };
  expect(await isHandedIn(3600, loseLateAnswer), 'a teacher has given more time since').toBe(false);
  extra = 0;
  const stay = (quizId: number) => {
    site.world.pass(400);
    services.get(CoreSyncProvider).blockOperation(AddonModQuizProvider.COMPONENT, quizId);
  };
  expect(await isHandedIn(3600, stay), 'the page is open and asks').toBe(false);
});

/*
 * Runs the lesson module against a practice site that is started for each test, with an injector
 * of its own, and with faults and a connection that the tests switch on and off. Most tests open a
 * lesson as its user, turn pages through a sitting, send what waits in the queue, and then look
 * straight into the site's own data to see what arrived. Time is simulated: the world's clock
 * moves on by `pass()`, and its seconds are distinct from the milliseconds that steps carry.
 * Because `services`, `site` and `isOnline` are shared variables set anew before each test,
 * opening a lesson twice in one test stands for closing and reopening it on the same device.
 */
import { type Injector, runInInjectionContext } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonModLessonSitting } from '../classes/sitting';
import { AddonModLessonModule } from '../lesson.module';
import { type PracticeLessonPlace, changePages, changeSettings } from '../practice/lessons';
import type { AddonModLessonGiven, AddonModLessonPlace, AddonModLessonShownPage } from '../server';
import { AddonModLessonHelperProvider } from './helper';
import { AddonModLessonProvider } from './lesson';
import { AddonModLessonMemoryProvider } from './memory';
import { AddonModLessonOfflineProvider } from './offline';

let site: PracticeSite;
let services: Injector;
let siteId: string;
/**
 * Read by the replaced `isOnline()` below at each call, so a test cuts the connection by a plain
 * assignment.
 */
let isOnline: boolean;

// The connection is restored before signing in, since the value from the previous test would
// otherwise still hold.
beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/lesson'] });
  services = createServices();
  useKeysAsTexts(services);
  isOnline = true;
  services.get(CoreAppProvider).isOnline = () => isOnline;
  services.get(CoreFeaturesProvider).add([AddonModLessonModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  siteId = await sites.newSite(siteUrl, token);
});
afterEach(() => site.stop());

/**
 * The lookup is by exact name. An unknown name gives undefined despite the assertion, and the test
 * then fails at the first property it reads.
 */
function moduleNamed(name: string): PracticeLessonPlace['module'] {
  return site.world.getModules('lesson').find((module) => module.name === name)!;
}

/** As the player does when it opens. */
async function open(name: string) {
  const lessonId = moduleNamed(name).instance;
  const [access, items, memory] = await Promise.all([
    services.get(AddonModLessonProvider).getAccess(lessonId, siteId),
    services.get(AddonModLessonOfflineProvider).getItems(lessonId, siteId),
    services.get(AddonModLessonMemoryProvider).get(lessonId, siteId),
  ]);
  // The state is judged by the world's time and not by the machine's, so that `pass()` can let an
  // attempt run out.
  const state = services.get(AddonModLessonHelperProvider).getState(access, items, memory, site.world.time);
  // The injection context lets the sitting, which is made with `new`, ask for its services. An
  // attempt finished without a connection goes before an open one, so reopening such a lesson
  // shows its end instead of beginning again.
  const sitting = runInInjectionContext(
    services,
    () => new AddonModLessonSitting(access, state.finishedOffline ?? state.open),
  );

  return { state, sitting, place: await sitting.open() };
}

/**
 * Gives some valid answer for each type of page, not necessarily a right one. Content pages take
 * their last button, matching pairs every answer with the first choice, and types missing from the
 * table name an answer by its id: the second for multichoice, the first for the others.
 */
function answerTo({ id, type, answers, choices = [] }: AddonModLessonShownPage) {
  // The whole table is built whatever the type is, so its entries must bear pages that have no
  // answers; hence the `?.` at the button.
  const given: Partial<Record<string, AddonModLessonGiven>> = {
    content: { button: answers.at(-1)?.id },
    essay: { text: '<p>By night</p>' },
    shortanswer: { text: 'slack' },
    numerical: { text: '2.6' },
    matching: { pairs: Object.fromEntries(answers.map((answer) => [answer.id, choices[0]])) },
  };

  return { pageid: id, ...(given[type] ?? { answers: [answers[type === 'multichoice' ? 1 : 0].id] }) };
}

/**
 * `sitting.place` is read again in each round because a turn moves it on. The limit of 50 keeps a
 * lesson that leads back to earlier pages from looping forever; the closing turn without an answer
 * then ends the attempt wherever it stands.
 */
async function playToEnd(sitting: AddonModLessonSitting): Promise<void> {
  for (let step = 0; step < 50 && sitting.place.page; step++) {
    await sitting.turn(answerTo(sitting.place.page));
  }
  await sitting.turn(undefined, { time: site.world.time });
}

// The fault lets the call through to the site and loses only the reply, so the step is stored
// although the device never hears of it.
test('an answer counts once, also when its reply got lost and the application ended', async () => {
  const { sitting, place } = await open('Examination at the site');
  site.faults.set('mod_lesson_take', { kind: 'lost' });
  // Not awaited, as the reply doesn't come. The poll below waits for the step at the site instead.
  void sitting.turn(answerTo(place.page!));
  // This runs before the turn can have reached the site, so the attempt must exist there from the
  // opening on. `retake` is the site's live object, and later checks see its changes.
  const [{ retake }] = moduleNamed('Examination at the site').data.retakes;
  await expect.poll(() => retake.steps.length).toBe(1);

  const again = await open('Examination at the site');
  // The second opening finds the outcome of the step that the site has, and doesn't send the
  // answer again. That it is unseen lasts until `remember()` stores it, which the third opening
  // reads.
  expect(again.place).toMatchObject({ result: { pageid: place.page!.id, feedback: { iscorrect: false } } });
  expect(await again.sitting.hasSeenResult()).toBe(false);
  expect(retake.steps).toHaveLength(1);
  await again.sitting.remember();
  expect(await (await open('Examination at the site')).sitting.hasSeenResult()).toBe(true);
});

test('a site that is only slow begins an attempt, and tells how far another device has come', async () => {
  const { instance: lessonid, data } = moduleNamed('Five hundred signals');
  const lessons = services.get(AddonModLessonProvider);
  // The first read, without a fault, fills the cache. The second gives up after 10 ms and still
  // has to resolve, as nothing catches it here. The delay of 2500 ms is longer than `PATIENCE`,
  // which is 2000, so the opening that follows meets a site slower than a learner is kept waiting.
  const openSlowly = async () => {
    site.faults.clear();
    await lessons.getAccess(lessonid, siteId, { getFromCache: false });
    site.faults.set('*', { kind: 'late', ms: 2500 });
    await lessons.getAccess(lessonid, siteId, { getFromCache: false, timeout: 10 });

    return open('Five hundred signals');
  };
  const { place } = await openSlowly();
  site.faults.clear();
  await lessons.download(lessonid, siteId, { getFromCache: false });
  const { id, version, timestart } = place.retake;
  const step = { ...answerTo(place.page!), time: site.world.milliseconds };
  // Plays the other device: it calls the site directly with the same attempt and the first step,
  // past everything this device has stored.
  await site.callAs('mina', 'mod_lesson_take', {
    lessonid,
    retake: { id, version, timestart },
    from: 0,
    steps: [step],
  });

  const { sitting } = await openSlowly();
  site.faults.clear();
  await sitting.turn(answerTo(sitting.place.page!));
  // One attempt with two steps: the second opening must have learned of the other device's step,
  // or its own turn would have started from 0 and clashed with it.
  expect(data.retakes.map(({ retake }) => retake.steps.length)).toEqual([2]);
});

test('an attempt ends with its time, also over an answer that was taken out again', async () => {
  const { sitting } = await open('Two minutes on lights');
  while (sitting.place.page!.type !== 'essay') {
    await sitting.turn(answerTo(sitting.place.page!));
  }
  const { id: pageid } = sitting.place.page!;
  // The text is markup around a non-breaking space, so it is not an empty string although there is
  // nothing in it to read.
  await sitting.end({ time: site.world.time, isoutoftime: true }, { pageid, text: '<p>&nbsp;</p>' });
  // Awaited before looking at the site, so that the end has arrived there.
  await sitting.deliver();
  const [{ retake }] = moduleNamed('Two minutes on lights').data.retakes;
  expect(retake.finished).toMatchObject({ isoutoftime: true });
  expect(retake.steps).toHaveLength(2);
});

test('of two devices on which the time runs out the second hears that its text does not count', async () => {
  const { sitting } = await open('Two minutes on lights');
  while (sitting.place.page!.type !== 'essay') {
    await sitting.turn(answerTo(sitting.place.page!));
  }
  const { page, retake } = sitting.place;
  const { id, version, timestart, count, endtime } = retake;
  // Both devices send from the same `count`, so their steps claim the same place. A step's time is
  // in milliseconds and the finish in seconds, hence the factor of 1000.
  const end = (text: string) =>
    site.callAs('mina', 'mod_lesson_take', {
      lessonid: moduleNamed('Two minutes on lights').instance,
      retake: { id, version, timestart },
      from: count,
      steps: [{ pageid: page!.id, text, time: endtime * 1000 }],
      finish: { time: endtime, isoutoftime: true },
    });
  await end('From the phone');
  // The same end sent again must resolve, as after a lost reply. Only the differing text for the
  // same place is refused.
  await end('From the phone');
  await expect(end('From the computer')).rejects.toThrow('has gone on elsewhere');
});

test('a clock that is set back while the application is closed gives no more time', async () => {
  const name = 'Two minutes on lights';
  await services.get(AddonModLessonProvider).download(moduleNamed(name).instance, siteId, { getFromCache: false });
  const { sitting } = await open(name);
  isOnline = false;
  // Taken without a connection, so that the step and its time are on the device when the lesson is
  // opened again.
  await sitting.turn(answerTo(sitting.place.page!));
  const { clock } = services.get(CoreSitesProvider).getCurrentSite()!;
  const lastStep = clock.now();
  // As after a start with the wrong time.
  clock.error += 3600000;
  await open(name);
  // The clock was put wrong by an hour, 3600000 ms, so a tolerance of one second is enough to tell
  // whether opening the lesson corrected it.
  expect(clock.now()).toBeGreaterThan(lastStep - 1000);
});

test('only of an essay that the site doesn’t judge somebody hears that a teacher reads it', () => {
  const helper = services.get(AddonModLessonHelperProvider);
  // There is no `iscorrect` in it, which makes this an answer that the site hasn't judged. Both
  // cases share this result and differ in the template alone.
  const feedback = { question: '', answer: [], response: '', isextra: false };
  const result = { pageid: 1, newpageid: 2, canretry: false, feedback };
  // The message is found by its key, since the services were set to give keys as texts.
  const isTold = (template: 'essay' | 'multichoice') =>
    helper
      .getProcessData({} as AddonModLessonPlace, result, { template, hiddenInputs: [], submitLabel: '' })
      .feedback.includes('essaywaits');
  expect([isTold('essay'), isTold('multichoice')]).toEqual([true, false]);
});

test('whoever is asked for markup may answer with it', () => {
  const helper = services.get(AddonModLessonHelperProvider);
  const question = helper.getQuestion({
    id: 1,
    type: 'shortanswer',
    title: '',
    multi: false,
    contents: '',
    answers: [],
  });
  // `findMissing` names the field that lacks an answer, or gives undefined. If tags were stripped
  // first, `<b>` would count as blank like the single space.
  expect(['<b>', ' '].map((answer) => helper.findMissing(question, { answer }))).toEqual([undefined, 'answer']);
});

test('a downloaded lesson is taken without a connection, and the site has it once afterwards', async () => {
  const name = 'Reading a tide table';
  const before = site.calls.length;
  await services.get(AddonModLessonProvider).download(moduleNamed(name).instance, siteId, { getFromCache: false });
  // One call has to be enough: `download` itself stores the access and the running attempt under
  // the names of their own calls, where later reads find them.
  expect(site.calls.slice(before)).toEqual(['mod_lesson_download']);

  // It has begun with a connection.
  const { sitting } = await open(name);
  await sitting.turn(answerTo(sitting.place.page!));
  isOnline = false;
  const train = await open(name);
  await playToEnd(train.sitting);
  const { end } = train.sitting.place;
  expect(end).toMatchObject({ progress: 100, essays: 1 });
  // Opened again while still offline, the lesson shows the same end, by way of `finishedOffline`.
  expect((await open(name)).place.end).toEqual(end);

  isOnline = true;
  // The first sending fails with an error of the site and is swallowed. The work must survive that
  // and go out with the second one.
  site.faults.set('mod_lesson_take', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' });
  await services
    .get(CoreOfflineQueue)
    .sendAll()
    .catch(() => undefined);
  site.faults.clear();
  await services.get(CoreOfflineQueue).sendAll();
  // Filtered by user because other learners have attempts in this lesson too. The one played here
  // is the second; a third would mean that it was sent twice.
  const own = moduleNamed(name).data.retakes.filter(({ user }) => user === site.world.getUser('mina')!.id);
  expect(own).toHaveLength(2);
  expect(JSON.parse(JSON.stringify(own[1].retake.getEnd()))).toEqual(JSON.parse(JSON.stringify(end)));
  // Once the site has the attempt that was finished offline, its user is offered a look at it.
  expect((await open(name)).state.retakeToReview?.id).toBe(own[1].retake.start.id);
});

test('what was answered on two devices never mixes', async () => {
  const name = 'Five hundred signals';
  const { instance, data } = moduleNamed(name);
  await services.get(AddonModLessonProvider).download(instance, siteId, { getFromCache: false });
  const { sitting, place } = await open(name);
  isOnline = false;
  await sitting.turn(answerTo(place.page!));
  const { id, version, timestart } = place.retake;
  // The answer is the same as the one on the device; the added millisecond is there to set the two
  // steps apart, as both claim place 0 of the attempt.
  const step = { ...answerTo(place.page!), time: site.world.milliseconds + 1 };
  const retake = { id, version, timestart };
  await site.callAs('mina', 'mod_lesson_take', { lessonid: instance, retake, from: 0, steps: [step] });

  isOnline = true;
  await services.get(CoreOfflineQueue).sendAll();
  // What arrived first stays. The sending resolves all the same, and the refusal is noted on the
  // stored item with the reason.
  expect(data.retakes[0].retake.steps).toEqual([step]);
  const [refused] = await services.get(AddonModLessonOfflineProvider).getItems(instance, siteId);
  expect(refused).toMatchObject({ isRefused: true, problem: { message: expect.stringMatching(/gone on elsewhere/) } });
  // The lesson goes on from what the site has, and the refused answer stays to be read.
  const next = await open(name);
  await next.sitting.turn(answerTo(next.place.page!));
  expect(data.retakes[0].retake.steps).toHaveLength(2);
  expect(await services.get(AddonModLessonOfflineProvider).getItems(instance, siteId)).toHaveLength(1);
});

test('a lesson that was changed or closed meanwhile takes what was answered before', async () => {
  const name = 'Reading a tide table';
  const module = moduleNamed(name);
  await services.get(AddonModLessonProvider).download(module.instance, siteId, { getFromCache: false });
  isOnline = false;
  const { sitting } = await open(name);
  await sitting.turn(answerTo(sitting.place.page!));
  // Leaves out the first three pages while the attempt is under way. It stays with version 1,
  // which the device has downloaded and which is checked below.
  changePages(site.world, module, (pages) => pages.slice(3));
  site.world.pass(60);
  changeSettings(site.world, module, { deadline: site.world.time });
  site.world.pass(60);
  const clock = services.get(CoreSitesProvider).getCurrentSite()!.clock;
  const now = clock.now.bind(clock);
  // Moves the device's clock on by 120 s, the two times 60 s that the world has passed. The second
  // answer is thus given 60 s after the deadline and the first before it, which is why `late` is
  // 1. `now` was bound beforehand because calling `clock.now` in here would call itself without
  // end.
  clock.now = () => now() + 120000;
  await sitting.turn(answerTo(sitting.place.page!));

  isOnline = true;
  await services.get(CoreOfflineQueue).sendAll();
  const [{ retake }] = module.data.retakes.slice(-1);
  expect(retake.start.version).toBe(1);
  const { deadline: closed } = module.data.settings;
  expect(retake.getEnd()).toMatchObject({ late: 1, isoutoftime: true, closed });
  expect(await services.get(AddonModLessonOfflineProvider).getItems(module.instance, siteId)).toEqual([]);
});

test('whatever goes wrong, the site has each step of an attempt once, in its order', async () => {
  const { instance: lessonid, id: cmid, data, name } = moduleNamed('Five hundred signals');
  const { contents } = await site.callAs('mina', 'mod_lesson_download', { lessonid });
  const ids = contents[0].pages.map(({ id }) => id);
  const timestart = site.world.time;
  // Keeps a second act on the same device from reading the same `from` while the first is still
  // storing its step.
  const busy = new WeakSet<Injector>();
  const kept = { mina: 0, omar: 0 };
  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 400,
    features: [AddonModLessonModule],
    // One act keeps one more step of the user's attempt and sends it at once in about half the
    // cases; otherwise it is left waiting. The attempt's id is the username, so the site's data
    // can be matched with `kept`.
    act: async ({ services: device, device: number, username, siteId: account, random }) => {
      // Each takes the lesson on a device of their own, one page after the other.
      if (username !== ['mina', 'omar'][number] || busy.has(device)) {
        return;
      }
      busy.add(device);
      const offline = device.get(AddonModLessonOfflineProvider);
      const waiting = (await offline.getWaiting(lessonid, username, account))?.work;
      // Read after the waiting work and not before: if that was delivered in the meantime, its
      // steps are already counted here. The other way round, `from` could fall behind what the
      // site has.
      const onSite = data.retakes.find(({ retake }) => retake.start.id === username)?.retake.steps.length ?? 0;
      // Work that waits goes before the site's count. If it starts at 3 and holds 2 steps, the
      // next one is step 5.
      const from = waiting ? waiting.from + waiting.steps.length : onSite;
      const steps = [{ pageid: ids[from], jump: ids[from], time: timestart * 1000 + from }];
      const retake = { id: username, version: 1, timestart };
      const item = await offline.keep({ lessonid, cmid, name, retake, from, steps }, {}, account);
      // Raised once `keep()` has resolved, so it is a lower bound for what must reach the site,
      // hence the comparison with "or equal" below.
      kept[username as 'mina'] = from + 1;
      // Released before sending, so that further steps can be kept while this item is on its way.
      busy.delete(device);
      if (random() < 0.5) {
        await device.get(CoreOfflineQueue).sendItem(item);
      }
    },
  });

  expect(left).toEqual([]);
  for (const { retake } of data.retakes) {
    expect(retake.steps.length).toBeGreaterThanOrEqual(kept[retake.start.id as 'mina']);
    // Comparing with the first pages in order excludes gaps, repeats and swaps at once: three
    // steps must be exactly the first three ids.
    expect(retake.steps.map(({ pageid }) => pageid)).toEqual(ids.slice(0, retake.steps.length));
  }
  // How far they get is a matter of the seed and of the machine, and one of them may never have had a turn.
  expect(Math.max(kept.mina, kept.omar)).toBeGreaterThan(0);
});

// The number is both the switch for what is written and the count of right answers expected at the
// end.
test.each([
  ['an answer', 1],
  ['nothing any more', 0],
])('%s that was being written when the application ended counts with the end of the time', async (_, correct) => {
  const name = 'Two minutes on lights';
  const { sitting, place } = await open(name);
  const { lesson } = sitting.access;
  const offline = services.get(AddonModLessonOfflineProvider);
  const page = place.page!;
  const values = { answer: correct ? page.answers[0].id : '<p>&nbsp;</p>' };
  const work = { lessonid: lesson.id, cmid: 1, name, retakeid: place.retake.id, from: 0, page, values };
  // The sender rejects, so the draft can't leave through this form; it has to be taken up by
  // `finishLate`.
  const form = offline.forAnswers(siteId, () => Promise.reject());
  await form.inForm(work).write(work, {});
  // It never stands on another page, nor goes along when another device has overtaken it.
  expect(await form.inForm(work).open()).toBeDefined();
  expect(await form.inForm({ ...work, page: { ...page, id: page.id + 1 } }).open()).toBeUndefined();
  // A draft for place 1, while the site has no step of this attempt. It doesn't fit, and is the
  // one left over at the end of the test.
  await form.inForm({ ...work, from: 1 }).write({ ...work, from: 1 }, {});
  // Beyond the limit of 120 s. The answer was written in time, so `late` stays 0 although it is
  // sent afterwards.
  site.world.pass(200);
  const { retakes } = await services.get(AddonModLessonProvider).getAccess(lesson.id, siteId, { getFromCache: false });
  await offline.finishLate(lesson, { retakes }, siteId);
  await services.get(CoreOfflineQueue).sendAll();
  expect(moduleNamed(name).data.retakes[0].retake.getEnd()).toMatchObject({ correct, isoutoftime: true, late: 0 });
  expect(await offline.getDrafts(lesson.id, siteId)).toHaveLength(1);
});

test('an attempt whose time is up goes on when a teacher has given more meanwhile', async () => {
  const name = 'Two minutes on lights';
  const lessonId = moduleNamed(name).instance;
  await services.get(AddonModLessonProvider).download(lessonId, siteId, { getFromCache: false });
  const { sitting, place } = await open(name);
  // A copy that keeps the old end time, whatever the sitting does with its own attempt later.
  const old = structuredClone(place.retake);
  site.world.pass(130);
  expect(await sitting.hasMoreTime()).toBe(false);
  // With 600 s allowed, the 130 s that have passed are within the time again.
  changeSettings(site.world, moduleNamed(name), { timelimit: 600 });

  // A screen that only knows the old end must not end the attempt.
  const offline = services.get(AddonModLessonOfflineProvider);
  const work = { lessonid: lessonId, cmid: 1, name, retakeid: old.id, from: 0, page: place.page!, values: {} };
  await offline
    .forAnswers(siteId, () => Promise.reject())
    .inForm(work)
    .write(work, {});
  await offline.finishLate(sitting.access.lesson, { retakes: [old] }, siteId);
  // `finishLate` was given the outdated attempt together with a draft, and still nothing waits to
  // be sent.
  expect(await sitting.getWaiting()).toBeUndefined();

  expect(await sitting.hasMoreTime()).toBe(true);
  // Nor does the device by itself.
  isOnline = false;
  // Without a connection the device must go by the longer time it has just heard of, and not end
  // the attempt with this answer.
  expect(await sitting.turn(answerTo(place.page!))).not.toHaveProperty('end.time');
  isOnline = true;
  await sitting.deliver();
  const [{ retake }] = moduleNamed(name).data.retakes;
  expect([retake.steps.length, retake.finished]).toEqual([1, undefined]);
});

test.each(['with', 'without'])('an attempt %s a connection at a lesson without pages never was', async (connection) => {
  const name = 'Two minutes on lights';
  const module = moduleNamed(name);
  changePages(site.world, module, () => []);
  await services.get(AddonModLessonProvider).download(module.instance, siteId, { getFromCache: false });
  isOnline = connection === 'with';
  const { sitting, place } = await open(name);
  // Neither a page nor an end: the lesson opens, but there is nothing to take.
  expect([place.page, place.end]).toEqual([undefined, undefined]);
  // The answer gets lost, and nobody looks at the lesson again.
  site.faults.set('mod_lesson_discard_retake', { kind: 'lost' });
  await sitting.discard();
  site.faults.clear();
  isOnline = true;
  // Has to work whether the site has already dropped the attempt and only the reply was lost, or
  // hasn't heard of it because the device was offline.
  await services.get(CoreOfflineQueue).sendAll();
  expect(module.data.retakes).toEqual([]);
  changePages(site.world, module, () => module.data.versions[0]);
  // The stored access still describes the lesson without pages; without this the opening could go
  // by it.
  await services.get(AddonModLessonProvider).invalidateLesson(module.instance, siteId);
  expect((await open(name)).place.page).toBeDefined();
});

test('teachers are offered no review of what they have previewed', async () => {
  const { state, sitting } = await open('Reading a tide table');
  await playToEnd(sitting);
  const { access } = sitting;
  const retakes = [sitting.place.retake];
  // Says that a finished attempt was sent and may be looked at, so that `canmanage` alone decides
  // between the two cases.
  const memory = { lessonid: access.lesson.id, retakeid: retakes[0].id, seen: 0, ending: 'sent' } as const;
  const helper = services.get(AddonModLessonHelperProvider);
  const offered = [false, true].map(
    (canmanage) => helper.getState({ ...access, canmanage, retakes }, [], memory, site.world.time).retakeToReview,
  );
  expect(state.retakeToReview).toBeUndefined();
  expect(offered).toEqual([retakes[0], undefined]);
});

test('a page costs one call, in a lesson of 500 as in one of five, and without a password there is none', async () => {
  const { sitting } = await open('Five hundred signals');
  const before = site.calls.length;
  await sitting.turn(answerTo(sitting.place.page!));
  expect(site.calls.slice(before)).toEqual(['mod_lesson_take']);

  const { instance: lessonid, data } = moduleNamed('Night sailing');
  const retake = { id: 'x', version: 1, timestart: site.world.time };
  // A function and not a list, so that the calls are made anew: all three are refused before the
  // password is entered and must succeed after it.
  const ask = () => [
    site.callAs('mina', 'mod_lesson_download', { lessonid }),
    site.callAs('mina', 'mod_lesson_get_menu', { lessonid }),
    site.callAs('mina', 'mod_lesson_take', { lessonid, retake, from: 0, steps: [] }),
  ];
  for (const answer of await Promise.allSettled(ask())) {
    expect(answer).toMatchObject({ reason: { errorcode: 'passwordneeded' } });
  }
  const file = site.world.files.get('lesson/lights.svg')!;
  const mina = site.world.getUser('mina')!;
  // The right to read the file hangs on the password as well, and so does its mention in the
  // lesson's data.
  expect(site.mayRead(file, mina)).toBe(false);
  expect((await site.callAs('mina', 'mod_lesson_get_lesson', { lessonid })).lesson.mediafile).toBeUndefined();
  const lessons = services.get(AddonModLessonProvider);
  expect(await lessons.enter(lessonid, 'port', siteId)).toBe(false);
  expect(await lessons.enter(lessonid, 'starboard', siteId)).toBe(true);
  expect(site.mayRead(file, mina)).toBe(true);
  await Promise.all(ask());
  // Taking with no steps begins an attempt. There is one, so the refused call has left nothing
  // behind.
  expect(data.retakes).toHaveLength(1);
});

test('reports count what has come to its end, and only for those who may see it', async () => {
  const { instance: lessonid } = moduleNamed('Reading a tide table');
  const [morning, evening] = site.world.courses.find(({ fullname }) => fullname === 'Seamanship')!.groups;
  const read = async (groupid: number, username = 'ada') =>
    (await site.callAs(username, 'mod_lesson_get_report', { lessonid, groupid })).overview!;
  // The attempt still running is left out: one attempt counts, with an average of 100.
  const { students, numofattempts, avescore } = await read(evening.id);
  // She has begun another attempt since.
  expect([students.length, numofattempts, avescore]).toEqual([1, 1, 100]);
  expect((await read(morning.id)).students).toHaveLength(2);
  // What its user never ended has ended with its time, and counts.
  const { instance: timed, data } = moduleNamed('Two minutes on lights');
  const { sitting } = await open('Two minutes on lights');
  await sitting.turn({ pageid: sitting.place.page!.id, answers: [sitting.place.page!.answers[0].id] });
  site.world.pass(200);
  const users = { lessonid: timed, userid: site.world.getUser('mina')!.id };
  const report = await site.callAs('ada', 'mod_lesson_get_report', { lessonid: timed, groupid: 0 });
  // The 200 s that passed count as 120, since the attempt ended with its limit and not when the
  // report was read.
  expect(report.overview).toMatchObject({ numofattempts: 1, avescore: 100, avetime: 120 });
  expect(await site.callAs('ada', 'mod_lesson_get_user_retake', { ...users, retake: 1 })).toMatchObject({
    retake: { grade: 100 },
    end: { isoutoftime: true },
  });
  // The end is worked out for the report and not written into the attempt, which has no `finished`
  // of its own even after being read.
  expect(data.retakes[0].retake.finished).toBeUndefined();
  expect(site.world.getCompletion(users.userid, moduleNamed('Two minutes on lights'))).toMatchObject({ state: 1 });
  // An assistant without a group sees nobody, and a learner only themselves.
  expect(await read(0, 'jonas')).toBeNull();
  // The screen doesn't offer a start that the site refuses.
  expect(await site.callAs('jonas', 'mod_lesson_get_lesson', { lessonid })).toMatchObject({ cantake: false });
  // An assistant without a group gets an empty report, whereas a learner is refused with an error.
  await expect(read(0, 'mina')).rejects.toMatchObject({ errorcode: 'nopermissions' });
  const userid = site.world.getUser('lea')!.id;
  await expect(site.callAs('mina', 'mod_lesson_get_user_retakes', { lessonid, userid })).rejects.toThrow();
});

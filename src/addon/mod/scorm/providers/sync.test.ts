import { type Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { CoreCourseModule } from '@core/course/course.module';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import type { PracticeScorm, PracticeScormAttempt } from '../practice/packages';
import { AddonModScormModule } from '../scorm.module';
import { AddonModScormHelperProvider } from './helper';
import { AddonModScormOfflineProvider } from './offline';
import { AddonModScormRunsProvider } from './runs';
import { type AddonModScormPlay, AddonModScormProvider } from './scorm';

let site: PracticeSite;

beforeEach(async () => void (site = await PracticeSite.start({ content: ['addon/mod/scorm'] })));
afterEach(() => site.stop());

function packageOf(name: string): { id: number; data: PracticeScorm } {
  return site.world.getModules('scorm').find((module) => module.name === name)!;
}

function attemptsOf(name: string, username = 'mina'): PracticeScormAttempt[] {
  return packageOf(name).data.attempts.get(site.world.getUser(username)!.id) ?? [];
}

/** Opens a package as the player does. */
async function open(services: Injector, name: string, siteId: string, newAttempt = false, place = 0, mode = 'normal') {
  const { id, data } = packageOf(name);
  const { attempt, scorm, isReview } = await services
    .get(AddonModScormHelperProvider)
    .getOpening(id, { mode, newAttempt }, siteId);
  const scoid = data.scoes.filter(({ launch }) => launch)[place].id;
  const state = attempt.scoes[scoid];
  const play: AddonModScormPlay = {
    scormid: scorm.id,
    cmid: id,
    name,
    attempt: attempt.key,
    number: attempt.number,
    run: crypto.randomUUID(),
    scoid,
    revision: state?.revision ?? 0,
    begunWith: state?.tracks ?? {},
    isReview,
  };
  await services.get(AddonModScormRunsProvider).begin(play, siteId);
  const say = (tracks: Record<string, string>): Promise<void> =>
    services.get(AddonModScormProvider).take({ tracks }, play, siteId);

  return { play, say, tracks: state?.tracks ?? {} };
}

async function install(username = 'mina') {
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModScormModule, CoreCourseModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const send = (): Promise<void> => services.get(CoreOfflineQueue).sendAll();

  return { services, siteId, send };
}

test('two devices never overwrite the results of each other', async () => {
  const name = 'Microscope course';
  const [phone, tablet] = [await install(), await install()];
  const status = 'cmi.core.lesson_status';
  const onPhone = await open(phone.services, name, phone.siteId);
  await onPhone.say({ [status]: 'incomplete', 'cmi.core.lesson_location': '2' });
  await phone.send();

  // It goes on at that place on another device, and is finished there.
  const onTablet = await open(tablet.services, name, tablet.siteId);
  expect(onTablet.tracks['cmi.core.lesson_location']).toBe('2');
  await onTablet.say({ [status]: 'completed' });
  await tablet.send();
  expect(attemptsOf(name)).toHaveLength(1);

  // The phone was left open all the time.
  await onPhone.say({ [status]: 'incomplete', 'cmi.core.lesson_location': '1' });
  await phone.send();
  await onPhone.say({ [status]: 'incomplete', 'cmi.core.lesson_location': '3' });
  await phone.send();
  const states = attemptsOf(name).map(({ scoes }) => scoes[onPhone.play.scoid].tracks);
  expect(states).toEqual([
    { [status]: 'completed', 'cmi.core.lesson_location': '2' },
    { [status]: 'incomplete', 'cmi.core.lesson_location': '3' },
  ]);
});

test('the only attempt keeps the better result of two devices, each entry whole', async () => {
  const name = 'Microscope course';
  packageOf(name).data.settings.maxattempt = 1;
  const [phone, laptop] = [await install(), await install()];
  const [status, score, place] = ['cmi.core.lesson_status', 'cmi.core.score.raw', 'cmi.core.lesson_location'];
  const onPhone = await open(phone.services, name, phone.siteId);
  await onPhone.say({ [status]: 'incomplete', [place]: '1' });
  await phone.send();
  const onLaptop = await open(laptop.services, name, laptop.siteId);
  const both = [
    // Who says something, what, and what the site has then.
    [phone, onPhone, { [status]: 'completed', [score]: '95', [place]: '9' }, 'phone'],
    [laptop, onLaptop, { [status]: 'incomplete', [place]: '2' }, 'phone'],
    [laptop, onLaptop, { [status]: 'incomplete', [place]: '3' }, 'phone'],
    [laptop, onLaptop, { [status]: 'completed', [place]: '4', [score]: '98' }, 'laptop'],
    [phone, onPhone, { [status]: 'completed', [place]: '10', [score]: '95' }, 'laptop'],
  ] as const;
  const last: Record<string, object> = {};
  for (const [{ send }, { say, play }, tracks, winner] of both) {
    await say(tracks);
    await send();
    const speaker = say === onPhone.say ? 'phone' : 'laptop';
    if (speaker === winner) {
      last[winner] = tracks;
    }
    expect(attemptsOf(name).map(({ scoes }) => scoes[play.scoid].tracks)).toEqual([last[winner]]);
  }
  for (const { services, siteId } of [phone, laptop]) {
    expect(await services.get(AddonModScormOfflineProvider).getItems(onPhone.play.scormid, siteId)).toEqual([]);
  }
});

test.each([true, false])(
  'of two tabs the better result stays whole, whichever arrives last (online: %s)',
  async (isOnline) => {
    const name = 'Microscope course';
    const [status, score, place] = ['cmi.core.lesson_status', 'cmi.core.score.raw', 'cmi.core.lesson_location'];
    const { services, siteId, send } = await install();
    const first = await open(services, name, siteId);
    await first.say({ [status]: 'incomplete', [score]: '20', [place]: '2' });
    await send();
    if (!isOnline) {
      site.faults.set('*', { kind: 'drop' });
    }
    const second = await open(services, name, siteId);
    const passed = { [status]: 'passed', [score]: '95', 'cmi.comments': 'easy' };
    const best = { [status]: 'passed', [score]: '98', [place]: '3' };
    const steps = [
      [second, passed, { ...passed, [place]: '2' }],
      [first, { [status]: 'incomplete', [score]: '20', [place]: '3' }, { ...passed, [place]: '2' }],
      [first, best, { ...best, 'cmi.comments': '' }],
      [second, { ...passed, [score]: '97' }, { ...best, 'cmi.comments': '' }],
    ] as const;
    for (const [{ say, play }, tracks, expected] of steps) {
      await say(tracks);
      const attempt = await services.get(AddonModScormProvider).getAttempt(play.scormid, play.attempt, siteId);
      expect(attempt?.scoes[play.scoid].tracks).toEqual(expected);
    }
    if (!isOnline) {
      await expect(send()).rejects.toThrow();
      site.faults.clear();
    }
    await send();
    expect(attemptsOf(name).map(({ scoes }) => scoes[first.play.scoid].tracks)).toEqual([steps[3][2]]);
  },
);

test('an entry that has gone with a new version of the package keeps no other results from the site', async () => {
  const name = 'Microscope course';
  const { services, siteId, send } = await install();
  const { play, say } = await open(services, name, siteId);
  const { scoes } = packageOf(name).data;
  const gone = scoes.findLast(({ launch }) => launch)!;
  site.faults.set('*', { kind: 'drop' });
  const tracks = { 'cmi.core.score.raw': '90' };
  await say(tracks);
  await services.get(AddonModScormProvider).take({ tracks }, { ...play, scoid: gone.id }, siteId);
  await expect(send()).rejects.toThrow();
  site.faults.clear();
  scoes.splice(scoes.indexOf(gone), 1);
  await send();
  expect(attemptsOf(name).map((attempt) => Object.keys(attempt.scoes))).toEqual([[String(play.scoid)]]);
});

test('a preview neither begins an attempt nor changes one', async () => {
  const { services, siteId, send } = await install();
  const name = 'Microscope course';
  packageOf(name).data.settings.maxattempt = 1;
  const preview = async () => {
    const { say, play } = await open(services, name, siteId, true, 0, 'browse');
    await say({ 'cmi.core.lesson_status': 'incomplete', 'cmi.core.score.raw': '5' });
    await send();

    return play.isReview;
  };
  expect(await preview()).toBe(true);
  expect(attemptsOf(name)).toEqual([]);
  await (await open(services, name, siteId)).say({ 'cmi.core.score.raw': '88' });
  await send();
  const before = structuredClone(attemptsOf(name));
  expect(await preview()).toBe(true);
  expect(attemptsOf(name)).toEqual(before);
});

test('an attempt without a connection gets the next number, and stays on the device when there is none left', async () => {
  const name = 'Microscope course';
  const [phone, tablet] = [await install(), await install()];
  const score = 'cmi.core.score.raw';
  await open(phone.services, name, phone.siteId);
  site.faults.set('*', { kind: 'drop' });
  const onPhone = await open(phone.services, name, phone.siteId);
  await onPhone.say({ [score]: '10' });
  await expect(phone.send()).rejects.toThrow();
  site.faults.clear();
  await (await open(tablet.services, name, tablet.siteId)).say({ [score]: '20' });
  await tablet.send();
  await phone.send();
  expect(
    attemptsOf(name)
      .map(({ scoes }) => scoes[onPhone.play.scoid].tracks[score])
      .sort(),
  ).toEqual(['10', '20']);

  packageOf(name).data.settings.maxattempt = 2;
  await phone.services
    .get(AddonModScormProvider)
    .saveTracks(
      { ...onPhone.play, attempt: 'one too many', number: 3, run: 'another' },
      { [score]: '30' },
      phone.siteId,
    );
  await phone.send();
  const { scorm, current } = await phone.services
    .get(AddonModScormHelperProvider)
    .getDescription(onPhone.play.cmid, phone.siteId);
  expect(attemptsOf(name)).toHaveLength(2);
  expect(scorm.offlineAttempts).toMatchObject([{ number: 3, grade: 30 }]);
  expect(current?.number).toBe(2);
});

test('what waits from before a copy was made never replaces what another device has done in the copy', async () => {
  const name = 'Microscope course';
  const place = 'cmi.core.lesson_location';
  const [phone, tablet] = [await install(), await install()];
  const first = await open(phone.services, name, phone.siteId);
  for (const page of ['0', '1']) {
    await first.say({ [place]: page });
    await phone.send();
  }
  const later = await open(phone.services, name, phone.siteId);
  await (await open(tablet.services, name, tablet.siteId)).say({ [place]: '2' });
  await tablet.send();
  await first.say({ [place]: '3' });
  await phone.send();

  // The tablet goes on in the copy, until it has changed it as often as the first attempt when the phone opened that.
  const inCopy = await open(tablet.services, name, tablet.siteId);
  await inCopy.say({ [place]: '4' });
  await tablet.send();
  await later.say({ [place]: '5' });
  await phone.send();
  const places = attemptsOf(name).map(({ scoes }) => scoes[first.play.scoid].tracks[place]);
  expect(places).toEqual(expect.arrayContaining(['2', '4', '5']));
});

test('a thousand commits send what has changed, and leave one piece of work', async () => {
  const { services, siteId, send } = await install();
  const calls: string[] = [];
  const { receive } = site;
  site.receive = (call, ...rest) => {
    calls.push(JSON.stringify(call));

    return receive.call(site, call, ...rest);
  };
  const { say, play } = await open(services, 'Microscope course', siteId);
  const tracks: Record<string, string> = { 'cmi.suspend_data': 'x'.repeat(4000) };
  await say(tracks);
  await send();
  calls.length = 0;
  for (let place = 1; place <= 1000; place++) {
    await say({ ...tracks, 'cmi.core.lesson_location': String(place) });
  }
  await send();

  expect(attemptsOf('Microscope course')[0].scoes[play.scoid].tracks['cmi.core.lesson_location']).toBe('1000');
  expect(calls.filter((call) => call.includes('xxxx'))).toEqual([]);
  expect(calls.filter((call) => call.includes('mod_scorm_get'))).toEqual([]);
  // What was sent stays on the device for a while.
  expect(await services.get(AddonModScormOfflineProvider).getItems(play.scormid, siteId, 0)).toHaveLength(1);
});

test('looking at a finished attempt again changes nothing, and contents speak only of themselves', async () => {
  const { services, siteId, send } = await install();
  const name = 'A curious package';
  const status = 'cmi.core.lesson_status';
  const { play, say } = await open(services, name, siteId);
  const [, other] = packageOf(name).data.scoes;
  const forged = { scoid: other.id, tracks: { [status]: 'passed', __proto__x: 'x', 'x.start.time': '1' } };
  await services.get(AddonModScormProvider).take(forged, play, siteId);
  await send();
  expect(attemptsOf(name)[0].scoes).toEqual({
    [play.scoid]: expect.objectContaining({ tracks: { [status]: 'passed' } }),
  });

  await (await open(services, name, siteId, false, 1)).say({ [status]: 'completed' });
  await send();
  const before = structuredClone(attemptsOf(name));
  const again = await open(services, name, siteId);
  expect(again.play.isReview).toBe(true);
  await again.say({ [status]: 'incomplete' });
  await send();
  expect(attemptsOf(name)).toEqual(before);
  await say({ [status]: 'passed' });
  expect((await open(services, name, siteId, true)).play.number).toBe(2);

  const teacher = await install('ada');
  await (await open(teacher.services, name, teacher.siteId)).say({ [status]: 'passed' });
  await teacher.send();
  expect(attemptsOf(name, 'ada')).toEqual([]);
});

test('a finished attempt stays finished when fewer attempts are allowed than were used', async () => {
  const first = await install();
  const name = 'A curious package';
  for (const place of [0, 1, 0, 1]) {
    const { say } = await open(first.services, name, first.siteId, place === 0, place);
    await say({ 'cmi.core.lesson_status': 'passed' });
    await first.send();
  }
  expect(attemptsOf(name)).toHaveLength(2);
  packageOf(name).data.settings.maxattempt = 1;
  const before = structuredClone(attemptsOf(name));
  const { services, siteId, send } = await install();
  const { say, tracks } = await open(services, name, siteId);
  expect(tracks).toEqual({ 'cmi.core.lesson_status': 'passed' });
  await say({ 'cmi.core.lesson_status': 'incomplete' });
  await send();
  expect(attemptsOf(name)).toEqual(before);
});

test('whatever goes wrong, the site gets every result', async () => {
  const name = 'Slides, two ways';
  const told: string[] = [];
  /** On each device that runs, by account: one player at a time, with what its content knows. */
  const players = new Map<Injector, Map<string, Promise<{ say(): Promise<void> }>>>();

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 300,
    features: [CoreCourseModule, AddonModScormModule],
    act: async ({ services, siteId, random }) => {
      const own = players.get(services) ?? new Map();
      players.set(services, own);
      const reopens = random() < 0.2;
      const start = async () => {
        const { say, tracks } = await open(services, name, siteId);
        let value = tracks['cmi.suspend_data'] ?? '';

        return {
          async say() {
            const token = `${told.length + 1}/${random()};`;
            value += token;
            await say({ 'cmi.suspend_data': value, 'cmi.core.lesson_status': 'incomplete' });
            told.push(token);
          },
        };
      };
      const played = (own.get(siteId) ?? start()).then(async (player: { say(): Promise<void> }) => {
        const current = reopens ? await start() : player;
        await current.say();

        return current;
      });
      own.set(siteId, played);
      // Another one may have been opened since.
      await played.catch(() => own.get(siteId) === played && own.delete(siteId));
    },
  });

  const stored = ['mina', 'omar']
    .flatMap((username) => attemptsOf(name, username))
    .flatMap(({ scoes }) => Object.values(scoes).flatMap(({ tracks }) => tracks['cmi.suspend_data'].split(/(?<=;)/)));
  expect(left).toEqual([]);
  expect(told.filter((token) => !stored.includes(token))).toEqual([]);
});

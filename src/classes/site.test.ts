/*
 * Runs a signed-in account against a practice server and checks what it answers from its store,
 * when it asks the server anew, and how it treats failures, sessions and addresses. The list
 * server.calls holds the functions asked for, in order, so its length tells a stored answer from a
 * fetched one. Faults spoil answers by function name, and server.world holds the data behind them.
 * Many tests store an answer, mark it stale with invalidate, set a fault or change the world, and
 * read again; the fault has to be set before the read that is to meet it.
 */
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { WebDatabases } from '@platform/database/web-databases';
import { CoreSecrets } from '@platform/secrets';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSitesFactoryProvider } from '@providers/sites-factory';
import { CoreWSProvider } from '@providers/ws';
import { PracticeSite } from '@site/server';

import type { MemoryDatabases } from '../testing/memory-databases';
import { createServices } from '../testing/services';
import { type CoreSite, siteContainsUrl } from './site';

const INFO = 'core_site_get_info';
const COURSES = 'core_courses_get_user_courses';

describe('CoreSite', () => {
  let server: PracticeSite;
  let services: Injector;
  let site: CoreSite;

  beforeEach(async () => {
    server = await PracticeSite.start();
    services = createServices();
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token, privateToken } = await sites.getUserToken(server.url, 'mina', 'practice');
    await sites.newSite(siteUrl, token, privateToken);
    site = sites.getCurrentSite()!;
    server.calls.length = 0;
  });

  afterEach(() => server.stop());

  const fail = () => server.faults.set('*', { kind: 'drop' });
  /** The site answers, but that arrives only when the function that is returned is called. */
  const holdNextAnswer = () => {
    const ws = services.get(CoreWSProvider);
    // The method is taken off its object and so loses its this, hence the apply below. On a second
    // use in one test it is already the spy, whose one-time implementation is used up once it
    // runs, so the inner call still gets through to the real method.
    const { callByName } = ws;
    let arrive!: () => void;
    const arrival = new Promise<void>((resolve) => (arrive = resolve));
    vi.spyOn(ws, 'callByName').mockImplementationOnce(async (...request) => {
      // The server is asked at once and just the delivery waits, so the answer can be older than
      // what the test changes meanwhile.
      const answer = await callByName.apply(ws, request);
      await arrival;

      return answer;
    });

    return arrive;
  };

  it('answers from what it has stored, and falls back on it when the server fails', async () => {
    const answer = await site.read(INFO);
    expect(await site.read(INFO)).toEqual(answer);
    expect(server.calls).toEqual([INFO]);

    await site.invalidate(INFO);
    fail();
    expect(await site.read(INFO)).toEqual(answer);
    expect(server.calls).toEqual([INFO, INFO]);
    await expect(site.read(INFO, {}, { getFromCache: 0, emergencyCache: 0 })).rejects.toMatchObject({
      errorcode: 'networkerror',
    });
  });

  it('takes null for a field that is missing, except for the programs of a site', async () => {
    const GROUPS = 'core_group_get_course_user_groups';
    const params = { courseid: 1, userid: 1 };
    const data = { groups: [{ id: 1, name: 'Lab', courseid: null }], warnings: null };
    // Compared with toStrictEqual, so the fields that were null have to be gone; toEqual would
    // also pass for a key whose value is undefined.
    const known = { groups: [{ id: 1, name: 'Lab' }] };
    server.faults.set(GROUPS, { kind: 'text', text: JSON.stringify({ data }) });
    expect(await site.readByName(GROUPS, params)).toEqual(data);
    // A default counts in place of a missing field only.
    expect(await site.read(GROUPS, params)).toStrictEqual(known);
    expect(await site.readEntry(GROUPS, params, {}, ({ groups }) => groups[0])).toStrictEqual(known.groups[0]);
    expect(await site.getStoredAnswer(GROUPS, params)).toStrictEqual(known);
    expect(await site.getStoredAnswers(GROUPS)).toStrictEqual([known]);
    expect(await site.call(GROUPS, params)).toStrictEqual(known);
    expect(server.calls).toHaveLength(2);
  });

  it('knows from an error which values others have taken back', async () => {
    const error = {
      errorcode: 'changedmeanwhile',
      message: 'Changed',
      final: true,
      fields: null,
      theirs: { grade: null },
    };
    server.faults.set('*', { kind: 'text', text: JSON.stringify({ error }) });
    // Null for the whole of fields means that there are none and becomes undefined. Inside theirs
    // it is a value, an emptied grade, and has to stay.
    await expect(site.call(INFO)).rejects.toMatchObject({ details: { fields: undefined, theirs: { grade: null } } });
  });

  it('asks once for what two screens want together, and gives each an answer of its own', async () => {
    const [first, second] = await Promise.all([site.read(INFO), site.read(INFO)]);
    expect(server.calls).toEqual([INFO]);
    expect(second).toEqual(first);
    expect(second).not.toBe(first);
  });

  it('asks only once for what a screen shows, however long the site takes, but again after a change', async () => {
    const since = performance.now();
    await site.read(INFO);
    // The mock leaves performance.now() alone, from which since is taken. An answer asked for
    // after since will do, though the clock of the site has moved on by a minute. A later since
    // leads to a second call, and invalidate to a third.
    vi.spyOn(site.clock, 'now').mockReturnValue(site.now() + 60000);
    await site.read(INFO, {}, { since });
    expect(server.calls).toEqual([INFO]);

    await site.read(INFO, {}, { since: performance.now() });
    await site.invalidate(INFO);
    await site.read(INFO, {}, { since });
    expect(server.calls).toEqual([INFO, INFO, INFO]);
  });

  it('asks the site when a stored list lacks what is wanted, and says that it is not there without a connection', async () => {
    const read = (fullname: string) =>
      site.readEntry(COURSES, {}, { onNewer: () => undefined }, ({ courses }) =>
        courses.find((course) => course.fullname === fullname),
      );
    const { courses } = await site.read(COURSES);
    // The stored list loses its last course and gets a null in the first. So the first search is
    // met from the store, without that null, while the second finds nothing there and costs
    // another call.
    await site.amendWsCache(COURSES, {}, (answer) => {
      answer.courses.pop();
      Object.assign(answer.courses[0], { summary: null });
    });
    expect(await read(courses[0].fullname!)).not.toHaveProperty('summary', null);
    expect(await read(courses.at(-1)!.fullname!)).toBeTruthy();
    expect(server.calls).toEqual([COURSES, COURSES]);

    // An entry has no null either, whether it was stored or has just come.
    const data = { courses: [{ id: 1, fullname: 'Botany', idnumber: null }] };
    server.faults.set(COURSES, { kind: 'text', text: JSON.stringify({ data }) });
    await site.invalidate(COURSES);
    expect([await read('Botany'), await read('Botany')]).toStrictEqual(Array(2).fill({ id: 1, fullname: 'Botany' }));

    fail();
    expect(await read('No such course')).toBeUndefined();
  });

  it('gives an old answer to whom it will do, though another who has asked with them wants none', async () => {
    const answer = await site.read(INFO);
    await site.invalidate(INFO);
    server.faults.set(INFO, { kind: 'drop' });
    const strict = site.read(INFO, {}, { emergencyCache: false });
    const easy = site.read(INFO);
    await expect(strict).rejects.toMatchObject({ errorcode: 'networkerror' });
    expect(await easy).toEqual(answer);
    // One call has filled the store, the other is shared by strict and easy. Its failure reaches
    // both, and the options of each decide whether the old answer will do.
    expect(server.calls).toHaveLength(2);
  });

  it('gives an old answer at once where that will do, and tells when the site has another one', async () => {
    const onNewer = vi.fn();
    const readOld = async () => {
      await site.invalidate(COURSES);

      return (await site.read(COURSES, {}, { onNewer })).courses[0].fullname;
    };
    const { courses } = await site.read(COURSES);
    server.faults.set(COURSES, { kind: 'stall' });
    expect(await readOld()).toBe(courses[0].fullname);
    await vi.waitFor(() => expect(server.calls).toHaveLength(2));

    server.faults.clear();
    server.world.getCourse(courses[0].id)!.fullname = 'Another name';
    expect(await readOld()).toBe(courses[0].fullname);
    await vi.waitFor(() => expect(onNewer).toHaveBeenCalledTimes(1));

    // The third call has brought the new name into the store. The fourth brings the same name
    // again, which is no news, so onNewer stays at one call.
    expect(await readOld()).toBe('Another name');
    await vi.waitFor(() => expect(server.calls).toHaveLength(4));
    await site.read(COURSES);
    expect(onNewer).toHaveBeenCalledTimes(1);
  });

  it('takes a refusal for an answer: the old one does not stand in for it, and does not come back', async () => {
    const refusal = { kind: 'error', errorcode: 'requireloginerror', message: 'You have left', final: true } as const;
    const onNewer = vi.fn();
    await site.read(COURSES);
    await site.invalidate(COURSES);

    // The site is closed for a while, which says nothing of the answer.
    server.faults.set(COURSES, { ...refusal, errorcode: 'sitemaintenance' });
    expect(await site.read(COURSES, {}, { onNewer })).toBeTruthy();
    expect(await site.read(COURSES)).toBeTruthy();
    expect(onNewer).not.toHaveBeenCalled();

    // Unlike the closed site above, this error concerns the answer itself. A read with onNewer
    // still gets the old list at once and is told afterwards; the next read without it gets the
    // refusal.
    server.faults.set(COURSES, refusal);
    expect(await site.read(COURSES, {}, { onNewer })).toBeTruthy();
    await vi.waitFor(() => expect(onNewer).toHaveBeenCalledTimes(1));
    await expect(site.read(COURSES)).rejects.toThrow('You have left');
    server.faults.set(COURSES, { kind: 'drop' });
    // In the first test the old answer covers a failed connection. Here the error comes through,
    // because the refusal has put an end to the old list.
    await expect(site.read(COURSES)).rejects.toMatchObject({ errorcode: 'networkerror' });
  });

  it('knows the time of the site, whatever the device shows, also after a start without a connection', async () => {
    const distance = (account: CoreSite) => Math.abs(account.now() - server.world.milliseconds);
    // Moves the server's time back by far more than the five seconds allowed below, so the time of
    // the device can't pass for it. The next read has to skip the store, since the difference can
    // be learnt only from an answer that has just come.
    server.world.pass(-86400);
    await site.read(INFO, {}, { getFromCache: false });
    expect(distance(site)).toBeLessThan(5000);

    // Databases and secrets are handed on to new services, as after a restart, and what lived in
    // memory is left behind. The test makes no read there, so the difference has to be among what
    // was kept.
    const [databases, secrets] = [WebDatabases, CoreSecrets].map((kept) => ({
      provide: kept,
      useValue: services.get<unknown>(kept),
    }));
    const restarted = createServices([databases, secrets]);
    expect(distance(await restarted.get(CoreSitesProvider).getSite(site.id))).toBeLessThan(5000);
  });

  it('asks again for what a clock that was ahead has stored', async () => {
    await site.read(INFO);
    // Taken at its word, this time would keep the answer fresh for a whole day, and the second
    // read would make no call.
    await site.getDb().updateRecords('wscache', { expirationTime: Date.now() + 86400000 });
    await site.read(INFO);
    expect(server.calls).toEqual([INFO, INFO]);
  });

  it('takes a change into every stored list that holds it', async () => {
    const PEOPLE = 'core_user_get_participants';
    // Three people from position 0 and three from position 2 overlap at position 2, the first of
    // the second page. The change below names just the courseid, which both requests have, so it
    // reaches both lists and the new name is found twice.
    const pages = [0, 2].map((from) => ({ courseid: 2, from, count: 3 }));
    const readAll = () => Promise.all(pages.map((page) => site.read(PEOPLE, page)));
    const [, { users }] = await readAll();
    const [{ id }] = users;
    await site.amendWsCache(PEOPLE, { courseid: 2 }, (answer) =>
      answer.users.filter((user) => user.id === id).forEach((user) => (user.fullname = 'Another name')),
    );

    const names = (await readAll()).flatMap((answer) => answer.users).filter((user) => user.id === id);
    expect(names.map(({ fullname }) => fullname)).toEqual(['Another name', 'Another name']);
  });

  it('asks again for an answer that was on its way when it became stale', async () => {
    server.faults.set(INFO, { kind: 'late', ms: 50 });
    const early = site.read(INFO);
    await vi.waitFor(() => expect(server.calls).toEqual([INFO]));
    server.world.getUser('mina')!.city = 'Kyoto';
    await site.invalidate(INFO);

    await Promise.all([early, site.read(INFO)]);
    expect(server.calls).toEqual([INFO, INFO]);
  });

  it('asks again when such an answer has arrived', async () => {
    const letGo = server.hold(INFO);
    const early = site.read(INFO);
    await vi.waitFor(() => expect(server.calls).toEqual([INFO]));
    // The answer is marked stale before it is there. Storing it on arrival must not make it count
    // as fresh, or the read below would make no second call.
    await site.invalidate(INFO, {});
    letGo();
    await early;
    await site.read(INFO);
    expect(server.calls).toEqual([INFO, INFO]);
  });

  describe('marks answers stale', () => {
    const CATEGORIES = 'core_courses_get_categories';
    const REQUESTS = [
      { categoryid: 0, addsubcategories: true },
      { categoryid: 0, addsubcategories: false },
      { categoryid: 1, addsubcategories: true },
    ];
    /** The requests, by their position, whose answers the site was asked for again. */
    const askedAgain = async (account: CoreSite, keys: string[] = []) => {
      // The requests go one after the other, because a growing count of calls is what shows that
      // the site was asked. On its first use in a test this fills the store; later it also makes
      // the stale answers fresh again.
      const asked: number[] = [];
      for (const [index, request] of REQUESTS.entries()) {
        const before = server.calls.length;
        await account.read(CATEGORIES, request, { cacheKey: keys[index] });
        asked.push(...(server.calls.length > before ? [index] : []));
      }

      return asked;
    };

    // A parameter that is left out matches anything, and undefined counts as left out: with
    // addsubcategories true alone, positions 0 and 2 are picked. The third row names the
    // parameters in another order than the requests do, which makes no difference.
    it.each<[object | undefined, number[]]>([
      [undefined, [0, 1, 2]],
      [{ categoryid: 0 }, [0, 1]],
      [{ addsubcategories: true, categoryid: 0 }, [0]],
      [{ categoryid: undefined, addsubcategories: true }, [0, 2]],
      [{ categoryid: 7 }, []],
    ])('of requests with the parameters %o', async (params, expected) => {
      await askedAgain(site);
      await site.invalidate(CATEGORIES, params);
      expect(await askedAgain(site)).toEqual(expected);
    });

    it('of one account, and of one function', async () => {
      const sites = services.get(CoreSitesProvider);
      const { siteUrl, token, privateToken } = await sites.getUserToken(server.url, 'omar', 'practice');
      await sites.newSite(siteUrl, token, privateToken);
      const other = sites.getCurrentSite()!;
      await askedAgain(site);
      await askedAgain(other);

      await site.invalidate(CATEGORIES);
      await other.invalidate('core_courses_get_courses');
      expect(await askedAgain(other)).toEqual([]);
      expect(await askedAgain(site)).toEqual([0, 1, 2]);
    });

    it('by the keys that scripts of a site have given them', async () => {
      const keys = ['menu', 'menu:1', 'other'];
      await askedAgain(site, keys);
      await site.invalidateWsCacheForKey('menu');
      // A whole key doesn't match a longer one, so menu:1 stays fresh. This read also renews the
      // answer for menu, so the 0 in the next result comes from the match by prefix.
      expect(await askedAgain(site, keys)).toEqual([0]);
      await site.invalidateWsCacheForKeyStartingWith('menu');
      expect(await askedAgain(site, keys)).toEqual([0, 1]);
    });
  });

  it('gives and keeps the newer answer when an older one comes late', async () => {
    const read = async () => (await site.read(COURSES)).courses[0];
    const arrive = holdNextAnswer();
    const late = read();
    await vi.waitFor(() => expect(server.calls).toHaveLength(1));

    // The held call was sent before the course gets its new name. Marking the list stale makes the
    // next read send a call of its own instead of waiting for the held one.
    await site.invalidate(COURSES);
    const { id } = await read();
    server.world.getCourse(id)!.fullname = 'Another name';
    await site.invalidate(COURSES);
    await read();
    arrive();
    // The caller who waited gets the newer name, though its own answer held the old one. The last
    // read shows that the store wasn't overwritten either.
    expect((await late).fullname).toBe('Another name');
    fail();
    expect((await read()).fullname).toBe('Another name');
  });

  it('asks once more when a stored answer was changed meanwhile: neither that nor what is new gets lost', async () => {
    const onStored = vi.fn();
    const read = async () => (await site.read(COURSES, {}, { onStored })).courses.map(({ fullname }) => fullname);
    const [first, second] = (await site.read(COURSES)).courses.map(({ id }) => server.world.getCourse(id)!);
    const change = async (more: string) => {
      first.fullname += more;
      await site.amendWsCache(COURSES, {}, ({ courses }) => (courses[0].fullname += more));
    };
    first.fullname = 'Mine';
    await site.invalidate(COURSES);
    await read();
    await site.invalidate(COURSES);

    let arrive = holdNextAnswer();
    const late = read();
    await vi.waitFor(() => expect(server.calls).toHaveLength(3));
    second.fullname = 'By others';
    await change(' 1');
    arrive();
    // The stored list lacks the new name of the second course, and the held answer was asked for
    // before either change. So a fourth call is made, which has both, and its answer is stored for
    // the next read.
    expect((await late).slice(0, 2)).toEqual(['Mine 1', 'By others']);
    expect(await read()).toEqual(await late);
    expect(server.calls).toHaveLength(4);

    // Nobody is kept waiting by one change after the other. The screen learns that its answer is an old one.
    await site.invalidate(COURSES);
    onStored.mockClear();
    arrive = holdNextAnswer();
    const later = read();
    for (const calls of [5, 6]) {
      await vi.waitFor(() => expect(server.calls).toHaveLength(calls));
      await change(` ${calls}`);
      const release = arrive;
      // The next hold has to be in place before the release, which sets off the following call.
      // The hold made in the last round is never released, so a seventh call would leave later
      // pending and the test would fail.
      arrive = holdNextAnswer();
      release();
    }
    expect((await later)[0]).toBe('Mine 1 5 6');
    expect(onStored).toHaveBeenCalledExactlyOnceWith(false, expect.any(Number));
  });

  it('lets only one request find out that a silent site still is, and asks all the same where nothing is stored', async () => {
    const answer = await site.read(INFO);
    server.faults.set('*', { kind: 'stall' });
    const fresh = { getFromCache: false, timeout: 100 };
    expect(await site.read(INFO, {}, fresh)).toEqual(answer);
    expect(site.isSilent).toBe(true);

    server.calls.length = 0;
    // Who waited for it would wait until the test is given up.
    const strict = { ...fresh, timeout: 600000 };
    // One read probes the site and is given up after PATIENCE, 1000 ms, while the other gets the
    // stored answer at once. The stalled call itself goes on, so isProbing stays true and the
    // third read doesn't ask either.
    await Promise.all([site.read(INFO, {}, strict), site.read(INFO, {}, strict)]);
    expect(await site.read(INFO, {}, strict)).toEqual(answer);
    expect(server.calls).toEqual([INFO]);
    const find = () => Promise.resolve('from another answer');
    expect(await site.readOrFind('core_course_get_contents', { courseid: 2 }, {}, find)).toBe('from another answer');

    server.faults.clear();
    // Nothing is stored for this function, so the site is asked in spite of its silence. The
    // answer sets until to 0, which ends the silence before the 60 seconds of MEMORY are over.
    expect(await site.read('core_course_get_contents', { courseid: 2 })).toBeDefined();
    expect(site.isSilent).toBe(false);
  });

  it('tells of an ended session, but not for a call that was sent before the user signed in again', async () => {
    const expired = vi.fn();
    services.get(CoreEventsProvider).on(CoreEventsProvider.SESSION_EXPIRED, expired);
    server.tokens.clear();
    server.faults.set(INFO, { kind: 'late', ms: 400 });
    const late = site.call(INFO).catch(() => undefined);
    await vi.waitFor(() => expect(server.calls).toEqual([INFO]));

    const sites = services.get(CoreSitesProvider);
    const { token } = await sites.getUserToken(server.url, 'mina', 'practice');
    // The new token is revoked as well. The late call is refused for a token that the user has
    // since replaced, and tells nothing; the next one is refused for the current token, and does.
    server.tokens.delete(token);
    await sites.updateSiteToken(site.getURL(), 'mina', token);
    await late;
    expect(expired).not.toHaveBeenCalled();

    await expect(site.call(INFO)).rejects.toMatchObject({ loggedout: true });
    expect(expired).toHaveBeenCalledOnce();

    // The profile that the user wanted to see is gone, not the user.
    server.faults.set(INFO, { kind: 'error', errorcode: 'userdeleted', message: 'This account has been deleted.' });
    await expect(site.call(INFO)).rejects.toMatchObject({ errorcode: 'userdeleted' });
    expect(expired).toHaveBeenCalledOnce();
  });

  it('repeats a call that was refused only after the user had signed in again', async () => {
    server.tokens.clear();
    server.faults.set(INFO, { kind: 'late', ms: 200 });
    const late = site.call(INFO);
    await vi.waitFor(() => expect(server.calls).toEqual([INFO]));

    const sites = services.get(CoreSitesProvider);
    const { token } = await sites.getUserToken(server.url, 'mina', 'practice');
    await sites.updateSiteToken(site.getURL(), 'mina', token);
    // The call went out with a token that the server no longer knew. When the refusal comes, a new
    // token is in place, so the call is repeated with it and the caller sees just the answer.
    site.noteRenewal();
    expect(await late).toMatchObject({ username: 'mina' });
  });

  it('stores nothing for an account that has been deleted meanwhile', async () => {
    server.faults.set(INFO, { kind: 'late', ms: 50 });
    const late = site.read(INFO);
    await vi.waitFor(() => expect(server.calls).toEqual([INFO]));
    await services.get(CoreSitesProvider).deleteSite(site.getId());
    // Its login may have ended before the call was answered.
    await late.catch(() => undefined);

    const databases = services.get(WebDatabases) as unknown as MemoryDatabases;
    // Storing the late answer would bring back a database with the id of the account in its name.
    expect([...databases.engines.keys()].filter((name) => name.includes(site.getId()))).toEqual([]);
  });

  // Addresses are compared after they are resolved: /a/../b is /b and lies outside, also with the
  // dots written as %2e, while /b/../a/c is /a/c and lies inside. The protocol, capitals and a
  // leading www make no difference. In the last row the site's address is merely the beginning of
  // another host name.
  it.each([
    ['https://learn.example.org/a', 'https://learn.example.org/a/../b', false],
    ['https://learn.example.org/a', 'https://learn.example.org/a/%2e%2e/b', false],
    ['https://learn.example.org/a', 'https://learn.example.org/b/../a/c', true],
    ['https://learn.example.org/a', 'http://WWW.learn.example.org/a?b=1', true],
    ['https://learn.example.org', 'https://learn.example.org.evil.example', false],
  ])('knows whether %s holds %s', (siteUrl, url, isInside) => expect(siteContainsUrl(siteUrl, url)).toBe(isInside));

  it('signs in only to its own pages, with a key that goes nowhere else', async () => {
    const page = `${server.url}/my`;
    expect(new URL(await site.getAutoLoginUrl(page, false)).searchParams.get('urltogo')).toBe(page);
    expect(await site.getAutoLoginUrl('https://elsewhere.example.org/', false)).toBe('https://elsewhere.example.org/');
    fail();
    expect(await site.getAutoLoginUrl(page, false)).toBe(page);
  });

  it('sends no login without encryption where the site has it, whatever a text writes', async () => {
    const safe = services.get(CoreSitesFactoryProvider).makeSite({
      id: '1',
      siteUrl: 'https://learn.example.org',
      token: 'secret',
      privateToken: 'secret',
      info: { ...site.getInfo()!, filekey: 'secret' },
    });
    vi.spyOn(safe, 'call').mockResolvedValue({ autologinurl: 'http://learn.example.org/enter', key: 'secret' });
    const request = vi.fn(async () => new Response());
    vi.stubGlobal('fetch', request);
    const page = 'http://learn.example.org/pluginfile/1/page.html';
    await safe.fetch(page, { method: 'HEAD', headers: { Range: 'bytes=1-' } });
    // A foreign address keeps its protocol and gets no Authorization header. The page of the site
    // before it is asked for by https with the token, and the Range header of the caller stays.
    await safe.fetch('http://elsewhere.example.org/');
    vi.unstubAllGlobals();

    const headers = { Range: 'bytes=1-', Authorization: 'Bearer secret' };
    expect(request.mock.calls).toEqual([
      ['https://learn.example.org/pluginfile/1/page.html', { method: 'HEAD', headers }],
      ['http://elsewhere.example.org/', {}],
    ]);
    expect(safe.getFileUrl('http://learn.example.org/pluginfile/1/a.png')).toMatch(/^https:.*secret$/);
    expect(safe.getFileUrl(page)).toBe(page);
    const enter = new URL(await safe.getAutoLoginUrl(page));
    expect([enter.protocol, enter.searchParams.get('urltogo')]).toEqual(['https:', page.replace('http:', 'https:')]);
  });
});

/*
 * Runs the course services against a practice site that is started once and answers real calls,
 * with fresh services and a new sign-in before each test. Between tests only the site's faults are
 * cleared here, so a test shouldn't count on marks being untouched. Most completion tests follow
 * one pattern: read the course while online, cut or disturb the connection, set a mark, then
 * compare what the app shows with what the site's world holds.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';

import { CoreNetworkError, CoreWSError } from '@classes/errors';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { countCompletion } from '../classes/completion-count';
import { CoreCourseModule } from '../course.module';
import type { CoreCourseModuleRecord } from '../server';
import { CoreCourseProvider } from './course';
import { CoreCourseModuleDelegate } from './module-delegate';
import { CoreCourseOptionsDelegate, type CoreCourseOptionsHandler } from './options-delegate';
import { CoreCourseSyncProvider } from './sync';

const COURSE = 2;
let site: PracticeSite;
let services: Injector;
let course: CoreCourseProvider;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

beforeEach(async () => {
  // Comes first, because a fault left behind by the last test could otherwise break the sign-in at
  // the end of this setup.
  site.faults.clear();
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreCourseModule]);
  course = services.get(CoreCourseProvider);
  await signIn('mina');
});

/**
 * Asks the site for a token and opens an account with it. The options test calls it a second time
 * to change from one user to another within the same services.
 */
async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

/**
 * Reads the sections anew on each call, so the record shows the state the app would display at
 * that moment, stored marks included. A name that isn't in the course gives undefined in spite of
 * the type.
 */
async function findModule(name: string): Promise<CoreCourseModuleRecord> {
  const sections = await course.getSections(COURSE);

  return sections.flatMap(({ modules }) => modules).find((module) => module.name === name)!;
}

/**
 * Works on both ends: the app is told that it is offline, and the site drops whatever is sent
 * regardless. Going online clears all faults, so a test that wants a particular one has to set it
 * after this call.
 */
function goOffline(offline: boolean): void {
  vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(!offline);
  if (offline) {
    site.faults.set('*', { kind: 'drop' });
  } else {
    site.faults.clear();
  }
}

test('a module of a stored course is found without a connection by its id alone', async () => {
  // This read happens online and puts the course on the device, where the lookup below has to find
  // the module.
  const { id, name } = await findModule('Before you start');
  goOffline(true);
  expect(await course.getModule(id, undefined, undefined, { lastKnown: true })).toMatchObject({
    id,
    name,
    course: COURSE,
  });
});

describe('completion', () => {
  // Looks into the site's world directly, past the app and its stored copies, to tell what has
  // really arrived.
  const stateOnSite = (id: number): number | undefined =>
    site.world.getCompletion(site.world.getUser('mina')!.id, site.world.getModule(id)!.module)?.state;

  test('a mark set without a connection is shown at once and sent when there is one', async () => {
    const { id } = await findModule('Before you start');
    goOffline(true);
    expect(await course.markCompletedManually(id, true, COURSE)).toMatchObject({ state: 1, offline: true });
    expect((await findModule('Before you start')).completiondata).toMatchObject({ state: 1, offline: true });
    // The app already shows 1 while the site still has 0, so the mark exists on the device alone.
    expect(stateOnSite(id)).toBe(0);

    goOffline(false);
    expect(await services.get(CoreCourseSyncProvider).sync(COURSE)).toEqual({ updated: true, warnings: [] });
    expect(stateOnSite(id)).toBe(1);
    expect((await findModule('Before you start')).completiondata?.offline).toBeFalsy();
  });

  test('what the site refuses is told and dropped; what it could not be asked stays', async () => {
    const { id } = await findModule('Draw a cell from memory');
    const sync = services.get(CoreCourseSyncProvider);
    goOffline(true);
    await course.markCompletedManually(id, true, COURSE);

    goOffline(false);
    // A dropped call counts as not asked: the sync ends without a warning and the mark is kept for
    // later.
    site.faults.set('core_completion_set_module_state', { kind: 'drop' });
    expect(await sync.sync(COURSE)).toEqual({ updated: false, warnings: [] });
    site.faults.set('core_completion_set_module_state', {
      kind: 'error',
      errorcode: 'invalidtoken',
      message: 'Sign in again',
    });
    // This error isn't marked as final, so the sync as a whole fails and the mark must still be
    // waiting afterwards.
    await expect(sync.sync(COURSE)).rejects.toBeTruthy();
    expect((await findModule('Draw a cell from memory')).completiondata?.offline).toBe(true);

    site.faults.set('core_completion_set_module_state', {
      kind: 'error',
      errorcode: 'closed',
      message: 'Too late',
      final: true,
    });
    // A final refusal is the one case in which the mark is given up: the user gets one warning,
    // the state falls back to 0, and the next sync finds nothing to send.
    expect((await sync.sync(COURSE)).warnings).toHaveLength(1);
    expect((await findModule('Draw a cell from memory')).completiondata).toMatchObject({ state: 0 });
    expect((await sync.sync(COURSE)).updated).toBe(false);
  });

  test('a mark that the site refuses is not kept, one that it has not looked at is', async () => {
    const { id } = await findModule('Draw a cell from memory');
    site.faults.set('core_completion_set_module_state', {
      kind: 'error',
      errorcode: 'invalidtoken',
      message: 'Sign in again',
    });
    // An error that isn't final doesn't reject: the mark is kept on the device as if there were no
    // connection.
    expect(await course.markCompletedManually(id, true, COURSE)).toMatchObject({ state: 1, offline: true });

    site.faults.set('core_completion_set_module_state', {
      kind: 'error',
      errorcode: 'closed',
      message: 'Too late',
      final: true,
    });
    // The final refusal reaches the caller, and it also clears the mark that the first attempt
    // left on the device; otherwise the state would still read 1.
    await expect(course.markCompletedManually(id, true, COURSE)).rejects.toBeInstanceOf(CoreWSError);
    expect((await findModule('Draw a cell from memory')).completiondata).toMatchObject({ state: 0 });
  });

  test('a mark that had to stay outlives the late answer to the one before', async () => {
    const { id } = await findModule('Draw a cell from memory');
    const SET = 'core_completion_set_module_state';
    site.calls.length = 0;
    site.faults.set(SET, { kind: 'late', ms: 100 });
    const first = course.markCompletedManually(id, true, COURSE);
    // The first call must have reached the site before the fault is changed, or it would be
    // dropped as well instead of being answered late.
    await vi.waitFor(() => expect(site.calls).toContain(SET));
    site.faults.set(SET, { kind: 'drop' });
    // This mark is dropped and stays on the device while the answer to the first is still under
    // way. If that answer cleared it, the sync below would have nothing to send and the site would
    // stay at 1.
    await course.markCompletedManually(id, false, COURSE);
    await first;

    site.faults.clear();
    await services.get(CoreCourseSyncProvider).sync(COURSE);
    expect(stateOnSite(id)).toBe(0);
  });

  test('a mark that was sent is read again, also when the next one could not be sent', async () => {
    const [first, second] = [await findModule('Before you start'), await findModule('Draw a cell from memory')];
    goOffline(true);
    await course.markCompletedManually(first.id, false, COURSE);
    // Keeps the two marks from being made within the same millisecond.
    await new Promise((resolve) => setTimeout(resolve, 2));
    await course.markCompletedManually(second.id, true, COURSE);
    goOffline(false);
    // Stores a fresh copy of the course, so that the read at the end has something it could
    // wrongly be content with.
    await course.getSections(COURSE);
    const sync = services.get(CoreCourseSyncProvider);
    const current = services.get(CoreSitesProvider).getCurrentSite()!;
    // Taken before the spy is put in place; afterwards current.call would be the spy itself.
    const call = current.call.bind(current);
    const refuse = vi.spyOn(current, 'call');
    // The first call goes through to the site and the second fails like a lost connection, so one
    // mark is sent and the other isn't.
    refuse.mockImplementationOnce(call).mockRejectedValueOnce(new CoreNetworkError(''));
    await sync.sync(COURSE);
    refuse.mockRestore();

    // Empties the log, so that a course request found in it can only come from the read that
    // follows.
    site.calls.length = 0;
    await course.getSections(COURSE);
    expect(site.calls).toContain('core_course_get_contents');
  });

  test('a mark that the site has taken stays when the connection breaks behind it', async () => {
    const completionOf = async (name: string) => (await findModule(name)).completiondata;
    const { id } = await findModule('Before you start');
    await course.markCompletedManually(id, true, COURSE);
    goOffline(true);
    // With the connection gone, the state can only come from the device, so the stored copy must
    // have taken over the mark that was sent.
    expect(await completionOf('Before you start')).toMatchObject({ state: 1 });
    await course.markCompletedManually(id, false, COURSE);
    goOffline(false);
    await services.get(CoreCourseSyncProvider).sync(COURSE);
    // The same check for a mark that went out through a sync instead of directly.
    goOffline(true);
    expect(await completionOf('Before you start')).toMatchObject({ state: 0 });
  });

  test('a mark that is on its way is not sent a second time', async () => {
    const { id } = await findModule('Before you start');
    const SET = 'core_completion_set_module_state';
    site.calls.length = 0;
    site.faults.set(SET, { kind: 'late', ms: 100 });
    const marking = course.markCompletedManually(id, true, COURSE);
    await vi.waitFor(() => expect(site.calls).toContain(SET));
    // Runs while the first request is still waiting for its late answer, which is when a second
    // sending of the same mark could slip in.
    await services.get(CoreOfflineQueue).sendAll();
    await marking;
    expect(site.calls.filter((name) => name === SET)).toHaveLength(1);
  });

  test('reading an activity on the train completes it at home', async () => {
    const module = await findModule('What is a cell?');
    goOffline(true);
    // The view can't be reported now, so it has to wait in the queue until sendAll passes it on.
    await course.viewModule(module, COURSE);
    goOffline(false);
    await services.get(CoreOfflineQueue).sendAll();

    expect(stateOnSite(module.id)).toBe(1);
    expect((await findModule('What is a cell?')).completiondata).toMatchObject({ state: 1 });
  });
});

test('the files of a module are not taken from the device when they have to be current', async () => {
  const module = await findModule('What is a cell?');
  const { contents } = module;
  goOffline(true);
  await course.loadModuleContents(module, COURSE);
  // Compares identity: the very same array is still there, neither replaced nor emptied. The last
  // argument of the next call asks for current files, so that call has to fail instead of settling
  // for these.
  expect(module.contents).toBe(contents);
  await expect(course.loadModuleContents(module, COURSE, undefined, false, true)).rejects.toBeTruthy();
  expect(module.contents).toBe(contents);
});

test.each([
  ['What is a cell?', true],
  ['Before you start', false],
])('the files of "%s", which its course counts or leaves out, are never taken for none', async (name, isCounted) => {
  const module = await findModule(name);
  const { contents = [] } = module;
  const account = services.get(CoreSitesProvider).getCurrentSite()!;
  // Takes the file list out of the stored course. In the counted case, contentsinfo still tells
  // how many files there are; in the other, nothing hints that any are missing.
  await account.amendWsCache('core_course_get_contents', { courseid: COURSE }, ({ sections }) => {
    const stored = sections.flatMap(({ modules }) => modules).find(({ id }) => id === module.id)!;
    delete stored.contents;
    stored.contentsinfo = isCounted ? { filescount: contents.length, filessize: 1, lastmodified: 1 } : undefined;
  });
  delete module.contents;
  goOffline(true);
  // Without a list and without a connection the answer is an error. An empty array would claim
  // that the module has no files.
  await expect(course.loadModuleContents(module, COURSE, undefined, true)).rejects.toThrow();
  expect(module.contents).toBeUndefined();
  goOffline(false);
  await course.loadModuleContents(module, COURSE, undefined, true);
  expect(module.contents).toEqual(contents);
});

test('the status of a course goes back after a failure, and all of them can be forgotten', async () => {
  const seen: unknown[] = [];
  // Listens before the first change, so the last entry in the list is sure to be the one that the
  // clearing causes.
  services
    .get(CoreEventsProvider)
    .on(CoreEventsProvider.COURSE_STATUS_CHANGED, ({ courseId, status }) => seen.push([courseId, status]));
  await course.setCourseStatus(COURSE, 'downloading');
  await course.setCourseStatus(COURSE, 'downloaded');
  await course.setCourseStatus(COURSE, 'downloading');
  // The status before the second "downloading" was "downloaded", and that is what comes back.
  expect(await course.setCoursePreviousStatus(COURSE)).toBe('downloaded');
  expect(await course.getCourseStatus(COURSE)).toBe('downloaded');
  await course.clearAllCoursesStatus();
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
  // Clearing is announced once more at the end with ALL_COURSES_CLEARED in place of a course id,
  // so listeners have to handle that value too.
  expect(seen.at(-1)).toEqual([CoreCourseProvider.ALL_COURSES_CLEARED, 'notdownloaded']);
});

describe('course options', () => {
  // Builds a handler that is enabled everywhere; what is passed in more comes last and replaces
  // these defaults.
  const tab = (
    name: string,
    priority: number,
    more: Partial<CoreCourseOptionsHandler> = {},
  ): CoreCourseOptionsHandler => ({
    name,
    priority,
    isEnabledForCourse: async () => true,
    getDisplayData: () => ({ title: name, component: class {} }),
    ...more,
  });

  test('are ordered, survive a broken one, and are decided for each account anew', async () => {
    const options = services.get(CoreCourseOptionsDelegate);
    const asked: string[] = [];
    options.registerHandler(tab('low', 1));
    options.registerHandler(tab('high', 9));
    // Its priority of 5 puts it between the others, so the test shows that a rejected check costs
    // only its own tab and not those after it.
    options.registerHandler(tab('broken', 5, { isEnabledForCourse: () => Promise.reject(new Error('no')) }));
    options.registerHandler(
      tab('teachers', 7, {
        // Notes each time it is asked, which makes visible whether a decision was kept or made
        // again.
        isEnabledForCourse: (id, _access, _navigation, administration) => {
          asked.push(`${id}`);

          return !!administration?.['update'];
        },
      }),
    );
    const titles = async (id: number): Promise<string[]> =>
      (await options.getTabsForCourse(services, { id })).map(({ data }) => data.title);

    expect(await titles(COURSE)).toEqual(['high', 'low']);
    expect(await titles(COURSE)).toEqual(['high', 'low']);
    // Two requests for the tabs led to one question, so the first decision was reused.
    expect(asked).toEqual(['2']);
    await signIn('ada');
    expect(await titles(COURSE)).toEqual(['high', 'teachers', 'low']);
    await options.clearAndInvalidateCoursesOptions(COURSE);
    await titles(COURSE);
    // One more question came after the change of account and another after the clearing, which
    // makes three.
    expect(asked).toEqual(['2', '2', '2']);
  });
});

test('options that could not be asked for are asked for again', async () => {
  const options = services.get(CoreCourseOptionsDelegate);
  options.registerHandler({
    name: 'grades',
    isEnabledForCourse: (_id, _access, navigation) => !!navigation?.['grades'],
    getDisplayData: () => ({ title: 'grades', component: class {} }),
  });
  site.faults.set('core_courses_get_navigation_options', { kind: 'drop' });
  // The handler sees no navigation options and gives no tab. That result must not be kept, or the
  // second request would be empty too.
  expect(await options.getTabsForCourse(services, { id: COURSE })).toEqual([]);
  site.faults.clear();
  expect(await options.getTabsForCourse(services, { id: COURSE })).toHaveLength(1);
});

test('only what the user may not open counts neither as done nor as still to do', () => {
  const module = (state: number, more: object = {}) =>
    ({ completiondata: { tracking: CoreCourseProvider.COMPLETION_TRACKING_MANUAL, state }, ...more }) as never;
  // The first counts as done and the second as still to do. The third is done but closed to the
  // user, and the last has no completion at all, so both are left out: 1 of 2. A missing
  // uservisible doesn't exclude a module.
  const modules = [module(1), module(0, { uservisible: true }), module(1, { uservisible: false }), {} as never];

  expect(countCompletion(modules)).toEqual({ complete: 1, total: 2 });
});

test('an activity that nobody can show leads to its explanation', async () => {
  const modules = services.get(CoreCourseModuleDelegate);
  modules.registerHandler({ name: 'quiz', modName: 'quiz', getData: () => ({ title: 'from the handler' }) });
  await modules.updateEnabledHandlers();
  const quiz = { id: 5, instance: 1, course: COURSE, name: 'Membranes', modname: 'quiz', modnametranslated: 'Quiz' };
  expect(modules.getDataForModule('quiz', quiz, COURSE).title).toBe('from the handler');

  // Switches the type off without updating the handlers again, so the next getDataForModule has to
  // take the site's setting into account by itself.
  vi.spyOn(services.get(CoreSitesProvider).getCurrentSite()!, 'isFeatureDisabled').mockImplementation(
    (name) => name === 'mod_quiz',
  );
  const push = vi.fn();
  const { title, action } = modules.getDataForModule('quiz', quiz, COURSE);
  await action!(undefined, { push } as never, quiz, COURSE);
  // The title is now the module's own name and no longer the one from the handler.
  expect(title).toBe('Membranes');
  expect(push).toHaveBeenCalledWith('CoreCourseUnsupportedModulePage', { module: quiz, courseId: COURSE });
  // A type that is switched off still has its handler, so hasHandler alone doesn't tell whether an
  // activity can be shown.
  expect([
    modules.hasHandler('quiz'),
    await modules.isTypeDisabledInSite('quiz'),
    modules.hasHandler('attendance'),
  ]).toEqual([true, true, false]);
});

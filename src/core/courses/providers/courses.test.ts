/*
 * Tests the course providers and helpers against a real practice site, not against canned answers.
 * One site serves all tests, while services are created anew for each one and a user is signed in.
 * The world is not reset in between: enrolments made by one test are still there in the next, so a
 * test that needs another state has to set it up. Faults set on the site make calls fail, and its
 * record of calls shows what was really asked.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';

import { CoreCanceledError, CoreNetworkError } from '@classes/errors';
import { CoreConstants } from '@core/constants';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreCoursesHelperProvider, newPrefetchData } from './helper';

let site: PracticeSite;
let services: Injector;
let courses: CoreCoursesProvider;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

// Faults have to go before signing in, as one left over from the last test would break that too.
beforeEach(async () => {
  site.faults.clear();
  site.calls.length = 0;
  services = createServices();
  useKeysAsTexts(services);
  courses = services.get(CoreCoursesProvider);
  await signIn('jonas');
});

/**
 * Makes this user's account the current one, so later calls through the same provider act for that
 * user.
 */
async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

function calls(name: string): number {
  return site.calls.filter((call) => call === name).length;
}

describe('enrolling oneself', () => {
  const KEYED = 3;

  test('a missing and a wrong key are told apart from other failures, the right one enrols', async () => {
    // The first method is the self enrolment, since the site lists it before the others.
    const [{ id }] = await courses.getCourseEnrolmentMethods(KEYED);

    for (const key of ['', 'resin']) {
      await expect(courses.selfEnrol(KEYED, key, id)).rejects.toMatchObject({
        code: CoreCoursesProvider.ENROL_INVALID_KEY,
      });
    }
    await courses.selfEnrol(KEYED, 'amber', id);
    expect((await courses.getUserCourses()).map((course) => course.id)).toContain(KEYED);

    // The signed-in user teaches course 22 and would be told that he is enrolled already. Only
    // somebody from outside gets as far as the check for free places.
    const [full] = await courses.getCourseEnrolmentMethods(22);
    await signIn('mina');
    await expect(courses.selfEnrol(22, '', full.id)).rejects.toSatisfy(
      (error: any) => !error.code && error.message.includes('full'),
    );
  });

  // With "drop" nobody is enrolled and the call fails. With "lost" the site does its work and only
  // the answer goes missing, so the provider has to notice that the user is in after all.
  test('a connection that drops after the site has enrolled the user is no failure', async () => {
    const [{ id }] = await courses.getCourseEnrolmentMethods(4);
    site.faults.set('core_courses_create_self_enrolment', { kind: 'drop' });

    await expect(courses.selfEnrol(4, '', id)).rejects.toThrow();
    site.faults.set('core_courses_create_self_enrolment', { kind: 'lost' });
    await expect(courses.selfEnrol(4, '', id)).resolves.toBeUndefined();
  });

  test('a course is in the list also when nobody has heard that the site has enrolled the user', async () => {
    // Undoes the enrolment that the test before has left in the shared world.
    site.world.getCourse(4)!.participants.delete(site.world.getUser('jonas')!.id);
    const [{ id }] = await courses.getCourseEnrolmentMethods(4);
    // Stores a list without course 4. The last line would still find that one if the failed
    // attempt did not make the provider ask again.
    await courses.getUserCourses();
    site.faults.set('core_courses_create_self_enrolment', { kind: 'lost' });
    site.faults.set('core_courses_get_user_courses', { kind: 'drop' });
    await expect(courses.selfEnrol(4, '', id)).rejects.toThrow();
    site.faults.clear();
    expect((await courses.getUserCourses()).map((course) => course.id)).toContain(4);
  });
});

// The listener is there before the first list is loaded, yet only two calls are expected: the
// first load is no change. The loss of course 24 is reported as well, with nothing added.
test('others learn which courses the list has gained, and ask again for what may hang on that', async () => {
  const changed = vi.fn();
  services.get(CoreEventsProvider).on(CoreCoursesProvider.EVENT_MY_COURSES_CHANGED, changed);
  const user = site.world.getUser('jonas')!;
  await courses.getUserCourses();
  await courses.getCategories(0, true);

  site.world.enrol(site.world.getCourse(24)!, user.id, 'student');
  await courses.invalidateUserCourses();
  await courses.getUserCourses();
  await courses.getCategories(0, true);
  // One call before the enrolment and one after it: the changed list has made the stored
  // categories outdated.
  expect(calls('core_courses_get_categories')).toBe(2);
  site.world.getCourse(24)!.participants.delete(user.id);
  await courses.invalidateUserCourses();
  await courses.getUserCourses();

  expect(changed.mock.calls.map(([{ added }]) => added.map(({ id }: { id: number }) => id))).toEqual([[24], []]);
});

test('a stored list is there at once, and again when the site is gone', async () => {
  const names = (await courses.getUserCourses()).map(({ fullname }) => fullname);
  await courses.invalidateUserCourses();
  site.faults.set('*', { kind: 'drop' });

  // Whoever passes onNewer accepts the stored list although it was declared invalid. The last line
  // goes without it, and gets the stored list because the site does not answer.
  expect(
    (await courses.getUserCourses(undefined, { onNewer: () => undefined })).map(({ fullname }) => fullname),
  ).toEqual(names);
  expect(calls('core_courses_get_user_courses')).toBe(1);
  expect((await courses.getUserCourses()).map(({ fullname }) => fullname)).toEqual(names);
});

test('starring and hiding change the record and what the site gives next', async () => {
  const [course] = await courses.getUserCourses();
  await courses.setFavouriteCourse(course, true);
  await courses.setHiddenCourse(course, true);
  expect(course).toMatchObject({ isfavourite: true, hidden: true });
  // With the site out of reach, the answer can only come from the stored list, so the changes must
  // have been written there too. After the fault is cleared, the site itself has to confirm them.
  site.faults.set('core_courses_get_user_courses', { kind: 'drop' });
  expect(await courses.getUserCourses()).toContainEqual(
    expect.objectContaining({ id: course.id, isfavourite: true, hidden: true }),
  );
  site.faults.clear();
  expect(await courses.getUserCourses()).toContainEqual(
    expect.objectContaining({ id: course.id, isfavourite: true, hidden: true }),
  );

  site.faults.set('core_courses_update_hidden', { kind: 'drop' });
  await expect(courses.setHiddenCourse(course, false)).rejects.toThrow();
  // A refused change leaves the record as it was.
  expect(course.hidden).toBe(true);
});

// Two things are opened, an activity and a course, so there are two messages, or none when the
// user has given up waiting.
test.each([
  [false, 2],
  [true, 0],
])(
  'a course or activity that fails to open says so only to those who have waited (given up: %s)',
  async (isAbandoned, messages) => {
    const dialogs = services.get(CoreDomUtilsProvider);
    vi.mocked(dialogs.showModalLoading).mockReturnValue({ dismiss: vi.fn(), throwIfAbandoned: vi.fn(), isAbandoned });
    vi.mocked(dialogs.showErrorModalDefault).mockClear();
    const helper = services.get(CoreCourseHelperProvider);
    site.faults.set('*', { kind: 'drop' });

    await helper.getAndOpenModule(undefined, 99999);
    await helper.getAndOpenCourse(undefined, 99999);
    expect(dialogs.showErrorModalDefault).toHaveBeenCalledTimes(messages);
  },
);

describe('downloading a list', () => {
  const list = [{ id: 2 }, { id: 3 }, { id: 4 }, { id: 5 }];
  const prefetch = vi.fn();

  beforeEach(() => {
    prefetch.mockReset();
    vi.spyOn(services.get(CoreCourseHelperProvider), 'confirmAndPrefetchCourse').mockImplementation(prefetch);
    // Course 3 is current and the others are outdated, so three of the four are left to download.
    vi.spyOn(services.get(CoreCourseProvider), 'getCourseStatus').mockImplementation(async (id) =>
      id === 3 ? CoreConstants.DOWNLOADED : CoreConstants.OUTDATED,
    );
  });

  test('leaves out what is current, and goes on behind a course that fails', async () => {
    const state = newPrefetchData();
    const seen: string[] = [];
    prefetch.mockImplementation(async ({ id }) => {
      // Notes what the button shows as each download starts. Course 4 starts at "2 / 4" because
      // the skipped course 3 counts as done, and course 5 at "3 / 4" although 4 has failed.
      seen.push(`${id}: ${state.icon} ${state.badge}`);
      if (id === 4) {
        throw new Error('No room');
      }
    });
    const downloading = services.get(CoreCoursesHelperProvider).prefetchCourses(list, state);
    // A second call with the same state while the first still runs must not start anything: each
    // course appears only once in the list of what was seen.
    await services.get(CoreCoursesHelperProvider).prefetchCourses(list, state);
    await downloading;

    expect(seen).toEqual(['2: spinner 0 / 4', '4: spinner 2 / 4', '5: spinner 3 / 4']);
    expect(state).toEqual(newPrefetchData());
    expect(services.get(CoreDomUtilsProvider).showErrorModalDefault).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ message: expect.stringContaining('No room') }),
      expect.anything(),
      true,
    );
  });

  test('is not called done while another control still downloads a part of it', async () => {
    vi.mocked(services.get(CoreCourseProvider).getCourseStatus).mockResolvedValue(CoreConstants.DOWNLOADING);
    const state = newPrefetchData();
    await services.get(CoreCoursesHelperProvider).prefetchCourses(list, state);

    expect(prefetch).not.toHaveBeenCalled();
    expect(state).toEqual(newPrefetchData());
  });

  test.each([
    [
      'the user leaves for another account',
      async () => {
        await services.get(CoreSitesProvider).logout();
        throw new CoreCanceledError();
      },
    ],
    ['the connection breaks', () => Promise.reject(new CoreNetworkError('Gone'))],
  ])('goes on later with what is missing when %s', async (_, happens) => {
    // Read beforehand, because one of the cases logs out and there is no current site afterwards.
    const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
    prefetch.mockImplementation(happens);
    // Goes before the general behaviour for one call: course 2 succeeds, 3 is skipped, and 4 runs
    // into the trouble. Unlike an ordinary error this ends the run, hence two calls, with 4 and 5
    // kept for later.
    prefetch.mockResolvedValueOnce(undefined);
    await services.get(CoreCoursesHelperProvider).prefetchCourses(list, newPrefetchData());

    expect(prefetch).toHaveBeenCalledTimes(2);
    expect(await services.get(CoreCourseProvider).getInterruptedDownloads(siteId)).toEqual(
      expect.arrayContaining([4, 5]),
    );
  });
});

describe('the lists', () => {
  const now = 1_000_000;
  // Dates lie one second to either side of now to test the limits. Course 4 has no dates and is
  // both starred and hidden.
  const list = [
    { id: 1, fullname: 'Ökologie 10', enddate: now - 1 },
    { id: 2, fullname: '<span lang="en">Ethics</span>', startdate: now + 1, isfavourite: true, lastaccess: 5 },
    { id: 3, fullname: 'Ökologie 9', displayname: 'Ecology', shortname: 'ECO', startdate: now - 1, lastaccess: 9 },
    { id: 4, fullname: 'Zoology', hidden: true, isfavourite: true },
  ];

  // Being hidden outweighs the rest: course 4 is missing from the favourites despite its star, and
  // from those in progress.
  test.each([
    ['all', [1, 2, 3]],
    ['allincludinghidden', [1, 2, 3, 4]],
    ['inprogress', [3]],
    ['future', [2]],
    ['past', [1]],
    ['favourite', [2]],
    ['hidden', [4]],
  ] as const)('%s', (group, ids) => {
    const helper = services.get(CoreCoursesHelperProvider);

    // The courses count in seconds but the clock in milliseconds, hence the factor.
    expect(helper.filterByGroup(list, group, { now: () => now * 1000 } as never).map(({ id }) => id)).toEqual(ids);
  });

  // Accents and case do not matter, words may come in any order, and the short and display names
  // count too. Markup is not searched, so "span" finds nothing.
  test.each([
    ['', [1, 2, 3, 4]],
    ['okologie', [1, 3]],
    ['9 ÖKO', [3]],
    ['eco', [3]],
    ['span', []],
  ])('searched for "%s"', (text, ids) => {
    const helper = services.get(CoreCoursesHelperProvider);

    expect(helper.filterByText(list, text).map(({ id }) => id)).toEqual(ids);
  });

  test('sorted by name and by last visit', () => {
    const helper = services.get(CoreCoursesHelperProvider);

    // Course 3 sorts under its display name "Ecology", not its full name, and "Ö" is placed with
    // "O", before "Zoology".
    expect(helper.sortCourses(list, 'fullname').map(({ id }) => id)).toEqual([3, 2, 1, 4]);
    // Latest visit first: 9, then 5. Courses never visited come last and keep their order.
    expect(helper.sortCourses(list, 'lastaccess').map(({ id }) => id)).toEqual([3, 2, 1, 4]);
    const names = '<span lang="de" class="multilang">Zellen</span><span lang="en" class="multilang">Cells</span>';
    services.get(CoreTranslateProvider).use({}, {}, 'en');
    // In English the name reads "Cells" and comes before "Ecology"; sorted as "Zellen" it could
    // not be first.
    expect(helper.sortCourses([...list, { id: 5, fullname: names }], 'fullname')[0].id).toBe(5);
  });
});

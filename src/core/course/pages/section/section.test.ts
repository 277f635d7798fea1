/*
 * Tests the class of the course page without its template: it is created among test services, and
 * ngOnInit is called by hand. One test lets the reading of the sections fail, while the others
 * sign in to a running practice site and count the calls that reach it. They empty the list of
 * calls just before the part that matters, so the numbers cover nothing of the preparation.
 */
import { expect, test, vi } from 'vitest';

import { CoreNetworkError } from '@classes/errors';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { passTime } from '../../../../testing/pass-time';
import { createServices, inServices } from '../../../../testing/services';
import { CoreCourseModule } from '../../course.module';
import { CoreCourseProvider } from '../../providers/course';
import { CoreCourseOfflineProvider } from '../../providers/offline';
import { CoreCourseSectionPage } from './section';

/**
 * The page gets a course with nothing but its id, which is enough to load it. The navigation is an
 * empty object, because no test here leaves the page.
 */
const createPage = () => {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ course: { id: 2 } }) },
    { provide: CoreNavController, useValue: {} },
  ]);

  // The page is created only when open is called, so a test can sign in or replace a method before
  // the constructor runs.
  return { services, open: () => inServices(services, () => new CoreCourseSectionPage()) };
};

test('a course that can not be loaded says why', async () => {
  const { services, open } = createPage();
  const error = new CoreNetworkError('Too slow');
  vi.spyOn(services.get(CoreCourseProvider), 'readSections').mockRejectedValue(error);
  const page = open();
  await page.ngOnInit();

  // The failed read doesn't make ngOnInit fail. The page counts as loaded, and the loader keeps
  // the error to be shown.
  expect(page).toMatchObject({ dataLoaded: true, contents: { loaded: true, error } });
});

test('a course is read again once when several marks were sent', async () => {
  const site = await PracticeSite.start();
  const { services, open } = createPage();
  services.get(CoreFeaturesProvider).add([CoreCourseModule]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const page = open();
  await page.ngOnInit();

  const marks = page.contents
    .value!.flatMap(({ modules }) => modules)
    .filter(({ completiondata }) => completiondata?.tracking === 1);
  // Kept on the device and not sent yet, so that the queue has several marks of one course to send
  // in one go.
  for (const { id } of marks) {
    await services.get(CoreCourseOfflineProvider).keep({ cmid: id, courseid: 2, completed: true });
  }
  // Empties the same array instead of setting a new one, so whoever holds it goes on writing to
  // it.
  site.calls.length = 0;
  await services.get(CoreOfflineQueue).sendAll();
  // The read starts by itself after the sending and sendAll need not wait for it, so it has to be
  // awaited before the calls are counted.
  await vi.waitFor(() => expect(site.calls).toContain('core_course_get_contents'));

  // With a single mark, reading once would prove nothing.
  expect(marks.length).toBeGreaterThan(1);
  expect(site.calls.filter((name) => name === 'core_completion_set_module_state')).toHaveLength(marks.length);
  // Three marks, for example, have to give three calls that set a state, but only one that reads
  // the contents.
  expect(site.calls.filter((name) => name === 'core_course_get_contents')).toHaveLength(1);
  await site.stop();
});

test('a course that is opened again asks once how far the user has come in it', async () => {
  const site = await PracticeSite.start();
  const { services, open } = createPage();
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  // Read through the app before the change, so the app holds an older progress with which the
  // later one can be compared.
  const known = (await services.get(CoreCoursesProvider).getUserCourses()).find(({ id }) => id === 2)!;
  const isDoneByHand = ({ completion }: { completion?: number }): boolean => completion === 1;
  const { id: cmid } = site.world.getModules('page', [2]).find(isDoneByHand)!;
  // Goes to the site directly and past the app, as if the user had done it on another device.
  await site.callAs('mina', 'core_completion_set_module_state', { cmid, completed: true });
  const goOn = passTime(60000);
  site.calls.length = 0;

  const page = open();
  await page.ngOnInit();
  // ngOnInit doesn't wait for the progress. Until it is there the value is undefined, the
  // comparison throws, and waitFor tries again.
  await vi.waitFor(() => expect(page.course.progress).toBeGreaterThan(known.progress!));
  expect(site.calls.filter((name) => name === 'core_courses_get_user_courses')).toHaveLength(1);
  goOn();
  await site.stop();
});

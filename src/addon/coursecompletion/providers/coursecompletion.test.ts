/*
 * Checks the completion provider against a real exchange with a practice site, whose faults decide
 * which requests fail and how. Each test starts its own site and services and signs in as a
 * learner, so nothing stored carries over. The course list is read through the courses provider,
 * which shows whether a completion reaches beyond the provider that made it.
 */
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { AddonCourseCompletionProvider } from './coursecompletion';

const COMPLETE = 'core_completion_complete_course';
let site: PracticeSite;
let services: Injector;
let completion: AddonCourseCompletionProvider;

// The order matters: signing in needs the address of the running site and the services made before
// it.
beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/coursecompletion'] });
  services = createServices();
  useKeysAsTexts(services);
  completion = services.get(AddonCourseCompletionProvider);
  await signIn('mina');
});
afterEach(() => site.stop());

async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

const courseNamed = (name: string) => site.world.courses.find(({ fullname }) => fullname === name)!;
const findCourse = async (id: number) =>
  (await services.get(CoreCoursesProvider).getUserCourses()).find((course) => course.id === id);

test('a course that the user ends is complete in every list, also when the answer gets lost', async () => {
  const { id } = courseNamed('Birds of the harbour');
  // Reads the list before the change, so that an outdated answer is there to be replaced.
  expect(await findCourse(id)).toMatchObject({ completed: false });
  const updated = vi.fn();
  services.get(CoreEventsProvider).on(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, updated);

  // The site records the completion and the answer is lost. The provider then asks for the status,
  // finds that the course can no longer be ended, and takes this as success.
  site.faults.set(COMPLETE, { kind: 'lost' });
  expect(await completion.completeCourse(id)).toMatchObject({ completed: true, canselfcomplete: false });
  expect(updated).toHaveBeenCalledOnce();
  expect(updated.mock.calls[0][0]).toMatchObject({ course: { id, completed: true, progress: 100 } });

  // From here on every request fails, so the list and the status must come from what the app has
  // stored.
  site.faults.set('*', { kind: 'drop' });
  expect(await findCourse(id)).toMatchObject({ completed: true, progress: 100 });
  expect(await completion.getCompletion(id)).toMatchObject({ completed: true });
});

test('what the site has not done is no success', async () => {
  const { id } = courseNamed('Birds of the harbour');
  // This time the request doesn't reach the site. The status can still be read and says that the
  // course can be ended, so the first error is thrown.
  site.faults.set(COMPLETE, { kind: 'drop' });
  await expect(completion.completeCourse(id)).rejects.toThrow();
  site.faults.clear();
  // A refusal by the site is no network error and is passed on with its code, without a look at
  // the status.
  await expect(completion.completeCourse(courseNamed('Rules of the laboratory').id)).rejects.toMatchObject({
    errorcode: 'noselfcompletion',
  });
  // Neither failure may leave a course marked as completed in the list.
  expect(await findCourse(id)).toMatchObject({ completed: false });
});

/*
 * Lets two users set and clear manual completion marks in a random walk of 500 steps, then
 * compares the practice site's states with the marks. The steps fill `wishes` and the final loop
 * reads it, so the walk has to end first.
 */
import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { CoreCourseModule } from '../course.module';
import { CoreCourseProvider } from './course';

const COURSE = 2;

test('whatever goes wrong, the site has the marks that the users set last', async () => {
  const site = await PracticeSite.start();
  const modules = site.world
    .getCourse(COURSE)!
    .sections.filter(({ availabilityinfo, visible }) => !availabilityinfo && visible !== false)
    .flatMap(({ modules: listed }) => listed)
    .filter(({ completion, availabilityinfo, visible }) => completion === 1 && !availabilityinfo && visible !== false);
  /** By user and activity: what each device was told last. */
  const wishes = new Map<string, boolean[]>();

  await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 500,
    features: [CoreCourseModule],
    act: async ({ services, username, siteId, device, random, pick }) => {
      const { id } = pick(modules);
      const completed = random() < 0.5;
      // Recorded before the call, so the mark counts even if the call rejects.
      const key = `${username} ${id}`;
      const told = wishes.get(key) ?? [];
      told[device] = completed;
      wishes.set(key, told);
      await services.get(CoreCourseProvider).markCompletedManually(id, completed, COURSE, siteId);
    },
  });

  for (const [key, told] of wishes) {
    const [username, id] = key.split(' ');
    const state = site.world.getCompletion(site.world.getUser(username)!.id, site.world.getModule(Number(id))!.module)!;
    // A user's devices may disagree, so the last mark of any one will do: [true, false] accepts
    // both states, [true] only a completed one.
    expect(told, key).toContain(!!state.state);
  }
  await site.stop();
});

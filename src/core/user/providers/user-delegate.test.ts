/*
 * Signs in to a practice site, registers handlers that agree, refuse or fail, and follows the
 * lists that `CoreUserDelegate` publishes for one profile.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreUserDelegate, type CoreUserProfileHandler } from './user-delegate';

const COURSE = 2;
const USER = { id: 3, fullname: 'Ada Okafor', profileimageurl: '' };

let site: PracticeSite;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

function handler(name: string, priority: number, more: Partial<CoreUserProfileHandler> = {}): CoreUserProfileHandler {
  return {
    name,
    priority,
    type: CoreUserDelegate.TYPE_NEW_PAGE,
    isEnabledForUser: () => true,
    getDisplayData: () => ({ title: name, action: () => undefined }),
    ...more,
  };
}

test('a profile has its controls in order, complete with the value that says so, and again when they change', async () => {
  const services = createServices();
  useKeysAsTexts(services);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);
  const delegate = services.get(CoreUserDelegate);
  const values: string[] = [];
  // Lists arrive one by one as handlers decide, so this polls for the latest. Its "true" is read
  // inside the subscriber: the delegate must mark the user as loaded before it publishes for the
  // last time.
  const complete = (names: string) =>
    expect.poll(() => values[values.length - 1], { message: values.join(' | ') }).toBe(`${names} true`);

  delegate.registerHandler(handler('last', 100));
  // Agrees only if the course's navigation options have reached it.
  delegate.registerHandler(
    handler('first', 300, { isEnabledForUser: async (_user, _course, nav) => !!nav?.['blogs'] }),
  );
  // This one and the next have the highest priorities, so they would stand in front if they were
  // let through.
  delegate.registerHandler(handler('nobody', 900, { isEnabledForUser: () => false }));
  delegate.registerHandler(handler('broken', 800, { isEnabledForUser: () => Promise.reject(new Error('broken')) }));
  const subscription = delegate.getProfileHandlersFor(USER, COURSE).subscribe((entries) => {
    values.push([...entries.map(({ data }) => data.title), delegate.areHandlersLoaded(USER.id)].join(' '));
  });
  // The empty list comes during the subscription itself, before any handler is asked.
  expect(values).toEqual(['false']);
  await complete('first last');

  // A registration after the list was complete starts the check again; 200 belongs between 300 and
  // 100.
  delegate.registerHandler(handler('late', 200));
  await complete('first late last');
  subscription.unsubscribe();
});

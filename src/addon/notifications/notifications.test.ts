import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CorePushNotificationsDelegate } from '@core/pushnotifications/providers/delegate';
import { CoreUserProvider } from '@core/user/providers/user';
import { CoreAppProvider } from '@providers/app';
import { CoreContentLinksDelegate } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../testing/services';
import { AddonNotificationsActionsComponent } from './components/actions/actions';
import { AddonNotificationsModule } from './notifications.module';
import { AddonNotificationsHelperProvider } from './providers/helper';
import { AddonNotificationsProvider } from './providers/notifications';

let site: PracticeSite;
let services: Injector;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['addon/notifications'] });
});
afterAll(() => site.stop());

beforeEach(async () => {
  services = createServices([{ provide: CoreNavController, useValue: {} }]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonNotificationsModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);
});

test('what has arrived since the user looked stays unread', async () => {
  const notifications = services.get(AddonNotificationsProvider);
  const { items, unread } = await notifications.getNotifications(0, 20);
  expect(unread).toBe(10);
  site.world.notify('mina', { subject: 'Just now', component: 'core', eventtype: 'news' });
  site.world.notify('omar', { subject: 'For Omar', component: 'core', eventtype: 'news' });

  await notifications.markAllNotificationsAsRead(items[0].id);

  const after = await notifications.getNotifications(0, 20);
  expect(after.items.filter(({ timeread }) => !timeread).map(({ subject }) => subject)).toEqual(['Just now']);
  expect(await notifications.getUnreadNotificationsCount()).toBe(1);

  await notifications.markNotificationAsRead(after.items[0].id);
  expect(await notifications.getUnreadNotificationsCount()).toBe(0);
});

test('what was read without a connection is read on the device at once, and on the site later', async () => {
  const notifications = services.get(AddonNotificationsProvider);
  const onSite = async () => (await site.callAs('mina', 'core_notifications_get_unread_count', {})).count;
  ['One', 'Two', 'Three'].forEach((subject) =>
    site.world.notify('mina', { subject, component: 'core', eventtype: 'news' }),
  );
  const { items } = await notifications.getNotifications(0, 20);
  await notifications.getUnreadNotificationsCount();
  const unread = async () => [
    (await notifications.getNotifications(0, 20)).unread,
    await notifications.getUnreadNotificationsCount(),
  ];
  services.get(CoreAppProvider).isOnline = () => false;
  await notifications.markNotificationAsRead(items[0].id);
  expect(await unread()).toEqual([2, 2]);
  await notifications.markAllNotificationsAsRead(items[0].id);
  expect(await unread()).toEqual([0, 0]);
  expect(await onSite()).toBe(3);

  services.get(CoreAppProvider).isOnline = () => true;
  await services.get(CoreOfflineQueue).sendAll();
  expect(await onSite()).toBe(0);
});

test('a tapped push message that leads nowhere opens the list', async () => {
  const open = vi
    .spyOn(services.get(CoreContentLinksHelperProvider), 'goInSiteByName')
    .mockResolvedValue(undefined as never);
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();

  await services.get(CorePushNotificationsDelegate).clicked({ siteId, title: 'New login' });

  expect(open.mock.lastCall?.[1]).toBe('AddonNotificationsListPage');
});

test.each([
  ['one----two', 'onetwo'],
  ['one---two', 'one---two'],
  ['--------', ''],
  ['-----a----', 'a'],
  ['one\n----\r\ntwo', 'one<br><br>two'],
])('the text %j is shown as %j', (mobiletext, shown) => {
  const notification = { mobiletext } as Parameters<AddonNotificationsHelperProvider['formatText']>[0];
  services.get(AddonNotificationsHelperProvider).formatText(notification);
  expect(notification.mobiletext).toBe(shown);
});

test.each([
  {
    name: 'the address for the application wins',
    appurl: '/known',
    contextUrl: '/other',
    messages: ['known', 'again'],
  },
  { name: 'the other address helps out', appurl: '/unknown', contextUrl: '/other', messages: ['other'] },
  { name: 'a browser opens the rest', appurl: '/unknown', contextUrl: '/strange', opened: '/unknown' },
  { name: 'and what has one address only', contextUrl: '/strange', opened: '/strange' },
  { name: 'there is nothing to open', messages: [] },
])('buttons of a notification: $name', async ({ appurl, contextUrl, messages = ['core.view'], opened }) => {
  const handler = (path: string, ...names: string[]) => ({
    name: path,
    pattern: new RegExp(`^${path}$`),
    getActions: () => names.map((message) => ({ message, icon: 'eye', action: () => undefined })),
  });
  const links = services.get(CoreContentLinksDelegate);
  links.registerHandler(handler('/known', 'known', 'again'));
  links.registerHandler(handler('/other', 'other'));
  const open = vi
    .spyOn(services.get(CoreSitesProvider).getCurrentSite()!, 'openInBrowserWithAutoLogin')
    .mockResolvedValue();

  const component = inServices(services, () => new AddonNotificationsActionsComponent());
  component.contextUrl = contextUrl && site.url + contextUrl;
  component.data = { appurl: appurl && site.url + appurl };
  await component.ngOnInit();

  expect(component.actions.map(({ message }) => message)).toEqual(messages);
  if (opened) {
    component.run(component.actions[0]);
    expect(open).toHaveBeenCalledWith(site.url + opened);
  }
});

test('quick changes of one preference leave the site with what the page shows, also when one fails', async () => {
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const notifications = services.get(AddonNotificationsProvider);
  const helper = services.get(AddonNotificationsHelperProvider);
  const users = services.get(CoreUserProvider);
  const save = users.updateUserPreference.bind(users);
  const update = vi
    .spyOn(users, 'updateUserPreference')
    .mockImplementation((name, value, account) =>
      value.includes('airnotifier') ? Promise.reject(new Error('lost')) : save(name, value, account),
    );
  const { components } = await notifications.getNotificationPreferences();
  const [posts] = components.find(({ displayname }) => displayname === 'Forum')!.notifications;
  const [popup, email, push] = posts.processors;
  const change = (processor: typeof popup) => helper.changePreference(posts, processor, 'loggedin', siteId);
  const shown = () => posts.processors.map(({ loggedin: { checked, updating } }) => [checked, !!updating]);

  const changes = [change(popup), change(push), change(email)];
  expect(shown()).toEqual([
    [false, true],
    [false, true],
    [true, true],
  ]);
  expect((await Promise.allSettled(changes)).map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
  ]);

  expect(update.mock.calls.map(([name, value]) => `${name}=${value}`)).toEqual([
    'message_provider_mod_forum_posts_loggedin=email',
    'message_provider_mod_forum_posts_loggedin=email,airnotifier',
    'message_provider_mod_forum_posts_loggedin=none',
  ]);
  await notifications.invalidateNotificationPreferences();
  const stored = await notifications.getNotificationPreferences();
  expect(stored.components[1].notifications[0]).toEqual({
    ...posts,
    processors: posts.processors.map((processor) => ({
      ...processor,
      loggedin: { name: 'loggedin', checked: false },
    })),
  });

  await change(popup);
  expect(update.mock.lastCall?.[1]).toBe('popup');
});

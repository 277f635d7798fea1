// @vitest-environment jsdom
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import type { CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../testing/services';
import { AddonNotificationsModule } from '../notifications.module';
import { AddonNotificationsBadge } from './badge';
import { AddonNotificationsProvider } from './notifications';

let site: PracticeSite;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

test('the menu counts what is unread: when something comes, is read here or elsewhere, and for each account', async () => {
  // Takes the place of the push provider's counter, so that the test can see what is passed on to
  // it.
  const updateCounter = vi.fn(async () => undefined);
  const services = createServices([{ provide: CorePushNotificationsProvider, useValue: { updateCounter } }]);
  services.get(CoreFeaturesProvider).add([AddonNotificationsModule]);
  const sites = services.get(CoreSitesProvider);
  const signIn = async (username: string): Promise<void> => {
    const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
    await sites.newSite(siteUrl, token);
  };
  const tell = (username: string) =>
    site.world.notify(username, { subject: 'News', component: 'core', eventtype: 'news' });
  // The badge writes its number into this object, as it would for the entry in the menu.
  const entry: CoreMainMenuHandlerData = { title: '', icon: '', page: 'AddonNotificationsListPage' };
  // The number arrives some time after its cause, so it is polled. Nothing unread shows as
  // undefined, not as 0.
  const shows = (badge: number | undefined) => expect.poll(() => entry.badge).toBe(badge);

  tell('mina');
  await signIn('mina');
  const badge = services.get(AddonNotificationsBadge);
  badge.follow(entry);
  await shows(1);

  const { id } = tell('mina');
  // The app doesn't hear of new notifications by itself here. The check makes it ask.
  await badge.check();
  await shows(2);

  // One below the second id marks only the first, so one of the two stays unread. The call goes
  // past the app, like reading on another device.
  await site.callAs('mina', 'core_notifications_mark_all_read', { newestid: id - 1 });
  // Coming back to the app is reason enough to count again. The event needs a document, hence the
  // jsdom environment.
  document.dispatchEvent(new Event('visibilitychange'));
  await shows(1);

  // Read through the app's own provider, the badge follows without a check.
  await services.get(AddonNotificationsProvider).markAllNotificationsAsRead(id);
  await shows(undefined);

  ['omar', 'omar', 'omar'].forEach(tell);
  await signIn('omar');
  await shows(3);
  // The counter is told the site as well, so the numbers of Mina and Omar stay apart.
  expect(updateCounter).toHaveBeenLastCalledWith('AddonNotifications', 3, sites.getCurrentSiteId());

  // Until the user has agreed to the policy, the site says nothing.
  tell('ada');
  const ada = site.world.getUser('ada')!;
  ada.mustAcceptPolicy = true;
  await signIn('ada');
  await badge.check();
  await shows(undefined);
  ada.mustAcceptPolicy = false;
  // Clearing the flag on the site tells the app nothing. The renewed session is what makes the
  // badge count again.
  services.get(CoreEventsProvider).trigger(CoreEventsProvider.SESSION_RENEWED, {}, sites.getCurrentSiteId());
  await shows(1);
});

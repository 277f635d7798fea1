/*
 * Runs the push provider and its delegate against a practice site, with the device's plugin
 * replaced by subjects that the tests feed by hand. `start` builds a new set of services and
 * points the shared `sites` and `push` at it, so helpers such as `signIn` work with the latest
 * start. Handing over the earlier application provider makes it a restart that still knows the
 * stored accounts. Most effects come later than the event, hence the waiting.
 */
import type { Injector } from '@angular/core';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { Device, Push } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../testing/services';
import { devicesOf } from './practice';
import { CorePushNotificationsDelegate } from './providers/delegate';
import { CorePushNotificationsProvider } from './providers/pushnotifications';

describe('pushed notifications', () => {
  let site: PracticeSite;
  let services: Injector;
  let sites: CoreSitesProvider;
  let push: CorePushNotificationsProvider;
  // A subject repeats nothing for late subscribers, so an event counts only once the provider has
  // subscribed in its own `start`, after a login or when it finds a stored account.
  const events = { registration: new Subject<any>(), notification: new Subject<any>(), error: new Subject<any>() };
  // Both functions return promises because the provider chains `catch` to what they give back.
  const plugin = {
    on: (name: keyof typeof events) => events[name],
    finish: vi.fn(async () => undefined),
    setApplicationIconBadgeNumber: vi.fn(async () => undefined),
  };
  // Loading the account makes it the current one, which `open` checks after the redirect before it
  // passes the tap on.
  const redirect = vi.fn(async (_page: string, _params: object, siteId: string) => sites.loadSite(siteId));

  const signIn = async (username: string): Promise<string> => {
    const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');

    return sites.newSite(siteUrl, token);
  };

  /** @param app Of an earlier start, with what it has stored. */
  const start = (app?: CoreAppProvider): Injector => {
    const started = createServices([
      ...(app ? [{ provide: CoreAppProvider, useValue: app }] : []),
      { provide: Push, useValue: { init: () => plugin } },
      { provide: Device, useValue: { platform: 'Android', model: 'Fold 3', version: '16' } },
      { provide: CoreLoginHelperProvider, useValue: { redirect } },
      { provide: CoreCustomURLSchemesProvider, useValue: { applicationIsOpen: async () => undefined } },
    ]);
    // Has to come before `watch`, since a login makes the provider start, and that does nothing
    // where the device is neither mobile nor a desktop.
    started.get(CoreAppProvider).isMobile = () => true;
    sites = started.get(CoreSitesProvider);
    push = started.get(CorePushNotificationsProvider);
    push.watch();

    return started;
  };

  beforeEach(async () => {
    site = await PracticeSite.start();
    redirect.mockClear();
    services = start();
  });

  afterEach(() => site.stop());

  it('lists the device with each account, and takes it out with a deleted one', async () => {
    const id = await signIn('mina');
    await signIn('ada');
    expect(push.getPushId()).toBeUndefined();
    // Both logins came before there was an id, so neither listed the device; this event makes up
    // for it with all stored accounts.
    events.registration.next({ registrationId: 'device-1' });
    expect(push.getPushId()).toBe('device-1');

    // Reads only devices whose token the site still accepts, so the list empties when the login
    // ends.
    const devices = (username = 'mina') => devicesOf(site.world.getUser(username)!, site).map(({ pushid }) => pushid);
    await vi.waitFor(() => expect([devices(), devices('ada')]).toEqual([['device-1'], ['device-1']]));
    await push.updateCounter('messages', 3, id);
    expect(await push.getSiteCounter(id)).toBe(3);
    await sites.deleteSite(id);
    await vi.waitFor(() => expect(devices()).toEqual([]));
    expect(await push.getSiteCounter(id)).toBe(0);
  });

  it("shows how much is unread on the icon of a desktop, too, and again after a start, but in no browser's", async () => {
    plugin.setApplicationIconBadgeNumber.mockClear();
    const id = await signIn('mina');
    // What the start before has asked for must not come later.
    await vi.waitFor(() => expect(plugin.setApplicationIconBadgeNumber).toHaveBeenCalledWith(0));
    const startOn = async (isDesktop: boolean): Promise<void> => {
      const app = services.get(CoreAppProvider);
      services = start(app);
      // Replaces the `isMobile` that `start` has just set. This is still in time, because the
      // provider awaits the stored accounts before it asks for the kind of device.
      Object.assign(services.get(CoreAppProvider), { isMobile: () => false, isDesktop: () => isDesktop });
      plugin.setApplicationIconBadgeNumber.mockClear();
      await vi.waitFor(async () => expect(await sites.getSitesIds()).toEqual([id]));
    };
    await startOn(false);
    await push.updateCounter('messages', 3, id);
    // No waiting is needed: `updateCounter` ends only after the icon's turn, and without a push
    // object that step does nothing.
    expect(plugin.setApplicationIconBadgeNumber).not.toHaveBeenCalled();

    await startOn(true);
    await vi.waitFor(() => expect(plugin.setApplicationIconBadgeNumber).toHaveBeenLastCalledWith(3));
    // A feature's number replaces its last one: 3 and then 1 show 1, not 4.
    await push.updateCounter('messages', 1, id);
    expect(plugin.setApplicationIconBadgeNumber).toHaveBeenLastCalledWith(1);
  });

  it('opens the notification that has started the application, though nobody is signed in', async () => {
    const mina = await signIn('mina');
    await sites.logout();
    // The spy still calls through; it tells when the provider listens, as a notification sent
    // earlier would be lost.
    const init = vi.spyOn(plugin, 'on');
    services = start(services.get(CoreAppProvider));
    await vi.waitFor(() => expect(init).toHaveBeenCalledWith('notification'));

    events.notification.next({
      title: 'New post',
      additionalData: { siteurl: site.url, username: 'mina', foreground: false, contexturl: `${site.url}/module?id=7` },
    });
    await vi.waitFor(() => expect(sites.getCurrentSiteId()).toBe(mina));
    expect(redirect).toHaveBeenCalledWith('', {}, mina, `${site.url}/module?id=7`);
  });

  it('tells screens of what arrives, opens what is tapped in its own account, and drops what belongs to nobody here', async () => {
    const mina = await signIn('mina');
    await signIn('ada');
    const delegate = services.get(CorePushNotificationsDelegate);
    const received = vi.fn();
    const handleClick = vi.fn();
    delegate.getNotificationStream().subscribe(received);
    // Without `getPage` and an address, the redirect only changes the account, and the tap then
    // goes on to `handleClick`.
    delegate.registerHandler({ name: 'test', handles: ({ component }) => component === 'mod_forum', handleClick });

    const send = (username: string, foreground: boolean) =>
      events.notification.next({
        title: 'New post',
        additionalData: { siteurl: site.url, username, component: 'mod_forum', foreground, notId: '1' },
      });
    send('mina', true);
    await vi.waitFor(() =>
      expect(received).toHaveBeenCalledWith(expect.objectContaining({ siteId: mina, title: 'New post' })),
    );

    // Had this one been opened as well, the redirect would be counted twice below.
    send('omar', false);
    send('mina', false);
    await vi.waitFor(() => expect(handleClick).toHaveBeenCalledOnce());
    expect(sites.getCurrentSiteId()).toBe(mina);
    expect(redirect).toHaveBeenCalledOnce();

    // The session has ended: the place is remembered until the user has signed in again.
    const pageParams = { userId: 7 };
    const getPage = () => ({ page: 'AddonMessagesDiscussionPage', pageParams }) as const;
    // Priority 1 puts this handler before the first, which counts as 0, so its page is the target.
    delegate.registerHandler({ name: 'page', priority: 1, handles: () => true, handleClick, getPage });
    sites.getCurrentSite()!.isLoggedOut = () => true;
    send('mina', false);
    await vi.waitFor(() =>
      expect(redirect).toHaveBeenLastCalledWith('AddonMessagesDiscussionPage', pageParams, mina, undefined),
    );
    // Still the one call from before: with a target, `open` ends after the redirect.
    expect(handleClick).toHaveBeenCalledOnce();
  });
});

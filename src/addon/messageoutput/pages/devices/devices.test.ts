/*
 * Runs the devices page against a practice site on which one user has two devices, one of them
 * this one. It switches the first off successfully, lets the site refuse the second, and compares
 * what the page shows with what the site holds.
 */
import { Injector } from '@angular/core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../../testing/services';
import { AddonMessageOutputAirnotifierDevicesPage } from './devices';

let site: PracticeSite;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

test('a user switches devices on and off, and knows which one this is', async () => {
  // The push id is fixed to "here", so of the two devices added below only the second is the
  // current one.
  const services = createServices([{ provide: CorePushNotificationsProvider, useValue: { getPushId: () => 'here' } }]);
  const sites = services.get(CoreSitesProvider);
  for (const pushid of ['there', 'here']) {
    const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
    await sites.newSite(siteUrl, token);
    const device = { appid: 'app', pushid, platform: 'Android', model: `Phone ${pushid}`, version: '16' };
    await sites.getCurrentSite()!.call('core_user_add_device', device);
  }
  // A child injector of its own lets the test close the page at the end without destroying the
  // shared services.
  const opened = Injector.create({ providers: [], parent: services });
  const page = inServices(opened, () => new AddonMessageOutputAirnotifierDevicesPage());
  page.ngOnInit();
  await vi.waitFor(() => expect(page.devices.value).toHaveLength(2));
  const [there, here] = page.devices.value!;
  expect([there, here].map(({ current, enable }) => [current, enable])).toEqual([
    [false, true],
    [true, true],
  ]);

  await page.enableDevice(there, false);
  site.faults.set('core_user_enable_device', { kind: 'error', errorcode: 'no', message: 'Not today.' });
  await page.enableDevice(here, false);
  // The refused switch is back on, and `updating` has ended despite the failure.
  expect([there.enable, here.enable, here.updating]).toEqual([false, true, false]);

  // Asked of the site directly, so the result does not depend on what the page or its store
  // believes.
  const { devices } = await site.callAs('mina', 'core_user_get_devices', {});
  expect(devices.map(({ enable }) => enable)).toEqual([false, true]);
  opened.destroy();
});

/*
 * Runs the settings page against a practice site with the app's services, without drawing it. The
 * site is shared by the tests, so a preference that was saved outlasts its test, while the
 * services and the sign-in are new each time. Each page lives in an injector of its own below the
 * services: destroying it is leaving the page, and saves still on their way go on in the helper.
 */
import { type DestroyableInjector, Injector } from '@angular/core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, inServices } from '../../../../testing/services';
import { AddonNotificationsSettingsPage } from './settings';

let site: PracticeSite;
let services: Injector;
/** Of the page that is open. */
let opened: DestroyableInjector;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

beforeEach(async () => {
  // The page injects a nav controller on creation. An empty one will do, since no test here opens
  // another page.
  services = createServices([{ provide: CoreNavController, useValue: {} }]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);
});
afterEach(() => {
  opened.destroy();
  site.faults.clear();
});

/**
 * Only the latest page is kept in the variable, so a test that opens a second one destroys the
 * first before.
 */
async function open(): Promise<AddonNotificationsSettingsPage> {
  opened = Injector.create({ providers: [], parent: services });
  const page = inServices(opened, () => new AddonNotificationsSettingsPage());
  // Angular calls this only for components it renders, so here it is called by hand.
  page.ngOnInit();
  await expect.poll(() => page.preferences.value).toBeTruthy();

  return page;
}

const reads = () => site.calls.filter((name) => name === 'core_notifications_get_preferences').length;
/**
 * Looks up the first kind of the first component anew each time, because a reload replaces the
 * records. An output must have been chosen with changeProcessor.
 */
const stateOf = (page: AddonNotificationsSettingsPage) => page.components[0].kinds[0].processor.loggedin;

test('what was changed just before leaving is there when the page is opened again', async () => {
  const page = await open();
  page.changeProcessor('airnotifier');
  const before = reads();
  await page.changePreference(page.components[0].kinds[0], 'loggedin');
  await page.changePreference(page.components[0].kinds[0], 'loggedoff');
  expect(reads()).toBe(before);

  opened.destroy();
  // Leaving after changes leads to exactly one more read, where the two changes themselves caused
  // none.
  await expect.poll(reads).toBe(before + 1);
  const again = await open();
  again.changeProcessor('airnotifier');
  expect(stateOf(again).checked).toBe(true);

  // The page is left before the site has the change.
  const release = site.hold('core_user_update_preferences');
  void again.changePreference(again.components[0].kinds[0], 'loggedin');
  opened.destroy();
  // Not awaited yet: the page's read waits for the held save, so waiting here, before the release,
  // would run into the time limit of the poll.
  const opening = open();
  release();
  const later = await opening;
  later.changeProcessor('airnotifier');
  expect(stateOf(later).checked).toBe(false);

  // Another page or device changes the same preference.
  opened.destroy();
  const name = 'message_provider_mod_assign_assign_notification_loggedin';
  // This goes past the app, which can't know of it. The page shows it only because opening asks
  // the site again.
  await site.callAs('mina', 'core_user_update_preferences', {
    preferences: [{ name, value: 'popup,email,airnotifier' }],
  });
  const last = await open();
  last.changeProcessor('airnotifier');
  expect(stateOf(last).checked).toBe(true);
});

test('after a lost answer the page shows what the site holds', async () => {
  const page = await open();
  page.changeProcessor('airnotifier');
  const wanted = !stateOf(page).checked;
  site.faults.set('core_user_update_preferences', { kind: 'lost' });
  await page.changePreference(page.components[0].kinds[0], 'loggedin');
  // The call has failed for the app, so the switch goes back first. The site did take the change,
  // and the reload that follows moves the switch again.
  expect(stateOf(page).checked).toBe(!wanted);
  await expect.poll(() => stateOf(page).checked).toBe(wanted);
});

test('what the site refuses is put back, and the reason shown', async () => {
  const page = await open();
  page.changeProcessor('popup');
  site.faults.set('core_user_update_preferences', { kind: 'error', errorcode: 'no', message: 'Not today.' });

  await page.changePreference(page.components[0].kinds[0], 'loggedin');
  expect(stateOf(page)).toMatchObject({ checked: true, updating: false });
  // The fault stays set until the test ends, so this save is refused too. That makes two messages,
  // one for each refusal.
  await page.enableAll(false);
  expect(page.preferences.value!.enableall).toBe(true);
  expect(vi.mocked(services.get(CoreDomUtilsProvider).showErrorModal)).toHaveBeenCalledTimes(2);
});

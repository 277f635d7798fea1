/*
 * Runs the profile page's class without its template against a practice site, with real services
 * except for navigation and uploads. `open` signs in as one user, creates the page for another or
 * the same one and waits for its loader; the tests then read the page's state. The site is shared
 * by the tests, so changes to its world last, while faults are cleared before each test.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../../../testing/services';
import { CoreUserProvider } from '../../providers/user';
import { CoreUserProfilePage } from './profile';

let site: PracticeSite;
let choir: number;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['core/user'] });
  choir = site.world.courses.find(({ fullname }) => fullname === 'Choir')!.id;
});
afterAll(() => site.stop());
beforeEach(() => site.faults.clear());

const idOf = (username: string): number => site.world.getUser(username)!.id;

/**
 * `prepare` runs between the sign-in and the creation of the page, so it can fill the caches or
 * break the site before the page asks for anything.
 */
async function open(username: string, courseId?: number, prepare?: (services: Injector) => Promise<unknown>) {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ userId: idOf(username), courseId }) },
    { provide: CoreNavController, useValue: {} },
    { provide: CoreFileUploaderHelperProvider, useValue: {} },
  ]);
  useKeysAsTexts(services);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'ada', 'practice');
  await sites.newSite(siteUrl, token);
  await prepare?.(services);
  // The page calls `inject` in its fields, so it has to be constructed within an injection
  // context. Nothing renders it, hence the call of `ngOnInit` by hand.
  const page = inServices(services, () => new CoreUserProfilePage());
  page.ngOnInit();
  // Vitest gives up after a second by default, so this also limits how long a page may take to
  // show something.
  await vi.waitFor(() => expect(page.profile.loaded).toBe(true));

  return { page, services, siteId: sites.getCurrentSiteId() };
}

test('the site says who is gone and who is not in the course, and nobody waits for that', async () => {
  // The answer is held back until `answer()` is called, so the first expectation sees the page
  // loaded while `isEnrolled` still has its initial true.
  const answer = site.hold('core_user_view_profile');
  const { page } = await open('student1', choir);
  expect([page.user?.fullname, page.isEnrolled]).toEqual(['Student 0001', true]);
  answer();
  await vi.waitFor(() => expect(page.isEnrolled).toBe(false));

  site.faults.set('core_user_view_profile', { kind: 'error', errorcode: 'userdeleted', message: 'Deleted.' });
  const deleted = await open('kofi', choir);
  await vi.waitFor(() => expect(deleted.page.isDeleted).toBe(true));

  const gone = await open('tomas', choir);
  // A user who can't be had leaves the page with neither a record nor an error.
  expect([gone.page.user, gone.page.profile.error]).toEqual([undefined, undefined]);
});

test('from the site home leads the way to the profile for the whole site', async () => {
  const { page } = await open('student1', site.world.siteCourseId);
  expect(page.courseId).toBeUndefined();
});

test('the details page renews the e-mail address and the place of its own user only', async () => {
  const { page, services, siteId } = await open('ingrid', choir);
  const refresh = (username: string): void => {
    const userId = idOf(username);
    // There is no country in this record. The page copies the missing field as well, so "Norway"
    // goes and the address ends up as "Oslo".
    const user = { id: userId, fullname: '', profileimageurl: '', email: 'new@example.org', city: 'Oslo' };
    services.get(CoreEventsProvider).trigger(CoreUserProvider.PROFILE_REFRESHED, { userId, user }, siteId);
  };

  refresh('kofi');
  // Texts are their keys here, so the separator between city and country appears as
  // "core.listseparator".
  expect([page.user?.email, page.address]).toEqual(['ingrid@example.org', 'Bergencore.listseparatorNorway']);
  refresh('ingrid');
  expect([page.user?.email, page.address]).toEqual(['new@example.org', 'Oslo']);
});

test('a picture that was changed elsewhere reaches every place', async () => {
  const ada = site.world.getUser('ada')!;
  const { page, services } = await open('ada');
  ada.picture = 'user/icon/lea.svg';
  await page.refreshUser();
  const info = services.get(CoreSitesProvider).getCurrentSite()!.getInfo()!;
  // The page is not what is checked here but the site's own info, which may follow after
  // `refreshUser` has ended.
  await vi.waitFor(() => expect(info.userpictureurl).toBe(site.fileUrl('user/icon/lea.svg')));
});

test.each(['drop', 'stall'] as const)('whoever was named once is there at once on a site with a "%s"', async (kind) => {
  const { page } = await open('kofi', choir, async (services) => {
    // Loading the participants while the site still answers is what makes the name known. The
    // fault then covers every call, so the page has to do with what is stored.
    await services.get(CoreUserProvider).getParticipants(choir);
    site.faults.set('*', { kind });
  });
  expect(page.user?.fullname).toBe('Kofi Mensah');
  site.faults.clear();
  // After the dropped connection, a refresh has to bring the rest of the profile, such as the
  // roles.
  if (kind === 'drop') {
    await page.refreshUser();
    expect(page.roles).not.toBe('');
  }
});

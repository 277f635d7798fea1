/*
 * Tests the reading and changing of users against a practice site that answers with the
 * `core/user` content. The site starts once and its world lives on from test to test, while each
 * test gets new services, signed in as mina. Tests change the world directly to play news on the
 * site, use `site.faults` to cut the connection, and read `site.calls` to see what was asked.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { WebDatabases } from '@platform/database/web-databases';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreUserModule } from '../user.module';
import { CoreUserHelperProvider } from './helper';
import { CoreUserProvider } from './user';

let site: PracticeSite;
let services: Injector;
let users: CoreUserProvider;
let choir: number;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['core/user'] });
  choir = site.world.courses.find(({ fullname }) => fullname === 'Choir')!.id;
});
afterAll(() => site.stop());

beforeEach(async () => {
  // Comes before signing in, which needs the site: the previous test may have left every call
  // dropped.
  site.faults.clear();
  site.calls.length = 0;
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreUserModule]);
  users = services.get(CoreUserProvider);
  await signIn('mina');
});

async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

const idOf = (username: string): number => site.world.getUser(username)!.id;

test('whatever list brings a newer name or picture, all screens have it at once, also offline', async () => {
  const id = idOf('ingrid');
  const changes = vi.fn();
  services.get(CoreEventsProvider).on(CoreEventsProvider.USERS_CHANGED, ({ userIds }) => changes(userIds));
  const listed = async (search?: string) =>
    (await users.getParticipants(choir, 0, 50, search)).items.find((user) => user.id === id);
  // Reads the old name once as a profile and once in a list, so that both answers are stored
  // before it changes.
  await users.getProfile(id);
  await listed();

  const ingrid = site.world.getUser('ingrid')!;
  Object.assign(ingrid, { lastname: 'Berg', picture: 'user/icon/lea.svg' });
  const newer = { fullname: 'Ingrid Berg', profileimageurl: site.fileUrl('user/icon/lea.svg') };
  // An answer that was asked for before, and comes last, doesn't bring the old name back.
  const release = site.hold('core_user_get_profile');
  // Asks with a course, unlike the read above, so the stored answer doesn't serve it and the held
  // call is really made.
  const late = users.getProfile(id, choir);
  // The call must have reached the site before the list is asked for; otherwise it wouldn't be the
  // older request.
  await vi.waitFor(() => expect(site.calls.at(-1)).toBe('core_user_get_profile'));
  expect(await listed('Ingrid')).toMatchObject(newer);
  await vi.waitFor(() => expect(changes).toHaveBeenCalledWith([id]));
  // The world says "Aas" again when the held call goes on, yet "Berg" has to stay, because the
  // list was asked for later.
  ingrid.lastname = 'Aas';
  release();
  expect(await late).toMatchObject(newer);
  // The late answer changes nothing, so it announces nothing either.
  expect(changes).toHaveBeenCalledTimes(1);

  site.faults.set('*', { kind: 'drop' });
  // The first two were last asked for while she was still "Aas", so the new name must reach them
  // from elsewhere than their own answers.
  for (const person of [await listed(), await users.getProfile(id), await users.getProfile(id, choir, true)]) {
    expect(person).toMatchObject(newer);
  }
  // The world outlives this test, so the picture is taken back; the name already was.
  ingrid.picture = undefined;
});

test('a profile is asked for once, belongs to its reader, and is renewed for every course', async () => {
  const [user, same] = await Promise.all([
    users.getProfile(idOf('ingrid'), choir),
    users.getProfile(idOf('ingrid'), choir),
  ]);
  // The world holds "NO"; the provider turns the code into a name.
  expect(user).toMatchObject({ fullname: 'Ingrid Aas', country: 'Norway', roles: [{ name: 'Student' }] });
  // Spoils one result to show that the other caller has a copy of its own, down to the list of
  // roles.
  user.fullname = 'changed';
  user.roles!.length = 0;
  expect(same).toMatchObject({ fullname: 'Ingrid Aas', roles: [{ name: 'Student' }] });
  // Both requests ran at the same time and shared one call.
  expect(site.calls.filter((name) => name === 'core_user_get_profile')).toHaveLength(1);

  // Now an answer is stored for the choir and one for no course. The invalidation names no course
  // and has to reach both.
  await users.getProfile(idOf('ingrid'));
  await users.invalidateUserCache(idOf('ingrid'));
  site.world.getUser('ingrid')!.city = 'Oslo';
  expect((await users.getProfile(idOf('ingrid'), choir)).city).toBe('Oslo');
  expect((await users.getProfile(idOf('ingrid'))).city).toBe('Oslo');
});

test('a user who is gone is no error with words, and one who was seen once is known offline', async () => {
  // The site answers without a `user`, which the provider turns into a rejection without a value.
  await expect(users.getProfile(idOf('tomas'), choir)).rejects.toBeUndefined();

  await users.getProfile(idOf('kofi'), choir);
  site.faults.set('*', { kind: 'drop' });
  await expect(users.getProfile(idOf('kofi'), undefined, true)).resolves.toMatchObject({ fullname: 'Kofi Mensah' });
  // This profile was never read outside the choir. The stored one from there steps in, without its
  // roles, since they hold for that course only.
  await expect(users.getProfile(idOf('kofi'))).resolves.toMatchObject({ email: 'kofi@example.org', roles: undefined });
  // Nobody has read lea in this test, so there isn't even a name to fall back on.
  await expect(users.getProfile(idOf('lea'), undefined, true)).rejects.toBeTruthy();
});

test('the view of a profile tells who is deleted or not in the course', async () => {
  await expect(users.logView(idOf('ingrid'), choir)).resolves.toBeUndefined();
  // He is still enrolled in the choir, so the code comes from the deletion and not from the
  // course.
  await expect(users.logView(idOf('tomas'), choir)).rejects.toMatchObject({ errorcode: 'userdeleted' });
  await expect(users.logView(idOf('admin'), choir)).rejects.toMatchObject({ errorcode: 'notenrolledprofile' });
});

test('a new picture has a new address, stands in every list, and is only taken from its owner', async () => {
  const inList = async (): Promise<string | undefined> =>
    (await users.getParticipants(choir)).items.find(({ id }) => id === idOf('mina'))?.profileimageurl;
  // Stores the list with the old picture; without this, the check at the end would prove nothing
  // about renewal.
  await inList();
  const upload = (): number => {
    const mina = site.world.getUser('mina')!;
    const itemid = site.drafts.create(mina);
    site.drafts.add(mina, itemid, {
      filename: 'me.png',
      content: Buffer.from('a picture'),
      mimetype: 'image/png',
      timemodified: 0,
    });

    return itemid;
  };

  // Both uploads are called `me.png`, so only the new folder of each can make the addresses
  // differ.
  const first = await users.changeProfilePicture(upload(), idOf('mina'));
  const second = await users.changeProfilePicture(upload(), idOf('mina'));
  expect(second).not.toBe(first);
  expect((await users.getProfile(idOf('mina'))).profileimageurl).toBe(second);
  expect(await inList()).toBe(second);
  // The draft is mina's own and fine; it's the other user's id that is refused.
  await expect(users.changeProfilePicture(upload(), idOf('lea'))).rejects.toMatchObject({
    errorcode: 'nopermissions',
  });
});

test('places and roles leave out what is missing', () => {
  const helper = services.get(CoreUserHelperProvider);
  // Translations give their keys here, so the separator shows up as its key.
  const comma = 'core.listseparator';

  expect(helper.formatAddress('', 'Bergen', 'Norway')).toBe(`Bergen${comma}Norway`);
  expect(helper.formatAddress('', undefined, 'Norway')).toBe('Norway');
  expect(helper.formatAddress()).toBe('');
  expect(
    helper.formatRoleList([
      { roleid: 1, name: 'Student' },
      { roleid: 2, name: '', shortname: 'speaker' },
    ]),
  ).toBe(`Student${comma}speaker`);
});

test('what is known of users can be cleared, also before anybody has asked for one', async () => {
  const sites = services.get(CoreSitesProvider);
  expect(sites.getSiteTableSchemasToClear()).toEqual(['wscache', 'users']);

  await users.getProfile(idOf('ingrid'), choir);
  // New services on the same databases play a restart, after which nobody has asked for a user
  // yet.
  const restarted = createServices([{ provide: WebDatabases, useValue: services.get(WebDatabases) }]);
  restarted.get(CoreFeaturesProvider).add([CoreUserModule]);
  const db = await restarted.get(CoreSitesProvider).getSiteDb(sites.getCurrentSiteId());
  // Takes the second name, "users", in the order checked above.
  const [, table] = restarted.get(CoreSitesProvider).getSiteTableSchemasToClear();
  expect(await db.countRecords(table)).toBeGreaterThan(0);
});

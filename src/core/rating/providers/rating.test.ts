/*
 * Tests ratings against a practice site: once through the rating provider on devices that go
 * through a long random walk, and once by calling the site directly. Both use the items registered
 * below, which ada has written, so mina and omar do the rating and ada only reads.
 */
import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { allowRatings } from '../practice';
import { CoreRatingModule } from '../rating.module';
import { CoreRatingProvider } from './rating';

const ITEMS = [1, 2, 3];
const placeOf = (itemid: number) => ({
  contextlevel: 'module',
  instanceid: 7,
  component: 'test',
  area: 'post',
  itemid,
});

// Registered once for both tests, since owners are kept apart from the worlds. The scale accepts 0
// to 100.
allowRatings('test', 'post', (_place, { world }) => ({
  author: world.getUser('ada')!.id,
  assessed: 1,
  scale: 100,
  rate: true,
  viewAggregate: true,
  viewAll: true,
}));

test('whatever goes wrong, the site has the ratings that the users gave last', async () => {
  const site = await PracticeSite.start();
  /** By user and item: what each device was told last. */
  const wishes = new Map<string, (number | null)[]>();

  await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 400,
    features: [CoreRatingModule],
    act: async ({ services, username, siteId, device, random, pick }) => {
      const itemid = pick(ITEMS);
      // About one act in five takes the rating back; the others give a whole number from 0 to 100.
      const rating = random() < 0.2 ? null : Math.floor(random() * 101);
      const key = `${username} ${itemid}`;
      const told = wishes.get(key) ?? [];
      // Each device overwrites only its own last wish. Which device reaches the site last isn't
      // known here, so the check below accepts any of them.
      told[device] = rating;
      wishes.set(key, told);
      const work = { ...placeOf(itemid), rating, itemsetid: 0, courseid: 0, userid: 0 };
      await services.get(CoreRatingProvider).addRating(work, siteId);
    },
  });

  for (const itemid of ITEMS) {
    const { ratings } = await site.callAs('ada', 'core_rating_get_ratings', placeOf(itemid));
    for (const username of ['mina', 'omar']) {
      const { id } = site.world.getUser(username)!;
      // The site gives ratings as texts, and no entry at all for a user without one, which stands
      // for null. An item that a user never touched has to be without a rating too.
      const given = ratings.find(({ userid }) => userid === id)?.rating;
      expect(wishes.get(`${username} ${itemid}`) ?? [null], `${username} ${itemid}`).toContain(
        given === undefined ? null : Number(given),
      );
    }
  }
  await site.stop();
});

test('nobody rates what they have written, or off the scale', async () => {
  const site = await PracticeSite.start();
  const rate = (username: string, rating: number): Promise<unknown> =>
    site.callAs(username, 'core_rating_rate_item', { ...placeOf(1), rating });

  await expect(rate('ada', 100)).rejects.toMatchObject({ errorcode: 'nopermissions' });
  await expect(rate('mina', 101)).rejects.toMatchObject({ errorcode: 'invalidnum' });
  // The refused 101 has left nothing behind, so this is the only rating: the count is 1 and the
  // aggregate equals it.
  await expect(rate('mina', 100)).resolves.toMatchObject({ item: { aggregatestr: '100', count: 1, rating: 100 } });
  await site.stop();
});

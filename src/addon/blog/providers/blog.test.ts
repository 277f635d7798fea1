/*
 * Tests the provider against a practice site that has only the blog's content: how sparingly it
 * asks for authors, and what a list gets when the connection fails. The site records its calls and
 * can be told to drop them, so the tests see from outside what came from the cache.
 */
import { expect, test } from 'vitest';

import { CoreListLoader } from '@providers/loader/list-loader';
import { PracticeSite } from '@site/server';

import { passTime } from '../../../testing/pass-time';
import { createSignedIn, inServices } from '../../../testing/services';
import { type AddonBlogEntryRecord, AddonBlogProvider } from './blog';

test('the authors are asked for once, and again when the user refreshes the list', async () => {
  const site = await PracticeSite.start({ content: ['addon/blog'] });
  const { services } = await createSignedIn(site, 'mina', []);
  const blog = services.get(AddonBlogProvider);
  const countProfiles = async (): Promise<number> => {
    // Emptied in place, so that only the calls of this round are counted.
    site.calls.length = 0;
    const { items } = await blog.getEntries({});
    expect(items.every(({ user }) => user?.fullname)).toBe(true);

    return site.calls.filter((name) => name === 'core_user_get_profile').length;
  };

  const authors = await countProfiles();
  // Guards the test itself: had no author been asked for at all, the comparisons below would prove
  // nothing.
  expect(authors).toBeGreaterThan(1);
  const goOn = passTime(60000);
  expect(await countProfiles()).toBe(0);
  await blog.invalidateEntries({});
  expect(await countProfiles()).toBe(authors);
  goOn();
  await site.stop();
});

test("without a connection the site's blog doesn't go on with the entries of one author", async () => {
  const site = await PracticeSite.start({ content: ['addon/blog'] });
  const { services } = await createSignedIn(site, 'mina', []);
  const blog = services.get(AddonBlogProvider);
  const all = inServices(
    services,
    () =>
      new CoreListLoader<AddonBlogEntryRecord>({
        fetch: ({ siteId, preSets, from, count }) => blog.getEntries({}, from, count, siteId, preSets),
        id: ({ id }) => id,
        pageSize: AddonBlogProvider.ENTRIES_PER_PAGE,
        errorMessage: 'failed',
      }),
  );
  await all.load();
  // Leaves thirty entries of one author at most on the device. loadMore must report its failure
  // and keep its ten items rather than go on with these.
  await blog.getEntries({ userid: all.items.at(-1)!.userid }, 0, 30);
  site.faults.set('*', { kind: 'drop' });
  await all.loadMore();
  expect(all).toMatchObject({ loadMoreError: true, items: { length: AddonBlogProvider.ENTRIES_PER_PAGE } });

  site.faults.clear();
  // Now thirty entries of everybody are known, so loading more works in spite of the dropped
  // calls, and the list grows from 10 to 30.
  await blog.getEntries({}, 0, 30);
  site.faults.set('*', { kind: 'drop' });
  await all.loadMore();
  expect(all.items).toHaveLength(30);
  await site.stop();
});

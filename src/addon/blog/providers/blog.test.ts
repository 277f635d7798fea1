import { expect, test } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { passTime } from '../../../testing/pass-time';
import { createServices } from '../../../testing/services';
import { addEntry } from '../practice';
import { AddonBlogProvider } from './blog';

test('the authors are asked for once, and again when the user refreshes the list', async () => {
  const site = await PracticeSite.start({ content: ['addon/blog'] });
  const services = createServices();
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const blog = services.get(AddonBlogProvider);
  const countProfiles = async (): Promise<number> => {
    site.calls.length = 0;
    const { items } = await blog.getEntries({});
    expect(items.every(({ user }) => user?.fullname)).toBe(true);

    return site.calls.filter((name) => name === 'core_user_get_profile').length;
  };

  const authors = await countProfiles();
  expect(authors).toBeGreaterThan(1);
  const goOn = passTime(60000);
  expect(await countProfiles()).toBe(0);
  await blog.invalidateEntries({});
  expect(await countProfiles()).toBe(authors);
  goOn();
  await site.stop();
});

test('without a connection the blog of the site does not go on with the entries of one user', async () => {
  const site = await PracticeSite.start();
  const { id: userid } = site.world.getUser('mina')!;
  for (let number = 0; number < 40; number++) {
    addEntry(site.world, number < 20 ? 'mina' : 'omar', { created: number });
  }
  const services = createServices();
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const blog = services.get(AddonBlogProvider);
  await blog.getEntries({ userid }, 0, 20);
  const longer = { lastKnown: true, findsLonger: true };
  await expect(blog.getEntries({}, 0, 10, undefined, longer)).rejects.toThrow();

  await blog.getEntries({}, 0, 30);
  await blog.getEntries({ userid }, 0, 20, undefined, { getFromCache: false });
  expect((await blog.getEntries({}, 0, 10, undefined, longer)).items).toHaveLength(30);
  await site.stop();
});

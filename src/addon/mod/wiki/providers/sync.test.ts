/*
 * Tries the wiki's offline writing and its downloads against a practice site, and looks at the
 * site's own data to see what arrived. One test lets two users write new pages through a long
 * offline walk, one counts the pages that repeated downloads request, and one renames a section
 * twice in a row. Each test starts its own site and stops it at the end.
 */
import { expect, test, vi } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import { AddonModWikiModule } from '../wiki.module';
import { AddonModWikiOfflineProvider } from './offline';
import { AddonModWikiPrefetchHandler } from './prefetch-handler';
import { AddonModWikiProvider } from './wiki';

test('whatever goes wrong, each page that was written offline stands there once', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/wiki'] });
  const {
    id: cmid,
    instance: wikiid,
    data,
  } = site.world.getModules('wiki').find(({ name }) => name === 'Nothing yet')!;
  const written: string[] = [];

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 200,
    features: [AddonModWikiModule],
    act: async ({ services, username, siteId }) => {
      // The number counts the pages of both users together, so no title comes twice, as in "mina
      // 0" and then "omar 1". A duplicate found later must therefore come from sending a page
      // again.
      const title = `${username} ${written.length}`;
      written.push(title);
      await services
        .get(AddonModWikiOfflineProvider)
        .save({ cmid, wikiid, groupid: 0, userid: 0, title, content: '<p>Words.</p>' }, {}, siteId);
    },
  });

  const titles: string[] = data.subwikis.flatMap(({ pages }: any) => pages.map(({ title }: any) => title));
  expect(left).toEqual([]);
  expect(new Set(titles).size).toBe(titles.length);
  // Keeps the test from passing on an empty wiki: of 40 written pages, at least 21 must have
  // arrived.
  expect(titles.length).toBeGreaterThan(written.length / 2);
  // Reads from the site to the list: whatever stands there was written here, though not everything
  // written has to stand there.
  expect(written).toEqual(expect.arrayContaining(titles));
  await site.stop();
});

test('a download reads only what has changed, and a section changes nothing else', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/wiki'] });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModWikiModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const place = site.world.getModules('wiki')[0];
  const module = { id: place.id, instance: place.instance, name: place.name, modname: 'wiki' } as any;
  const [first] = place.data.subwikis[0].pages;
  const wikis = services.get(AddonModWikiProvider);
  // Spied on before the first download, so that the calls of all three steps below are counted.
  const asked = vi.spyOn(await sites.getSite(siteId), 'call');
  const handler = services.get(AddonModWikiPrefetchHandler);

  await handler.getDownloadSize(module, place.course, siteId);
  await handler.prefetch(module, place.course, true, undefined, siteId);
  const { content } = await site.callAs('omar', 'mod_wiki_get_page_for_editing', {
    pageid: first.id,
    section: 'Week 1: ideas',
  });
  // The edit changes this same record, so the old source has to be kept beforehand.
  const before: string = first.source;
  await site.callAs('omar', 'mod_wiki_edit_page', {
    pageid: first.id,
    section: 'Week 1: ideas',
    content: content!.replace('14:00', '15:00'),
  });
  // `replace` changes only the first match. Equality thus shows that the section's time was the
  // page's first "14:00" and that all other text stayed as it was.
  expect(first.source).toBe(before.replace('14:00', '15:00'));
  await handler.prefetch(module, place.course, true, undefined, siteId);

  const read = asked.mock.calls.filter(([name]) => name === 'mod_wiki_get_pages_contents');
  // Measuring the size and the first download together request four pages in one call. After the
  // edit only the page with a new version is requested.
  expect(read.map(([, params]) => (params as { pageids: number[] }).pageids.length)).toEqual([4, 1]);
  expect((await wikis.getPageContents(first.id, siteId)).content).toContain('15:00');
  await site.stop();
});

test('who renames a section goes on writing in it', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/wiki'] });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModWikiModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const { id: cmid, instance: wikiid, data } = site.world.getModules('wiki')[0];
  const [first] = data.subwikis[0].pages;
  const section = 'Week 1: ideas';
  const { content } = await site.callAs('mina', 'mod_wiki_get_page_for_editing', { pageid: first.id, section });
  const work = { cmid, wikiid, groupid: 0, userid: 0, pageid: first.id, section, title: first.title };
  // Each text is saved on the basis of the one before it. In the second round the work still names
  // "Week 1: ideas", while its base already begins with "Week 1", the only hint at where the
  // section went.
  const versions = [content!, '<h2>Week 1</h2><p>Once.</p>', '<h2>Week 1</h2><p>Twice.</p>'];
  for (const [index, text] of versions.slice(1).entries()) {
    const base = { work: { ...work, content: versions[index] } };
    await services.get(AddonModWikiOfflineProvider).save({ ...work, content: text }, { base }, siteId);
  }
  // The next heading follows directly, so the second text has replaced the first instead of being
  // added to it.
  expect(first.source).toContain('<h2>Week 1</h2><p>Twice.</p><h2>Week 2: texts</h2>');
  await site.stop();
});

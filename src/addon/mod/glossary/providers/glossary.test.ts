/*
 * Runs the glossary's services against a practice site to check what happens when the connection
 * fails. One test lets two users write entries through a long walk of faults and then looks at
 * what arrived. The other two download a glossary, cut the connection and read the lists again,
 * once from an unchanged download and once after the site has moved on. Each test starts its own
 * site and changes its data directly, without going through the web services.
 */
import { expect, test } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createSignedIn } from '../../../../testing/services';
import { AddonModGlossaryModule } from '../glossary.module';
import type { AddonModGlossaryMode } from '../server';
import { AddonModGlossaryProvider } from './glossary';
import { AddonModGlossaryOfflineProvider, type AddonModGlossaryWork } from './offline';
import { AddonModGlossaryPrefetchHandler } from './prefetch-handler';

function workFor(glossaryid: number, cmid: number, concept: string): AddonModGlossaryWork {
  return {
    glossaryid,
    cmid,
    concept,
    definition: '<p>Words.</p>',
    categories: [],
    aliases: '',
    haslinks: false,
    usedynalink: false,
    casesensitive: false,
    fullmatch: false,
  };
}

test('whatever goes wrong, each entry arrives once and is never its own duplicate', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/glossary'] });
  // This glossary starts empty, so every entry found in it at the end was sent during the walk.
  // Its data is the live object of the world and shows entries added later.
  const { id: cmid, instance, data } = site.world.getModules('glossary').find(({ name }) => name === 'Nothing yet')!;
  const written: string[] = [];

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 200,
    features: [AddonModGlossaryModule],
    act: async ({ services, username, siteId }) => {
      // The running number makes each concept unique, as in "mina 0" and "omar 1". A concept found
      // twice can therefore only mean that one entry was stored twice.
      const concept = `${username} ${written.length}`;
      // Noted before saving, so the list also counts entries whose saving fails.
      written.push(concept);
      await services.get(AddonModGlossaryOfflineProvider).save(workFor(instance, cmid, concept), {}, siteId);
    },
  });

  const concepts: string[] = data.entries.map(({ concept }: any) => concept);
  expect(left).toEqual([]);
  expect(new Set(concepts).size).toBe(concepts.length);
  // Guards against an empty success: without it, a walk in which nothing arrived would pass the
  // check for duplicates.
  expect(concepts.length).toBeGreaterThan(written.length / 2);
  await site.stop();
});

test('a downloaded glossary has the same orders without a connection', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/glossary'] });
  const { services, siteId } = await createSignedIn(site, 'lea', [AddonModGlossaryModule]);
  const [place] = site.world.getModules('glossary');
  const module = { id: place.id, instance: place.instance, name: place.name, modname: 'glossary' } as any;
  const glossaries = services.get(AddonModGlossaryProvider);
  const answer = await glossaries.getGlossary(place.id, siteId);
  // Joins heading and concept in one row, so a single comparison covers both the order and the
  // headings.
  const list = async (mode: AddonModGlossaryMode, query = '') =>
    (await glossaries.getEntries(answer.glossary, mode, query, 0, 50, siteId)).entries.map(
      ({ concept, heading }) => `${heading ?? ''}: ${concept}`,
    );
  // "eclair" is found only if accents are ignored, and "strong" occurs only in a definition, which
  // the listed entries do not carry. Offline, that search needs the whole entries.
  const wishes: [AddonModGlossaryMode, string?][] = [
    ['letter'],
    ['category'],
    ['newest'],
    ['author'],
    ['search', 'eclair'],
    ['search', 'strong'],
  ];
  const online = await Promise.all(wishes.map(([mode, query]) => list(mode, query)));
  // The rows are cut to six characters. The last one shows that an entry is sorted and headed by
  // its visible text, "Cell wall", while its concept still holds the language spans.
  expect(online[0].slice(0, 4).map((row) => row.slice(0, 6))).toEqual(['.: ..', 'A: AC/', 'A: Act', 'C: <sp']);
  expect(online[4]).toEqual([': Éclair']);

  await services.get(AddonModGlossaryPrefetchHandler).prefetch(module, place.course, true, undefined, siteId);
  // The app believes it is offline and the site is stopped as well, so the answers below have to
  // come from the device.
  services.get(CoreAppProvider).isOnline = () => false;
  await site.stop();

  expect(await Promise.all(wishes.map(([mode, query]) => list(mode, query)))).toEqual(online);
  const [{ id }] = place.data.entries;
  // This entry was never opened online, so it has to be found inside the download of its glossary.
  const { entry, ratinginfo } = await glossaries.getEntry(id, siteId);
  expect(entry).toMatchObject({ definition: expect.stringContaining('equally strong'), commentscount: 1 });
  expect(ratinginfo?.items.find((item: { id: number }) => item.id === id)).toMatchObject({ canrate: true });
});

test('pages that were seen on different days leave no word out, and none stands there twice or after it was deleted', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/glossary'] });
  const { services, siteId } = await createSignedIn(site, 'lea', [AddonModGlossaryModule]);
  const sites = services.get(CoreSitesProvider);
  const place = site.world.getModules('glossary').find(({ name }) => name === 'Ten thousand words')!;
  const { entries } = place.data;
  // Leaves 120 words, which makes three pages of 50, 50 and 20.
  entries.splice(120);
  const module = { id: place.id, instance: place.instance, name: place.name, modname: 'glossary' } as any;
  await services.get(AddonModGlossaryPrefetchHandler).prefetch(module, place.course, true, undefined, siteId);
  const read = async (from: number) =>
    (
      await services
        .get(AddonModGlossaryProvider)
        .getEntries({ id: place.instance, cmid: place.id }, 'letter', '', from, 50, siteId)
    ).entries.map(({ concept }) => concept);
  const [, deleted] = await read(0);
  // Puts the second page on the device in its old state, from "Word 51" on. Only the first page is
  // read again after the changes.
  await read(50);
  entries.splice(
    entries.findIndex(({ concept }: { concept: string }) => concept === deleted),
    1,
  );
  // The new words sort before all others and push the rest down. The fresh first page ends with
  // "Word 48", so going on with the old second page would lose "Word 49" and "Word 50".
  entries.push(...['Aa', 'Ab', 'Ac'].map((concept, index) => ({ ...entries[0], concept, id: 900000 + index })));
  const device = await sites.getSite(siteId);
  await device.invalidateWsCache();
  const first = await read(0);
  expect(first.slice(0, 3)).toEqual(['Aa', 'Ab', 'Ac']);
  // Another site may write its headings otherwise than the device does.
  await device.amendWsCache('mod_glossary_get_entries', { mode: 'letter' }, ({ entries: seen }) =>
    seen.forEach((entry) => (entry.heading = entry.heading?.toLowerCase())),
  );

  site.faults.set('*', { kind: 'drop' });
  services.get(CoreAppProvider).isOnline = () => false;
  const all = [...(await read(0)), ...(await read(50)), ...(await read(100))];
  // 120 words, less the deleted one, plus three new ones.
  expect(all).toHaveLength(122);
  expect(new Set(all).size).toBe(122);
  expect(all).not.toContain(deleted);
  await site.stop();
});

// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { createServices, useKeysAsTexts } from '../../../testing/services';
import { AddonFilesModule } from '../files.module';
import { AddonFilesProvider } from './files';
import { AddonFilesOfflineProvider } from './offline';

const TOP = { area: 'private', path: '/' } as const;
let site: PracticeSite;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/files'] });
});
afterEach(() => site.stop());

/**
 * Each call builds services of its own and logs them in, so two calls with one username act as two
 * devices of the same user.
 */
async function openDevice(username: string): Promise<Injector> {
  const services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonFilesModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);

  return services;
}

/**
 * The random folder keeps uploads of the same name on one device from overwriting each other
 * before they are sent. The promise rejects when the site refuses the file, which the quota test
 * relies on.
 */
async function upload(services: Injector, name: string, content: string, siteId?: string): Promise<unknown> {
  const file = await services.get(CoreFileProvider).writeFile(`tmp/${crypto.randomUUID()}/${name}`, content);

  return services.get(AddonFilesOfflineProvider).save({ filename: name }, { files: [file], staysInForm: true }, siteId);
}

test('two devices keep both files, an answer that got lost makes no second one, and a folder lists its own', async () => {
  const [phone, tablet] = [await openDevice('mina'), await openDevice('mina')];
  const names = async (services: Injector): Promise<(string | undefined)[]> => {
    const files = services.get(AddonFilesProvider);
    await files.invalidateFiles('private');

    return (await files.getFiles(TOP)).map(({ filename }) => filename);
  };
  // Both devices send the same name at the same time. The site must number the later one instead
  // of replacing the first.
  await Promise.all([upload(phone, 'Notes.txt', 'phone'), upload(tablet, 'Notes.txt', 'tablet')]);
  // The answer to this upload gets lost, so the device cannot know whether the site has the file.
  // If `sendAll` added it a second time, "Lost (1).txt" would appear in the list below.
  site.faults.set('core_files_add_private_files', { kind: 'lost' });
  await upload(phone, 'Lost.txt', 'x');
  site.faults.clear();
  await phone.get(CoreOfflineQueue).sendAll();

  const listed = await names(tablet);
  expect(listed).toEqual(await names(phone));
  expect(listed.filter((name) => /^(Notes|Lost)/.test(name!))).toEqual(['Lost.txt', 'Notes (1).txt', 'Notes.txt']);

  // Folders are sorted first, so this is "Lab reports", and its link leads to the path "/Lab
  // reports/".
  const [folder] = await tablet.get(AddonFilesProvider).getFiles(TOP);
  const inside = await tablet.get(AddonFilesProvider).getFiles(JSON.parse(folder.link!));
  expect(inside.map(({ filename }) => filename)).toEqual(['2026', 'Osmosis.txt']);
});

test('the site refuses what exceeds the quota, and shows nobody the files of others', async () => {
  const mina = await openDevice('mina');
  // Mina's files take 339 of her 400 KB, which leaves 62464 bytes, fewer than the 100000 sent
  // here. The refused file must not stay on the device either.
  await expect(upload(mina, 'Film.txt', 'x'.repeat(100000))).rejects.toMatchObject({ errorcode: 'quotaexceeded' });
  expect(await mina.get(AddonFilesOfflineProvider).getItems()).toEqual([]);

  const ines = await openDevice('ines');
  const files = ines.get(AddonFilesProvider);
  // Uploads go to the private area, so Ines, who has only the site area, can send nothing.
  expect([files.canViewPrivateFiles(), files.canViewSiteFiles(), files.canUploadFiles()]).toEqual([false, true, false]);
  await expect(files.getFiles(TOP)).rejects.toMatchObject({ errorcode: 'nopermissions' });
  const tom = (await openDevice('tom')).get(AddonFilesProvider);
  expect([tom.canViewPrivateFiles(), tom.canViewSiteFiles(), tom.canUploadFiles()]).toEqual([false, false, false]);
  const paul = (await openDevice('paul')).get(AddonFilesProvider);
  // Paul has no `fileAreas`, which opens both areas to him, so `mayNotUpload` alone stops his
  // uploads. An area without files gives an empty list, not an error.
  expect([paul.canViewPrivateFiles(), paul.canUploadFiles()]).toEqual([true, false]);
  expect(await paul.getFiles(TOP)).toEqual([]);
});

test('whatever goes wrong, each file arrives once', async () => {
  // Zero lifts the limit, so no file of the walk is refused for lack of room.
  site.world.getUser('mina')!.quota = 0;
  const wanted = new Set<string>();
  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 300,
    features: [AddonFilesModule],
    act: async ({ services, username, siteId }) => {
      // The name is taken and added to `wanted` before anything is awaited, so uploads that
      // overlap get different numbers.
      const name = `${username} ${wanted.size}.txt`;
      wanted.add(name);
      await upload(services, name, name, siteId);
    },
  });
  expect(left).toEqual([]);
  const arrived = [...site.world.files.keys()].filter((path) => /^private\/\d+\/(mina|omar) /.test(path));
  expect(new Set(arrived).size).toBe(arrived.length);
  // A second copy would have been given a number, as in "mina 3 (1).txt", and such a name is not
  // in `wanted`.
  expect(
    arrived.every((path) => wanted.has(path.split('/').pop()!)),
    'no file came twice',
  ).toBe(true);
});

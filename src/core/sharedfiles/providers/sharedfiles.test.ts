/*
 * Tests how shared files wait in the inbox, move to an account and go away, with the providers
 * working together against a practice site that runs for all of the tests. Each test gets new
 * services and a newly added account. One helper writes files straight into the inbox and another
 * reads back the names that the account has, so the tests can compare both sides of a move.
 */
import type { Injector } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreFileErrorCode } from '@classes/errors';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreSharedFilesModule } from '../sharedfiles.module';
import { CoreSharedFilesHelperProvider } from './helper';
import { CoreSharedFilesProvider } from './sharedfiles';

/**
 * In milliseconds: 24 × 3,600,000 = 86,400,000.
 */
const DAY = 24 * 3600000;
let site: PracticeSite;
let services: Injector;
let shared: CoreSharedFilesProvider;
let siteId: string;

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());

beforeEach(async () => {
  services = createServices();
  useKeysAsTexts(services);
  // The module removes the files of a deleted account, on which the end of the first test relies.
  services.get(CoreFeaturesProvider).add([CoreSharedFilesModule]);
  shared = services.get(CoreSharedFilesProvider);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  siteId = await sites.newSite(siteUrl, token);
});

/**
 * Gives each file a folder of its own, as getInbox takes one file from each folder. The folder's
 * name is also the content.
 */
const arrive = (folder: string, name: string): Promise<FileEntry> =>
  services.get(CoreFileProvider).writeFile(`inbox/${folder}/${name}`, folder);
const names = async (mimetypes?: string[]): Promise<string[]> =>
  (await shared.getSiteSharedFiles(siteId, '', mimetypes)).map(({ name }) => name);

test('equal names keep both files, and only the account that was chosen has them, for as long as it is there', async () => {
  const helper = services.get(CoreSharedFilesHelperProvider);
  const told = vi.fn();
  services.get(CoreEventsProvider).on(CoreEventsProvider.FILE_SHARED, told);
  await arrive('a', 'Report.txt');
  await arrive('b', 'Report.txt');
  await arrive('c', 'Photo.jpg');
  expect(await names()).toEqual([]);
  // The inbox is read once, before the loop, so moving files out of it does not disturb the
  // iteration.
  for (const file of await shared.getInbox()) {
    await helper.storeSharedFileInSite(file, siteId, true);
  }
  // This is the order of getSiteSharedFiles, not the one in which the files were stored.
  expect(await names()).toEqual(['Photo.jpg', 'Report (1).txt', 'Report.txt']);
  expect(await names(['image/*'])).toEqual(['Photo.jpg']);
  expect(await shared.getInbox()).toEqual([]);
  expect(told).toHaveBeenCalledTimes(3);
  expect(told).toHaveBeenCalledWith({ siteId });

  // What frees space leaves them alone: nobody could give them again.
  await services
    .get(CoreSitesProvider)
    .getCurrentSite()!
    .deleteFolder()
    .catch(() => undefined);
  expect(await shared.hasSharedFiles()).toBe(true);
  await services.get(CoreSitesProvider).deleteSite(siteId);
  // The removal runs in an event listener and may end after deleteSite, so the test asks
  // repeatedly.
  await vi.waitFor(async () => expect(await shared.hasSharedFiles()).toBe(false));
});

test('only what the user has seen is discarded', async () => {
  await arrive('a', 'Report.txt');
  const seen = await shared.getInbox();
  await arrive('b', 'Report.txt');
  // Both files have the same name, so the removal has to go by the folder: 'a' goes and 'b' stays.
  await shared.removeFromInbox(seen);
  expect((await shared.getInbox()).map(({ fullPath }) => fullPath)).toEqual([expect.stringContaining('b/Report.txt')]);
});

test('what is still arriving is neither offered nor disturbed', async () => {
  const file = services.get(CoreFileProvider);
  await file.createDir('inbox/a');
  await arrive('b', '.arriving');
  // Folder 'a' is still empty, and the file in 'b' has the name that marks an unfinished one;
  // getInbox passes over both and deletes neither.
  expect(await shared.getInbox()).toEqual([]);
  await file.moveFile('inbox/b/.arriving', 'inbox/b/Film.mp4');
  await file.writeFile('inbox/a/Report.txt', '');
  expect((await shared.getInbox()).map(({ name }) => name).sort()).toEqual(['Film.mp4', 'Report.txt']);
});

test('a file that can not be stored goes on waiting, and one that nobody has asked for goes after a day', async () => {
  const file = services.get(CoreFileProvider);
  const entry = await arrive('a', 'Film.mp4');
  const full = Object.assign(new Error('full'), { code: CoreFileErrorCode.QuotaExceeded });
  // Only the first move fails. The helper clears the inbox after the move, so a rejection leaves
  // the file where it was.
  vi.spyOn(file, 'moveFile').mockRejectedValueOnce(full);
  await expect(services.get(CoreSharedFilesHelperProvider).storeSharedFileInSite(entry, siteId, true)).rejects.toBe(
    full,
  );
  expect(await shared.getInbox()).toHaveLength(1);

  // The argument is worked out while the spy still passes on the real time, which puts the clock
  // one second past a day.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DAY + 1000);
  expect(await shared.getInbox()).toEqual([]);
  vi.mocked(Date.now).mockRestore();
  // Still empty with the real time back: the file was deleted, not just hidden.
  expect(await shared.getInbox()).toEqual([]);
});

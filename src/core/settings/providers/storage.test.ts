/*
 * Checks measuring and deleting against a practice site with one small file. The site is started
 * once and shared, while services and account are made anew before each test, so no test sees the
 * downloads of another. Covered are a deletion that succeeds, one that the file system refuses,
 * and one that meets a running download.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreFileErrorCode } from '@classes/errors';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { CoreSettingsStorageProvider } from './storage';

const COURSE = 2;
/**
 * Shared by all tests, unlike the three variables below, which `beforeEach` sets again.
 */
let site: PracticeSite;
let services: Injector;
let storage: CoreSettingsStorageProvider;
let siteId: string;

beforeAll(async () => {
  site = await PracticeSite.start();
  // The content is six letters long, which is the `spaceUsage` of 6 expected below.
  site.world.addFile('a.txt', 'stored', 'text/plain');
});
afterAll(() => site.stop());

beforeEach(async () => {
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreCourseModule]);
  storage = services.get(CoreSettingsStorageProvider);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  siteId = await sites.newSite(siteUrl, token);
});

test('an account without files takes up nothing, and what is deleted counts as stored nowhere', async () => {
  const pool = services.get(CoreFilepoolProvider);
  const course = services.get(CoreCourseProvider);
  const file = services.get(CoreFileProvider);
  const deleted = vi.fn();
  services.get(CoreEventsProvider).on(CoreEventsProvider.SITE_STORAGE_DELETED, deleted);
  // The starting point: signing in alone leaves nothing that is counted.
  expect(await storage.getUsage(siteId)).toEqual({ spaceUsage: 0, cacheEntries: 0 });

  // Answers, a package with its file, and a course status: the deletion has to clear each of
  // these.
  await course.getSections(COURSE);
  await pool.downloadPackage(siteId, 'mod_page', 1, () =>
    pool.downloadFiles(siteId, [{ fileurl: site.fileUrl('a.txt') }], 'mod_page', 1),
  );
  await course.setCourseStatus(COURSE, 'downloaded');
  // What exists nowhere else lies elsewhere.
  const chosen = `${services.get(CoreDraftsProvider).getFolderForChosen(siteId)}/essay.txt`;
  await file.writeFile(chosen, 'mine');
  // The four bytes of the chosen file are left out, otherwise this would be 10.
  expect(await storage.getUsage(siteId)).toMatchObject({ spaceUsage: 6, cacheEntries: expect.any(Number) });

  await storage.deleteSiteStorage(siteId);
  expect(await storage.getUsage(siteId)).toEqual({ spaceUsage: 0, cacheEntries: 0 });
  expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe('notdownloaded');
  expect(await pool.getFileStateByUrl(siteId, site.fileUrl('a.txt'))).toBe('notdownloaded');
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
  expect(await file.readFile(chosen)).toBe('mine');
  // `deleteSiteStorage` triggers the event in its `finally`, once for the whole deletion.
  expect(deleted).toHaveBeenCalledOnce();
});

test('what can not be deleted is still known, and its activity counts as incomplete', async () => {
  const pool = services.get(CoreFilepoolProvider);
  const file = services.get(CoreFileProvider);
  await pool.downloadPackage(siteId, 'mod_page', 1, () =>
    pool.downloadFiles(siteId, [{ fileurl: site.fileUrl('a.txt') }], 'mod_page', 1),
  );
  // One error object for both mocks, so that `toBe` can prove it reaches the caller unchanged.
  const busy = Object.assign(new Error('busy'), { code: CoreFileErrorCode.NoModificationAllowed });
  // Folders and single files both refuse to go, whichever way the pool takes.
  vi.spyOn(file, 'removeDir').mockRejectedValue(busy);
  vi.spyOn(file, 'removeFile').mockRejectedValue(busy);

  await expect(pool.removeFilesByComponent(siteId, 'mod_page', 1)).rejects.toBe(busy);
  // The file is still there, so its six bytes must still be counted.
  expect(await pool.getFilesSizeByComponent(siteId, 'mod_page', 1)).toBe(6);
  await expect(storage.deleteSiteStorage(siteId)).rejects.toBe(busy);
  expect(await storage.getUsage(siteId)).toEqual({ spaceUsage: 6, cacheEntries: 0 });
  expect(await pool.getFileStateByUrl(siteId, site.fileUrl('a.txt'))).toBe('downloaded');
  // Package statuses are cleared before the files, so the package counts as not downloaded
  // although its file is still known.
  expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe('notdownloaded');
});

test('a deletion ends a download that a silent site keeps waiting', async () => {
  const pool = services.get(CoreFilepoolProvider);
  // The inner promise settles neither way, so this download can only be ended from outside.
  const download = pool.downloadPackage(siteId, 'mod_page', 1, () => new Promise(() => undefined));
  // Attached before the deletion, so that the rejection already has a handler when it comes.
  const ended = expect(download).rejects.toBeDefined();
  // The deletion has to meet a download that has really begun; without waiting it could come too
  // early and prove nothing.
  await vi.waitFor(async () => expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe('downloading'));
  await storage.deleteSiteStorage(siteId);
  await ended;
  expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe('notdownloaded');
});

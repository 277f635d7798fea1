// @vitest-environment jsdom
import { Injectable, inject } from '@angular/core';
import { expect, test, vi } from 'vitest';

import { definePractice } from '@site/practice';
import { PracticeSite } from '@site/server';

import { passTime } from '../../testing/pass-time';
import { createServices, useKeysAsTexts } from '../../testing/services';
import { CoreDraftsProvider } from '../drafts';
import { CoreFeaturesProvider } from '../features';
import { CoreFileProvider } from '../file';
import { CoreSitesProvider } from '../sites';
import { CoreOfflineFeatures } from './features';
import { CoreOfflineBaseProvider } from './offline-base';
import { CoreOldDrafts } from './old-drafts';
import { type CoreOfflineSending, CoreOfflineQueue } from './queue';
import { CoreOfflineStore } from './store';
import { CoreSyncBaseProvider } from './sync-base';

interface Diary {
  text: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    test_write_diary: { params: Diary & { id?: number }; answer: { id: number } };
  }
}

@Injectable({ providedIn: 'root' })
class DiaryOffline extends CoreOfflineBaseProvider<Diary, number, { id: number }> {
  readonly component = 'Diary';
  protected syncIdOf = () => 1;
}

@Injectable({ providedIn: 'root' })
class OneDay extends DiaryOffline {
  protected override keyOf = () => 'today';
}

@Injectable({ providedIn: 'root' })
class DiarySync extends CoreSyncBaseProvider<Diary> {
  protected readonly offline = inject(DiaryOffline);
  send = async (page: Diary, { write }: CoreOfflineSending) => write('test_write_diary', page);
  override sendChange = (page: Diary, { id }: { id: number }, { write }: CoreOfflineSending) =>
    write('test_write_diary', { ...page, id });
  describe = ({ text }: Diary) => ({ name: 'Diary', text });
}

test('what is being written stays on the device, with its files, and changes what was saved before', async () => {
  const site = await PracticeSite.start();
  const pages: string[] = [];
  site['practices'].push(
    definePractice({
      functions: { test_write_diary: ({ id = pages.length, text }) => ((pages[id] = text), { id }) },
    }),
  );
  const services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([{ offline: { Diary: async () => DiarySync } }]);
  const sites = services.get(CoreSitesProvider);
  const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const queue = services.get(CoreOfflineQueue);
  const file = services.get(CoreFileProvider);
  const form = services.get(DiaryOffline).inForm({ text: '' }, undefined, siteId);

  const files = [await file.writeFile('tmp/a.txt', 'a')];
  const mayLeave = (): boolean => dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const copying = vi.spyOn(file, 'copyFile').mockImplementationOnce(async (...paths) => {
    expect(mayLeave()).toBe(false);

    return file.copyFile(...paths);
  });
  const { localId } = await form.write({ text: 'Half a' }, { files });
  expect(copying).toHaveBeenCalled();
  expect(mayLeave()).toBe(true);
  await file.removeFile('tmp/a.txt');
  await queue.sendAll(siteId);
  expect(pages).toEqual([]);
  const left = (await form.open())!;
  expect(left).toMatchObject({ localId, isSaved: false, draft: { work: { text: 'Half a' } } });
  expect(await file.readFile(left.draft!.files[0].fullPath!)).toBe('a');

  await form.keep({ text: 'First' }, { localId });
  expect(await form.open()).toBeUndefined();
  await form.write({ text: 'Second' }, { localId });
  await queue.sendAll(siteId);
  expect(pages).toEqual(['First']);
  const second = (await form.open(localId))!;
  expect(second).toMatchObject({ isTaken: true, work: { text: 'First' }, draft: { work: { text: 'Second' } } });
  expect(await services.get(CoreOfflineStore).describe(second)).toMatchObject({ text: 'Second' });
  await form.keep({ text: 'Second' }, { localId });
  await queue.sendAll(siteId);
  expect(pages).toEqual(['Second']);
  const store = services.get(CoreOfflineStore);
  expect(await store.getAll(siteId)).toEqual([]);

  site.faults.set('test_write_diary', { kind: 'error', errorcode: 'badword', message: 'No aprons', final: true });
  await form.keep({ text: 'Third' }, { localId });
  await form.write({ text: 'Third, anew' }, { localId });
  await queue.sendAll(siteId);
  const describeRefused = async () => store.describe((await store.getAll(siteId)).find(({ isRefused }) => isRefused)!);
  expect(await describeRefused()).toMatchObject({ message: 'No aprons', text: 'Third, anew' });
  await form.discard(localId);
  expect(await describeRefused()).toMatchObject({ text: 'Third' });

  if (process.env['MEASURE']) {
    for (let i = 0; i < 2000; i++) await form.keep({ text: 'w'.repeat(200) }, {});
    const { localId } = await form.write({ text: 'x' }, {});
    for (const size of [1e3, 1e5, 1e6]) {
      const start = performance.now();
      for (let i = 0; i < 50; i++) await form.write({ text: 'x'.repeat(size) + i }, { localId });
      console.log(size, 'letters:', (performance.now() - start) / 50, 'ms');
    }
  }
  await site.stop();
});

test.each(['discard', 'remove', 'save'] as const)(
  'a button that calls "%s" leaves what is half-written',
  async (call) => {
    const site = await PracticeSite.start();
    const services = createServices();
    useKeysAsTexts(services);
    services.get(CoreFeaturesProvider).add([{ offline: { Diary: async () => DiarySync } }]);
    const sites = services.get(CoreSitesProvider);
    const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
    const offline = services.get(OneDay);
    const form = offline.inForm({ text: '' }, undefined, siteId);
    site.faults.set('*', { kind: 'drop' });

    const { localId, callid } = await form.keep({ text: 'Older' }, {});
    await form.write({ text: 'Newer, half' }, { localId, replaces: callid });
    const [shown] = await offline.getItems(1, siteId);
    await (call === 'save' ? offline.save({ text: 'Later' }, {}, siteId) : services.get(CoreOfflineQueue)[call](shown));
    const left = (await form.open())!;
    expect(left).toMatchObject({ isSaved: call === 'save', draft: { work: { text: 'Newer, half' } } });

    // The form goes on from there, and doesn't take it for something that was written elsewhere.
    await form.keep({ text: 'Newer' }, { localId: left.localId, replaces: left.draft!.replaces });
    expect(await offline.getItems(1, siteId)).toMatchObject([{ work: { text: 'Newer' }, draft: undefined }]);
    await site.stop();
  },
);

test('a half-written text without a title counts, and so do a picture and a file, but not an empty form', async () => {
  const services = createServices();
  useKeysAsTexts(services);
  const site = await PracticeSite.start();
  services.get(CoreFeaturesProvider).add([{ offline: { Diary: async () => DiarySync } }]);
  const describing = vi.spyOn(services.get(DiarySync), 'describe');
  describing.mockImplementation(({ text }) => ({ name: '', text }));
  const sites = services.get(CoreSitesProvider);
  const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const store = services.get(CoreOfflineStore);
  const offline = services.get(DiaryOffline);
  const notes = await services.get(CoreFileProvider).writeFile('tmp/notes.txt', 'My notes');
  const drafts = ['<p>Words</p>', '<p><img src="a.png"></p>', '<p>&nbsp;<br></p>', ''];
  for (const [about, text] of drafts.entries()) {
    await offline.inForm({ text: '' }, about, siteId).write({ text }, { files: [] });
  }
  await offline.inForm({ text: '' }, 'file', siteId).write({ text: '' }, { files: [notes] });
  const listed = async () => {
    const descriptions = await Promise.all((await store.getAll(siteId)).map((item) => store.describe(item)));

    return descriptions.map(({ name, text }) => [name, text]);
  };
  const unnamed = 'core.offline.unnamed';
  expect(await listed()).toEqual([
    [unnamed, drafts[0]],
    [unnamed, drafts[1]],
    [unnamed, ''],
  ]);

  site.faults.set('test_write_diary', { kind: 'error', errorcode: 'no', message: 'No', final: true });
  await expect(offline.save({ text: 'Refused' }, {}, siteId)).rejects.toThrow('No');
  await expect(offline.save({ text: '' }, {}, siteId)).rejects.toThrow('No');
  expect((await listed()).slice(3)).toEqual([[unnamed, 'Refused']]);
  await site.stop();
});

test('half-written texts of earlier versions stand among what was not sent, once, to be copied', async () => {
  const services = createServices();
  useKeysAsTexts(services);
  const site = await PracticeSite.start();
  services.get(CoreOfflineFeatures);
  const drafts = services.get(CoreDraftsProvider);
  const sites = services.get(CoreSitesProvider);
  const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const id = (page: string, part: string) => JSON.stringify([page, [], part, 0]);
  await drafts.set(siteId, id('PAGE-ADDON-NOTES-ADD', 'PAGE-ADDON-NOTES-ADD'), 'Is afraid of');
  await drafts.set(siteId, id('PAGE-ADDON-CALENDAR-EDIT-EVENT', 'CORE-RICH-TEXT-EDITOR'), { given: 'A', text: 'B' });
  await drafts.set(siteId, id('PAGE-ADDON-MOD-FORUM-DISCUSSION', 'CORE-ATTACHMENTS'), ['tmp/a.txt']);
  await drafts.set(siteId, id('PAGE-ADDON-MOD-QUIZ-PLAYER', 'CORE-RICH-TEXT-EDITOR'), { given: '', text: 'Essay' });

  await services.get(CoreOldDrafts).show(siteId);
  await services.get(CoreOldDrafts).show(siteId);
  const left = await services.get(CoreOfflineStore).getAll(siteId);
  expect(left.map(({ problem, isRefused }) => [problem!.text, isRefused])).toEqual([
    ['Is afraid of', true],
    ['B', true],
  ]);
  expect(await drafts.get(siteId, id('PAGE-ADDON-MOD-QUIZ-PLAYER', 'CORE-RICH-TEXT-EDITOR'))).toBeDefined();
  await site.stop();
});

test('a half-written text goes when nobody has come back to it for long, whatever date the device had', async () => {
  const services = createServices();
  const site = await PracticeSite.start();
  const sites = services.get(CoreSitesProvider);
  const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const store = services.get(CoreOfflineStore);
  const form = services.get(DiaryOffline).inForm({ text: '' }, 1, siteId);
  const isThere = async () => (await store.forgetOld(siteId), !!(await form.open()));
  const LONG = 91 * 24 * 3600 * 1000;

  const setRight = passTime(-LONG);
  const { localId } = await form.write({ text: 'Half' }, {});
  setRight();
  expect(await isThere()).toBe(true);
  passTime(LONG);
  await form.write({ text: 'Half a text' }, { localId });
  expect(await isThere()).toBe(true);
  passTime(LONG);
  expect(await isThere()).toBe(false);
  await site.stop();
});

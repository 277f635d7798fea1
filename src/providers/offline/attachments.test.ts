// @vitest-environment jsdom
import { Injectable, type Injector, inject } from '@angular/core';
import { afterEach, beforeEach, expect, it, test } from 'vitest';

import type { CoreAttachment, CoreSiteFile } from '@classes/attachment';
import { PracticeError, definePractice } from '@site/practice';
import { PracticeSite } from '@site/server';

import { passTime } from '../../testing/pass-time';
import { createServices, useKeysAsTexts } from '../../testing/services';
import { CoreFeaturesProvider } from '../features';
import { CoreFileProvider } from '../file';
import { CoreSitesProvider } from '../sites';
import { CoreOfflineBaseProvider } from './offline-base';
import { type CoreOfflineSending, CoreOfflineQueue } from './queue';
import { CoreSyncBaseProvider } from './sync-base';

interface Letter {
  text: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    test_send_letter: { params: Letter & { itemid?: number }; answer: CoreSiteFile[] };
  }
}

@Injectable({ providedIn: 'root' })
class LettersOffline extends CoreOfflineBaseProvider<Letter, number, CoreSiteFile[]> {
  readonly component = 'Letters';
  protected syncIdOf = () => 1;
}

@Injectable({ providedIn: 'root' })
class LettersSync extends CoreSyncBaseProvider<Letter> {
  protected readonly offline = inject(LettersOffline);
  send = async (letter: Letter, { write, uploadFiles }: CoreOfflineSending) =>
    write('test_send_letter', { ...letter, itemid: await uploadFiles() });
  override sendChange = (letter: Letter, _answer: unknown, sending: CoreOfflineSending) => this.send(letter, sending);
  describe = ({ text }: Letter) => ({ name: 'Letter', text });
}

let site: PracticeSite;
let services: Injector;
let letters: LettersOffline;
let siteId: string;
let posted: CoreSiteFile[];
const uploads = () => site.calls.filter((name) => name === 'upload').length;
const onSite = () =>
  [...site.world.files]
    .filter(([path]) => path.startsWith('letters/'))
    .map(([path, { content }]) => `${path.slice(8)}: ${content}`)
    .sort();
const sendAll = () => services.get(CoreOfflineQueue).sendAll();

beforeEach(async () => {
  site = await PracticeSite.start();
  posted = [];
  site['practices'].push(
    definePractice({
      current: { test_send_letter: () => ({ files: { itemid: posted } }) },
      functions: {
        test_send_letter: ({ itemid }, { user }) => {
          if (itemid !== undefined && site.drafts.list(user, itemid).length > 3) {
            throw new PracticeError('toomanyfiles', 'Three files and no more');
          }

          return itemid === undefined ? posted : (posted = site.drafts.publish(user, itemid, 'letters'));
        },
      },
    }),
  );
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([{ offline: { Letters: async () => LettersSync } }]);
  letters = services.get(LettersOffline);
  const sites = services.get(CoreSitesProvider);
  siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
});
afterEach(() => site.stop());

async function write(): Promise<void> {
  const file = services.get(CoreFileProvider);
  site.faults.set('test_send_letter', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' });
  const files = [await file.writeFile('tmp/a.txt', 'a'), await file.writeFile('tmp/b.txt', 'b')];
  expect(await letters.save({ text: 'See below' }, { files })).toBeUndefined();
}

test('files are sent once, however often the last call fails, and go with their work', async () => {
  await write();
  await sendAll();
  site.faults.set('test_send_letter', { kind: 'lost' });
  await sendAll().catch(() => undefined);
  site.faults.clear();
  await sendAll();

  expect(uploads()).toBe(2);
  expect(onSite()).toEqual(['a.txt: a', 'b.txt: b']);
  expect(await letters.getItems()).toEqual([]);
  const goOn = passTime(24 * 3600 * 1000);
  await sendAll();
  goOn();
  expect(await services.get(CoreFileProvider).getDirectoryContents(`offline/${siteId}`)).toEqual([]);
});

test('what was sent just now can be corrected on a screen that knows its files only from this device', async () => {
  await write();
  const [{ localId, files }] = await letters.getItems();
  site.faults.clear();
  await sendAll();
  await letters.save({ text: 'See above' }, { localId, files });
  expect(onSite()).toEqual(['a.txt: a', 'b.txt: b']);
});

test('who gives up a correction that has no files can still send those from before', async () => {
  await write();
  const [{ localId }] = await letters.getItems();
  site.faults.clear();
  await sendAll();
  site.faults.set('*', { kind: 'drop' });
  await letters.save({ text: 'None' }, { localId });
  await services.get(CoreOfflineQueue).discard((await letters.getItems())[0]);
  site.faults.clear();
  const [sent] = await letters.getItems(undefined, siteId, 0);
  await letters.save({ text: 'See above' }, { localId, files: sent.files });
  expect(onSite()).toEqual(['a.txt: a', 'b.txt: b']);
});

test('files that the site no longer has are sent again', async () => {
  await write();
  site.drafts['areas'].clear();
  site.faults.clear();
  await sendAll();
  expect(uploads()).toBe(4);
  expect(onSite()).toEqual(['a.txt: a', 'b.txt: b']);
});

test('what the user changes after the site has got it brings its files again', async () => {
  await write();
  site.faults.set('test_send_letter', { kind: 'lost' });
  await sendAll().catch(() => undefined);
  site.faults.clear();
  const [{ localId, files }] = await letters.getItems();
  await letters.save({ text: 'See above' }, { localId, files });
  await letters.save({ text: 'One is enough' }, { localId, files: files.slice(1) });
  expect(onSite()).toEqual(['b.txt: b']);
});

/** What somebody makes of the files on the site, by their names; a new one has its writer's name in it. */
async function post(username: string, names: string[], began = posted): Promise<CoreSiteFile[]> {
  const kept = began.filter(({ filename }) => names.includes(filename!));
  const fileurls = kept.map(({ fileurl }) => fileurl!);
  const { itemid } = await site.callAs(username, 'core_files_create_draft_area', { fileurls });
  const user = site.world.getUser(username)!;
  for (const filename of names.filter((name) => !kept.some((file) => file.filename === name))) {
    const file = { filename, content: Buffer.from(username), mimetype: 'text/plain', timemodified: site.world.time };
    site.drafts.add(user, itemid, file);
  }

  return site.callAs(username, 'test_send_letter', { text: 'Ours', itemid });
}

async function change(files: CoreAttachment[], added: string[]): Promise<void> {
  const chosen = added.map((name) => services.get(CoreFileProvider).writeFile(`tmp/${name}`, 'mina'));
  const base = { work: { text: 'Ours' }, files: posted };
  site.faults.set('*', { kind: 'drop' });
  await letters.save({ text: 'Ours' }, { files: [...files, ...(await Promise.all(chosen))], base });
  site.faults.clear();
}

it.each([
  ['both add one', ['a', 'mine'], ['a', 'theirs'], ['a: ada', 'mine: mina', 'theirs: omar']],
  ['both add one of the same name', ['a', 'new'], ['a', 'new'], ['a: ada', 'new (1): mina', 'new: omar']],
  ['one deletes what the other leaves', [], ['a', 'theirs'], ['theirs: omar']],
  ['the other deletes it', ['a', 'mine'], [], ['mine: mina']],
  ['both delete it', ['mine'], ['theirs'], ['mine: mina', 'theirs: omar']],
  ['only the other changes anything', ['a'], ['theirs'], ['theirs: omar']],
])('two people change the files of one record: %s', async (_, mine, theirs, expected) => {
  await post('ada', ['a']);
  await change(
    posted.filter(() => mine.includes('a')),
    mine.filter((name) => name !== 'a'),
  );
  await post('omar', theirs);
  await sendAll();
  expect(onSite()).toEqual(expected);
  expect(await letters.getItems()).toEqual([]);
});

test('a file that somebody has replaced is not deleted by who has seen the one before', async () => {
  await post('ada', ['a']);
  await change([], []);
  site.world.pass(60);
  await post('omar', ['a'], []);
  await sendAll();
  expect(onSite()).toEqual(['a: omar']);
});

test('when the files of both are too many, their writer sees all of them and decides', async () => {
  await post('ada', ['a', 'b']);
  await change(posted, ['mine']);
  await post('omar', ['a', 'b', 'theirs']);
  await sendAll();
  const [{ localId, problem, files, base }] = await letters.getItems();
  expect(problem!.message).toBe('Three files and no more');
  expect(files.map(({ name, filename }) => name ?? filename)).toEqual(['a', 'b', 'theirs', 'mine']);

  await letters.save({ text: 'Ours' }, { localId, base, files: files.slice(1) });
  expect(onSite()).toEqual(['b: ada', 'mine: mina', 'theirs: omar']);
});

test('a file that its writer deletes while it is on its way goes again', async () => {
  await post('ada', ['a']);
  await change(posted, ['mine']);
  const [{ localId, files }] = await letters.getItems();
  const form = letters.inForm({ text: 'Ours' });
  await form.write({ text: 'Ours' }, { localId, files: files.slice(0, 1) });
  await sendAll();
  expect(onSite()).toEqual(['a: ada', 'mine: mina']);

  const { draft, base } = (await form.open(localId))!;
  await form.keep(draft!.work, { localId, files: draft!.files, base });
  await sendAll();
  expect(onSite()).toEqual(['a: ada']);
});

test('a file that is gone from the device is named, and its writer can send the rest', async () => {
  await write();
  site.faults.clear();
  const [{ localId, files }] = await letters.getItems();
  await services.get(CoreFileProvider).removeFile(files[0].fullPath!);
  await sendAll();
  expect(await letters.getItems()).toMatchObject([
    { isRefused: true, problem: { message: 'core.fileuploader.filegone' } },
  ]);
  await letters.save({ text: 'See below' }, { localId, files: files.slice(1) });
  expect(onSite()).toEqual(['b.txt: b']);
});

test('a file keeps its name beside one of the same name in another list of the form', async () => {
  const file = services.get(CoreFileProvider);
  const files = await Promise.all(
    ['leaf', 'drawing'].map(async (field) => ({ ...(await file.writeFile(`tmp/${field}/1.jpg`, field)), field })),
  );
  site.faults.set('*', { kind: 'drop' });
  await letters.save({ text: 'See below' }, { files });
  const [{ files: kept }] = await letters.getItems();
  expect(kept.map(({ name }) => name)).toEqual(['1.jpg', '1.jpg']);
  expect(await Promise.all(kept.map(({ fullPath }) => file.readFile(fullPath!)))).toEqual(['leaf', 'drawing']);
});

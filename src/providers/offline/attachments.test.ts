// @vitest-environment jsdom
import { Injectable, type Injector, inject } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { CoreSiteFile } from '@classes/attachment';
import { definePractice } from '@site/practice';
import { PracticeSite } from '@site/server';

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
    test_send_letter: { params: Letter & { itemid: number }; answer: CoreSiteFile[] };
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
const uploads = () => site.calls.filter((name) => name === 'upload').length;
const onSite = () =>
  [...site.world.files]
    .filter(([path]) => path.startsWith('letters/'))
    .map(([path, { content }]) => `${path.slice(8)}: ${content}`)
    .sort();
const sendAll = () => services.get(CoreOfflineQueue).sendAll();

beforeEach(async () => {
  site = await PracticeSite.start();
  site['practices'].push(
    definePractice({
      functions: {
        test_send_letter: ({ itemid }, { user }) => site.drafts.publish(user, itemid, 'letters'),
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
  expect(await services.get(CoreFileProvider).getDirectoryContents(`offline/${siteId}`)).toEqual([]);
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

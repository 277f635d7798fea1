import { afterEach, expect, it, vi } from 'vitest';

import type { CoreSite } from '@classes/site';
import type { FileAnswer } from '@platform/packages/protocol';

import { CoreSiteMedia } from '@providers/site-media';

import { createServices } from '../../testing/services';
import { CorePackageSources } from './sources';

const SITE = 'https://learn.example.org/pluginfile/assign/';
const site = { getId: () => '1', containsUrl: () => true, fetch: (url: string) => fetch(url) } as unknown as CoreSite;

afterEach(() => vi.unstubAllGlobals());

it("fetches a student's files with the teacher's token, and nobody else's, however the address is written", async () => {
  const fetched: string[] = [];
  vi.stubGlobal('fetch', (url: string) => (fetched.push(url), Promise.resolve(new Response('file'))));
  const source = createServices().get(CorePackageSources).find(`${SITE}1%2Fgame.html?a=/b/`, { site })!;
  const { port1, port2 } = new MessageChannel();
  source.serve(port1, new AbortController().signal);
  const ask = (path: string): Promise<boolean> =>
    new Promise((resolve) => {
      port2.onmessage = ({ data }: MessageEvent<FileAnswer>) => resolve(!!data.file);
      port2.postMessage({ id: path, path });
    });

  expect(source.page).toBe('game.html?a=/b/');
  expect(await ask('pictures/a.png')).toBe(true);
  for (const path of ['../2/marks.html', '2/../../2/marks.html', '..\\2\\marks.html', '/../2/marks.html']) {
    await ask(path);
  }
  port1.close();
  expect(fetched.filter((url) => !url.startsWith(`${SITE}1/`))).toEqual([]);
});

it('says how new a file is, also when the site adds something to its address', async () => {
  vi.stubGlobal('fetch', () => Promise.resolve(new Response('file')));
  const services = createServices();
  const getSource = vi.spyOn(services.get(CoreSiteMedia), 'getSource');
  const files = [{ fileurl: `${SITE}1/a b.css?forcedownload=1`, timemodified: 7 }];
  const source = services.get(CorePackageSources).find(`${SITE}1/game.html`, { site, files, folder: `${SITE}1/` })!;
  const { port1, port2 } = new MessageChannel();
  source.serve(port1, new AbortController().signal);
  await new Promise((resolve) => {
    port2.onmessage = resolve;
    port2.postMessage({ id: 'a b.css', path: 'a b.css' });
  });
  port1.close();
  expect(getSource).toHaveBeenCalledWith(`${SITE}1/a%20b.css`, expect.anything(), 7);
});

/*
 * Runs the H5P store with the real file pool, sites and libraries against a practice site, and
 * looks at what ends up in folders and in the played page. Before each test the browser's globals
 * are replaced, a site is started and one user signs in; the helpers read the shared services and
 * siteId when they are called. Most tests download a package, then open or play it, and some
 * interrupt that by a kill, a failed move, a replaced package or a deleted account. An opened
 * content keeps its folders until it is released, so checks on removed folders come after that.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';

import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { WebDatabases } from '@platform/database/web-databases';
import { WebFiles } from '@platform/files/web-files';
import { CoreSecrets } from '@platform/secrets';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CorePackagesProvider } from '@providers/packages/packages';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { MemoryLocks } from '../../../testing/memory-locks';
import { createServices, useKeysAsTexts } from '../../../testing/services';
import { matchesAny } from '../classes/addon-matches';
import { CoreH5PModule } from '../h5p.module';
import { addPackage, replacePackage } from '../practice';
import { NEWER_TEXT, TEXT } from '../practice/libraries';
import { CoreH5PProvider } from './h5p';
import { type CoreH5PPlayedContent, CoreH5PStore } from './store';
import { CoreH5PUtilsProvider } from './utils';

/**
 * Set anew before each test. The services are also replaced by restart, so a service fetched
 * earlier in a test belongs to the application before the kill.
 */
let site: PracticeSite;
let services: Injector;
let siteId: string;

/** The browser runs this in another thread. */
class FakeWorker {
  onmessage?: (event: { data: boolean }) => void;
  postMessage({ texts, pattern }: { texts: string[]; pattern: string }): void {
    // Answers after the current turn, so a handler that is attached right after the message was
    // posted still gets the result.
    queueMicrotask(() => this.onmessage?.({ data: matchesAny(texts, pattern) }));
  }
  terminate(): void {}
}

/**
 * Builds a new injector and puts it in the shared variable. The provided ones come last, so that
 * restart can hand over what outlives the application.
 */
const use = (providers: Parameters<typeof createServices>[0] = []): void => {
  services = createServices([
    {
      provide: CorePackagesProvider,
      useValue: {
        origins: ['https://*.packages.example.org'],
        runsStored: true,
        prepareOffline: () => undefined,
        // canPlay waits for this before it says yes, so it has to resolve.
        preparedOffline: async () => undefined,
      },
    },
    ...providers,
  ]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreH5PModule]);
};
const signIn = async (username: string): Promise<string> => {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, username, 'practice');

  return sites.newSite(siteUrl, token, privateToken);
};
/** The application is killed, and started again with what it has stored. */
const restart = async (): Promise<void> => {
  const { state } = services.get(WebDatabases);
  state.next('elsewhere');
  // Locks end with the application that held them. Work that was killed never settles, so with the
  // old locks its successors would wait for ever.
  vi.stubGlobal('navigator', { locks: new MemoryLocks() });
  // Secrets, databases and files survive, and the rest is created anew, also what the store
  // remembers of broken packages. The three are read from the old injector before use puts the new
  // one in its place.
  use([
    { provide: CoreSecrets, useValue: services.get(CoreSecrets) },
    { provide: WebDatabases, useValue: services.get(WebDatabases) },
    { provide: WebFiles, useValue: services.get(WebFiles) },
  ]);
  state.next('starting');
  // What was half unpacked lies in the temporary folder.
  await services.get(CoreFileProvider).clearTmpFolder();
  await services
    .get(CoreSitesProvider)
    .restoreSession()
    .catch(() => undefined);
};
/**
 * The address of the package is encoded whole inside the address of the embedding page, as a text
 * on the site would carry it.
 */
const embedded = (path: string): string =>
  `${site.url}/h5p/embed?url=${encodeURIComponent(`${site.url}/pluginfile/${path}`)}&export=1`;
/**
 * Goes the way of the application: the site is asked for the address of the package first, then
 * the pool fetches it. The component mod_page with id 7 is what a later test removes the files by.
 */
const download = async (path: string, id = siteId): Promise<void> => {
  const { fileurl, timemodified } = await services.get(CoreH5PProvider).getTrustedH5PFile(embedded(path), true, id);
  await services.get(CoreFilepoolProvider).downloadFile(id, fileurl!, 'mod_page', 7, { timemodified });
};
/**
 * The caller has to release the result. Until then its folders are locked, and tidying up leaves
 * them alone.
 */
const open = async (path: string, id = siteId): Promise<CoreH5PPlayedContent> => {
  const file = await services.get(CoreH5PProvider).getKnownFile(embedded(path), id);

  return services.get(CoreH5PStore).open(file!.fileurl!, embedded(path), id);
};
/** What the page of a content says, with the scripts of its libraries. */
const play = async (path: string, id = siteId): Promise<string> => {
  const file = services.get(CoreFileProvider);
  const played = await open(path, id);
  const { folder, folders } = played.package;
  const page = await file.readFile(`${folder}/index.html`);
  // For libraries/Practice.Text-1.0/scripts/play.js, the first group is the key in the folders of
  // the package and the second the path inside. The page names no patch, so reading through the
  // map shows which patch is really played.
  const scripts = Array.from(page.matchAll(/src="(libraries\/[^"/]+)\/([^"?]+)/g), ([, library, name]) =>
    file.readFile(`${folders![library]}/${name}`),
  );
  const text = [page, ...(await Promise.all(scripts))].join('\n');
  // Released after the last read, since the folders may be removed from here on.
  played.release();

  return text;
};
/**
 * Cuts off the changing end of the names: eight hex digits for a library, twelve for a content.
 * Practice.Text-1.0.1-1a2b3c4d becomes Practice.Text-1.0.1. A folder that doesn't exist counts as
 * empty, and with no argument the folder of the libraries is listed among the contents.
 */
const foldersIn = async (folder: string, id = siteId): Promise<string[]> =>
  (
    await services
      .get(CoreFileProvider)
      .getDirectoryContents(`sites/${id}/h5p${folder}`)
      .catch(() => [])
  )
    .map(({ name }) => name.replace(/-[0-9a-f]{8,12}$/, ''))
    .sort();

beforeEach(async () => {
  // The globals have to stand before the services are created and the first user signs in.
  vi.stubGlobal('navigator', { locks: new MemoryLocks() });
  vi.stubGlobal('Worker', FakeWorker);
  vi.stubGlobal('location', new URL('https://learn.example.org/'));
  site = await PracticeSite.start({ content: ['core/h5p'] });
  use();
  siteId = await signIn('mina');
});

afterEach(async () => {
  vi.unstubAllGlobals();
  await site.stop();
});

test('a content plays with all that it needs, in its order, and with the add-on that fits to it', async () => {
  await download('ship/knots.h5p');
  const page = await play('ship/knots.h5p');
  const scripts = Array.from(page.matchAll(/src="libraries\/Practice\.(\w+)/g), ([, name]) => name);
  // Text comes first because the others build on it, and the add-on follows the content's own
  // libraries. The second package doesn't fit to the add-on's pattern and plays without it.
  expect(scripts).toEqual(['Text', 'Question', 'Column', 'Stars']);

  await download('ship/sea.h5p');
  expect(await play('ship/sea.h5p')).not.toContain('Stars');
});

test('thirty packages for two accounts survive a kill at any moment, and share each library', async () => {
  const paths = Array.from({ length: 30 }, (_, index) => `ship/questions/${index + 1}.h5p`);
  const accounts = [siteId, await signIn('omar')];
  const file = services.get(CoreFileProvider);
  let steps = 0;
  const killAfter = (count: number): void => {
    steps = count;
    for (const name of ['moveDir', 'writeFile', 'removeDir'] as const) {
      // Bound before the spy takes its place, or the spy would call itself.
      const work = file[name].bind(file) as (...args: unknown[]) => Promise<never>;
      // The three methods share one count. With 25, the first 25 calls do their work and the 26th
      // takes the count to -1 and never settles, like work in an application that is gone.
      vi.spyOn(file, name).mockImplementation((...args: unknown[]) =>
        steps-- > 0 ? work(...args) : new Promise<never>(() => undefined),
      );
    }
  };
  killAfter(25);
  const all = accounts.flatMap((id) => paths.map((path) => download(path, id)));
  all.forEach((one) => one.catch(() => undefined));
  // A negative count proves that the kill has hit running work and that not everything was
  // finished before.
  await vi.waitFor(() => expect(steps).toBeLessThan(0));
  vi.restoreAllMocks();
  await restart();

  await Promise.all(accounts.flatMap((id) => paths.map((path) => download(path, id))));
  for (const id of accounts) {
    for (const [index, path] of paths.entries()) {
      expect(await play(path, id)).toContain(`What is ${index + 1} and one?`);
    }
    // Releasing a content tidies up without anybody waiting for it, so the number of folders may
    // settle a little later.
    await vi.waitFor(async () => expect(await foldersIn('/libraries', id)).toHaveLength(2));
    expect(await foldersIn('/libraries', id)).toEqual(['Practice.Question-1.0.0', 'Practice.Text-1.0.0']);
    // Thirty contents and the folder of the libraries.
    expect(await foldersIn('', id)).toHaveLength(31);
  }
  expect(
    await services
      .get(CoreFileProvider)
      .getDirectoryContents('tmp/h5p')
      .catch(() => []),
  ).toEqual([]);
});

test('a newer patch of a library serves everybody from the next time on, and one that fails harms nobody', async () => {
  await download('ship/questions/1.h5p');
  const playing = await open('ship/questions/1.h5p');
  // The path of the script in the folder of patch 0, noted while that one plays.
  const mark = `${playing.package.folders!['libraries/Practice.Text-1.0']}/scripts/play.js`;

  const file = services.get(CoreFileProvider);
  // Fails one move and lets later ones through. The row of the newer patch isn't written, so the
  // question still plays patch 0, and opening the news afterwards unpacks them again with success.
  vi.spyOn(file, 'moveDir').mockRejectedValueOnce(new Error('full'));
  await download('guest/news.h5p');
  expect(await play('ship/questions/1.h5p')).toContain('data-patch="0');

  expect(await play('guest/news.h5p')).toContain('data-patch="1');
  expect(await play('ship/questions/1.h5p')).toContain('data-patch="1');
  // The database already names the folder of patch 1, but the content that is still open holds the
  // old one.
  expect(await file.readFile(mark)).toContain('data-patch="0');
  playing.release();
  await vi.waitFor(async () =>
    expect(await foldersIn('/libraries')).toEqual(['Practice.Question-1.0.0', 'Practice.Text-1.0.1']),
  );
});

test('whoever plays goes on while the author replaces the package, and has the new one the next time', async () => {
  await download('ship/knots.h5p');
  const playing = await open('ship/knots.h5p');
  // The name of a content's folder is made from the size and the time of its file. The pause keeps
  // the times of the two files apart.
  await new Promise((resolve) => setTimeout(resolve, 5));
  site.world.pass(60);
  replacePackage(site.world, 'ship/knots.h5p');
  await download('ship/knots.h5p');
  const file = services.get(CoreFileProvider);
  expect(await file.readFile(`${playing.package.folder}/content/content.json`)).toContain('The bowline');
  expect(await play('ship/knots.h5p')).toContain('The new bowline');
  playing.release();
  // The new version and the folder of the libraries. The old version goes once it is released.
  await vi.waitFor(async () => expect(await foldersIn('')).toHaveLength(2));
});

test('packages go with their files, and come again after everything was deleted', async () => {
  const pool = services.get(CoreFilepoolProvider);
  await download('ship/sea.h5p');
  expect(await foldersIn('')).toHaveLength(2);
  await pool.removeFilesByComponent(siteId, 'mod_page', 7);
  // The contents go with their files, while the folder of the libraries is kept by name.
  expect(await foldersIn('')).toEqual(['libraries']);

  await download('ship/sea.h5p');
  // Deletes the files but not the rows of the libraries. The next download must notice that their
  // folders are missing and install them again, although the patch is the same.
  await services.get(CoreSitesProvider).getCurrentSite()!.deleteFolder();
  await pool.clearFilepool(siteId);
  expect(await foldersIn('')).toEqual([]);
  await download('ship/sea.h5p');
  expect(await play('ship/sea.h5p')).toContain('ما لون البحر');
});

test('nothing is left of an account that is deleted while its packages arrive', async () => {
  const file = services.get(CoreFileProvider);
  const other = await signIn('omar');
  await download('ship/sea.h5p', other);
  // The account is deleted during the first, third or fifth move, so that different stages of the
  // installation are hit.
  for (const moment of [1, 3, 5]) {
    const id = await signIn('lea');
    let steps = 0;
    const move = file.moveDir.bind(file);
    const isThere = new Promise<void>((resolve) => {
      vi.spyOn(file, 'moveDir').mockImplementation(async (...args) => {
        if (++steps === moment) {
          // Tells the test that the move has begun, then holds it for 20 milliseconds, in which
          // the deletion starts.
          resolve();
          await new Promise((go) => setTimeout(go, 20));
        }

        return move(...args);
      });
    });
    const arriving = ['ship/knots.h5p', 'ship/sea.h5p', 'guest/news.h5p'].map((path) =>
      download(path, id).catch(() => undefined),
    );
    await isThere;
    await services.get(CoreSitesProvider).deleteSite(id);
    await Promise.all(arriving);
    vi.restoreAllMocks();
    // Moves that end after the deletion can create the folder again. The store then finds that the
    // account is no longer listed and removes its whole folder.
    await vi.waitFor(() => expect(file.getDir(`sites/${id}`)).rejects.toBeDefined());
  }
  // The other account has the same libraries in a folder of its own, which must not be touched.
  expect(await play('ship/sea.h5p', other)).toContain('ما لون البحر');
});

test('only what the site answers for is unpacked', async () => {
  const h5p = services.get(CoreH5PProvider);
  const pool = services.get(CoreFilepoolProvider);
  await expect(h5p.getTrustedH5PFile(embedded('guest/upload.h5p'))).rejects.toThrow('Nobody answers');
  // It comes along as a file among others.
  addPackage(site.world, 'chat/upload.h5p', { title: '', libraries: [{ ...NEWER_TEXT, patchVersion: 9 }], params: {} });
  site.world.files.get('chat/upload.h5p')!.allowed = () => true;
  // Everybody may have this file, and it holds a newer patch of a library. Fetched as a plain file
  // it still must not be unpacked, so no folder appears.
  await pool.downloadFile(siteId, site.fileUrl('chat/upload.h5p'));
  expect(await foldersIn('')).toEqual([]);

  // The ampersand is escaped as in real HTML, so the addresses have to be decoded before the site
  // is asked. The package that nobody answers for is left out of the result without an error.
  const text = ['ship/sea.h5p', 'guest/upload.h5p'].map(
    (path) => `<iframe width="5" src="${embedded(path).replace('&', '&amp;')}"></iframe>`,
  );
  expect(await h5p.getFilesInText(text.join(''), siteId)).toEqual([
    expect.objectContaining({ filename: 'sea.h5p', filesize: expect.any(Number) }),
  ]);
});

test('a library that leads out of its folder, or a package without its parameters, changes nothing', async () => {
  const bad = { ...TEXT, preloadedJs: [{ path: '../../../secret.js' }] };
  addPackage(site.world, 'guest/thief.h5p', { title: '', libraries: [bad], params: {} });
  for (const path of ['guest/thief.h5p', 'guest/broken.h5p']) {
    // The download itself succeeds, for the file arrives in the pool. That it can't be unpacked
    // shows when it is opened.
    await download(path);
    await expect(open(path)).rejects.toBeDefined();
    const { fileurl } = (await services.get(CoreH5PProvider).getKnownFile(embedded(path), siteId))!;
    expect(await services.get(CoreH5PStore).canPlay(fileurl!, siteId)).toBe(false);
  }
  // Both fail before the first folder is moved, so not even the folder of the libraries exists.
  expect(await foldersIn('')).toEqual([]);
});

test('the site gives packages only through its function, to those who may open the activity', async () => {
  const lea = site.world.getUser('lea')!;
  const course = site.world.courses.find(({ fullname }) => fullname === 'Learning by playing')!;
  const ask = () =>
    site.callAs('lea', 'core_h5p_get_trusted_h5p_file', {
      url: embedded('ship/knots.h5p'),
      frame: 0,
      export: 0,
      embed: 0,
      copyright: 0,
    });
  const { fileurl } = (await ask()).files[0];
  const headers = { Authorization: `Bearer ${site.createToken(lea)}` };
  // The same user with the same token is refused at the plain address and served at the one that
  // the function gave.
  expect((await fetch(site.fileUrl('ship/knots.h5p'), { headers })).status).toBe(403);
  expect((await fetch(fileurl!, { headers })).status).toBe(200);
  course.participants.delete(lea.id);
  await expect(ask()).rejects.toThrow('not enrolled');
  // The address from before stops working as well, so access is checked at each request and not
  // just when the address is given out.
  expect((await fetch(fileurl!, { headers })).status).toBe(403);

  // Posts with the session cookie of a user, as a browser would, to the page where packages are
  // replaced. Mina is refused, and Ada's request changes the package.
  const replace = (username: string): Promise<Response> =>
    fetch(embedded('ship/knots.h5p').replace('/embed', '/desk'), {
      method: 'POST',
      headers: { Cookie: `${site.cookieName}=${site.sessions.create(site.world.getUser(username)!)}` },
    });
  expect((await replace('mina')).status).toBe(403);
  expect((await replace('ada')).status).toBe(200);
  expect(JSON.stringify(site.world.files.get('ship/knots.h5p')!.h5p!.params)).toContain('The new bowline');
});

test('the player of the packages finds all texts that it shows', () => {
  const player = readFileSync(createRequire(import.meta.url).resolve('h5p-standalone/dist/frame.bundle.js'), 'utf8');
  const shown = Array.from(player.matchAll(/\b\w\.t\("(\w+)"\)/g), ([, name]) => name);
  // Guards the search itself: if the pattern found nothing in the player, the comparison below
  // would pass with an empty list.
  expect(shown.length).toBeGreaterThan(20);
  expect(Object.keys(services.get(CoreH5PUtilsProvider).getLocalization())).toEqual(expect.arrayContaining(shown));
});

// In these rows export ends up false and embed true, whatever was asked for, and copy is false as
// well. The frame appears for 1 and 0, but not for a word like yes.
test.each([
  [undefined, { export: false, embed: true }],
  [{ export: '1' }, { frame: true, export: false, embed: true, copyright: false, icon: true }],
  [
    { export: '0', copyright: 'true' },
    { frame: true, export: false, embed: true, copyright: true, icon: true },
  ],
  [{ export: 'yes' }, { frame: false, export: false, embed: true, copyright: false, icon: true }],
])('around a content that asks for %j stands what the application can do', (params, expected) => {
  const h5p = services.get(CoreH5PProvider);
  expect(h5p.fixDisplayOptions(h5p.getDisplayOptionsFromUrlParams(params as never))).toEqual({
    ...expected,
    copy: false,
  });
});

import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreConstants } from '@core/constants';
import { WebDatabases } from '@platform/database/web-databases';
import { WebFiles } from '@platform/files/web-files';
import { FileOpener, Network } from '@platform/plugins';
import { CoreSecrets } from '@platform/secrets';
import { PracticeSite } from '@site/server';

import type { MemoryDatabases } from '../testing/memory-databases';
import type { MemoryFiles } from '../testing/memory-files';
import { passTime } from '../testing/pass-time';
import { createServices, type fakeDomUtils } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreEventsProvider } from './events';
import { CoreFileProvider } from './file';
import { CoreFileHelperProvider } from './file-helper';
import { CoreFilepoolProvider } from './filepool';
import { CoreFileFetcher } from './filepool/fetcher';
import { CoreDownloadQueue } from './filepool/queue';
import { CoreWantedFiles } from './filepool/wanted-files';
import { CorePluginFileDelegate } from './plugin-file-delegate';
import { CoreSiteFileOpener } from './site-file-opener';
import { CoreSitesProvider } from './sites';
import { CoreDomUtilsProvider } from './utils/dom';

const { NOT_DOWNLOADED, DOWNLOADING, DOWNLOADED, OUTDATED } = CoreConstants;
const MEGABYTE = 1048576;

describe('CoreFilepoolProvider', () => {
  let site: PracticeSite;
  let services: Injector;
  let pool: CoreFilepoolProvider;
  let file: CoreFileProvider;
  let siteId: string;

  const start = (): void => {
    pool = services.get(CoreFilepoolProvider);
    file = services.get(CoreFileProvider);
  };
  const signIn = async (): Promise<string> => {
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, 'mina', 'practice');

    return sites.newSite(siteUrl, token, privateToken);
  };
  /** The application is closed and started again, with what it has stored. */
  const restart = async (): Promise<void> => {
    const { state: databases } = services.get(WebDatabases);
    databases.next('elsewhere');
    await new Promise((resolve) => setTimeout(resolve, 50));
    services = createServices([
      { provide: CoreSecrets, useValue: services.get(CoreSecrets) },
      { provide: WebDatabases, useValue: services.get(WebDatabases) },
      { provide: WebFiles, useValue: services.get(WebFiles) },
    ]);
    databases.next('starting');
    start();
    await services
      .get(CoreSitesProvider)
      .restoreSession()
      .catch(() => undefined);
  };
  const addFile = (path: string, content: string | Buffer, timemodified = 1000): string => {
    site.world.addFile(path, content, 'text/plain', { timemodified });

    return site.fileUrl(path);
  };
  const state = (url: string): Promise<string> => pool.getFileStateByUrl(siteId, url);
  const stored = async (url: string): Promise<string> => file.readFile(await pool.getInternalUrlByUrl(siteId, url));
  const settled = (url: string): Promise<void> =>
    vi.waitFor(async () => expect(await state(url)).not.toBe(DOWNLOADING));

  beforeEach(async () => {
    CoreFileFetcher.firstPause = 1;
    CoreDownloadQueue.patience = 60000;
    CoreWantedFiles.patience = 20000;
    site = await PracticeSite.start();
    services = createServices();
    start();
    siteId = await signIn();
  });

  afterEach(() => site.stop());

  it('downloads a queued file for its owners, and says so', async () => {
    const url = addFile('a/notes.txt', 'notes');
    const seen: string[] = [];
    services
      .get(CoreEventsProvider)
      .on(await pool.getFileEventNameByUrl(siteId, url), ({ action }) => seen.push(action));
    expect(await state(url)).toBe(NOT_DOWNLOADED);
    await expect(pool.getInternalUrlByUrl(siteId, url)).rejects.toBeDefined();

    site.faults.set('file', { kind: 'late', ms: 50 });
    const queued = pool.addToQueueByUrl(siteId, url, 'mod_page', 7);
    await pool.addToQueueByUrl(siteId, `${url}?filekey=secret`, 'mod_book', '8');
    await queued;
    expect(await state(url)).toBe(DOWNLOADING);
    await settled(url);

    expect(await state(url)).toBe(DOWNLOADED);
    expect(await stored(url)).toBe('notes');
    expect(seen.filter((action) => action !== 'progress')).toEqual(['queued', 'downloaded']);
    expect(await pool.getFilesByComponent(siteId, 'mod_page', '7')).toMatchObject([{ url, size: 5 }]);
    expect(await pool.getFilesByComponent(siteId, 'mod_book', 8)).toMatchObject([{ url, size: 5 }]);
    expect(await pool.getFilesByComponent(siteId, 'mod_page', 8)).toEqual([]);
    expect(site.fileRequests).toHaveLength(1);
  });

  it('gives a file to whoever asks for it in the moment in which it arrives', async () => {
    const url = addFile('a/notes.txt', 'notes');
    site.faults.set('file', { kind: 'late', ms: 50 });
    await pool.addToQueueByUrl(siteId, url, 'mod_page', 7);

    const db = services.get(CoreAppProvider).getDB();
    const insert = db.insertRecords.bind(db);
    vi.spyOn(db, 'insertRecords').mockImplementationOnce(async (...rows) => {
      await insert(...rows);
      await vi.waitFor(() => expect(site.fileRequests).toHaveLength(1));
      await new Promise((resolve) => setTimeout(resolve, 200));
    });
    await pool.downloadFile(siteId, url, 'mod_book', 8);

    expect(await stored(url)).toBe('notes');
    expect(await pool.getFilesByComponent(siteId, 'mod_book', 8)).toHaveLength(1);
    expect(await state(url)).toBe(DOWNLOADED);
  });

  it('keeps an outdated copy until there is a new one', async () => {
    const url = addFile('a/notes.txt', 'old');
    const other = addFile('a/other.txt', 'other');
    await pool.downloadFile(siteId, url, 'mod_page', 7);
    await pool.downloadFile(siteId, other, 'mod_page', 8);
    await pool.invalidateFilesByComponent(siteId, 'mod_page', 7);
    expect([await state(url), await state(other)]).toEqual([OUTDATED, DOWNLOADED]);
    expect(await stored(url)).toBe('old');

    site.faults.set('file', { kind: 'drop' });
    await pool.addToQueueByUrl(siteId, url);
    await settled(url);
    expect([await state(url), await stored(url)]).toEqual([OUTDATED, 'old']);

    site.faults.clear();
    addFile('a/notes.txt', 'new one', 2000);
    await pool.downloadFile(siteId, url);
    expect([await state(url), await stored(url)]).toEqual([DOWNLOADED, 'new one']);
    expect(await pool.getFileStateByUrl(siteId, url, 3000)).toBe(OUTDATED);
  });

  it('shows the copy that is there while a newer one waits for the connection, or the site is silent', async () => {
    const url = addFile('a/notes.txt', 'old');
    const address = await pool.downloadFile(siteId, url, 'mod_page', 7);
    const timemodified = 2000;
    const wanted = (): Promise<string> => pool.downloadFile(siteId, url, 'mod_page', 7, { timemodified });
    const network = services.get(Network) as { type: string };
    network.type = 'none';
    site.faults.set('file', { kind: 'drop' });
    await pool.addToQueueByUrl(siteId, url, 'mod_page', 7, { timemodified });
    expect(await wanted()).toBe(address);
    const opener = services.get(CoreSiteFileOpener);
    await opener.open({ fileurl: url, timemodified }, { siteId });
    expect(services.get(FileOpener).open).toHaveBeenCalledOnce();
    expect(services.get(CoreDomUtilsProvider).showToast).toHaveBeenCalledWith('core.olderfile', true, 8000, '', false);
    await expect(opener.open({ fileurl: addFile('a/new.txt', 'new') }, { siteId })).rejects.toThrow(
      'core.networkerrormsg',
    );

    network.type = 'wifi';
    site.faults.clear();
    await pool.removeFileByUrl(siteId, url);
    await pool.downloadFile(siteId, url, 'mod_page', 7);
    site.faults.set('file', { kind: 'stall' });
    CoreWantedFiles.patience = 50;
    expect(await wanted()).toBe(address);
  });

  it('keeps nobody waiting for a silent site, and has the file once it is there', async () => {
    const url = addFile('a/notes.txt', 'text');
    const release = site.hold('file');
    CoreFileHelperProvider.patience = 50;
    const opened = services.get(CoreSiteFileOpener).open({ fileurl: url, filesize: 4 }, { siteId });
    await expect(opened).rejects.toThrow('core.filecomeslater');
    CoreFileHelperProvider.patience = 30000;

    expect(await pool.getFileStateByUrl(siteId, url)).toBe(DOWNLOADING);
    release();
    await vi.waitFor(async () => expect(await pool.getFileStateByUrl(siteId, url)).toBe(DOWNLOADED));
  });

  it('downloads a version once', async () => {
    const url = addFile('style.css', 'one');
    const download = (version: string): Promise<string> =>
      pool.downloadUrl(siteId, url, false, 'plugins', 'x#main', 0, undefined, undefined, undefined, version);
    await download('1');
    addFile('style.css', 'two', 2000);
    await download('1');
    expect([await stored(url), site.fileRequests.length]).toEqual(['one', 1]);

    const address = await download('2');
    expect(await file.readFile(address)).toBe('two');
  });

  it('goes on with ranges where a download broke off, also after a restart', async () => {
    const content = Buffer.alloc(11 * MEGABYTE, 'abcdefghijk');
    const url = addFile('film.mp4', content);
    site.faults.set('file', { kind: 'cut', bytes: 5 * MEGABYTE });
    await pool.downloadFile(siteId, url);

    expect(
      await file.readFile(await pool.getInternalUrlByUrl(siteId, url), CoreFileProvider.FORMATARRAYBUFFER),
    ).toHaveProperty('byteLength', content.length);
    expect((await stored(url)) === content.toString()).toBe(true);
    expect(site.fileRequests.length).toBeGreaterThan(2);
    expect(site.fileRequests.slice(1).every(({ range }) => range)).toBe(true);
    expect(await file.getDirectoryContents(`sites/${siteId}/filepool`)).toHaveLength(1);

    const second = addFile('second.mp4', content);
    site.faults.set('file', { kind: 'cut', bytes: MEGABYTE });
    await pool.addToQueueByUrl(siteId, second);
    await vi.waitFor(() =>
      expect(site.fileRequests.filter(({ path }) => path === 'second.mp4').length).toBeGreaterThan(2),
    );
    site.fileRequests.length = 0;
    site.faults.clear();
    await restart();
    await pool.resumeDownloads();
    await settled(second);

    expect((await stored(second)) === content.toString()).toBe(true);
    expect(site.fileRequests[0].range).toMatch(/^bytes=[1-9]/);
  });

  it('works off its queue in spite of a damaged row and a load that has failed', async () => {
    const db = services.get(CoreAppProvider).getDB();
    const url = addFile('a.txt', 'a');
    services.get(WebDatabases).state.next('elsewhere');
    await pool.addToQueueByUrl(siteId, url);
    await db.insertRecord('filepool_files_queue', { siteId, fileId: 'x', url, links: '[{', added: 1 });
    const databases = services.get(WebDatabases) as unknown as MemoryDatabases;
    databases.failure = new Error('The disk is busy');
    services.get(WebDatabases).state.next('ready');
    await expect(pool.resumeDownloads()).rejects.toBeDefined();

    databases.failure = undefined;
    await pool.resumeDownloads();
    await settled(url);
    expect(await stored(url)).toBe('a');
  });

  it('keeps what a broken download has brought for a week', async () => {
    const url = addFile('film.mp4', Buffer.alloc(3 * MEGABYTE));
    const folder = `sites/${siteId}/parts`;
    const breakOff = async (): Promise<void> => {
      site.faults.set('file', { kind: 'cut', bytes: 2 * MEGABYTE });
      site.world.files.get('film.mp4')!.content = () => {
        // After the first answer nothing arrives any more.
        site.faults.set('file', { kind: 'cut', bytes: 0 });

        return Buffer.alloc(3 * MEGABYTE);
      };
      await expect(pool.downloadFile(siteId, url, 'mod_page', 1)).rejects.toMatchObject({ errorcode: 'networkerror' });
    };
    await breakOff();
    await pool.removeOldParts();
    expect(await file.getFolderSize(folder)).toBeGreaterThan(MEGABYTE);
    expect(await pool.getFilesSizeByComponent(siteId, 'mod_page', 1)).toBeGreaterThan(MEGABYTE);
    expect(await pool.getFilesSizeByComponent(siteId, 'mod_page', 2)).toBe(0);

    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 24 * 3600000);
    await pool.removeOldParts();
    vi.mocked(Date.now).mockRestore();
    expect(await file.getFolderSize(folder)).toBe(0);

    await breakOff();
    await pool.removeFilesByComponent(siteId, 'mod_page', 1);
    expect(await file.getFolderSize(folder)).toBe(0);
  });

  it('starts again when the file was changed in the meantime', async () => {
    const url = addFile('film.mp4', '');
    const film = site.world.files.get('film.mp4')!;
    film.content = () => {
      // The first answer breaks off, and then there is another film.
      const isFirst = !site.fileRequests.some(({ range }) => range);
      film.timemodified = isFirst ? 1000 : 2000;

      return isFirst ? Buffer.alloc(9 * MEGABYTE, 'a') : Buffer.alloc(6 * MEGABYTE, 'b');
    };
    site.faults.set('file', { kind: 'cut', bytes: 5 * MEGABYTE });
    await pool.downloadFile(siteId, url);

    expect((await stored(url)) === 'b'.repeat(6 * MEGABYTE)).toBe(true);
  });

  it.each([
    [
      'a file that is gone',
      'filegone',
      (url: string) => void site.world.files.delete(decodeURIComponent(new URL(url).pathname).slice(12)),
    ],
    [
      'a file that the user may not have',
      'filerefused',
      () => site.world.files.forEach((own) => (own.allowed = () => false)),
    ],
    ['a site that is not there', 'networkerror', () => void site.faults.set('file', { kind: 'drop' })],
    ['a session that has ended', 'invalidtoken', () => [site.tokens, site.fileKeys].forEach((keys) => keys.clear())],
    ['a full disk', 'notenoughspace', () => ((services.get(WebFiles) as MemoryFiles).disk.space = 10)],
    [
      'a disk that gets full on the way, and has not said so before',
      'notenoughspace',
      () => {
        const files = services.get(WebFiles) as MemoryFiles;
        files.getFreeSpace = async () => Number.POSITIVE_INFINITY;
        files.disk.space = 2.5 * MEGABYTE;
        addFile('a/b.txt', Buffer.alloc(5 * MEGABYTE));
      },
    ],
  ])('ends the download of %s with a reason and leaves nothing', async (_, errorcode, prepare) => {
    const url = addFile('a/b.txt', 'x'.repeat(1000));
    prepare(url);
    const error = await pool.downloadFile(siteId, url).catch((reason) => reason);

    expect(error).toMatchObject({ errorcode, message: expect.any(String) });
    expect(await state(url)).toBe(NOT_DOWNLOADED);
    expect(await file.getFolderSize(`sites/${siteId}`).catch(() => 0)).toBe(0);
    expect(await services.get(CoreAppProvider).getDB().countRecords('filepool_files_queue')).toBe(0);
  });

  it('downloads 500 files with few connections, and a whole package with its folders', async () => {
    const files = Array.from({ length: 500 }, (_, index) => ({
      fileurl: addFile(`content/${index}/page ${index}.html`, `page ${index}`),
      filename: `page ${index}.html`,
      filepath: `/chapter ${index % 10}/`,
      filesize: 10,
      timemodified: 1000,
    }));
    const changes: string[] = [];
    services
      .get(CoreEventsProvider)
      .on(CoreEventsProvider.PACKAGE_STATUS_CHANGED, ({ status }) => changes.push(status), siteId);
    let open = 0;
    let most = 0;
    const fetch = globalThis.fetch;
    vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
      // Sites of earlier tests may still be asked for something.
      if (!String(request[0]).includes('/pluginfile/')) {
        return fetch(...request);
      }
      most = Math.max(most, ++open);
      try {
        return await fetch(...request);
      } finally {
        open--;
      }
    });
    let progress = { loaded: 0 };
    const download = (): Promise<void> =>
      pool.downloadPackage(siteId, 'mod_book', 9, () =>
        pool.downloadFiles(siteId, files, 'mod_book', 9, {
          dirPath: 'packages/9',
          onProgress: (now) => (progress = now),
        }),
      );
    await download();
    vi.unstubAllGlobals();

    expect(most).toBeLessThanOrEqual(4);
    expect(changes).toEqual([DOWNLOADING, DOWNLOADED]);
    expect(progress).toMatchObject({ total: 5000 });
    expect(await file.readFile(`sites/${siteId}/packages/9/chapter 3/page 13.html`)).toBe('page 13');
    expect(await pool.getFilesSizeByComponent(siteId, 'mod_book', 9)).toBe(
      files.reduce((sum, _, index) => sum + `page ${index}`.length, 0),
    );

    site.fileRequests.length = 0;
    await download();
    expect(site.fileRequests).toEqual([]);

    await pool.downloadFile(siteId, files[0].fileurl, 'mod_page', 1);
    await pool.removeFilesByComponent(siteId, 'mod_book', 9);
    expect([await state(files[0].fileurl), await state(files[1].fileurl)]).toEqual([DOWNLOADED, NOT_DOWNLOADED]);
    expect(await file.getFolderSize(`sites/${siteId}`)).toBe('page 0'.length);
  }, 30000);

  it('stores a file whose name is longer than a device takes', async () => {
    const url = addFile(`a/${'長'.repeat(90)}.txt`, 'text');
    await pool.downloadFile(siteId, url);
    const name = (await pool.getInternalUrlByUrl(siteId, url)).split('/').pop()!;

    expect(name).toMatch(/^長+_[0-9a-f]+\.txt$/);
    expect(new Blob([name]).size).toBeLessThan(255);
  });

  it('leaves no file behind that belongs only to owners who are deleted together', async () => {
    const url = addFile('map.txt', 'A map');
    const owners = [1, 2, 3];
    await Promise.all(owners.map((id) => pool.downloadFile(siteId, url, 'mod_page', id)));
    await Promise.all(owners.map((id) => pool.removeFilesByComponent(siteId, 'mod_page', id)));
    expect(await state(url)).toBe(NOT_DOWNLOADED);
  });

  it('tells that little space is left', async () => {
    (services.get(WebFiles) as MemoryFiles).disk.space = 200 * MEGABYTE;
    const { showToast } = services.get(CoreDomUtilsProvider) as unknown as ReturnType<typeof fakeDomUtils>;
    await pool.downloadFile(siteId, addFile('a.txt', 'a'));

    await vi.waitFor(() => expect(showToast).toHaveBeenCalledOnce());
  });

  it('gives up on a site that answers none of its downloads, and not for a single file', async () => {
    CoreFileFetcher.firstPause = 20;
    const files = Array.from({ length: 40 }, (_, index) => ({ fileurl: addFile(`${index}.txt`, 'x') }));
    site.world.files.get('3.txt')!.content = () => {
      throw new Error('broken');
    };
    await expect(pool.downloadFiles(siteId, files, 'mod_page', 1)).rejects.toMatchObject({ errorcode: 'networkerror' });
    expect(await pool.getFilesByComponent(siteId, 'mod_page', 1)).toHaveLength(39);

    await pool.clearFilepool(siteId);
    site.faults.set('file', { kind: 'drop' });
    const fetch = vi.spyOn(globalThis, 'fetch');
    await expect(pool.downloadFiles(siteId, files, 'mod_page', 1)).rejects.toMatchObject({ errorcode: 'networkerror' });
    expect(fetch.mock.calls.length).toBeLessThan(files.length);
    fetch.mockRestore();
  });

  it('lets no file wait for others that trickle for ever, and goes on with those later', async () => {
    CoreDownloadQueue.patience = 300;
    site.faults.set('file', { kind: 'trickle' });
    const slow = [1, 2, 3, 4].map((number) => addFile(`a/${number}.txt`, 'slow'));
    for (const url of slow) {
      await pool.addToQueueByUrl(siteId, url);
    }
    await new Promise((resolve) => setTimeout(resolve, 200));
    site.faults.clear();
    const url = addFile('a/notes.txt', 'notes');
    expect(await stored((await pool.downloadUrl(siteId, url)) && url)).toBe('notes');
    // One has made room, and is tried again.
    await vi.waitFor(async () => expect(await Promise.all(slow.map(state))).toContain(DOWNLOADED));
  });

  it('gives a package its status back when its download fails or the application was closed', async () => {
    await pool.downloadPackage(siteId, 'mod_page', 1, async () => 'kept');
    const gone = { fileurl: site.fileUrl('gone.txt') };
    const failing = pool.downloadPackage(siteId, 'mod_page', 1, () =>
      pool.downloadFiles(siteId, [gone], 'mod_page', 1),
    );
    await expect(failing).rejects.toMatchObject({ errorcode: 'filegone' });
    expect(await pool.getPackageData(siteId, 'mod_page', 1)).toMatchObject({ status: DOWNLOADED, extra: 'kept' });

    await pool.storePackageStatus(siteId, DOWNLOADING, 'mod_page', 1);
    expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe(DOWNLOADING);
    // Another tab has finished it meanwhile.
    const changes: string[] = [];
    services
      .get(CoreEventsProvider)
      .on(CoreEventsProvider.PACKAGE_STATUS_CHANGED, ({ status }) => changes.push(status), siteId);
    const db = (await services.get(CoreSitesProvider).getSite(siteId)).getDb();
    await db.updateRecords('filepool_packages', { status: DOWNLOADED });
    await pool.storePackageStatus(siteId, DOWNLOADED, 'mod_page', 1);
    expect(changes).toEqual([DOWNLOADED]);

    await pool.storePackageStatus(siteId, DOWNLOADING, 'mod_page', 1);
    await restart();
    expect(await pool.getPackageStatus(siteId, 'mod_page', 1)).toBe(DOWNLOADED);
    await pool.clearAllPackagesStatus(siteId);
    expect(await pool.getPackages(siteId)).toMatchObject([{ status: NOT_DOWNLOADED }]);
  });

  it("shows stored copies, and the site's address with the file key where there is none", async () => {
    const url = addFile('picture.svg', '<svg/>');
    expect(
      new URL(await pool.getSrcByUrl(siteId, url, 'user', 1, 0, true, true)).searchParams.get('filekey'),
    ).toBeTruthy();
    await vi.waitFor(async () => expect(await state(url)).toBe(DOWNLOADED));
    site.faults.set('*', { kind: 'drop' });
    const source = await pool.getSrcByUrl(siteId, url, 'user', 1, 0, true, true);

    expect(await file.readFile(source)).toBe('<svg/>');
    expect(await pool.getSrcByUrl(siteId, 'data:,x')).toBe('data:,x');
  });

  it('notices within an hour that the site has replaced a picture', async () => {
    const url = addFile('diagram.txt', 'wrong');
    await pool.downloadFile(siteId, url);
    addFile('diagram.txt', 'right', 2000);
    const goBack = passTime(3600000);
    await pool.getSrcByUrl(siteId, url);
    await vi.waitFor(async () => expect(await stored(url)).toBe('right'));
    goBack();
  });

  it('asks the database once for the pictures of a hundred people', async () => {
    const urls = Array.from({ length: 100 }, (_, number) => addFile(`people/${number}.svg`, '<svg/>'));
    const db = services.get(CoreSitesProvider).getCurrentSite()!.getDb();
    const one = vi.spyOn(db, 'getRecords');
    const many = vi.spyOn(db, 'getRecordsList');
    await Promise.all(urls.map((url) => pool.getSrcByUrl(siteId, url)));
    expect(one.mock.calls.length + many.mock.calls.length).toBeLessThan(10);
  });

  it("opens files with the account's key or its token, and gives neither to other sites", async () => {
    const stranger = await PracticeSite.start();
    stranger.world.addFile('open.txt', 'open', 'text/plain', { isPublic: true });
    const requests: { key: string | null; token?: string }[] = [];
    const fetch = globalThis.fetch;
    vi.stubGlobal('fetch', (url: string, options: RequestInit) => {
      if (url.includes('/pluginfile/')) {
        requests.push({
          key: new URL(url).searchParams.get('filekey'),
          token: (options.headers as Record<string, string>)['Authorization'],
        });
      }

      return fetch(url, options);
    });
    await pool.downloadFile(siteId, stranger.fileUrl('open.txt'));
    await pool.downloadFile(siteId, addFile('own.txt', 'own'));
    site.fileKeys.clear();
    await pool.downloadFile(siteId, addFile('second.txt', 'own'));
    // The old key has run out, and pictures are loaded with it too.
    const account = await services.get(CoreSitesProvider).getSite(siteId);
    await vi.waitFor(() => expect(site.fileKeys.find(account.getInfo()!.filekey)).toBeTruthy());
    await pool.downloadFile(siteId, addFile('page.html', 'written by somebody'));
    vi.unstubAllGlobals();
    await stranger.stop();

    const key = expect.any(String);
    const token = expect.stringMatching(/^Bearer /);
    expect(requests).toEqual([{ key: null }, { key }, { key }, { key: null, token }, { key: null, token }]);
  });

  it('forgets a deleted account, and what a site has stored when it is cleared', async () => {
    const url = addFile('a.txt', 'a');
    await pool.downloadFile(siteId, url);
    await pool.clearFilepool(siteId);
    expect(await state(url)).toBe(NOT_DOWNLOADED);
    await expect(pool.removeFileByUrl(siteId, url)).rejects.toBeDefined();

    site.faults.set('file', { kind: 'late', ms: 50 });
    await Promise.all(
      Array.from({ length: 10 }, (_, index) => pool.addToQueueByUrl(siteId, addFile(`${index}.txt`, 'x'))),
    );
    await services.get(CoreSitesProvider).deleteSite(siteId);
    await vi.waitFor(async () =>
      expect(await services.get(CoreAppProvider).getDB().countRecords('filepool_files_queue')).toBe(0),
    );
    await vi.waitFor(() => expect(file.getDir(`sites/${siteId}`)).rejects.toBeDefined());
  });

  it('asks the site for sizes that nobody knows, and tells the owner of a file area what was stored', async () => {
    const url = addFile('a.h5p', 'package');
    const delegate = services.get(CorePluginFileDelegate);
    expect(await delegate.getFileSize({ fileurl: url }, siteId)).toBe(7);
    expect(await delegate.getFilesSize([{ fileurl: url }, { fileurl: site.fileUrl('gone') }], siteId)).toEqual({
      size: 7,
      total: false,
    });

    const fileDownloaded = vi.fn(async () => undefined);
    const fileDeleted = vi.fn(async () => undefined);
    delegate.registerHandler({
      name: 'h5p',
      handlesFile: ({ fileurl }) => !!fileurl?.endsWith('.h5p'),
      fileDownloaded,
      fileDeleted,
    });
    await vi.waitFor(() => expect(delegate.getEnabledHandler('h5p')).toBeDefined());
    await pool.downloadFile(siteId, url);
    expect(fileDownloaded).toHaveBeenCalledWith(
      url,
      expect.objectContaining({ name: expect.stringMatching(/^a_\w+\.h5p$/) }),
      siteId,
    );

    // Another account may be open by then.
    await services.get(CoreSitesProvider).logout();
    const second = addFile('b.h5p', 'package');
    await pool.downloadFile(siteId, second);
    expect(fileDownloaded).toHaveBeenLastCalledWith(second, expect.anything(), siteId);
    await pool.clearFilepool(siteId);
    expect(fileDeleted.mock.calls).toEqual([
      [url, siteId],
      [second, siteId],
    ]);
  });

  it('leads a stored style sheet to the stored pictures', async () => {
    const picture = addFile('theme/pix/logo.svg', '<svg/>');
    const css = 'a { background: url(pix/logo.svg) } b { background: url("data:,x") }';
    const url = addFile('theme/style.css', css);
    await pool.downloadFile(siteId, url, 'plugins', 'x');
    const treated = await pool.treatCSSCode(siteId, url, css, 'plugins', 'x', '1');

    expect(treated).toContain(await pool.getSrcByUrl(siteId, picture));
    expect(treated).toContain('url("data:,x")');
    expect(await stored(url)).toBe(treated);
  });
});

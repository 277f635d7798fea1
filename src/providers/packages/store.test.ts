/*
 * Downloads a small package from a practice site and checks which version the device then holds.
 * Each test changes the site with `publish` or `addFile`, fetches with `download` and looks at the
 * stored files with `read`. The list of paths travels as the package's `about`, so `read` learns
 * from the stored version itself which files to expect. Site, services and owner are set up anew
 * before each test, so no test builds on another.
 */
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { PracticeSite } from '@site/server';

import { MemoryLocks } from '../../testing/memory-locks';
import { createServices } from '../../testing/services';
import { CoreFileProvider } from '../file';
import { CoreFilepoolProvider } from '../filepool';
import { CoreSitesProvider } from '../sites';
import { type CorePackageContent, CorePackageStore } from './store';

let site: PracticeSite;
let services: Injector;
let owner: { siteId: string; component: string; moduleId: number };

beforeEach(async () => {
  // `hold` and the tidying after a download both ask `navigator.locks`, so the stub must stand
  // before the store is used.
  vi.stubGlobal('navigator', { locks: new MemoryLocks() });
  site = await PracticeSite.start();
  services = createServices();
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, 'mina', 'practice');
  owner = { siteId: await sites.newSite(siteUrl, token, privateToken), component: 'Test', moduleId: 7 };
  // The space, `%` and `#` in one name have to be encoded in an address, yet the stored file must
  // be found under the plain name.
  publish({ 'index.html': 'one', 'in folder/100 % #1.html': 'one', 'old.html': 'one' }, 1000);
});

afterEach(async () => {
  vi.unstubAllGlobals();
  await site.stop();
});

/** Puts these files, and no others, on the site. */
function publish(files: Record<string, string>, timemodified: number): void {
  site.world.files.clear();
  for (const [path, content] of Object.entries(files)) {
    site.world.addFile(`package/${path}`, content, 'text/html', { timemodified });
  }
}

/**
 * Reads the site's files at the moment of the call, so a second call sees what was published
 * meanwhile. "package/in folder/100 % #1.html" gives the `filepath` "in folder", and
 * "package/index.html" gives an empty one.
 */
const getContent = async (): Promise<CorePackageContent> => ({
  about: [...site.world.files.keys()],
  files: [...site.world.files].map(([path, { timemodified, content }]) => ({
    fileurl: site.fileUrl(path),
    filepath: path.split('/').slice(1, -1).join('/'),
    filename: path.split('/').pop(),
    filesize: (content as Buffer).length,
    timemodified,
  })),
});

const download = (): Promise<void> => {
  const store = services.get(CorePackageStore);

  return store.update(owner, () =>
    services
      .get(CoreFilepoolProvider)
      .downloadPackage(owner.siteId, owner.component, owner.moduleId, async () =>
        store.download(owner, await getContent(), getContent),
      ),
  );
};

const read = async (): Promise<Record<string, string>> => {
  const file = services.get(CoreFileProvider);
  const stored = (await services.get(CorePackageStore).find(owner))!;
  const files = (stored.about as string[]).map(async (path) => {
    const name = path.slice('package/'.length);

    return [name, await file.readFile(`${stored.folder}/${name}`)];
  });

  return Object.fromEntries(await Promise.all(files));
};

it('has the old version or the new one, and nothing that the new one lacks', async () => {
  await download();
  const old = await read();
  expect(old).toEqual({ 'index.html': 'one', 'in folder/100 % #1.html': 'one', 'old.html': 'one' });

  publish({ 'index.html': 'two', 'in folder/100 % #1.html': 'two', 'new.html': 'two' }, 2000);
  // The new version differs but its files can't arrive, so the old one has to stay current.
  site.faults.set('file', { kind: 'drop' });
  await expect(download()).rejects.toBeTruthy();
  expect(await read()).toEqual(old);

  site.faults.clear();
  await download();
  expect(await read()).toEqual({ 'index.html': 'two', 'in folder/100 % #1.html': 'two', 'new.html': 'two' });
  // Three files of three bytes make 9. Sizes are summed over all versions of a module, so a
  // leftover old version would raise the number.
  expect(await services.get(CorePackageStore).getSizes(owner.siteId, owner.component)).toEqual(
    new Map([[owner.moduleId, 9]]),
  );

  await services.get(CorePackageStore).remove(owner);
  expect(await services.get(CorePackageStore).getSizes(owner.siteId, owner.component)).toEqual(new Map());
});

it('keeps a version while it is shown, and fetches only what has changed', async () => {
  await download();
  const store = services.get(CorePackageStore);
  const shown = (await store.find(owner))!;
  // Taken before the next download, since `update` ends by removing versions that are neither
  // current nor held.
  const close = store.hold(owner, shown);
  const file = services.get(CoreFileProvider);

  // "one" and "two" are equally long, so only the time shows that this file can't be copied from
  // the old version.
  site.world.addFile('package/index.html', 'two', 'text/html', { timemodified: 2000 });
  site.fileRequests.length = 0;
  await download();
  expect(site.fileRequests.map(({ path }) => path)).toEqual(['package/index.html']);
  expect(await read()).toMatchObject({ 'index.html': 'two', 'old.html': 'one' });
  expect(await file.readFile(`${shown.folder}/index.html`)).toBe('one');

  close();
  // Letting go starts the tidying without anyone waiting for it, hence the polling.
  await expect.poll(() => file.readFile(`${shown.folder}/index.html`).catch(() => 'gone')).toBe('gone');
});

it('notices that the package changes while it is downloaded', async () => {
  const release = site.hold('file');
  const ended = download();
  await expect.poll(() => site.fileRequests.length + site.faults.size).toBeGreaterThan(0);
  // The sizes stay the same, so the new time makes the version differ. `download` compares
  // versions after fetching and starts over if they differ.
  publish({ 'index.html': 'two', 'in folder/100 % #1.html': 'two', 'old.html': 'two' }, 2000);
  release();
  await ended;

  expect(new Set(Object.values(await read()))).toEqual(new Set(['two']));
});

it('opens what is on the device while the site is silent, and chooses again when it only answers late', async () => {
  await download();
  publish({ 'index.html': 'two' }, 2000);
  const store = services.get(CorePackageStore);
  const content = await getContent();
  let answer!: (isThere: boolean) => void;
  const account = services.get(CoreSitesProvider).getCurrentSite()!;
  // Both calls of `choose` wait for this one promise, so a single answer settles them.
  vi.spyOn(account, 'canBeReached').mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const answersLate = vi.fn();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const opening = store.choose(owner, content, answersLate);
  const inView = store.choose(owner, content);
  // Only the call with `answersLate` sets a timer; the other waits for the site alone. Advancing
  // the clock before the timer exists would leave `opening` waiting.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.advanceTimersByTime(3000);
  vi.useRealTimers();

  expect((await opening).stored).toBeDefined();
  expect(answersLate).not.toHaveBeenCalled();
  // The 3000 ms are over, so this yes comes too late for `opening` and triggers its callback,
  // while `inView` still gets the site's version.
  answer(true);
  expect((await inView).onSite).toBeDefined();
  expect(answersLate).toHaveBeenCalledTimes(1);
});

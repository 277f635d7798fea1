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

let site: PracticeSite;
let services: Injector;
let siteId: string;

/** The browser runs this in another thread. */
class FakeWorker {
  onmessage?: (event: { data: boolean }) => void;
  postMessage({ texts, pattern }: { texts: string[]; pattern: string }): void {
    queueMicrotask(() => this.onmessage?.({ data: matchesAny(texts, pattern) }));
  }
  terminate(): void {}
}

const use = (providers: Parameters<typeof createServices>[0] = []): void => {
  services = createServices([
    { provide: CorePackagesProvider, useValue: { origins: ['https://*.packages.example.org'] } },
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
  vi.stubGlobal('navigator', { locks: new MemoryLocks() });
  use([
    { provide: CoreSecrets, useValue: services.get(CoreSecrets) },
    { provide: WebDatabases, useValue: services.get(WebDatabases) },
    { provide: WebFiles, useValue: services.get(WebFiles) },
  ]);
  state.next('starting');
  await services.get(CoreFileProvider).clearTmpFolder();
  await services
    .get(CoreSitesProvider)
    .restoreSession()
    .catch(() => undefined);
};
const embedded = (path: string): string =>
  `${site.url}/h5p/embed?url=${encodeURIComponent(`${site.url}/pluginfile/${path}`)}&export=1`;
const download = async (path: string, id = siteId): Promise<void> => {
  const { fileurl, timemodified } = await services.get(CoreH5PProvider).getTrustedH5PFile(embedded(path), true, id);
  await services.get(CoreFilepoolProvider).downloadFile(id, fileurl!, 'mod_page', 7, { timemodified });
};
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
  const scripts = Array.from(page.matchAll(/src="(libraries\/[^"/]+)\/([^"?]+)/g), ([, library, name]) =>
    file.readFile(`${folders![library]}/${name}`),
  );
  const text = [page, ...(await Promise.all(scripts))].join('\n');
  played.release();

  return text;
};
const foldersIn = async (folder: string, id = siteId): Promise<string[]> =>
  (await services.get(CoreFileProvider).getDirectoryContents(`sites/${id}/h5p${folder}`).catch(() => []))
    .map(({ name }) => name.replace(/-[0-9a-f]{8,12}$/, ''))
    .sort();

beforeEach(async () => {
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
  expect(scripts).toEqual(['Text', 'Question', 'Column', 'Stars']);
  expect(page).not.toContain(site.url.slice(7) + '/stored');

  await download('ship/sea.h5p');
  expect(await play('ship/sea.h5p')).not.toContain('Stars');
});

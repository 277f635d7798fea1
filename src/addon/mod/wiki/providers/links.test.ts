/*
 * Checks where a followed wiki link takes the user: to a stored page while the site is silent, to
 * a page written meanwhile, to the editor, or nowhere after a refusal or an abandoned dialog.
 * Before each test a new practice site starts, mina logs in, and the answers that links may fall
 * back on are read once. The helper `follow` builds the address and hands in a mocked navigation
 * controller, so `pushByName` records each outcome. Tests then hold the site or set faults on it.
 */
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { CoreCanceledError } from '@classes/errors';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { passTime } from '../../../../testing/pass-time';
import { createServices } from '../../../../testing/services';
import type { AddonModWikiPlace } from '../server';
import { AddonModWikiLinksProvider } from './links';
import { AddonModWikiProvider } from './wiki';

const pushByName = vi.fn(async () => true);
let site: PracticeSite;
let services: Injector;
let subwiki: AddonModWikiPlace;
/**
 * The site's own list rather than a copy. The tests rely on its first two entries: one whose
 * contents are stored, one known from the list alone.
 */
let pages: { id: number; title: string }[];

/** Follows a link to a page that its text says nobody has written, or to one by its id. */
async function follow(page: string | number): Promise<void> {
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const [path, params] =
    typeof page === 'number' ? ['/wiki/page', { id: page }] : ['/wiki/create', { ...subwiki, title: page }];
  // An address carries only text, so ids go in as strings and `findPage` has to turn them back
  // into numbers.
  const texts = Object.fromEntries(Object.entries(params).map(([name, value]) => [name, String(value)]));
  await services
    .get(AddonModWikiLinksProvider)
    .open(path, texts, siteId, { pushByName } as unknown as CoreNavController);
}

beforeEach(async () => {
  pushByName.mockClear();
  site = await PracticeSite.start({ content: ['addon/mod/wiki'] });
  services = createServices();
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);
  // The user has read the first page.
  const { instance, data } = site.world.getModules('wiki').find(({ name }) => name === 'Handbook')!;
  subwiki = { wikiid: instance, groupid: 0, userid: 0 };
  pages = data.subwikis[0].pages;
  const wikis = services.get(AddonModWikiProvider);
  // This and the next two reads store what `open` later looks up with `lastKnown`. Without them
  // the first test would have nothing to go on while the site is held.
  await services.get(CoreCourseProvider).getModuleBasicInfoByInstance(instance, 'wiki');
  await wikis.getPages(subwiki);
  await wikis.getPageContents(pages[0].id);
});

afterEach(() => site.stop());

test('while the site is silent, what is stored leads on, and a new page can be written', async () => {
  const goOn = passTime(60000);
  const release = site.hold('*');
  // Drops the requests of the setup, so that the empty list expected below speaks for the two
  // links alone.
  site.calls.length = 0;
  const [{ id }, { id: other, title }] = pages;
  await follow(id);
  expect(pushByName).toHaveBeenLastCalledWith('AddonModWikiIndexPage', expect.objectContaining({ pageId: id }));
  // The address is that of a page to be created, but the stored list has this title, so
  // `findWritten` leads to the page without asking the site.
  await follow(title);
  expect(pushByName).toHaveBeenLastCalledWith('AddonModWikiIndexPage', expect.objectContaining({ pageId: other }));
  expect(site.calls).toEqual([]);
  pushByName.mockClear();
  // The second call finds the first one's dialog still open and returns at once. The first misses
  // "Paper" in the stored list, asks the held site, and opens the editor once `PATIENCE` has run
  // out.
  await Promise.all([follow('Paper'), follow('Paper')]);
  expect(pushByName).toHaveBeenCalledOnce();
  expect(pushByName).toHaveBeenLastCalledWith('AddonModWikiEditPage', expect.objectContaining({ pageTitle: 'Paper' }));
  release();
  goOn();
});

test('no editor opens for a page that somebody has just written, or that the site keeps from the user', async () => {
  // Written after the setup stored the list, so only the second lookup, which bypasses the cache,
  // can find it.
  const { page } = await site.callAs('omar', 'mod_wiki_new_page', { ...subwiki, title: 'Paper', content: 'Grey.' });
  // However long a busy machine takes for the answer.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await follow('Paper').finally(() => vi.useRealTimers());
  expect(pushByName).toHaveBeenLastCalledWith('AddonModWikiIndexPage', expect.objectContaining({ pageId: page.id }));

  pushByName.mockClear();
  // A refusal has to reach the user. If `findWritten` took it for silence, the editor would open
  // for "Ink".
  site.faults.set('mod_wiki_get_pages', { kind: 'error', errorcode: 'nopermissions', message: 'No.', final: true });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await follow('Ink').finally(() => vi.useRealTimers());
  const { showErrorModalDefault, showModalLoading } = services.get(CoreDomUtilsProvider);
  expect(showErrorModalDefault).toHaveBeenCalledWith(
    expect.objectContaining({ message: 'No.' }),
    expect.any(String),
    true,
  );
  expect(pushByName).not.toHaveBeenCalled();

  site.faults.clear();
  vi.mocked(showModalLoading).mockReturnValue({
    dismiss: vi.fn(),
    isAbandoned: true,
    throwIfAbandoned: () => {
      throw new CoreCanceledError();
    },
  });
  // The first link finds its page but stops at `throwIfAbandoned`. The second asks for an id that
  // no page has, and its error stays unseen too.
  await follow(pages[0].id);
  await follow(-1);
  expect(pushByName).not.toHaveBeenCalled();
  // The one call is that for "Ink".
  expect(showErrorModalDefault).toHaveBeenCalledOnce();
});

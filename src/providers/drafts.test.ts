import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { PracticeSite } from '@site/server';

import { passTime } from '../testing/pass-time';
import { createServices } from '../testing/services';
import { CoreDraftsProvider } from './drafts';
import { CoreFileProvider } from './file';
import { CoreSitesProvider } from './sites';

const LONG = 40 * 24 * 60 * 60 * 1000;

let site: PracticeSite;
let services: Injector;
let siteId: string;

beforeEach(async () => {
  site = await PracticeSite.start();
  services = createServices();
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token, privateToken } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token, privateToken);
  siteId = sites.getCurrentSiteId();
});

afterEach(async () => {
  vi.restoreAllMocks();
  await site.stop();
});

it('what stood in a form is kept for the next time, and not for ever', async () => {
  const drafts = services.get(CoreDraftsProvider);
  await drafts.set(siteId, 'essay', { text: 'old' });
  await drafts.set(siteId, 'essay', { text: 'new' });
  await drafts.set(siteId, 'sent', { text: 'x' });
  await drafts.set(siteId, 'sent');

  expect(await drafts.get(siteId, 'essay')).toEqual({ text: 'new' });
  expect(await drafts.get(siteId, 'sent')).toBeUndefined();
  await drafts.forgetOld(siteId);
  passTime(LONG);
  await drafts.set(siteId, 'answer', 'x');
  await drafts.forgetOld(siteId);
  expect([await drafts.get(siteId, 'essay'), await drafts.get(siteId, 'answer')]).toEqual([undefined, 'x']);
});

it('chosen files outlive the start that empties the temporary folder, and the downloads, until they are forgotten', async () => {
  const drafts = services.get(CoreDraftsProvider);
  const files = services.get(CoreFileProvider);
  const [kept, forgotten] = await Promise.all(
    ['kept', 'forgotten'].map((text) => files.writeFile(`${drafts.getFolderForChosen()}/notes.txt`, text)),
  );
  await drafts.saveChosenFiles();
  await files.clearTmpFolder();
  await files.writeFile(`sites/${siteId}/filepool/slides.pdf`, 'downloaded');
  await services.get(CoreSitesProvider).getCurrentSite()!.deleteFolder();

  const restored = await drafts.restoreChosenFiles(siteId, [kept.fullPath, 'tmp/chosen/gone.txt']);
  expect(restored.map(({ fullPath }) => fullPath)).toEqual([kept.fullPath]);
  expect(await files.readFile(kept.fullPath)).toBe('kept');

  await drafts.saveChosenFiles();
  await drafts.set(siteId, 'form', [kept.fullPath]);
  await drafts.forgetOld(siteId);
  expect(await drafts.restoreChosenFiles(siteId, [kept.fullPath, forgotten.fullPath])).toHaveLength(1);
});

it('files that were chosen in an account go with it', async () => {
  const drafts = services.get(CoreDraftsProvider);
  const files = services.get(CoreFileProvider);
  const store = () => files.writeFile(`${drafts.getFolderForChosen(siteId)}/notes.txt`, 'private');
  await store();
  await drafts.saveChosenFiles();
  await store();
  await services.get(CoreSitesProvider).deleteSite(siteId);
  await drafts.saveChosenFiles();
  await vi.waitFor(() => expect(files.getDir(`drafts/${siteId}`)).rejects.toBeTruthy());
});

// @vitest-environment jsdom
import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../../testing/services';
import { AddonModBookModule } from '../book.module';
import { AddonModBookProvider } from './book';
import { AddonModBookPrefetchHandler } from './prefetch-handler';

test('a downloaded book stays readable when a chapter has been added since', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/book'] });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModBookModule]);
  const sites = services.get(CoreSitesProvider);
  const siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  const module = site.world.getModules('book').find(({ name }) => name === 'Birds of five hundred islands')!;
  const books = services.get(AddonModBookProvider);
  await services.get(AddonModBookPrefetchHandler).prefetch(module as any, module.course, true, undefined, siteId);

  module.data.chapters.unshift({ ...module.data.chapters[0], id: site.world.nextId() });
  await books.invalidateBook(module.id, siteId);
  const book = await books.getBook(module.id, siteId);
  site.faults.set('*', { kind: 'drop' });
  expect(await books.getChapterContent(book, book.chapters[300].id, siteId)).toContain('there live gulls');
  await site.stop();
});

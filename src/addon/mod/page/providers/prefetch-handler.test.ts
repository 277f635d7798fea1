/*
 * Checks the download size of a page with a film in it, against a practice site that runs for the
 * whole file. The test logs in, finds the module and asks the prefetch handler, without
 * downloading the page first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreH5PModule } from '@core/h5p/h5p.module';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices } from '../../../../testing/services';
import { AddonModPagePrefetchHandler } from './prefetch-handler';

let site: PracticeSite;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['core/h5p'] });
});
afterAll(() => site.stop());

test('a film in the text counts before anybody downloads the page', async () => {
  const services = createServices();
  services.get(CoreFeaturesProvider).add([CoreH5PModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  // The practice site's own list gives only the ids; the module handed to the handler is the one
  // that the application gets from its sections.
  const { id, course } = site.world.getModules('page').find(({ name }) => name === 'The harbour on film')!;
  const sections = await services.get(CoreCourseProvider).getSections(course, false, false, siteId);
  const module = sections.flatMap(({ modules }) => modules).find((candidate) => candidate.id === id)!;

  const { size, total } = await services.get(AddonModPagePrefetchHandler).getDownloadSize(module, course, siteId);
  expect(total).toBe(true);
  // More than 200 million bytes can't come from the text alone, so the film must have been
  // counted.
  expect(size).toBeGreaterThan(200_000_000);
});

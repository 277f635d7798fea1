/*
 * Tests how the provider turns the items of a package into addresses, against a practice site that
 * is started for these tests. The same package is read from the site and, after a download, from
 * the device, and both readings must give equal addresses. Then a file changes on the site, and
 * the test checks which version is chosen while the site answers and after its connections are
 * dropped.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { CoreFeaturesProvider } from '@providers/features';
import { CorePackagesProvider } from '@providers/packages/packages';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { MemoryLocks } from '../../../../testing/memory-locks';
import { createServices } from '../../../../testing/services';
import { AddonModImscpModule } from '../imscp.module';
import { AddonModImscpProvider } from './imscp';

let site: PracticeSite;

beforeAll(async () => {
  // Set before any services are created, which happens inside the test, and taken back in
  // `afterAll`.
  vi.stubGlobal('navigator', { locks: new MemoryLocks(), onLine: true });
  vi.stubGlobal('location', new URL('https://learn.example.org/'));
  site = await PracticeSite.start({ content: ['addon/mod/imscp'] });
});
afterAll(async () => {
  vi.unstubAllGlobals();
  await site.stop();
});

test('on the site and on the device, items lead to the web, to their pages, or nowhere if these are missing', async () => {
  const services = createServices([
    { provide: CorePackagesProvider, useValue: { runsStored: true, prepareOffline: () => undefined } },
  ]);
  services.get(CoreFeaturesProvider).add([CoreCourseModule, AddonModImscpModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const { id, course, data } = site.world.getModules('imscp').find(({ name }) => name === 'Knots')!;
  // One of each kind: an address on the web, a path with dots, escapes and a fragment, a page that
  // the package lacks, and a heading.
  const hrefs = [
    'https://knots.example/a?b#c',
    './first/../second/Bowline%20%231.html#end',
    'second/Forgotten.html',
    '',
  ];
  // Written into the site's own data, so that the first reading and the download both meet these
  // items.
  data.items = hrefs.map((href) => ({ title: 'Item', level: 0, href }));
  const getPackage = () => services.get(AddonModImscpProvider).getPackage(id, course, siteId);
  // Serves for both readings. The pattern leaves room between path and fragment for whatever an
  // address carries there.
  const expected = [hrefs[0], expect.stringMatching(/second\/Bowline%20%231\.html.*#end$/), '', ''];

  const onSite = await getPackage();
  expect(onSite.stored).toBeUndefined();
  expect(onSite.addresses).toEqual(expected);

  const sections = await services.get(CoreCourseProvider).getSections(course, false, false, siteId);
  const module = sections.flatMap(({ modules }) => modules).find((candidate) => candidate.id === id)!;
  await services.get(CoreCourseModulePrefetchDelegate).prefetchModule(module, course, false, siteId);
  const onDevice = await getPackage();
  expect(onDevice.stored).toBeDefined();
  expect(onDevice.addresses).toEqual(expected);

  const [path, file] = [...site.world.files].find(([name]) => name.endsWith('Safety.html'))!;
  // The file now has a later time than the downloaded copy, so the two versions no longer match.
  site.world.files.set(path, { ...file, timemodified: file.timemodified + 60 });
  const isStored = async (): Promise<boolean> => {
    // Without this, an answer from the cache could hide the change on the site.
    await services.get(AddonModImscpProvider).invalidateImscp(id, siteId);

    return !!(await getPackage()).stored;
  };
  expect(await isStored()).toBe(false);
  // The copy on the device is still outdated, but with the site out of reach it is chosen again.
  site.faults.set('*', { kind: 'drop' });
  expect(await isStored()).toBe(true);
});

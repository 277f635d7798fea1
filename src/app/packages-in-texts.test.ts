import type { Injector } from '@angular/core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseSectionRecord } from '@core/course/server';
import { addPackage } from '@core/h5p/practice';
import { TEXT } from '@core/h5p/practice/libraries';
import { CoreH5PProvider } from '@core/h5p/providers/h5p';
import { CoreH5PStore } from '@core/h5p/providers/store';
import { CoreFeaturesProvider } from '@providers/features';
import { CorePackagesProvider } from '@providers/packages/packages';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';
import type { PracticeModule } from '@site/world';

import { MemoryLocks } from '../testing/memory-locks';
import { createServices, useKeysAsTexts } from '../testing/services';
import { FEATURES } from './features';

const SIZE = 3_000_000;
/** Where a package stands in an activity. The others have texts only in their descriptions. */
const TEXTS: Record<string, (data: any, markup: string) => void> = {
  book: ({ chapters }, markup) => (chapters[0].content += markup),
  choice: ({ options }, markup) => (options[0].text += markup),
  data: (data, markup) => (data.singletemplate += markup),
  feedback: (data, markup) => (data.page_after_submit += markup),
  forum: ({ discussions }, markup) => (discussions[0].posts[0].message += markup),
  glossary: ({ entries }, markup) => (entries[0].definition += markup),
  lesson: ({ versions }, markup) => (versions[0][0].contents += markup),
  page: (data, markup) => (data.content += markup),
  quiz: ({ pages }, markup) => (pages[0][0].text += markup),
  wiki: ({ subwikis }, markup) => (subwikis[0].pages[0].source += markup),
  workshop: (data, markup) => (data.instructauthors += markup),
};
const TYPES = ['assign', 'chat', 'folder', 'imscp', 'resource', 'scorm', 'survey', ...Object.keys(TEXTS)];

let site: PracticeSite;
let services: Injector;
let siteId: string;

beforeAll(async () => {
  vi.stubGlobal('navigator', { locks: new MemoryLocks(), onLine: true });
  vi.stubGlobal('location', new URL('https://learn.example.org/'));
  site = await PracticeSite.start({ content: ['core/h5p', ...TYPES.map((type) => `addon/mod/${type}`)] });
  services = createServices([
    {
      provide: CorePackagesProvider,
      useValue: {
        origins: ['https://*.packages.example.org'],
        runsStored: true,
        prepareOffline: () => undefined,
        preparedOffline: async () => undefined,
      },
    },
  ]);
  useKeysAsTexts(services);
  services
    .get(CoreFeaturesProvider)
    .add(
      FEATURES.filter(
        ({ handlers = {} }) => 'CoreCourseModulePrefetchDelegate' in handlers || 'CorePluginFileDelegate' in handlers,
      ),
    );
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  siteId = await sites.newSite(siteUrl, token);
});

afterAll(async () => {
  vi.unstubAllGlobals();
  await site.stop();
});

/** @returns The address at which a text embeds the package, and the markup for that. */
function createPackage({ id }: PracticeModule): { src: string; markup: string } {
  const path = `texts/${id}.h5p`;
  const files = { 'film.webm': () => Buffer.alloc(SIZE) };
  for (const name of addPackage(site.world, path, { title: '', libraries: [TEXT], params: { text: path }, files })) {
    site.world.files.get(name)!.cmid = id;
  }
  const src = `${site.url}/h5p/embed?url=${encodeURIComponent(`${site.url}/pluginfile/${path}`)}&export=1`;

  return { src, markup: `<iframe src="${src.replace('&', '&amp;')}"></iframe>` };
}

async function handInQuiz(quizid: number): Promise<void> {
  const { attempt } = await site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} });
  const answer = { attemptid: attempt.id, data: {}, preflightdata: {}, finishattempt: true, timeup: false };
  await site.callAs('mina', 'mod_quiz_process_attempt', answer);
}

async function expectToPlayOffline(src: string): Promise<void> {
  site.faults.set('*', { kind: 'drop' });
  const { fileurl } = (await services.get(CoreH5PProvider).getKnownFile(src, siteId))!;
  const played = await services.get(CoreH5PStore).open(fileurl!, src, siteId);
  expect(played.src).toContain('index.html');
  played.release();
  site.faults.clear();
}

const readSections = (course: number): Promise<CoreCourseSectionRecord[]> =>
  services.get(CoreCourseProvider).getSections(course, false, false, siteId, { getFromCache: false });

test.each(TYPES)('the package in a text of a %s counts before the download, and comes with it', async (type) => {
  const { id, course } = site.world.getModules(type).find(({ name }) => name !== 'Site news')!;
  const { module } = site.world.getModule(id)!;
  const { src, markup } = createPackage(module);
  if (TEXTS[type]) {
    TEXTS[type](module.data, markup);
  } else {
    module.description = `${module.description ?? ''}${markup}`;
  }
  if (type === 'quiz') {
    await handInQuiz(module.instance);
  }
  const modules = (await readSections(course)).flatMap((section) => section.modules);
  const downloads = services.get(CoreCourseModulePrefetchDelegate);
  const shown = modules.filter((one) => one.id === id);

  const { size } = await downloads.getDownloadSize(shown, course, false, siteId);
  expect(size).toBeGreaterThan(SIZE);
  expect(size).toBeLessThan(2 * SIZE);
  await downloads.prefetchModule(shown[0], course, false, siteId);
  await expectToPlayOffline(src);
});

test('packages on the page of a course come with the whole course', async () => {
  const { course } = site.world.getModules('page').at(-1)!;
  const label = site.world.addModule(course, 1, { modname: 'label', name: 'A film' });
  const { src, markup } = createPackage(label);
  label.description = markup;
  const ask = vi.spyOn(services.get(CoreDomUtilsProvider), 'confirmDownloadSize').mockResolvedValue();
  const [section] = (await readSections(course)).filter(({ modules }) => modules.some((one) => one.id === label.id));

  const modules = section.modules.filter((module) => module.id === label.id);
  await services.get(CoreCourseHelperProvider).confirmAndPrefetchSection(section, modules, course, false, siteId);
  expect(ask.mock.lastCall![0].size).toBeGreaterThan(SIZE);
  await expectToPlayOffline(src);
});

// @vitest-environment jsdom
import type { Injector, Provider } from '@angular/core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';

import { AddonModDataProvider } from '@addon/mod/data/providers/data';
import { AddonModGlossaryProvider } from '@addon/mod/glossary/providers/glossary';
import { AddonModQuizProvider } from '@addon/mod/quiz/providers/quiz';
import { AddonModResourceModule } from '@addon/mod/resource/resource.module';
import type { CoreSite } from '@classes/site';
import type { SQLiteDBConnection } from '@classes/sqlitedb';
import { CoreCommentsProvider, areaOf } from '@core/comments/providers/comments';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreSettingsStorageProvider } from '@core/settings/providers/storage';
import { WebDatabases } from '@platform/database/web-databases';
import { WebFiles } from '@platform/files/web-files';
import { Device } from '@platform/plugins';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';
import type { PracticeCourse } from '@site/world';

import { MemoryDatabases } from '../testing/memory-databases';
import { MemoryFiles } from '../testing/memory-files';
import { MemoryLocks } from '../testing/memory-locks';
import { createServices, useKeysAsTexts } from '../testing/services';
import { FEATURES } from './features';

type Look = (services: Injector, module: CoreCourseModuleRecord) => Promise<unknown>;

/** For every type: the activity that goes, one of the same course that stays, and what the user has looked at besides. */
const ACTIVITIES: Record<string, [goes: string, stays?: string, look?: Look]> = {
  assign: ['Essay outline', 'Reading diary'],
  book: ['Log of the Marie', 'A book nobody has begun'],
  chat: ['Each group by itself', 'Questions before the exam'],
  choice: ['What shall we bring?', 'Who speaks first?'],
  data: [
    'Names of all kinds',
    'Two of your own first',
    async (services, { id: cmid, instance }) => {
      const known = await services.get(CoreSitesProvider).getCurrentSite()!.getStoredAnswers('mod_data_get_entries');
      const { id } = known.flatMap(({ entries }) => entries).find(({ databaseid }) => databaseid === instance)!;
      await services.get(AddonModDataProvider).getEntry(id, 0);
      await services.get(CoreCommentsProvider).getComments(areaOf('module', cmid, 'mod_data', id, 'database_entry'));
    },
  ],
  feedback: ['Looking back at the lab week', 'Say it without your name'],
  folder: ['Maps and notes', 'Nothing yet'],
  forum: ['Plans of the groups', 'Ideas for the report'],
  glossary: [
    'Words about cells',
    'Nothing yet',
    async (services, { id }) => {
      const glossaries = services.get(AddonModGlossaryProvider);
      const [entry] = (await glossaries.getEntries((await glossaries.getGlossary(id)).glossary, 'letter', '', 0, 50))
        .entries;
      await glossaries.getEntry(entry.id);
    },
  ],
  imscp: ['Knots'],
  lesson: ['Reading a tide table', 'Two minutes on lights'],
  page: ['Knots', 'Thirty questions'],
  quiz: [
    'For the train',
    'Five minutes',
    async (services, { instance }) => {
      const quizzes = services.get(AddonModQuizProvider);
      const [{ id }] = await quizzes.getUserAttempts(instance!);
      await quizzes.getAttemptSummary(id);
    },
  ],
  resource: ['Guide to the island', 'Lighthouse'],
  scorm: ['Microscope course', 'Staining cells'],
  survey: ['How is this course for you?'],
  wiki: ['Handbook', 'My own notes'],
  workshop: ['Endings', 'A letter to nobody'],
};

let server: PracticeSite;
/** How much can still be written or deleted before the application is killed. */
let changesLeft = Infinity;

async function change<T>(work: () => Promise<T>): Promise<T> {
  return --changesLeft < 0 ? new Promise<never>(() => undefined) : work();
}

class MortalDatabases extends MemoryDatabases {
  override async create(config: { name: string }): Promise<SQLiteDBConnection> {
    const connection = await super.create(config);

    return {
      ...connection,
      executeSql: (sql, params) =>
        /^(SELECT|PRAGMA)/.test(sql)
          ? connection.executeSql(sql, params)
          : change(() => connection.executeSql(sql, params)),
      sqlBatch: (statements) => change(() => connection.sqlBatch(statements)),
    };
  }
}

class MortalFiles extends MemoryFiles {
  override remove(path: string, recursive?: boolean): Promise<void> {
    return change(() => super.remove(path, recursive));
  }
}

function start(features: CoreFeature[], providers: Provider[] = []): Injector {
  Object.defineProperty(navigator, 'locks', { value: new MemoryLocks(), configurable: true });
  const services = createServices(providers);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add(features);

  return services;
}

async function signIn(services: Injector, username: string): Promise<CoreSite> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token, privateToken } = await sites.getUserToken(server.url, username, 'practice');

  return sites.getSite(await sites.newSite(siteUrl, token, privateToken));
}

function findCourse(modname: string, name: string): PracticeCourse {
  return server.world.courses.find(({ sections }) =>
    sections.some(({ modules }) => modules.some((module) => module.modname === modname && module.name === name)),
  )!;
}

beforeAll(async () => {
  server = await PracticeSite.start({ content: 'all' });
});
afterAll(() => server.stop());

describe('what the site has said of an activity goes with its files, and nothing else', () => {
  let services: Injector;
  let site: CoreSite;
  beforeAll(async () => {
    services = start(FEATURES, [{ provide: Device, useValue: {} }]);
    site = await signIn(services, 'ada');
  });

  it.each(Object.entries(ACTIVITIES))('%s', async (modname, [goes, stays, look]) => {
    const delegate = services.get(CoreCourseModulePrefetchDelegate);
    const { id: courseId } = findCourse(modname, goes);
    const modules = (await services.get(CoreCourseProvider).getSections(courseId)).flatMap((part) => part.modules);
    const [gone, other] = [goes, stays].map((name) =>
      modules.find((module) => module.modname === modname && module.name === name),
    );
    // Which packages the site answers for holds wherever they are shown.
    const getAnswers = async (): Promise<string[]> =>
      (await site.getDb().getRecords<{ id: string }>('wscache', null, 'id', 'id'))
        .map(({ id }) => id)
        .filter((id) => !id.startsWith('core_h5p_'));

    if (other) {
      await delegate.prefetchModule(other, courseId);
    }
    const before = await getAnswers();
    await delegate.prefetchModule(gone!, courseId);
    await look?.(services, gone!);
    expect((await getAnswers()).length).toBeGreaterThan(before.length);

    await delegate.removeModuleFiles(gone!, courseId);
    expect(await getAnswers()).toEqual(before);
    expect(await delegate.getDownloadedSizes([gone!], courseId)).toEqual(new Map());
    expect(await delegate.getModuleStatus(gone!, courseId)).toBe('notdownloaded');
    if (other) {
      expect(await delegate.getModuleStatus(other, courseId)).toBe('downloaded');
    }
  });
});

it.each<[string, (services: Injector, siteId: string, modules: CoreCourseModuleRecord[]) => Promise<void>]>([
  [
    'a course',
    (services, siteId, modules) =>
      services.get(CoreCourseModulePrefetchDelegate).removeModulesFiles(modules, modules[0].course!, siteId),
  ],
  ['an account', (services, siteId) => services.get(CoreSettingsStorageProvider).deleteSiteStorage(siteId)],
])('a deletion of %s that the end of the application cuts short can be told, and done again', async (_, remove) => {
  const { id: courseId } = findCourse('resource', 'Lighthouse');
  const features = [CoreCourseModule, AddonModResourceModule];
  let isWhole = false;
  for (let changes = 0; !isWhole; changes++) {
    const device = [
      { provide: WebDatabases, useValue: new MortalDatabases() },
      { provide: WebFiles, useValue: new MortalFiles() },
    ];
    let services = start(features, device);
    const siteId = (await signIn(services, 'mina')).getId();
    await services.get(CoreCourseHelperProvider).confirmAndPrefetchCourse({ id: courseId });
    const modules = (await services.get(CoreCourseProvider).getSections(courseId)).flatMap((part) => part.modules);
    const all = await (await services.get(CoreSitesProvider).getSite(siteId)).getSpaceUsage();

    changesLeft = changes;
    const isKilled = vi.waitUntil(() => changesLeft < 0, { interval: 1, timeout: 60000 }).catch(() => undefined);
    await Promise.race([remove(services, siteId, modules), isKilled]);
    isWhole = changesLeft >= 0;
    changesLeft = Infinity;

    services = start(features, device);
    await services.get(CoreSitesProvider).loadSite(siteId);
    const site = await services.get(CoreSitesProvider).getSite(siteId);
    for (const module of modules) {
      if ((await services.get(CoreCourseModulePrefetchDelegate).getModuleStatus(module, courseId)) === 'downloaded') {
        expect(await site.getStoredAnswer('mod_resource_get_resource', { cmid: module.id })).toBeDefined();
      }
    }
    await remove(services, siteId, modules);
    // Only what was being deleted in that very moment may be left behind.
    expect(await site.getSpaceUsage()).toBeLessThan(all / 2);
  }
});

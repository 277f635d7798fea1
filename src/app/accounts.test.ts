// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';

import { AddonCalendarModule } from '@addon/calendar/calendar.module';
import { AddonCalendarProvider } from '@addon/calendar/providers/calendar';
import { AddonCalendarHelperProvider } from '@addon/calendar/providers/helper';
import { saveEvent } from '@addon/calendar/testing/save-event';
import { AddonCourseCompletionProvider } from '@addon/coursecompletion/providers/coursecompletion';
import { AddonFilesModule } from '@addon/files/files.module';
import { AddonFilesOfflineProvider } from '@addon/files/providers/offline';
import { AddonModAssignModule } from '@addon/mod/assign/assign.module';
import { AddonModAssignProvider } from '@addon/mod/assign/providers/assign';
import { AddonModAssignOfflineProvider } from '@addon/mod/assign/providers/offline';
import { addScorm } from '@addon/mod/scorm/practice/packages';
import { AddonModScormHelperProvider } from '@addon/mod/scorm/providers/helper';
import { AddonModScormProvider } from '@addon/mod/scorm/providers/scorm';
import { AddonModPageModule } from '@addon/mod/page/page.module';
import { AddonModResourceModule } from '@addon/mod/resource/resource.module';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import { CoreCourseSyncProvider } from '@core/course/providers/sync';
import type { CoreCourseSectionRecord } from '@core/course/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreCoursesHelperProvider, newPrefetchData } from '@core/courses/providers/helper';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreGradesHelperProvider } from '@core/grades/providers/helper';
import { CoreSettingsStorageProvider } from '@core/settings/providers/storage';
import { CoreSiteHomeProvider } from '@core/sitehome/providers/sitehome';
import { CoreUserProvider } from '@core/user/providers/user';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreFileFetcher } from '@providers/filepool/fetcher';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSite } from '@classes/site';
import { PracticeSite } from '@site/server';

import type { MemoryDatabases } from '../testing/memory-databases';
import { MemoryLocks } from '../testing/memory-locks';
import { createServices, useKeysAsTexts } from '../testing/services';

const COURSE = 2;
/** What opening an account asks its site for. */
const OPENING = ['core_auth_create_token', 'core_site_get_info', 'tool_mobile_get_config'];
/** The account is left before the request of this number is sent. The first is never reached: the work has to work. */
const MOMENTS = [Infinity, 1, 2, 3, 5, 9];

let own: PracticeSite;
let other: PracticeSite;

interface Place {
  services: Injector;
  /** The account that the user began with. Only the first call of a screen may leave it out. */
  siteId: string;
  sections: CoreCourseSectionRecord[];
}

/** Whatever may take long. A new service that does belongs here. */
const LONG: Record<string, (place: Place) => Promise<unknown>> = {
  'a module is downloaded': ({ services, sections }) =>
    services.get(CoreCourseHelperProvider).confirmAndPrefetchModule(firstPage(sections), COURSE),
  'a section is downloaded': ({ services, sections }) =>
    services.get(CoreCourseHelperProvider).confirmAndPrefetchSection(sections[1], sections[1].modules, COURSE),
  'a course is downloaded': ({ services }) =>
    services.get(CoreCourseHelperProvider).confirmAndPrefetchCourse({ id: COURSE }),
  'all courses are downloaded': async ({ services, siteId }) => {
    const courses = await services.get(CoreCoursesProvider).getUserCourses();
    // Two thousand pages of one course would say nothing more.
    const small = courses.filter(({ fullname }) => !fullname?.startsWith('Mathematics'));
    await services.get(CoreCoursesHelperProvider).prefetchCourses(small, newPrefetchData(), siteId);
  },
  'a download goes on': async ({ services }) => {
    const db = await services.get(CoreSitesProvider).getSiteDb();
    await db.insertRecord('course_status', { id: COURSE, status: 'downloading' });
    await services.get(CoreCourseHelperProvider).resumeCourseDownloads();
  },
  'updates are looked for': async ({ services, sections, siteId }) => {
    const delegate = services.get(CoreCourseModulePrefetchDelegate);
    await delegate.prefetchModule(firstPage(sections), COURSE);
    own.world.getModule(firstPage(sections).id)!.module.timemodified = Math.floor(Date.now() / 1000) + 60;
    await delegate.checkUpdates(
      sections.flatMap(({ modules }) => modules),
      COURSE,
      true,
      siteId,
    );
  },
  'a file is opened': ({ services, sections }) =>
    services.get(CoreCourseHelperProvider).downloadModuleAndOpenFile(firstOf('resource', sections), COURSE),
  'a course is opened': ({ services }) => services.get(CoreCourseHelperProvider).getAndOpenCourse(undefined, COURSE),
  'an activity is marked and sent': async ({ services, sections, siteId }) => {
    const module = sections.flatMap(({ modules }) => modules).find(({ completiondata }) => completiondata)!;
    await services.get(CoreCourseProvider).markCompletedManually(module.id, true, COURSE);
    await services.get(CoreCourseSyncProvider).sync(COURSE, siteId);
  },
  'files are sent': async ({ services }) => {
    const file = services.get(CoreFileProvider);
    await services
      .get(CoreFileUploaderHelperProvider)
      .uploadFiles([await file.writeFile('tmp/1/a.txt', 'a'), await file.writeFile('tmp/2/b.txt', 'b')]);
  },
  'a private file is sent': async ({ services }) => {
    const files = [await services.get(CoreFileProvider).writeFile('tmp/4/d.txt', 'd')];
    await services.get(AddonFilesOfflineProvider).save({ filename: 'd.txt' }, { files });
  },
  'what is stored is deleted': ({ services, siteId }) =>
    services.get(CoreSettingsStorageProvider).deleteSiteStorage(siteId),
  'an assignment is read and handed in': async ({ services, siteId }) => {
    const [{ id }] = own.world.getModules('assign', [COURSE]);
    const assignments = services.get(AddonModAssignProvider);
    const assign = await assignments.getAssignment(COURSE, id, siteId);
    const { submission } = await assignments.getSubmissionStatus(assign.id, 0, siteId);
    const files = [await services.get(CoreFileProvider).writeFile('tmp/3/c.txt', 'c')];
    const { timemodified } = submission!;
    const edit = { assignid: assign.id, courseid: COURSE, timemodified, submitted: true, accepted: false };
    await services.get(AddonModAssignOfflineProvider).sendSubmission(edit, siteId, { onlinetext: 'A', files });
  },
  'a package is played': async ({ services, siteId }) => {
    const [{ id: cmid }] = own.world.getModules('scorm', [COURSE]);
    const { scorm, scoes, attempt } = await services
      .get(AddonModScormHelperProvider)
      .getOpening(cmid, { mode: 'normal' }, siteId);
    const play = {
      scormid: scorm.id,
      cmid,
      name: 'S',
      attempt: attempt.key,
      number: 1,
      run: 'R',
      revision: 0,
      begunWith: {},
    };
    await services
      .get(AddonModScormProvider)
      .take({ tracks: { 'cmi.suspend_data': 'S' } }, { ...play, scoid: scoes[0].id, isReview: false }, siteId);
  },
  'an event is written': async ({ services, siteId }) => {
    const calendar = services.get(AddonCalendarProvider);
    const event = {
      name: 'E',
      eventtype: 'user',
      timestart: 1900000000,
      location: '',
      duration: 0,
      repeat: false,
    } as const;
    const saved = await saveEvent(services, undefined, { ...event, description: { text: '', format: 1 } });
    await services.get(AddonCalendarHelperProvider).readPeriod(1900000000, 1900086400, siteId, {});
    await calendar.deleteEvent(saved.event.id, false, siteId);
  },
  'a course is completed': async ({ services, siteId }) => {
    const said = new Map<number, number>();
    const criteria = [{ title: '', criteria: 'S', requirement: '', metAt: (id: number) => said.get(id) ?? 0 }];
    own.world.getCourse(COURSE)!.completion = { criteria, said, completed: new Map() };
    await services.get(CoreCoursesProvider).getUserCourses();
    await services.get(AddonCourseCompletionProvider).completeCourse(COURSE, siteId);
  },
  'courses are sorted': async ({ services, siteId }) => {
    const courses = services.get(CoreCoursesProvider);
    const [course] = await courses.getUserCourses();
    await courses.setFavouriteCourse(course, true, siteId);
    await courses.setHiddenCourse(course, false, siteId);
  },
  'people and grades are read': async ({ services, siteId }) => {
    await services.get(CoreUserProvider).getProfile(3, COURSE);
    await services.get(CoreUserProvider).getParticipants(COURSE, 0, 10, 'a', siteId);
    await services.get(CoreGradesHelperProvider).loadCourseGradesTable(COURSE, 2, siteId);
  },
  'groups and the site home are read': async ({ services, sections, siteId }) => {
    await services.get(CoreGroupsProvider).getActivityGroupInfo(firstPage(sections).id);
    await services.get(CoreSiteHomeProvider).isAvailable(undefined, siteId);
  },
};

const firstOf = (name: string, sections: CoreCourseSectionRecord[]) =>
  sections
    .flatMap(({ modules }) => modules)
    .find(({ modname, uservisible }) => modname === name && uservisible !== false)!;
const firstPage = (sections: CoreCourseSectionRecord[]) => firstOf('page', sections);

beforeAll(async () => {
  CoreFileFetcher.firstPause = 1;
  Object.assign(navigator, { locks: new MemoryLocks() });
  [own, other] = await Promise.all([PracticeSite.start(), PracticeSite.start()]);
  own.world.addModule(COURSE, 1, { modname: 'assign', name: 'A', data: {} });
  addScorm(own.world, own.world.getCourse(COURSE)!, 'S', [{ identifier: 'a', title: 'A', pages: [] }]);
  own.world.addFile('mod_resource/a.txt', 'a', 'text/plain');
  own.world.addModule(COURSE, 1, { modname: 'resource', name: 'R', files: ['mod_resource/a.txt'], data: {} });
});
afterAll(() => Promise.all([own.stop(), other.stop()]));
afterEach(() => vi.restoreAllMocks());

it.each(Object.entries(LONG))('nothing reaches another account that is opened while %s', async (_name, work) => {
  for (const moment of MOMENTS) {
    const services = createServices();
    useKeysAsTexts(services);
    services
      .get(CoreFeaturesProvider)
      .add([
        CoreCourseModule,
        AddonCalendarModule,
        AddonFilesModule,
        AddonModAssignModule,
        AddonModPageModule,
        AddonModResourceModule,
      ]);
    const sites = services.get(CoreSitesProvider);
    const signIn = async ({ url }: PracticeSite) => {
      const { siteUrl, token, privateToken } = await sites.getUserToken(url, 'mina', 'practice');

      return sites.newSite(siteUrl, token, privateToken);
    };
    const otherId = await signIn(other);
    const siteId = await signIn(own);
    const sections = await services.get(CoreCourseProvider).getSections(COURSE);
    await services.get(CoreCourseModulePrefetchDelegate).handlersLoaded();
    other.calls.length = other.fileRequests.length = 0;

    let requests = 0;
    const send = globalThis.fetch;
    const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      if (++requests === moment) {
        await sites.loadSite(otherId);
      }

      return send(...request);
    });
    const done = work({ services, siteId, sections });
    await (moment === Infinity ? done : done.catch(() => undefined));
    fetching.mockRestore();

    expect(other.calls.filter((name) => !OPENING.includes(name))).toEqual([]);
    expect(other.fileRequests).toEqual([]);
    // Whose account it is was learnt when it was opened.
    const { users, ...rows } = rowsOf(services, otherId);
    expect(rows).toEqual({});
    expect(JSON.stringify(users ?? [])).not.toContain(own.url);
    await expect(services.get(CoreFileProvider).getDir(CoreSite.folderPath(otherId))).rejects.toBeDefined();
    if (moment !== Infinity && requests < moment) {
      break;
    }
  }
});

/** What the database of an account holds, by table. */
function rowsOf(services: Injector, siteId: string): Record<string, unknown[]> {
  const { engines } = services.get(WebDatabases) as unknown as MemoryDatabases;
  const engine = engines.get(CoreSite.databaseName(siteId))!;
  const tables = engine.run("SELECT name FROM sqlite_master WHERE type = 'table'", []).rows as { name: string }[];

  return Object.fromEntries(
    tables
      .map(({ name }): [string, unknown[]] => [name, engine.run(`SELECT * FROM "${name}"`, []).rows])
      .filter(([, rows]) => rows.length),
  );
}

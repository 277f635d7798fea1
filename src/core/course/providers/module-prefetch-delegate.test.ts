/*
 * Runs the downloading of course activities from the delegate and the course helper down to the
 * stored status, against a practice site and with real services around a replaced download step.
 * The site starts once and is shared, so what one test adds to its world is still there in the
 * next. The services, the login, the handler and the `download` mock are made anew before each
 * test. The tests steer `download` and the site's faults, then read the result from the delegate,
 * the course status, the file pool or the raw database rows. Several depend on overlap: a download
 * has to have begun before the next step interrupts, joins or deletes it.
 */
import type { Injector } from '@angular/core';
import { type Mock, afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreCanceledError, CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreCourseRecord } from '@core/courses/server';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../../../testing/services';
import { CoreCourseDownload } from '../classes/course-download';
import { CoreCourseModuleBasePrefetchHandler } from '../classes/module-prefetch-handler';
import { CoreCourseModule } from '../course.module';
import type { CoreCourseModuleRecord, CoreCourseSectionRecord } from '../server';
import { CoreCourseProvider } from './course';
import { CoreCourseHelperProvider } from './helper';
import { CoreCourseModulePrefetchDelegate } from './module-prefetch-delegate';

const COURSE = 2;
let site: PracticeSite;
let services: Injector;
let delegate: CoreCourseModulePrefetchDelegate;
/**
 * Stands for the work of downloading one page. Tests make it fail, hang or log out, and its calls
 * tell which pages were really fetched and which were skipped.
 */
let download: Mock<(module: CoreCourseModuleRecord) => Promise<unknown>>;
/**
 * What the user can see in the course, of whatever type. The tests filter the pages out of it and
 * compare with their number instead of a fixed one, as the shared world grows.
 */
let modules: CoreCourseModuleRecord[];

/**
 * The smallest handler that lets pages be downloaded. It reports no files of its own, so the
 * outcome of a page's download hangs on the mock.
 */
class TestHandler extends CoreCourseModuleBasePrefetchHandler {
  readonly name = 'test';
  readonly modName = 'page';
  readonly component = 'Test';
  override readonly updatesNames = /^configuration$/;

  /**
   * The variable is read at the time of the call, so the handler reaches the mock of the running
   * test.
   */
  protected override downloadContent = (module: CoreCourseModuleRecord) => download(module);
  override getFiles = async () => [];
  override getDownloadSize = async () => ({ size: 1, total: true });
}

beforeAll(async () => {
  site = await PracticeSite.start();
});
afterAll(() => site.stop());
// A fault left in place for "*" would also hit the login that precedes the next test.
afterEach(() => site.faults.clear());

// The order matters: the account has to be there before the handlers are updated for it, and the
// handler has to be registered before that update takes it in.
beforeEach(async () => {
  services = createServices();
  // Messages then consist of translation keys, which is why the tests can look for
  // "core.course.downloadgoeson" in an error.
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([CoreCourseModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  await sites.newSite(siteUrl, token);

  download = vi.fn(async () => undefined);
  delegate = services.get(CoreCourseModulePrefetchDelegate);
  delegate.registerHandler(inServices(services, () => new TestHandler()));
  await delegate.updateEnabledHandlers();
  modules = (await services.get(CoreCourseProvider).getSections(COURSE))
    .flatMap((section) => section.modules)
    .filter(({ uservisible }) => uservisible);
});

// With three pages, for example, two taps on the section and one on a page ask for seven
// downloads, and three calls are expected. The overlapping requests have to share the work.
test('a section is fetched once however often it is tapped, and what cannot be downloaded does not count', async () => {
  const helper = services.get(CoreCourseHelperProvider);
  const section = { id: 1, section: 1, name: '', modules };
  const pages = modules.filter(({ modname }) => modname === 'page');
  // Makes sure that the course contains other types as well. Otherwise the totals below would say
  // nothing about what cannot be downloaded.
  expect(pages.length).toBeLessThan(modules.length);
  expect(await delegate.getModulesStatus(modules, COURSE)).toEqual({
    status: 'notdownloaded',
    total: pages.length,
    stored: 0,
  });

  // The three requests start before any of them is awaited. One after the other, the later ones
  // would simply find the pages stored.
  await Promise.all([
    helper.confirmAndPrefetchSection(section, modules, COURSE),
    helper.confirmAndPrefetchSection(section, modules, COURSE),
    delegate.prefetchModule(pages[0], COURSE),
  ]);
  expect(download).toHaveBeenCalledTimes(pages.length);
  // The helper writes the progress into the section object it was given, which is what a screen
  // displays.
  expect(section).toMatchObject({ count: pages.length, total: pages.length, isDownloading: false });
  expect(await delegate.getModulesStatus(modules, COURSE)).toEqual({
    status: 'downloaded',
    total: pages.length,
    stored: pages.length,
  });
});

// No handler for labels is registered here, so the picture can't arrive through a module's own
// download. It has to be found in the description.
test('what stands on the page of the course itself comes along, such as a picture in a label', async () => {
  const picture = site.fileUrl('mod_label/map.svg');
  site.world.addFile('mod_label/map.svg', '<svg xmlns="http://www.w3.org/2000/svg" />', 'image/svg+xml');
  site.world.addModule(COURSE, 1, { modname: 'label', name: 'Map', description: `<img src="${picture}">` });
  // The sections were already loaded before the test began. Without going past the cache, the list
  // would lack the label just added.
  const sections = await services.get(CoreCourseProvider).getSections(COURSE, false, false, undefined, {
    getFromCache: false,
  });
  const section = sections.find((one) => one.modules.some(({ name }) => name === 'Map'))!;
  await services.get(CoreCourseHelperProvider).confirmAndPrefetchSection(section, section.modules, COURSE);
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  // This looks at the record of the file, not at its state.
  expect(await services.get(CoreFilepoolProvider).getFileRecordByUrl(siteId, picture)).toMatchObject({ url: picture });
});

test('a screen that is refreshed while a section is downloaded goes on showing that', async () => {
  const helper = services.get(CoreCourseHelperProvider);
  // Has the same id as the section being downloaded but is another object, like the one a screen
  // gets when it loads its data again.
  const refreshed = { id: 1, section: 1, name: '', modules };
  let goOn = (): void => undefined;
  // The function given to a promise runs at once, so `goOn` is already the real one when the
  // download starts.
  const pause = new Promise<void>((resolve) => (goOn = resolve));
  download.mockReturnValue(pause);
  const running = helper.confirmAndPrefetchSection({ id: 1, section: 1, name: '', modules }, modules, COURSE);
  // A download that has not begun could not be found by the call that follows.
  await vi.waitFor(() => expect(download).toHaveBeenCalled());
  helper.showRunningDownloads([refreshed, { id: 2, section: 2, name: '', modules }], COURSE);
  expect(refreshed).toMatchObject({ isDownloading: true });
  goOn();
  await running;
  // The new object is not just marked once. It is kept up to date until the end, so its count
  // matches the pages fetched.
  expect(refreshed).toMatchObject({ isDownloading: false, count: download.mock.calls.length });
});

test('whoever downloads a course sees at once that something happens, and nothing of it after declining', async () => {
  const ofCourse = inServices(services, () => new CoreCourseDownload());
  await ofCourse.showStatusOf(COURSE);
  // A copy, because the data may be changed in place. The comparison at the end would then hold
  // the object against itself.
  const before = { ...ofCourse.data };
  let decline!: () => void;
  // The promise is made here and not at the call, so `decline` is set before the download starts.
  vi.spyOn(services.get(CoreCourseHelperProvider), 'confirmAndPrefetchCourse').mockReturnValue(
    new Promise((_, reject) => (decline = () => reject(new CoreCanceledError()))),
  );
  // Not awaited: the spinner has to be there by the time the call returns, before the user has
  // answered.
  const started = ofCourse.start({ id: COURSE } as CoreCourseRecord);
  expect(ofCourse.data.prefetchCourseIcon).toBe('spinner');
  decline();
  // Resolves although the helper was rejected: declining is no error for whoever called `start`.
  await started;
  expect(ofCourse).toMatchObject({ data: before, isPreparing: false });
  ofCourse.destroy();
});

test('one failure leaves the others downloaded, is told by name, and a second try fetches only what is missing', async () => {
  const pages = modules.filter(({ modname }) => modname === 'page');
  // Only the second page fails, so the third shows whether the rest goes on after a failure.
  download.mockImplementation(async ({ id }) => {
    if (id === pages[1].id) {
      throw new CoreError('The site is tired');
    }
  });
  // The reason comes first and the names of the activities it applies to follow as a list.
  await expect(delegate.prefetchModules(pages, COURSE)).rejects.toMatchObject({
    message: expect.stringContaining(`The site is tired\n• ${pages[1].name}`),
  });
  expect(await delegate.getModuleStatus(pages[1], COURSE)).toBe('notdownloaded');
  expect(await delegate.getModuleStatus(pages[2], COURSE)).toBe('downloaded');

  // Forgets the earlier calls too, so that the list below contains only those of the second try.
  download.mockReset().mockResolvedValue(undefined);
  await delegate.prefetchModules(pages, COURSE);
  expect(download.mock.calls.map(([{ id }]) => id)).toEqual([pages[1].id]);
});

test('the download of a course goes on where it was interrupted, and ends with what is missing by name', async () => {
  const helper = services.get(CoreCourseHelperProvider);
  const course = services.get(CoreCourseProvider);
  const pages = modules.filter(({ modname }) => modname === 'page');
  const dialogs = services.get(CoreDomUtilsProvider);

  // The site stops answering in the middle.
  download.mockImplementation(async () => {
    // A call is recorded before its implementation runs, so the count includes the current one:
    // the first and second succeed, and from the third on the connection is gone.
    if (download.mock.calls.length > 2) {
      site.faults.set('*', { kind: 'drop' });
      throw new CoreNetworkError('Gone');
    }
  });
  await expect(helper.confirmAndPrefetchCourse({ id: COURSE })).rejects.toMatchObject({
    message: expect.stringContaining('core.course.downloadgoeson'),
  });
  // Some pages are stored by now, but an interrupted course doesn't count as downloaded.
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
  // The site is still silent. The attempt has to end without an error or an alert and leave the
  // course on the list for another time.
  await helper.resumeCourseDownloads();
  expect(await course.getInterruptedDownloads()).toEqual([COURSE]);
  expect(dialogs.showAlert).not.toHaveBeenCalled();

  site.faults.clear();
  // Which pages got through depends on how many ran side by side, so it is asked rather than
  // assumed.
  const isStored = await Promise.all(
    pages.map(async (page) => (await delegate.getModuleStatus(page, COURSE)) === 'downloaded'),
  );
  const missing = pages.filter((_, index) => !isStored[index]);
  // This failure doesn't come from the connection, so waiting wouldn't help. It has to be
  // reported, and it ends the download.
  download.mockReset().mockImplementation(async ({ id }) => {
    if (id === missing[0].id) {
      throw new CoreError('Too old');
    }
  });
  // Two causes to go on may coincide. They have to share one run, or pages would be fetched twice
  // and the alert shown twice.
  await Promise.all([helper.resumeCourseDownloads(), helper.resumeCourseDownloads()]);
  // Sorted, because the order in which the pages are fetched is not part of the promise.
  expect(download.mock.calls.map(([{ id }]) => id).sort()).toEqual(missing.map(({ id }) => id).sort());
  expect(dialogs.showAlert).toHaveBeenCalledOnce();
  expect(dialogs.showAlert).toHaveBeenCalledWith(
    expect.anything(),
    expect.stringContaining(`Too old\n• ${missing[0].name}`),
  );
  // Unlike a lost connection, an activity that fails for its own reason doesn't keep the course on
  // the list.
  expect(await course.getInterruptedDownloads()).toEqual([]);
});

test.each(['section', 'single activity'])(
  'the download of a %s goes on by itself with the connection',
  async (kind) => {
    const helper = services.get(CoreCourseHelperProvider);
    const all = modules.filter(({ modname }) => modname === 'page');
    // The single activity is looked at alone, as the other pages would stay "notdownloaded" in
    // that case.
    const pages = kind === 'section' ? all : all.slice(0, 1);
    const areStored = () => Promise.all(pages.map((page) => delegate.getModuleStatus(page, COURSE)));
    const section = { id: 1, name: 'S', modules: pages } as CoreCourseSectionRecord;
    const begin = (): Promise<void> =>
      kind === 'section'
        ? helper.confirmAndPrefetchSection(section, pages, COURSE)
        : helper.confirmAndPrefetchModule(pages[0], COURSE);

    site.faults.set('*', { kind: 'drop' });
    download.mockRejectedValue(new CoreNetworkError('Gone'));
    // The caller is told that the download goes on later, not merely that it failed.
    await expect(begin()).rejects.toMatchObject({
      message: expect.stringContaining('core.course.downloadgoeson'),
    });
    await helper.resumeCourseDownloads();
    // A set with one value means that the pages share that status. The first attempt, made without
    // a connection, must change nothing.
    expect(new Set(await areStored())).toEqual(new Set(['notdownloaded']));

    site.faults.clear();
    download.mockReset().mockResolvedValue(undefined);
    await helper.resumeCourseDownloads();
    expect(new Set(await areStored())).toEqual(new Set(['downloaded']));
  },
);

test('an interrupted download of a course that the user has lost since is told of once', async () => {
  const helper = services.get(CoreCourseHelperProvider);
  const db = services.get(CoreSitesProvider).getCurrentSite()!.getDb();
  // A row with this status is what marks a course as interrupted, so no download has to be started
  // first.
  await db.insertRecord('course_status', { id: 25, status: 'downloading' });
  await helper.resumeCourseDownloads();
  // The first call has to clear the mark, otherwise the user would be told again at each attempt.
  await helper.resumeCourseDownloads();
  expect(services.get(CoreDomUtilsProvider).showAlert).toHaveBeenCalledOnce();
});

test('a download ends with the session, and goes on when the user comes back', async () => {
  const course = services.get(CoreCourseProvider);
  const sites = services.get(CoreSitesProvider);
  // Taken before the download, because the logout inside it leaves no current site to ask about
  // afterwards.
  const siteId = sites.getCurrentSiteId();
  download.mockImplementation(() => sites.logout());
  await expect(services.get(CoreCourseHelperProvider).confirmAndPrefetchCourse({ id: COURSE })).rejects.toBeInstanceOf(
    CoreCanceledError,
  );
  // Pages whose turn had not come when the session ended must not be started.
  expect(download.mock.calls.length).toBeLessThan(modules.filter(({ modname }) => modname === 'page').length);
  // The cancellation comes from the logout and not from the user's wish, so the course stays on
  // the list of that account.
  expect(await course.getInterruptedDownloads(siteId)).toEqual([COURSE]);
});

test('a change on the site makes the stored copy outdated, and removing it takes the course along', async () => {
  const course = services.get(CoreCourseProvider);
  const helper = services.get(CoreCourseHelperProvider);
  const statuses: string[] = [];
  services.get(CoreEventsProvider).on(CoreEventsProvider.COURSE_STATUS_CHANGED, ({ status }) => statuses.push(status));
  await helper.confirmAndPrefetchCourse({ id: COURSE });
  // Exactly two events: the pages in between don't announce a status of the course.
  expect(statuses).toEqual(['downloading', 'downloaded']);

  const [page] = modules.filter(({ modname }) => modname === 'page');
  const { module } = site.world.getModule(page.id)!;
  // The site counts in seconds. A minute ahead makes the change later than the download, even when
  // both happen within the same second.
  module.timemodified = Math.floor(Date.now() / 1000) + 60;
  await delegate.checkUpdates(modules, COURSE, true);
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('outdated');
  // One outdated activity is enough to make the course outdated.
  expect(await course.getCourseStatus(COURSE)).toBe('outdated');
  // The world is shared, so the page would otherwise look changed in the tests that follow.
  module.timemodified = undefined;

  await delegate.removeModuleFiles(page, COURSE);
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('notdownloaded');
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
  // The file pool keeps the status under the component and the id. It is asked directly, as the
  // delegate's answer alone wouldn't show that the stored one is gone.
  expect(
    await services
      .get(CoreFilepoolProvider)
      .getPackageStatus(services.get(CoreSitesProvider).getCurrentSiteId(), 'Test', page.id),
  ).toBe('notdownloaded');
});

test('a module whose download was interrupted by a restart goes on', async () => {
  const [page] = modules.filter(({ modname }) => modname === 'page');
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const filepool = services.get(CoreFilepoolProvider);
  // As the application before this one has left it.
  await services
    .get(CoreSitesProvider)
    .getCurrentSite()!
    .getDb()
    .insertRecord('filepool_packages', { component: 'Test', componentId: String(page.id), status: 'downloading' });
  // The row says "downloading", but nothing is running, so the status must not claim that
  // something is.
  expect(await filepool.getPackageStatus(siteId, 'Test', page.id)).toBe('notdownloaded');

  // There is no row for the course, so the download has to be picked up from that of the package
  // alone.
  await services.get(CoreCourseHelperProvider).resumeCourseDownloads();
  expect(download).toHaveBeenCalledTimes(1);
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('downloaded');
});

test('a section goes on as a whole when the application is closed in the middle of its download', async () => {
  const sites = services.get(CoreSitesProvider);
  const pages = modules.filter(({ modname }) => modname === 'page');
  // Reads the rows themselves, since `getPackageStatus` reports an interrupted package as
  // "notdownloaded".
  const countInterrupted = async () =>
    (await sites.getCurrentSite()!.getDb().getRecords('filepool_packages', { status: 'downloading' })).length;
  let fail!: (error: Error) => void;
  // The value for one call goes first: the first page waits for `fail`, and those after it never
  // end.
  download
    .mockReturnValue(new Promise(() => undefined))
    .mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  // Not awaited, because the hanging pages keep their downloads from finishing.
  void services
    .get(CoreCourseHelperProvider)
    .confirmAndPrefetchSection({ id: 1, section: 1, name: '', modules }, modules, COURSE);
  await vi.waitFor(() => expect(download).toHaveBeenCalled());
  expect(download.mock.calls.length).toBeLessThan(pages.length);
  // The pages are marked before their turn comes. If the application closes now, those not yet
  // begun are known as well.
  expect(await countInterrupted()).toBe(pages.length);

  // The first to notice that the connection is gone doesn't wait for the others.
  vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(false);
  fail(new CoreNetworkError('Gone'));
  const [{ id }] = download.mock.calls[0];
  // Only the id of the page that began first is of interest here. The other fields are borrowed
  // from the first page of the list.
  await vi.waitFor(async () =>
    expect(await delegate.getModuleStatus({ ...pages[0], id }, COURSE)).toBe('notdownloaded'),
  );
  // The failed page has to be marked again as well, while the others still hang. A restart then
  // takes up the whole section.
  await vi.waitFor(async () => expect(await countInterrupted()).toBe(pages.length));
});

test('an activity that is being downloaded when its section is tapped does not seem to be for ever', async () => {
  const [page] = modules.filter(({ modname }) => modname === 'page');
  let fail!: (error: Error) => void;
  download.mockReturnValue(new Promise((_, reject) => (fail = reject)));
  // The failure is expected. Catching it here keeps it from surfacing as an unhandled rejection
  // before the end.
  const single = delegate.prefetchModule(page, COURSE).catch(() => undefined);
  await vi.waitFor(() => expect(download).toHaveBeenCalled());
  // Set up after the single download has begun, so that what it sees comes from the section
  // joining in.
  const interrupt = vi.spyOn(services.get(CoreFilepoolProvider), 'interruptPackage');
  const section = services
    .get(CoreCourseHelperProvider)
    .confirmAndPrefetchSection({ id: 1, section: 1, name: '', modules: [page] }, [page], COURSE)
    .catch(() => undefined);
  // The mark for later has to be written before the failure arrives. That order is the one in
  // which it could be left behind.
  await vi.waitFor(() => expect(interrupt).toHaveResolved());
  fail(new CoreError('The site is tired'));
  await Promise.all([single, section]);
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('notdownloaded');
});

test('what is on the device is looked up again when another tab may have changed it, or the account has gone', async () => {
  const sites = services.get(CoreSitesProvider);
  const [page] = modules.filter(({ modname }) => modname === 'page');
  // Asking once gives the delegate the chance to remember the answer, which the next steps have to
  // overcome.
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('notdownloaded');
  // Written past the delegate and the file pool, as another tab would do it.
  await sites
    .getCurrentSite()!
    .getDb()
    .insertRecord('filepool_packages', { component: 'Test', componentId: String(page.id), status: 'downloaded' });
  services.get(WebDatabases).state.next('ready');
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('downloaded');

  await sites.deleteSite(sites.getCurrentSiteId());
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  // The same user on the same site. A remembered "downloaded" from before the deletion would show
  // up here.
  await sites.newSite(siteUrl, token);
  expect(await delegate.getModuleStatus(page, COURSE)).toBe('notdownloaded');
});

test('what is deleted while its course is being downloaded stays away, and the course counts as incomplete', async () => {
  const helper = services.get(CoreCourseHelperProvider);
  const course = services.get(CoreCourseProvider);
  const pages = modules.filter(({ modname }) => modname === 'page');
  await helper.confirmAndPrefetchCourse({ id: COURSE });
  expect(await course.getCourseStatus(COURSE)).toBe('downloaded');
  // Makes the stored pages outdated. Otherwise the second download of the course would find
  // nothing to do.
  const update = (): void =>
    pages.forEach(({ id }) => (site.world.getModule(id)!.module.timemodified = Date.now() / 1000 + 60));

  // The first pages hang at a silent site, and the last one has not had its turn.
  update();
  download.mockReset().mockReturnValue(new Promise(() => undefined));
  const running = helper.confirmAndPrefetchCourse({ id: COURSE });
  // The expectation is attached before the deletion, so the rejection is handled whenever it
  // comes.
  const ended = expect(running).rejects.toBeInstanceOf(CoreCanceledError);
  await vi.waitFor(() => expect(download).toHaveBeenCalled());
  expect(pages.length).toBeGreaterThan(download.mock.calls.length);
  // The running downloads never answer, so the deletion itself has to end the one of the course.
  await delegate.removeModulesFiles(pages, COURSE);
  await ended;
  const begun = download.mock.calls.length;
  // Counted after the end: the pages still waiting for their turn were not begun after they had
  // been deleted.
  expect(begun).toBeLessThan(pages.length);
  for (const page of pages) {
    expect(await delegate.getModuleStatus(page, COURSE)).toBe('notdownloaded');
  }
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');

  // The deletion holds for the download that was running. A later request has to work as usual.
  download.mockReset().mockResolvedValue(undefined);
  await delegate.prefetchModule(pages[0], COURSE);
  expect(await delegate.getModuleStatus(pages[0], COURSE)).toBe('downloaded');
});

test('thousands of activities are measured with one look at the database for each type', async () => {
  const [page] = modules.filter(({ modname }) => modname === 'page');
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  site.world.addFile('measured.txt', 'measured', 'text/plain');
  const file = { fileurl: site.fileUrl('measured.txt') };
  await services.get(CoreFilepoolProvider).downloadFiles(siteId, [file], 'Test', page.id);
  // A thousand pages and a thousand activities of a type without a handler, in turn. Only the
  // first record has the id to which the file belongs.
  const many = Array.from({ length: 2000 }, (_, index) => ({
    ...page,
    id: page.id + index,
    modname: index % 2 ? 'unknown' : 'page',
  }));
  const look = vi.spyOn(services.get(CoreFilepoolProvider), 'getFilesSizesByComponent');
  // The text "measured" takes 8 bytes. Activities with nothing stored are left out rather than
  // listed with 0.
  expect(await delegate.getDownloadedSizes(many, COURSE)).toEqual(new Map([[page.id, 8]]));
  // One look covers the thousand pages together, and the type without a handler needs none.
  expect(look).toHaveBeenCalledOnce();
});

test('a deletion ends a download that was to go on later', async () => {
  const course = services.get(CoreCourseProvider);
  const [page] = modules.filter(({ modname }) => modname === 'page');
  const db = services.get(CoreSitesProvider).getCurrentSite()!.getDb();
  // An interrupted course that had been complete before. After the deletion it must not fall back
  // to that earlier status.
  await db.insertRecord('course_status', { id: COURSE, status: 'downloading', previousStatus: 'downloaded' });
  await delegate.removeModuleFiles(page, COURSE);
  expect(await course.getInterruptedDownloads()).toEqual([]);
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
});

test('a course counts as stored when all its activities are, and no longer when it has grown', async () => {
  const course = services.get(CoreCourseProvider);
  const [page, ...others] = modules.filter(({ modname }) => modname === 'page');
  const helper = services.get(CoreCourseHelperProvider);
  // The second argument decides what is fetched, not the modules in the section, so one page is
  // left over.
  await helper.confirmAndPrefetchSection({ id: 1, section: 1, name: '', modules }, others, COURSE);
  expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded');
  await helper.confirmAndPrefetchModule(page, COURSE);
  // The course may be brought up to date after the promise of the activity has resolved, hence the
  // waiting.
  await vi.waitFor(async () => expect(await course.getCourseStatus(COURSE)).toBe('downloaded'));

  site.world.addModule(COURSE, 1, { modname: 'page', name: 'New', data: { content: '' } });
  // The stored list has to be given up first. Loading the longer one is then what shows that the
  // course has grown.
  await course.invalidateSections(COURSE);
  await course.getSections(COURSE);
  await vi.waitFor(async () => expect(await course.getCourseStatus(COURSE)).toBe('notdownloaded'));
});

test('with a course come the pictures of its sections, and with the main file of a module its others', async () => {
  const filepool = services.get(CoreFilepoolProvider);
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const urls = ['summary.png', 'main.txt', 'other.txt'].map((name) => {
    site.world.addFile(name, name, 'text/plain');

    return site.fileUrl(name);
  });
  // The second picture doesn't exist on the site. It must not make the download of the course
  // fail.
  site.world.getCourse(COURSE)!.sections[1].summary = `<img src="${urls[0]}"><img src="${site.fileUrl('gone.png')}">`;
  await services.get(CoreCourseHelperProvider).confirmAndPrefetchCourse({ id: COURSE });
  expect(await filepool.getFileStateByUrl(siteId, urls[0])).toBe('downloaded');

  // Both entries have the same name and path and differ only in their address, so they must be
  // told apart by that.
  const contents = urls
    .slice(1)
    .map((fileurl) => ({ type: 'file' as const, filename: 'x.txt', filepath: '/', timemodified: 1, fileurl }));
  const module = {
    id: 9999,
    instance: 1,
    course: COURSE,
    name: 'Files',
    modname: 'unknown',
    modnametranslated: '',
    contents,
  };
  // The first file is the one to open. Two stored files at the end mean that the other came along.
  await services.get(CoreCourseHelperProvider).downloadModuleAndOpenFile(module, COURSE, 'Test');
  expect(await filepool.getFilesByComponent(siteId, 'Test', 9999)).toHaveLength(2);
});

test('a file that is on the device opens while the site is silent', async () => {
  const sites = services.get(CoreSitesProvider);
  const course = services.get(CoreCourseProvider);
  site.world.addFile('stored.txt', 'stored', 'text/plain');
  const { id } = site.world.addModule(COURSE, 1, { modname: 'page', name: 'File', files: ['stored.txt'] });
  const module = await course.getModule(id);
  await delegate.prefetchModule(module, COURSE);
  // The handler of these tests reports no files, so the download of the module alone would not
  // store this one.
  await services.get(CoreFilepoolProvider).downloadFiles(sites.getCurrentSiteId(), module.contents!, 'Test', id);
  // Makes the stored answers of the site outdated, so that there is a reason to ask it again.
  await sites.getCurrentSite()!.invalidateWsCache();

  // Requests hang instead of failing, so no error tells the application to use what it has.
  site.faults.set('*', { kind: 'stall' });
  // Without its contents, the module doesn't say which file to open, and the helper has to find
  // that out itself.
  const listed = { ...module, contents: undefined };
  // There is no expectation after this: the test passes by getting here within its 20 seconds.
  await services.get(CoreCourseHelperProvider).downloadModuleAndOpenFile(listed, COURSE, 'Test');
  // Less than the application waits for a silent site.
}, 20000);

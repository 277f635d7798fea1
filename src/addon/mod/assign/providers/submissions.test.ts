// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, it, test } from 'vitest';

import type { CoreAttachment } from '@classes/attachment';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonModAssignModule } from '../assign.module';
import { timeBetween } from '../classes/time-left';
import { countWords } from '../classes/words';
import { addAssignment, submissionsAt } from '../practice/assignments';
import type { AddonModAssignAssignRecord, AddonModAssignFeedbackRecord } from '../server';
import { AddonModAssignProvider } from './assign';
import { AddonModAssignHelperProvider } from './helper';
import { AddonModAssignOfflineProvider } from './offline';
import { AddonModAssignPrefetchHandler } from './prefetch-handler';

/**
 * The name serves twice: as the key for faults and as the function that tests call directly to
 * play another device or person.
 */
const SAVE = 'mod_assign_save_submission';

let site: PracticeSite;
let services: Injector;
let siteId: string;
let provider: AddonModAssignProvider;
let offline: AddonModAssignOfflineProvider;

// Each test gets its own practice site and its own injector, so faults, passed time and waiting
// work don't reach the next one. The session belongs to mina, which is why `own` looks for her
// unless told otherwise.
beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/assign'] });
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonModAssignModule]);
  const sites = services.get(CoreSitesProvider);
  siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
  provider = services.get(AddonModAssignProvider);
  offline = services.get(AddonModAssignOfflineProvider);
});
afterEach(() => site.stop());

/**
 * Builds the record from the practice world without asking the site, so it works under faults and
 * adds nothing to `site.calls`. The settings are fixed here, whatever the module says; a test that
 * needs drafts spreads the record and overrides them. An unknown name throws.
 */
function find(name: string, practice = site): AddonModAssignAssignRecord {
  const { id, course } = practice.world.getModules('assign').find((module) => module.name === name)!;
  const { module } = practice.world.getModule(id)!;

  return {
    id: module.instance,
    cmid: id,
    course,
    name,
    submissiondrafts: false,
    requiresubmissionstatement: false,
    canviewallsubmissions: false,
    canviewownsubmission: true,
  };
}

/**
 * Reads the practice world directly, so it shows what has really arrived even while calls fail.
 * The last match is the latest attempt; undefined means that nothing is there for this user.
 */
const own = ({ id }: AddonModAssignAssignRecord, practice = site, username = 'mina') =>
  submissionsAt(practice.world)
    .filter(({ assign, user }) => assign === id && user === practice.world.getUser(username)!.id)
    .at(-1);

/**
 * User 0 stands for whoever calls. The status has to contain a submission, or this throws.
 */
const versionOf = async ({ id }: AddonModAssignAssignRecord): Promise<number> =>
  (await provider.getSubmissionStatus(id, 0, siteId)).submission!.timemodified;

/**
 * Where there are no drafts, saving is handing in, so `submitted` is the reverse of
 * `submissiondrafts`.
 */
const editOf = ({ id, course, submissiondrafts }: AddonModAssignAssignRecord, timemodified: number) => ({
  assignid: id,
  courseid: course,
  timemodified,
  submitted: !submissiondrafts,
  accepted: false,
});

/**
 * Without `version` the edit is based on what the site has now; tests pass an older one to play a
 * user who began earlier. `files` is left out of the data entirely when not given, because an
 * empty array means something else: that the files are removed.
 */
async function save(assign: AddonModAssignAssignRecord, text: string, files?: CoreAttachment[], version?: number) {
  const timemodified = version ?? (await versionOf(assign));

  return offline.sendSubmission(editOf(assign, timemodified), siteId, { onlinetext: text, ...(files && { files }) });
}

/**
 * Failures are swallowed because the tests judge by what the site has and by what still waits.
 */
const sendAll = () =>
  services
    .get(CoreOfflineQueue)
    .sendAll()
    .catch(() => undefined);

test('text and files arrive once, also when answers get lost and the user writes on meanwhile', async () => {
  const assign = find('Until noon');
  const file = services.get(CoreFileProvider);
  const files = [await file.writeFile('tmp/a.txt', 'a'), await file.writeFile('tmp/b.txt', 'b')];
  // All three saves name this version, though the site's copy may have moved on through a save
  // whose answer was lost. The site accepts that only from the same `editid`, so the later saves
  // have to go on with the edit of the first.
  const version = await versionOf(assign);

  site.faults.set(SAVE, { kind: 'lost' });
  expect(await save(assign, 'First', files, version)).toBeUndefined();
  site.faults.set(SAVE, { kind: 'lost' });
  // No files are passed here, which must not take away those of the first save.
  expect(await save(assign, 'Second', undefined, version)).toBeUndefined();
  site.faults.clear();
  await save(assign, 'Third', undefined, version);

  expect(own(assign)).toMatchObject({ text: 'Third', status: 'submitted' });
  // The exact list also shows that no file was added a second time by the repeated sending.
  expect(own(assign)!.files.map(({ filename }) => filename)).toEqual(['a.txt', 'b.txt']);
  expect(await offline.getItems(assign.id)).toEqual([]);
  // What the site has is known without asking again.
  site.faults.set('*', { kind: 'drop' });
  // With each call dropped the status has to come from the store, into which `send` merged the
  // site's last answer.
  const { submission } = await provider.getSubmissionStatus(assign.id);
  expect(provider.getPluginText(submission!.plugins[0])).toBe('Third');
  // Some sites write an empty text in place of none. An editor must not begin with that.
  const text = { name: 'onlinetext', text: 'Third', source: '' };
  expect(provider.getPluginText({ ...submission!.plugins[0], texts: [text] }, true)).toBe('Third');
});

test('files whose upload breaks follow later, each once', async () => {
  const assign = find('Until noon');
  const file = services.get(CoreFileProvider);
  const files = [await file.writeFile('tmp/a.txt', 'a'), await file.writeFile('tmp/b.txt', 'b')];
  // The sync provider awaits the upload while it puts the parameters together, so a broken upload
  // keeps the save itself from going out. That is why not even the text is there below.
  site.faults.set('upload', { kind: 'drop' });
  expect(await save(assign, 'With sources', files)).toBeUndefined();
  expect(own(assign)).toBeUndefined();

  site.faults.clear();
  await sendAll();
  expect(own(assign)).toMatchObject({ text: 'With sources', status: 'submitted' });
  expect(own(assign)!.files.map(({ filename }) => filename)).toEqual(['a.txt', 'b.txt']);
});

test('an empty text and the removal of the last file reach the site', async () => {
  const assign = find('Until noon');
  await save(assign, 'Something', [await services.get(CoreFileProvider).writeFile('tmp/a.txt', 'a')]);
  // Both values are given, though empty, and must not be treated like values that were left out.
  await save(assign, '', []);
  expect(own(assign)).toMatchObject({ text: '', files: [] });
});

test('a newer version from elsewhere is not replaced, and what was written stays until it is saved again', async () => {
  const assign = find('Reading diary');
  const version = await versionOf(assign);
  site.faults.set(SAVE, { kind: 'drop' });
  await save(assign, 'On the train', undefined, version);
  site.faults.clear();
  // Based on the same version as the waiting work but with another `editid`. As the first save
  // never arrived, the site accepts this one, and from then on the waiting work is outdated.
  const elsewhere = { timemodified: version, editid: 'other', submit: true, acceptstatement: true };
  await site.callAs('mina', SAVE, { assignid: assign.id, plugindata: { onlinetext: 'At home' }, ...elsewhere });

  await sendAll();
  expect(own(assign)!.text).toBe('At home');
  const [item] = await offline.getItems(assign.id);
  expect(item).toMatchObject({ isRefused: true, problem: { text: 'On the train' } });
  // Handing in what the site has must not take its place either.
  await expect(provider.submitForGrading(assign, version, true, siteId)).rejects.toThrow(item.problem!.message);

  // No version is passed, so this edit is based on 'At home' and counts as made with knowledge of
  // it. It also takes the place of the refused item, as the empty list shows.
  await save(assign, 'On the train and at home');
  expect(own(assign)!.text).toBe('On the train and at home');
  expect(await offline.getItems(assign.id)).toEqual([]);
});

// The second entry of each row is a function because `site` is only set in `beforeEach`, after
// this table has been built.
it.each([
  ['the cut-off date has passed', () => site.world.pass(2000)],
  [
    'the submission is locked',
    () => (site.world.getModule(find('Until noon').cmid)!.module.data.locked = [site.world.getUser('mina')!.id]),
  ],
])('when %s, the text stays with its writer', async (_, close) => {
  const assign = find('Until noon');
  const version = await versionOf(assign);
  site.faults.set(SAVE, { kind: 'drop' });
  await save(assign, 'Too late', undefined, version);
  site.faults.clear();
  // Closing comes after the save has failed and the fault is gone, so the refusal is the site's
  // answer and not a broken connection.
  close();
  await sendAll();
  expect(await offline.getItems(assign.id)).toMatchObject([
    { isRefused: true, work: { plugindata: { onlinetext: 'Too late' } } },
  ]);
  expect(own(assign)).toBeUndefined();
});

test('a draft that was written and handed in without a connection is handed in once', async () => {
  // Only this copy of the record asks for drafts. Through `editOf` the save then has `submitted:
  // false`, and handing in is a step of its own.
  const assign = { ...find('Essay outline'), submissiondrafts: true };
  const version = await versionOf(assign);
  site.faults.set(SAVE, { kind: 'drop' });
  await save(assign, 'My outline', undefined, version);
  // Takes the same version as the save, since nothing has reached the site in between. It must not
  // reject although the site can't be reached.
  await provider.submitForGrading(assign, version, true, siteId);
  site.faults.clear();
  await sendAll();
  // The text comes from the save and the status from the handing in, so both have to survive the
  // wait.
  expect(own(assign)).toMatchObject({ text: 'My outline', status: 'submitted' });
});

test('where each member of a team hands in, the second is not held up by the first', async () => {
  const assign = { ...find('Guide through the harbour'), submissiondrafts: true };
  await save(assign, 'To the harbour');
  const version = await versionOf(assign);
  // Puts lea's call at a later time than `version`, so that the two can't pass for the same
  // moment.
  site.world.pass(60);
  // There is no `plugindata`, so the content stays as it is. The site refuses an old
  // `timemodified` only when the content has changed since, which lets mina hand in with the same
  // version afterwards.
  const handIn = { assignid: assign.id, timemodified: version, editid: 'l', submit: true, acceptstatement: false };
  await site.callAs('lea', SAVE, handIn);
  await provider.submitForGrading(assign, version, false, siteId);
  expect(submissionsAt(site.world).at(-1)).toMatchObject({ status: 'submitted', text: 'To the harbour' });
});

test('a statement that comes while work waits is accepted by nobody who has not seen it', async () => {
  const assign = find('Until noon');
  const version = await versionOf(assign);
  site.faults.set(SAVE, { kind: 'drop' });
  await save(assign, 'My own', undefined, version);
  site.faults.clear();
  const { data } = site.world.getModule(assign.cmid)!.module;
  // The setting changes while work with `accepted: false` is waiting, so the site has to refuse
  // it. `send` then invalidates the stored assignments of the course, and the last expectation
  // finds the statement through that.
  Object.assign(data, { requiresubmissionstatement: true, submissionstatement: 'My own work' });
  await sendAll();
  expect(own(assign)).toBeUndefined();
  expect(await offline.getItems(assign.id)).toMatchObject([{ isRefused: true, problem: { text: 'My own' } }]);
  // Whoever opens it again finds the statement.
  expect((await provider.getAssignment(assign.course, assign.cmid)).submissionstatement).toBe('My own work');
});

test('a new attempt from the previous one keeps its pictures', async () => {
  const assign = find('Portrait of a town');
  const { previousattempt, submission } = await provider.getSubmissionStatus(assign.id);
  const helper = services.get(AddonModAssignHelperProvider);
  const data = await helper.copyPreviousAttempt(assign, previousattempt!);
  // `submitted` is overridden because `editOf` would hand the new attempt in at once, while the
  // test expects a draft.
  await offline.sendSubmission({ ...editOf(assign, submission!.timemodified), submitted: false }, siteId, data);

  const status = await provider.getSubmissionStatus(assign.id);
  // Takes the address of the first picture in the text, which has to lead to the site and not
  // remain a placeholder.
  const [, address] = /src="([^"]+)"/.exec(provider.getPluginText(status.submission!.plugins[0]))!;
  expect(address).toContain(site.url);
  // Attempts count from 0, so 1 is the second.
  expect(own(assign)).toMatchObject({ attempt: 1, status: 'draft' });
});

test('too many words are refused before anything is kept', async () => {
  // Asks the site for the whole record, because the one from `find` has no `configs` and so no
  // plugin settings.
  const assign = (await provider.getAssignment(find('Essay outline').course, find('Essay outline').cmid))!;
  const { submission } = await provider.getSubmissionStatus(assign.id);
  // Yields exactly `count` words. 501 is refused and 500 accepted, so the limit itself is still
  // allowed.
  const words = (count: number) => ({ onlinetext_editor_text: `<p>${'word '.repeat(count)}</p>` });
  const helper = services.get(AddonModAssignHelperProvider);
  await expect(helper.prepareSubmissionData(assign, submission!, words(501), true)).rejects.toThrow(
    'wordlimitexceeded',
  );
  expect(await helper.prepareSubmissionData(assign, submission!, words(500), true)).toHaveProperty('onlinetext');
  // A part that has not been loaded says nothing, and above all not that it is empty.
  expect(await helper.prepareSubmissionData(assign, submission!, {}, true)).toEqual({});
});

test('an assignment opens that was added since the list of its course was stored', async () => {
  const { cmid, course } = find('Reading diary');
  const screen = { onNewer: () => undefined };
  // Stores the list of the course before the new assignment exists. The next lookup misses in that
  // list and has to ask the site again.
  await provider.getAssignment(course, cmid, siteId, screen);
  const { module } = addAssignment(site.world, course, 1, 'In the last minute', {});
  expect(await provider.getAssignment(course, module.id, siteId, screen)).toMatchObject({ name: 'In the last minute' });
  const before = site.calls.length;
  // No assignment has the number -1. As the list is already asked for afresh here, a miss must not
  // lead to a second call, hence the difference of 1.
  await expect(provider.getAssignment(course, -1, siteId, { getFromCache: false })).rejects.toThrow();
  expect(site.calls.length - before).toBe(1);
});

test('the settings name the parts of what nobody has written yet, and never of what the site keeps back', () => {
  const configs = [{ subtype: 'assignsubmission' as const, plugin: 'onlinetext', name: 'enabled', value: '1' }];
  // Without a status no submission is passed at all; otherwise one whose plugin list is empty.
  const typesOf = (status?: string) =>
    services
      .get(AddonModAssignHelperProvider)
      .getPluginsToEdit({ ...find('Reading diary'), configs }, status ? { status, plugins: [] } : undefined)
      .map(({ type }) => type);
  // An empty plugin list means "nothing written yet" for 'new' and 'reopened', so the settings
  // supply the parts. For 'draft' and 'submitted' it means that the site tells nothing, and no
  // field may be offered that could overwrite what is there.
  expect([undefined, 'new', 'reopened', 'draft', 'submitted'].map(typesOf)).toEqual([
    ['onlinetext'],
    ['onlinetext'],
    ['onlinetext'],
    [],
    [],
  ]);
});

test('an empty field for a comment stands only where the site can have none', () => {
  const configs = [{ subtype: 'assignfeedback' as const, plugin: 'comments', name: 'enabled', value: '1' }];
  const grading = { method: 'simple', maxgrade: 20, cansave: true };
  const typesOf = (timemodified: number, feedback?: AddonModAssignFeedbackRecord) =>
    services
      .get(AddonModAssignHelperProvider)
      .getFeedbackToEdit({ ...find('Reading diary'), configs }, { feedback, grading: { ...grading, timemodified } })
      ?.map(({ type }) => type);
  // Time 0 means that no grade was given, so there can't be a comment yet.
  expect(typesOf(0)).toEqual(['comments']);
  // Something was given at 1000, but no plugins are named, here or in the next case. A comment may
  // exist unseen, so no field is offered.
  expect(typesOf(1000)).toBeUndefined();
  expect(typesOf(1000, { gradefordisplay: '17' })).toBeUndefined();
  // Here the plugins are named, even if there are none, so the absence of a comment is certain. In
  // the last case the comment is there and must be listed once, not again from the settings.
  expect(typesOf(1000, { plugins: [] })).toEqual(['comments']);
  expect(typesOf(1000, { plugins: [{ type: 'comments', name: 'Comments' }] })).toEqual(['comments']);
});

test('people without a submission of their own can take an assignment along', async () => {
  const assign = find('Reading diary');
  // An empty list leaves nobody with the right to submit.
  site.world.getModule(assign.cmid)!.module.rights = { 'assign:submit': [] };
  const [{ id, course }] = site.world.getModules('assign').filter((module) => module.id === assign.cmid);
  const module = await services.get(CoreCourseProvider).getModule(id, course, siteId);
  await services.get(AddonModAssignPrefetchHandler).prefetch(module, course, true, undefined, siteId);
  // `site.calls` covers the whole test, so nothing above may ask for a status, as `versionOf`
  // would.
  expect(site.calls).not.toContain('mod_assign_get_submission_status');
});

it.each([
  ['<p>One, two</p><p>three – four</p>', 4],
  ['ハンザ同盟は北の海を支配した', 9],
  ['', 0],
])('words of "%s"', (text, count) => {
  // The end of a paragraph separates words, and a dash standing alone is none, which makes 4. The
  // Japanese line has 14 characters and no spaces yet counts 9, so neither spaces nor single
  // characters decide.
  expect(countWords(text)).toBe(count);
});

test('a day is a day when the clocks change', () => {
  // A date and time without an offset is read in the local zone. Where clocks change between the
  // 20th and the 30th, the span is 239 hours in March or 241 in October, and both must still give
  // 864000 seconds. In a zone without changes the test passes trivially.
  const seconds = (date: string): number => new Date(date).getTime() / 1000;
  for (const month of ['03', '10']) {
    expect(timeBetween(seconds(`2026-${month}-20T12:00`), seconds(`2026-${month}-30T12:00`))).toBe(10 * 86400);
  }
});

test('whatever goes wrong, the site has what each learner saved last', async () => {
  // A site apart from the shared one, so it has to be passed to `find` and `own` and stopped at
  // the end.
  const walked = await PracticeSite.start({ content: ['addon/mod/assign'] });
  const assign = find('Until noon', walked);
  const latest = new Map<string, string>();
  // The last save of each device, as a promise on which the next one waits.
  const saving = new WeakMap<Injector, Promise<void>>();

  const left = await walkOffline({
    site: walked,
    users: ['mina', 'omar'],
    devices: 1,
    steps: 400,
    features: [AddonModAssignModule],
    act: async ({ services: device, username, siteId: account, random }) => {
      const { submission } = await device.get(AddonModAssignProvider).getSubmissionStatus(assign.id, 0, account);
      // A random text tells each save from the others, so an older one left on the site would be
      // noticed.
      const text = String(random());
      const version = submission!.timemodified;
      // Nobody saves one submission twice at once.
      const stored = (saving.get(device) ?? Promise.resolve()).then(async () => {
        const works = device.get(AddonModAssignOfflineProvider);
        const { work } = await works.describeSubmission(editOf(assign, version), account, { onlinetext: text });
        // Only keeps the work; sending is a separate step below, so work can pile up between the
        // two.
        await works.keep(work, {}, account);
        // Set after `keep` has resolved, so a text counts as saved only once it is stored.
        latest.set(username, text);
      });
      // Stored before it is awaited, so that a step starting meanwhile on this device queues up
      // behind it.
      saving.set(device, stored);
      await stored;
      if (random() < 0.6) {
        await device.get(CoreOfflineQueue).sendAll(account);
      }
    },
  });

  expect(left).toEqual([]);
  for (const [username, text] of latest) {
    expect(own(assign, walked, username)!.text).toBe(text);
  }
  await walked.stop();
});

// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, it, test } from 'vitest';

import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonModAssignModule } from '../assign.module';
import { readGrade } from '../classes/grade-numbers';
import { inGroup, summarise } from '../classes/participants';
import { submissionsAt } from '../practice/assignments';
import { gradesAt } from '../practice/grades';
import type { AddonModAssignAssignRecord, AddonModAssignGradeValues } from '../server';
import { AddonModAssignProvider } from './assign';
import { AddonModAssignOfflineProvider } from './offline';
import { AddonModAssignPrefetchHandler } from './prefetch-handler';

const SAVE = 'mod_assign_save_grade';

let site: PracticeSite;
let services: Injector;
let siteId: string;
let provider: AddonModAssignProvider;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/assign'] });
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonModAssignModule]);
  const sites = services.get(CoreSitesProvider);
  siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, 'ada', 'practice')).token);
  provider = services.get(AddonModAssignProvider);
});
afterEach(() => site.stop());

const idOf = (username: string): number => site.world.getUser(username)!.id;

async function find(name: string): Promise<AddonModAssignAssignRecord> {
  const { id, course } = site.world.getModules('assign').find((module) => module.name === name)!;

  return provider.getAssignment(course, id, siteId);
}

async function grade(
  assign: AddonModAssignAssignRecord,
  userid: number,
  values: AddonModAssignGradeValues,
  version?: number,
  levels?: number,
) {
  const { grading, submission } = await provider.getSubmissionStatus(assign.id, userid, siteId);
  const seen = { timemodified: version ?? grading!.timemodified, attemptnumber: submission!.attemptnumber ?? 0 };

  const offline = services.get(AddonModAssignOfflineProvider);
  const about = { assignid: assign.id, courseid: assign.course, userid, username: 'X', values, ...seen };
  const work = await offline.describeGrade(about, siteId);
  const base = levels ? { work: { ...work, values: {} }, seen: { levels } } : undefined;

  return offline.save(work, { base }, siteId);
}

const given = ({ id }: AddonModAssignAssignRecord, user: number) =>
  gradesAt(site.world).find((candidate) => candidate.assign === id && candidate.user === user);

test('a grade that was given offline arrives once, is known before, and shows in the list at once', async () => {
  const assign = await find('Essay outline');
  const omar = idOf('omar');
  await provider.getSubmissions(assign.id, siteId);
  const version = (await provider.getSubmissionStatus(assign.id, omar, siteId)).grading!.timemodified;
  site.faults.set(SAVE, { kind: 'lost' });
  expect(await grade(assign, omar, { grade: 15 }, version)).toBeUndefined();
  site.faults.clear();
  await grade(assign, omar, { grade: 16, plugindata: { comments: 'Good' } }, version);

  expect(given(assign, omar)).toMatchObject({ grade: 16, comment: 'Good' });
  expect(await services.get(AddonModAssignOfflineProvider).getGrades(assign.id, siteId)).toEqual([]);
  site.faults.set('*', { kind: 'drop' });
  const rows = await provider.getSubmissions(assign.id, siteId);
  expect(rows.find(({ submitid }) => submitid === omar)).toMatchObject({
    gradingstatus: 'graded',
    needsgrading: false,
  });
});

test('the grade of a colleague is not replaced before its reader knows of it', async () => {
  const assign = await find('Essay outline');
  const lea = idOf('lea');
  const version = (await provider.getSubmissionStatus(assign.id, lea, siteId)).grading!.timemodified;
  await site.callAs('jonas', SAVE, {
    assignid: assign.id,
    userid: lea,
    grade: 12,
    attemptnumber: 0,
    timemodified: version,
    editid: 'x',
  });
  site.faults.set(SAVE, { kind: 'drop' });
  await grade(assign, lea, { grade: 18 }, version);
  site.faults.clear();
  await services.get(CoreOfflineQueue).sendAll();

  expect(given(assign, lea)!.grade).toBe(12);
  const [item] = await services.get(AddonModAssignOfflineProvider).getGrades(assign.id, siteId);
  expect(item).toMatchObject({
    isRefused: true,
    problem: { message: expect.stringContaining('Jonas Lind'), text: '18' },
  });
  await grade(assign, lea, { grade: 18 });
  expect(given(assign, lea)!.grade).toBe(18);
});

test('the site’s answer says whether a submission still needs grading, also in a marking workflow', async () => {
  const assign = await find('Critique without names');
  const [{ submitid }] = (await provider.getSubmissions(assign.id, siteId)).filter(({ needsgrading }) => needsgrading);
  const needsGrading = async () =>
    (await provider.getSubmissions(assign.id, siteId)).find((row) => row.submitid === submitid)!.needsgrading;
  await grade(assign, submitid, { plugindata: { comments: 'More soon' } });
  expect(await needsGrading()).toBe(true);
  await grade(assign, submitid, { grade: 2 });
  expect(await needsGrading()).toBe(false);
  await grade(assign, submitid, { grade: null });
  expect(await needsGrading()).toBe(true);
});

test('a grade that was not taken says its levels in words', async () => {
  const assign = await find('Critique without names');
  const [{ submitid }] = await provider.getSubmissions(assign.id, siteId);
  const version = (await provider.getSubmissionStatus(assign.id, submitid, siteId)).grading!.timemodified;
  const colleague = {
    assignid: assign.id,
    userid: submitid,
    grade: 1,
    attemptnumber: 0,
    timemodified: version,
    editid: 'x',
  };
  await site.callAs('jonas', SAVE, colleague);
  const values = { grade: 3, outcomes: [{ itemnumber: 1000, value: 2 }] };
  await expect(grade(assign, submitid, values, version)).rejects.toThrow('Jonas');
  const [{ problem }] = await services.get(AddonModAssignOfflineProvider).getGrades(assign.id, siteId);
  expect(problem!.text).toBe('Convincing<br>Names its sources: Mostly');
});

test('a grade for one attempt never becomes that of the next, and its second save opens no further one', async () => {
  const assign = await find('Essay outline');
  const [omar, lea] = [idOf('omar'), idOf('lea')];
  const attemptsOf = (user: number) =>
    submissionsAt(site.world).filter((submission) => submission.assign === assign.id && submission.user === user);
  const gradesOf = (user: number) =>
    gradesAt(site.world).filter((candidate) => candidate.assign === assign.id && candidate.user === user);
  site.faults.set(SAVE, { kind: 'drop' });
  await grade(assign, omar, { grade: 4 });
  site.faults.clear();
  const reopening = { assignid: assign.id, attemptnumber: 0, timemodified: 0, editid: 'x', addattempt: true };
  await site.callAs('jonas', SAVE, { ...reopening, userid: omar });
  await services.get(CoreOfflineQueue).sendAll();
  expect(gradesOf(omar)).toMatchObject([{ attempt: 0, grade: null }]);
  expect(await services.get(AddonModAssignOfflineProvider).getGrades(assign.id, siteId)).toMatchObject([
    { isRefused: true },
  ]);

  site.faults.set(SAVE, { kind: 'lost' });
  await grade(assign, lea, { grade: 5, addattempt: true });
  site.faults.clear();
  await grade(assign, lea, { grade: 6, addattempt: true });
  expect(attemptsOf(lea)).toHaveLength(2);
  expect(gradesOf(lea)).toMatchObject([{ attempt: 0, grade: 6 }]);
});

test('who gets another attempt can read what was said to the last one', async () => {
  const assign = await find('Essay outline');
  await grade(assign, idOf('omar'), { grade: 9, plugindata: { comments: 'Name your sources' }, addattempt: true });
  const { submission, feedback } = await site.callAs('omar', 'mod_assign_get_submission_status', {
    assignid: assign.id,
    userid: 0,
  });
  expect(submission!.status).toBe('reopened');
  const seenByGrader = await provider.getSubmissionStatus(assign.id, idOf('omar'), siteId);
  const { grading } = seenByGrader;
  expect([grading!.grade, grading!.gradebookgrade]).toEqual([undefined, 9]);
  expect(provider.getPluginText(feedback!.plugins![0])).toBe('Name your sources');
});

it.each([
  ['Speech before the council', 'mina', 'rubric'],
  ['Set in the course’s grades', 'omar', 'outcomes'],
  ['Essay outline', 'lea', 'grade'],
] as const)('a comment on "%s" changes nothing else', async (name, username, untouched) => {
  const assign = await find(name);
  const before = structuredClone(given(assign, idOf(username))?.[untouched]);
  await grade(assign, idOf(username), { plugindata: { comments: 'Only this' } });
  const after = given(assign, idOf(username))!;
  expect(after.comment).toBe('Only this');
  expect(after[untouched]).toEqual(before ?? {});
});

test('points wait for nobody’s new maximum, and a comment needs none', async () => {
  const assign = await find('Essay outline');
  const lea = idOf('lea');
  await expect(grade(assign, lea, { grade: 9 }, undefined, 10)).rejects.toThrow('changed elsewhere');
  await grade(assign, lea, { plugindata: { comments: 'Only this' } }, undefined, 10);
  expect(given(assign, lea)?.comment).toBe('Only this');
});

test('who may not know a name gets a number, and learners hear of a grade once it is released', async () => {
  const assign = await find('Critique without names');
  const [row] = (await provider.getSubmissions(assign.id, siteId)).filter(({ status }) => status === 'submitted');
  expect(row.userfullname).toBeUndefined();
  expect(site.world.getUser(row.submitid)).toBeUndefined();
  const status = await provider.getSubmissionStatus(assign.id, row.submitid, siteId);
  expect(JSON.stringify(status)).not.toMatch(/Mina|الحداد/);
  await grade(assign, row.submitid, { grade: 3 });

  const graded = gradesAt(site.world).find((candidate) => candidate.assign === assign.id)!;
  const learner = site.world.getUser(graded.user)!.username;
  const ask = () => site.callAs(learner, 'mod_assign_get_submission_status', { assignid: assign.id, userid: 0 });
  expect((await ask()).feedback).toBeUndefined();
  graded.state = 'released';
  expect((await ask()).feedback).toMatchObject({ gradefordisplay: 'Convincing' });
});

test('a tutor sees the rows of one group, and each number is that of the rows behind it', async () => {
  const assign = await find('Guide through the harbour');
  const course = site.world.getCourse(assign.course)!;
  const [morning] = course.groups;
  morning.members.add(idOf('jonas'));
  const { submissions } = await site.callAs('jonas', 'mod_assign_get_submissions', { assignid: assign.id });
  expect(submissions.map(({ submitid }) => submitid).sort()).toEqual([idOf('mina'), idOf('lea')]);

  const outline = await find('Essay outline');
  const participants = await provider.getSubmissions(outline.id, siteId);
  expect(summarise(inGroup(participants, morning.id), outline)).toMatchObject({
    participantcount: 2,
    submissionssubmittedcount: 1,
    submissionsneedgradingcount: 0,
  });
  expect(summarise(inGroup(participants, 0), outline)).toMatchObject({
    participantcount: 3,
    submissionsneedgradingcount: 1,
  });
});

test('a grade for the whole team replaces no colleague’s that its giver has not seen', async () => {
  const assign = await find('Guide through the harbour');
  const [mina, lea] = [idOf('mina'), idOf('lea')];
  site.world.getCourse(assign.course)!.groups[0].members.add(idOf('jonas'));
  await site.callAs('mina', 'mod_assign_save_submission', {
    assignid: assign.id,
    plugindata: { onlinetext: 'To the harbour' },
    timemodified: 0,
    editid: 'm',
    submit: true,
    acceptstatement: false,
  });
  const seen = await provider.getSubmissionStatus(assign.id, mina, siteId);
  const byJonas = { assignid: assign.id, userid: lea, attemptnumber: 0, timemodified: 0, editid: 'x' };
  await site.callAs('jonas', SAVE, { ...byJonas, grade: 40, plugindata: { comments: 'By Jonas' } });
  const forAll = { assignid: assign.id, userid: mina, attemptnumber: 0, editid: 'y', grade: 90, applytoall: true };
  const versions = ({ grading }: typeof seen) => ({
    timemodified: grading!.timemodified,
    teammodified: grading!.team?.timemodified,
  });
  await expect(site.callAs('ada', SAVE, { ...forAll, ...versions(seen) })).rejects.toThrow('Jonas Lind has graded');
  expect(given(assign, lea)).toMatchObject({ grade: 40, comment: 'By Jonas' });

  const now = await site.callAs('ada', 'mod_assign_get_submission_status', { assignid: assign.id, userid: mina });
  expect(now.grading!.team!.given).toMatchObject([{ grade: '40 / 100', hascomment: true }]);
  await site.callAs('ada', SAVE, { ...forAll, ...versions(now) });
  expect([mina, lea].map((id) => given(assign, id)!.grade)).toEqual([90, 90]);
  // Teams are counted, not their members.
  expect(summarise(await provider.getSubmissions(assign.id, siteId), assign).participantcount).toBe(2);
  expect(summarise(await provider.getSubmissions(assign.id, siteId), assign).submissiondraftscount).toBe(1);
  // Who hands in together doesn't read the grades of the others.
  const ofLea = await site.callAs('mina', 'mod_assign_get_submission_status', { assignid: assign.id, userid: lea });
  expect(JSON.stringify(ofLea)).not.toMatch(/\b90\b|graded/);
});

test('blind marking gives no name away in comments, nor who has yet to hand in', async () => {
  const assign = await find('Guide through the harbour');
  Object.assign(site.world.getModule(assign.cmid)!.module.data, { blindmarking: true });
  const saved = await site.callAs('mina', 'mod_assign_save_submission', {
    assignid: assign.id,
    plugindata: { onlinetext: 'To the harbour' },
    timemodified: 0,
    editid: 'm',
    submit: true,
    acceptstatement: false,
  });
  const area = {
    contextlevel: 'module',
    instanceid: assign.cmid,
    component: 'assignsubmission_comments',
    itemid: saved.submission!.id,
    area: 'submission_comments',
  };
  await site.callAs('mina', 'core_comment_add_comment', { ...area, content: 'Please read page 2' });
  const [comment] = (await site.callAs('ada', 'core_comment_get_comments', { ...area, from: 0, count: 9 })).comments;
  expect(comment).toMatchObject({
    userid: 0,
    fullname: expect.stringMatching(/^Participant \d+$/),
    profileimageurl: '',
  });

  const [{ submitid }] = await provider.getSubmissions(assign.id, siteId);
  const { memberstosubmit } = await provider.getSubmissionStatus(assign.id, submitid, siteId);
  expect(memberstosubmit).not.toContain(idOf('lea'));
  expect(memberstosubmit).toHaveLength(1);
});

test('a thousand submissions are downloaded fifty at a time, and each is there without a connection', async () => {
  const assign = await find('Essay outline');
  const course = site.world.getCourse(assign.course)!;
  for (const { id } of site.world.users.filter(({ username }) => username.startsWith('student'))) {
    site.world.enrol(course, id, 'student');
  }
  const module = { id: assign.cmid, modname: 'assign', name: assign.name } as CoreCourseModuleRecord;
  site.calls.length = 0;
  await services.get(AddonModAssignPrefetchHandler).prefetch(module, assign.course, true, undefined, siteId);
  expect(site.calls.filter((call) => call.startsWith('mod_assign')).length).toBeLessThanOrEqual(1003 / 50 + 3);

  site.faults.set('*', { kind: 'drop' });
  expect(await provider.getSubmissions(assign.id, siteId)).toHaveLength(1003);
  const { submission } = await provider.getSubmissionStatus(assign.id, idOf('omar'), siteId);
  expect(provider.getPluginText(submission!.plugins[0])).toContain('Hanseatic');
});

it.each([
  ['7,5', 'de', 7.5],
  ['7.5', 'de', 7.5],
  ['7,5', 'en', 7.5],
  ['٧٫٥', 'ar', 7.5],
  ['1,000', 'en', 1000],
  ['1.000', 'de', 1000],
  ['0.125', 'de', 0.125],
  ['0', 'en', 0],
  ['-1', 'en', undefined],
  ['7 or 8', 'en', undefined],
  ['7,5,5', 'en', undefined],
])('"%s" typed in %s is %s', (text, locale, number) => {
  expect(readGrade(text, locale)).toBe(number);
});

test('a learner sees the grade of what is handed in elsewhere', async () => {
  const assign = await find('A talk in the museum');
  await grade(assign, idOf('mina'), { grade: 16 });
  const { feedback } = await site.callAs('mina', 'mod_assign_get_submission_status', {
    assignid: assign.id,
    userid: 0,
  });
  expect(feedback?.gradefordisplay).toContain('16');
});

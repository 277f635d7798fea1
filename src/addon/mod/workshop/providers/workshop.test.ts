import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';
import type { PracticeModule } from '@site/world';

import { createServices } from '../../../../testing/services';
import type { PracticeWorkshop } from '../practice/workshops';
import { AddonModWorkshopModule } from '../workshop.module';
import { AddonModWorkshopOfflineProvider } from './offline';
import { AddonModWorkshopPrefetchHandler } from './prefetch-handler';
import { AddonModWorkshopProvider } from './workshop';

let site: PracticeSite;
let services: Injector;
const moduleOf = (name: string): Omit<PracticeModule, 'data'> & { data: PracticeWorkshop; course: number } =>
  site.world.getModules('workshop').find((module) => module.name === name)!;
const signIn = async (username: string): Promise<string> => {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');

  return sites.newSite(siteUrl, token);
};

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/workshop'] });
  services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModWorkshopModule]);
});
afterEach(() => site.stop());

test('the site keeps phases, limits, required parts and groups', async () => {
  const { instance: workshopid, data } = moduleOf('Page one');
  const save = (params: object) =>
    site.callAs('mina', 'mod_workshop_save_submission', { workshopid, title: 'A', content: '<p>B</p>', ...params });

  await expect(save({ content: '<p> </p>' })).rejects.toThrow(/wants a text/);
  await expect(save({ title: ' ' })).rejects.toThrow(/needs a title/);
  await save({});
  data.submissionend = site.world.time - 1;
  await expect(save({})).rejects.toThrow(/ended on/);
  data.phase = 3;
  await expect(save({ deleted: true })).rejects.toThrow(/has ended/);

  // An assistant sees only the groups that they belong to.
  const grouped = moduleOf('Eleven umbrellas').instance;
  const list = { workshopid: grouped, list: 'report', groupid: 0, from: 0, count: 20 } as const;
  expect((await site.callAs('ada', 'mod_workshop_get_submissions', list)).items).toHaveLength(2);
  expect((await site.callAs('jonas', 'mod_workshop_get_submissions', list)).items).toHaveLength(0);
  await expect(site.callAs('mina', 'mod_workshop_get_submissions', list)).rejects.toThrow(/may not see/);
});

test('nothing tells who wrote or assessed where names are hidden, nor what is not to be known yet', async () => {
  const { instance: workshopid, data } = moduleOf('Posters without names');
  const omar = String(site.world.getUser('omar')!.id);
  const { assessments } = await site.callAs('mina', 'mod_workshop_get_reviewer_assessments', { workshopid });
  const seen = [
    assessments[0].submission,
    await site.callAs('mina', 'mod_workshop_get_submission', { submissionid: assessments[0].submission!.id! }),
  ];
  expect(JSON.stringify(seen)).not.toMatch(new RegExp(`omar|haddad|:${omar}\\b`, 'i'));

  const own = data.submissions.find(({ user }) => user === site.world.getUser('mina')!.id)!;
  const received = () => site.callAs('mina', 'mod_workshop_get_submission', { submissionid: own.id });
  expect((await received()).submission.reviewedby).toEqual([]);
  data.phase = 5;
  const { reviewedby, submissiongrade } = (await received()).submission;
  expect([reviewedby!.length, submissiongrade]).toEqual([1, 40]);
  expect(reviewedby![0]).not.toHaveProperty('userid');
});

test('a download takes one call for 20 submissions, and what it brought can be read without the site', async () => {
  const siteId = await signIn('ada');
  const { id, instance, course } = moduleOf('Everybody writes');
  const workshops = services.get(AddonModWorkshopProvider);
  const module = await services.get(CoreCourseProvider).getModule(id, course, siteId);
  site.calls.length = 0;
  await services.get(AddonModWorkshopPrefetchHandler).prefetch(module, course, true, undefined, siteId);
  const batches = site.calls.filter((name) => name === 'mod_workshop_get_whole_submissions');
  expect(batches).toHaveLength(1000 / 20);
  expect(site.calls.length - batches.length).toBeLessThan(12);

  site.faults.set('*', { kind: 'drop' });
  const { items } = await workshops.getSubmissions(instance, 'report', { from: 980, count: 20 }, siteId);
  expect(items).toHaveLength(20);
  const { submission } = await workshops.getSubmission(items[3].id!, siteId);
  const [{ id: assessmentid }] = submission.reviewedby!;
  expect((await workshops.getAssessment(assessmentid, siteId)).form.data).toHaveProperty('grade_0');
});

test('a refresh of the workshop brings what a teacher has written to the reviewers', async () => {
  const { id, instance, data } = moduleOf('Posters without names');
  const siteId = await signIn('mina');
  const workshops = services.get(AddonModWorkshopProvider);
  const [{ id: assessmentid }] = await workshops.getReviewerAssessments(instance, siteId);
  await workshops.getAssessment(assessmentid, siteId);

  await site.callAs('ada', 'mod_workshop_evaluate_assessment', { assessmentid, feedbackreviewer: 'Fair and kind.' });
  data.phase = AddonModWorkshopProvider.PHASE_CLOSED;
  await workshops.invalidateWorkshopData(id, siteId);
  expect((await workshops.getAssessment(assessmentid, siteId)).feedbackreviewer).toBe('Fair and kind.');
});

test('an assessment that was begun before an update has its answers', async () => {
  const offline = services.get(AddonModWorkshopOfflineProvider);
  const siteId = await signIn('mina');
  const place = { kind: 'assessment', workshopid: 1, cmid: 1, assessmentid: 1, title: '', hasfiles: false } as const;
  const values = { 0: { grade: 7, peercomment: 'Bright' } };
  const before = { ...place, values, data: { grade_0: '', peercomment_0: '' } };
  Object.assign(offline, { version: 1 });
  await offline.inForm(before, undefined, siteId).write(before, {});
  Object.assign(offline, { version: 2 });
  expect((await offline.getDrafts(1, siteId)).map(({ draft }) => draft!.work)).toEqual([{ ...place, values }]);
});

/*
 * Runs the competency provider against a practice site that is started once and shared by the
 * tests. Each test gets new services and begins signed in as mina. The expected ratings come from
 * the evidence that the practice content dates back from now.
 */
import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { ratingOf } from '../rating';
import type { AddonCompetencyPlanRecord } from '../server';
import { AddonCompetencyProvider } from './competency';

/**
 * Matched as a part of the error, so the wording of its message may change.
 */
const REFUSED = { errorcode: 'nopermissions' };
let site: PracticeSite;
let services: Injector;
let competencies: AddonCompetencyProvider;

beforeAll(async () => {
  site = await PracticeSite.start({ content: ['addon/competency'] });
});
afterAll(() => site.stop());

beforeEach(async () => {
  services = createServices();
  useKeysAsTexts(services);
  competencies = services.get(AddonCompetencyProvider);
  await signIn('mina');
});

/**
 * Later calls that name no site are made as this user, which is how a test changes sides halfway.
 */
async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

const courseNamed = (name: string) => site.world.courses.find(({ fullname }) => fullname === name)!;
/**
 * A function, because the site doesn't exist until `beforeAll` has run.
 */
const mina = () => site.world.getUser('mina')!.id;
const findPlan = async (name: string): Promise<AddonCompetencyPlanRecord> =>
  (await competencies.getLearningPlans(mina())).find((plan) => plan.name === name)!;

/** The rating of the report: in the list, then on its own page. */
async function ratingsOfReport(place: { planId: number } | { courseId: number }): Promise<(string | undefined)[]> {
  const { competencies: list } =
    'planId' in place
      ? await competencies.getLearningPlan(place.planId)
      : await competencies.getCourseCompetencies(place.courseId);
  const entry = list.find(({ competency }) => competency.idnumber === 'LAB-3')!;
  // `place` carries either the plan or the course, so both reads ask about the same one.
  const page = await competencies.getUserCompetency({ ...place, competencyId: entry.competency.id });

  return [ratingOf(entry)?.gradename, ratingOf(page)?.gradename];
}

test('a rating is the same in the list and on its own page, and a plan that has ended keeps it', async () => {
  const active = await findPlan('Laboratory assistant, first year');
  const ended = await findPlan('Getting started');
  const { id: courseId } = courseNamed('Working in the laboratory');

  // The newest grade is the 0 from 6 days ago. The ended plan stops 100 days ago and finds the 1
  // from 150 days ago; the course sees its own 0.
  expect(await ratingsOfReport({ planId: active.id })).toEqual(['Not yet competent', 'Not yet competent']);
  expect(await ratingsOfReport({ planId: ended.id })).toEqual(['Competent', 'Competent']);
  expect(await ratingsOfReport({ courseId })).toEqual(['Not yet competent', 'Not yet competent']);
});

test('only teachers see how others are rated', async () => {
  const { id: courseId } = courseNamed('Working in the laboratory');
  // Looked up while mina is still signed in: omar may not list her plans.
  const { id: planId } = await findPlan('Getting started');
  // A function, so that the calls are made anew for each user.
  const reads = () => [
    competencies.getLearningPlans(mina()),
    competencies.getLearningPlan(planId),
    competencies.getCourseCompetencies(courseId, mina()),
  ];

  await signIn('omar');
  for (const read of reads()) {
    await expect(read).rejects.toMatchObject(REFUSED);
  }
  await signIn('ada');
  await Promise.all(reads());
});

test('a course with 500 competencies takes one call', async () => {
  // Signing in and earlier tests may have left calls here. Emptying the array keeps the comparison
  // below to this one read.
  site.calls.length = 0;
  const { id } = courseNamed('Everything at once');
  expect((await competencies.getCourseCompetencies(id)).competencies).toHaveLength(500);
  expect(site.calls).toEqual(['core_competency_get_course_competencies']);
});

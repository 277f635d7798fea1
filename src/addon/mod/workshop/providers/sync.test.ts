import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';
import type { PracticeModule } from '@site/world';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import type { PracticeWorkshop } from '../practice/workshops';
import { toData } from '../classes/answers';
import { AddonModWorkshopModule } from '../workshop.module';
import { type AddonModWorkshopAssessmentWork, AddonModWorkshopOfflineProvider, isSubmission } from './offline';

async function start() {
  const site = await PracticeSite.start({ content: ['addon/mod/workshop'] });
  const moduleOf = (name: string): Omit<PracticeModule, 'data'> & { data: PracticeWorkshop } =>
    site.world.getModules('workshop').find((module) => module.name === name)!;

  return { site, moduleOf };
}

test('whatever goes wrong, the submission is what its author wanted last, and never two', async () => {
  const { site, moduleOf } = await start();
  const { id: cmid, instance: workshopid, data } = moduleOf('Page one');
  const omar = data.submissions[0].id;
  /** By user and device: the title, or nothing for what was deleted. */
  const wishes = new Map<string, (string | undefined)[]>();
  let number = 0;

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 200,
    features: [AddonModWorkshopModule],
    act: async ({ services, username, siteId, device, random }) => {
      const offline = services.get(AddonModWorkshopOfflineProvider);
      const told = wishes.get(username) ?? [];
      wishes.set(username, told);
      const waiting = (await offline.getItems(workshopid, siteId)).find(isSubmission);
      const isDeleted = !!waiting?.work.deleted;
      const title = isDeleted ? waiting!.work.title : `Version ${++number}`;
      const deleted = !isDeleted && random() < 0.3;
      told[device] = deleted ? undefined : title;
      await offline.save(
        {
          kind: 'submission',
          workshopid,
          cmid,
          submissionid: username === 'omar' ? omar : undefined,
          title,
          content: title,
          hasfiles: false,
          deleted,
        },
        {},
        siteId,
      );
    },
  });

  expect(left).toEqual([]);
  for (const [username, told] of wishes) {
    const all = data.submissions.filter(({ user }) => user === site.world.getUser(username)!.id);
    expect(all.length, username).toBeLessThan(2);
    const [kept] = all.filter(({ deleted }) => !deleted);
    expect(told, username).toContain(kept?.title);
    expect(kept?.content ?? '').toBe(kept?.title ?? '');
  }
  await site.stop();
});

test('an assessment arrives once, and one that comes too late stays on the device with the reason', async () => {
  const { site, moduleOf } = await start();
  const { id: cmid, instance: workshopid, data } = moduleOf('A letter to nobody');
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModWorkshopModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const offline = services.get(AddonModWorkshopOfflineProvider);
  const [first, second] = data.assessments;
  const answers = (grade: number) => ({ 0: { grade, peercomment: '' }, 1: { grade: 10, peercomment: '' } });
  const describe = (assessmentid: number): AddonModWorkshopAssessmentWork => ({
    kind: 'assessment',
    workshopid,
    cmid,
    title: 'The lighthouse keeper’s cat',
    assessmentid,
    values: answers(0),
    feedbackauthor: 'Salt &amp; light',
    hasfiles: false,
  });
  const assess = (assessmentid: number) => offline.save(describe(assessmentid), {}, siteId);

  site.faults.set('mod_workshop_save_assessment', { kind: 'lost' });
  await assess(first.id);
  await services.get(CoreOfflineQueue).sendAll();
  expect(await offline.getItems(workshopid, siteId)).toEqual([]);
  expect(first).toMatchObject({ share: 0.5, feedback: 'Salt &amp; light', weight: 1 });

  // Its reviewer has gone on with another device, and this one knows nothing of it.
  const work = describe(first.id);
  const change = (changes: Partial<AddonModWorkshopAssessmentWork>) =>
    offline.save({ ...work, ...changes }, { base: { work } }, siteId);
  first.data = toData(answers(5));
  await change({ feedbackauthor: 'More salt' });
  expect(first).toMatchObject({ data: { grade_0: 5 }, feedback: 'More salt' });
  await expect(change({ values: answers(7) })).rejects.toBeTruthy();
  const [refused] = await offline.getItems(workshopid, siteId);
  expect(refused.problem!.theirs).toEqual({ 'values.0.grade': 5 });
  await offline.remove(refused);

  second.reviewer = site.world.getUser('lea')!.id;
  await expect(assess(second.id)).rejects.toThrow(/no longer yours/);
  const [left] = await offline.getItems(workshopid, siteId);
  expect(left).toMatchObject({ isRefused: true, problem: { text: expect.stringContaining('Salt') } });
  expect(second.share).toBeUndefined();
  await site.stop();
});

interface Judged {
  id: number;
  feedback?: string;
  feedbackreviewer?: string;
}

test('whatever goes wrong, the last word of a teacher counts', async () => {
  const { site, moduleOf } = await start();
  const { id: cmid, instance: workshopid, data } = moduleOf('A letter to nobody');
  data.phase = 4;
  /** By submission or assessment: what each device was told last. */
  const told = new Map<Judged, string[]>();
  let number = 0;

  const left = await walkOffline({
    site,
    users: ['ada'],
    steps: 200,
    features: [AddonModWorkshopModule],
    act: async ({ services, siteId, device, random, pick }) => {
      const offline = services.get(AddonModWorkshopOfflineProvider);
      const isSubmission = random() < 0.5;
      const thing = pick<Judged>((isSubmission ? data.submissions : data.assessments).slice(0, 3));
      const own = told.get(thing) ?? [];
      told.set(thing, own);
      const text = (own[device] = `Text ${++number}`);
      const place = { workshopid, cmid, title: 'A letter' };
      await offline.keep(
        isSubmission
          ? { ...place, kind: 'submissionevaluation', submissionid: thing.id, gradeover: 5, feedbackauthor: text }
          : { ...place, kind: 'assessmentevaluation', assessmentid: thing.id, feedbackreviewer: text },
        {},
        siteId,
      );
    },
  });

  expect(left).toEqual([]);
  for (const [{ feedback, feedbackreviewer }, texts] of told) {
    expect(texts.some((text) => text === feedback || text === feedbackreviewer)).toBe(true);
  }
  await site.stop();
});

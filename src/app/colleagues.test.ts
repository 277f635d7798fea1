// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { AddonModAssignModule } from '@addon/mod/assign/assign.module';
import { gradeOf } from '@addon/mod/assign/practice/grades';
import { AddonModAssignProvider } from '@addon/mod/assign/providers/assign';
import { AddonModAssignOfflineProvider } from '@addon/mod/assign/providers/offline';
import { AddonModDataModule } from '@addon/mod/data/data.module';
import { AddonModDataProvider } from '@addon/mod/data/providers/data';
import { AddonModDataOfflineProvider, type AddonModDataWork } from '@addon/mod/data/providers/offline';
import { AddonModForumModule } from '@addon/mod/forum/forum.module';
import { AddonModForumProvider } from '@addon/mod/forum/providers/forum';
import { AddonModForumOfflineProvider, type AddonModForumWork } from '@addon/mod/forum/providers/offline';
import { AddonModWikiOfflineProvider, type AddonModWikiWork } from '@addon/mod/wiki/providers/offline';
import { AddonModWikiProvider } from '@addon/mod/wiki/providers/wiki';
import { AddonModWikiModule } from '@addon/mod/wiki/wiki.module';
import {
  type AddonModWorkshopAssessmentWork,
  AddonModWorkshopOfflineProvider,
  type AddonModWorkshopSubmissionEvaluationWork,
} from '@addon/mod/workshop/providers/offline';
import { AddonModWorkshopProvider } from '@addon/mod/workshop/providers/workshop';
import { AddonModWorkshopModule } from '@addon/mod/workshop/workshop.module';
import { PracticeSite } from '@site/server';

import { SharedText, walkForms } from '../testing/form-walk';
import { walkOffline } from '../testing/offline-walk';

const STEPS = 150;

let site: PracticeSite;

beforeEach(() => void vi.stubGlobal('matchMedia', () => ({ matches: false })));
afterEach(() => site.stop());

async function start(activity: string, name: string) {
  site = await PracticeSite.start({ content: [`addon/mod/${activity}`] });

  return site.world.getModules(activity).find((module) => module.name === name)!;
}

test('whatever goes wrong, nobody replaces an unseen version of a post', async () => {
  const { instance: forumid, data } = await start('forum', 'Plans of the groups');
  const [{ id: discussionid, posts }] = data.discussions;
  const [post] = posts;
  post.user = site.world.getUser('ada')!.id;
  await walkForms<AddonModForumWork>({
    site,
    feature: AddonModForumModule,
    username: 'ada',
    steps: STEPS,
    offline: AddonModForumOfflineProvider,
    read: async (services, siteId) => {
      const whole = await services.get(AddonModForumProvider).getDiscussion(discussionid, siteId);
      const { subject, message, written } = whole.posts.find(({ id }) => id === post.id) ?? whole.discussion;

      return { kind: 'edit', forumid, discussionid, postid: post.id, subject, message: written ?? message };
    },
    textIn: ({ message }) => message,
    write: (work, text) => (work.message = `<p>${text}</p>`),
    onSite: () => post.message,
    change: (text) => (post.message = `<p>${text}</p>`),
  });
});

test('whatever goes wrong, nobody replaces an unseen version of a wiki page', async () => {
  const { id: cmid, instance: wikiid, data } = await start('wiki', 'Handbook');
  const page = data.subwikis[0].pages[1];
  await walkForms<AddonModWikiWork>({
    site,
    feature: AddonModWikiModule,
    username: 'mina',
    steps: STEPS,
    offline: AddonModWikiOfflineProvider,
    read: async (services, siteId) => {
      const wikis = services.get(AddonModWikiProvider);
      const { title, content = '' } = await wikis.getPageForEditing(page.id, undefined, false, siteId);

      return { cmid, wikiid, groupid: 0, userid: 0, pageid: page.id, title, content };
    },
    textIn: ({ content }) => content,
    write: (work, text) => (work.content = `<p>${text}</p>`),
    onSite: () => page.source,
    change: (text) => Object.assign(page, { source: `<p>${text}</p>`, version: page.version + 1 }),
  });
});

test('whatever goes wrong, nobody replaces an unseen version of an entry', async () => {
  const { id: cmid, instance: databaseid, data, name } = await start('data', 'Herbarium');
  const [entry] = data.entries;
  const [{ id: field }] = data.fields;
  const control = `f_${field}`;
  await walkForms<AddonModDataWork>({
    site,
    feature: AddonModDataModule,
    username: 'ada',
    steps: STEPS,
    offline: AddonModDataOfflineProvider,
    read: async (services, siteId) => {
      const { groupid, contents } = (await services.get(AddonModDataProvider).getEntry(entry.id, 0, siteId)).entry;
      const values = { [control]: contents[field]?.content ?? '' };

      return { databaseid, cmid, action: 'edit', entryid: entry.id, groupid, name, values };
    },
    textIn: ({ values }) => values[control],
    write: ({ values }, text) => (values[control] = text),
    onSite: () => entry.contents[field]?.content,
    change: (text) => (entry.contents[field] = { ...entry.contents[field], content: text }),
  });
});

test('whatever goes wrong, nobody replaces an unseen version of what a teacher says', async () => {
  const { id: cmid, instance: workshopid, data } = await start('workshop', 'A letter to nobody');
  data.phase = 4;
  const [submission] = data.submissions;
  await walkForms<AddonModWorkshopSubmissionEvaluationWork>({
    site,
    feature: AddonModWorkshopModule,
    username: 'ada',
    steps: STEPS,
    offline: AddonModWorkshopOfflineProvider,
    read: async (services, siteId) => {
      const {
        title,
        published,
        feedbackauthor = '',
      } = (await services.get(AddonModWorkshopProvider).getSubmission(submission.id, siteId)).submission;
      const place = { workshopid, cmid, submissionid: submission.id };

      return { kind: 'submissionevaluation', ...place, title, published: !!published, gradeover: -1, feedbackauthor };
    },
    textIn: ({ feedbackauthor }) => feedbackauthor,
    write: (work, text) => (work.feedbackauthor = `<p>${text}</p>`),
    onSite: () => submission.feedback,
    change: (text) => (submission.feedback = `<p>${text}</p>`),
  });
});

test('whatever goes wrong, nobody replaces an unseen version of an assessment', async () => {
  const { id: cmid, instance: workshopid, data } = await start('workshop', 'A letter to nobody');
  const mina = site.world.getUser('mina')!.id;
  const assessment = data.assessments.find(({ reviewer }: { reviewer: number }) => reviewer === mina);
  const dataWith = (text: string) => ({ grade_0: 5, peercomment_0: text, grade_1: 5, peercomment_1: '' });
  Object.assign(assessment, { data: dataWith('First'), feedback: 'For you' });
  await walkForms<AddonModWorkshopAssessmentWork>({
    site,
    feature: AddonModWorkshopModule,
    username: 'mina',
    steps: STEPS,
    offline: AddonModWorkshopOfflineProvider,
    read: async (services, siteId) => {
      const { form } = await services.get(AddonModWorkshopProvider).getAssessment(assessment.id, siteId);
      const values = {
        0: { grade: 5, peercomment: form!.data!['peercomment_0'] },
        1: { grade: 5, peercomment: '' },
      };
      const place = { workshopid, cmid, assessmentid: assessment.id };

      return { kind: 'assessment', ...place, title: '', values, hasfiles: false, feedbackauthor: 'For you' };
    },
    textIn: ({ values }) => values[0]['peercomment'],
    write: ({ values }, text) => (values[0]['peercomment'] = text),
    onSite: () => assessment.data.peercomment_0,
    change: (text) => (assessment.data = dataWith(text)),
  });
});

test('whatever goes wrong, nobody replaces an unseen version of a grade', async () => {
  const { id, instance, course: courseid } = await start('assign', 'Until noon');
  const assignid = instance!;
  const userid = site.world.getUser('mina')!.id;
  const shared = new SharedText(site, () => gradeOf(userid, site.world.getModule(id) as never, site.world)?.comment);
  const busy = new WeakSet<object>();
  let number = 0;
  const versionOf = ({ grading, submission }: Awaited<ReturnType<AddonModAssignProvider['getSubmissionStatus']>>) => ({
    timemodified: grading?.timemodified ?? 0,
    teammodified: grading?.team?.timemodified,
    attemptnumber: submission?.attemptnumber ?? 0,
  });

  const left = await walkOffline({
    site,
    users: ['ada'],
    steps: STEPS,
    features: [AddonModAssignModule],
    act: async ({ services, siteId, device, random }) => {
      const comments = `Comment ${device} ${++number}`;
      if (random() < 0.12) {
        const status = await site.callAs('jonas', 'mod_assign_get_submission_status', { assignid, userid });
        const grade = { assignid, userid, ...versionOf(status), editid: crypto.randomUUID(), plugindata: { comments } };
        shared.begin(comments, [shared.now]);
        await site.callAs('jonas', 'mod_assign_save_grade', grade);
        site.world.pass(1);

        return;
      }
      if (busy.has(services)) {
        return;
      }
      busy.add(services);
      try {
        const assignments = services.get(AddonModAssignProvider);
        const offline = services.get(AddonModAssignOfflineProvider);
        const status = await assignments.getSubmissionStatus(assignid, userid, siteId);
        const waiting = (await offline.getGrades(assignid, siteId)).map(
          ({ work }) => work.values.plugindata?.['comments'],
        );
        const plugin = status.feedback?.plugins?.find(({ type }) => type === 'comments');
        shared.begin(comments, [plugin && assignments.getPluginText(plugin, true), ...waiting]);
        const values = { plugindata: { comments } };
        const grade = { assignid, courseid, userid, username: 'Mina', values, ...versionOf(status) };
        await offline.save(await offline.describeGrade(grade, siteId), {}, siteId).then(
          () => shared.save(comments),
          () => assignments.invalidateSubmissionStatus(assignid, siteId),
        );
      } finally {
        busy.delete(services);
      }
    },
  });

  expect(left.filter(({ isRefused }) => !isRefused)).toEqual([]);
  shared.expectNothingLost(left.map(({ work }) => work.values.plugindata.comments));
});

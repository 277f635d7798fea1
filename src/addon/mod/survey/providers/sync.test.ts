import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import { AddonModSurveyModule } from '../survey.module';
import { AddonModSurveyHelperProvider } from './helper';
import { AddonModSurveyOfflineProvider } from './offline';
import { AddonModSurveyProvider } from './survey';

const ANSWERS = { q11: 1, q12: 5, q13: 3, q21: 2, q22: 2, q30: 0, q50: 'More time, please.' };

test('answers count once, and nobody answers for the user a second time', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/survey'] });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModSurveyModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const [{ id: cmid, name, data }] = site.world.getModules('survey');
  const offline = services.get(AddonModSurveyOfflineProvider);
  const surveys = services.get(AddonModSurveyProvider);

  const questions = services
    .get(AddonModSurveyHelperProvider)
    .formatQuestions((await surveys.getSurvey(cmid, siteId)).questions);
  expect(questions.map(({ num, multiArray }) => num ?? multiArray?.length)).toEqual([
    3,
    1,
    2,
    3,
    2,
    4,
    5,
    6,
    undefined,
    7,
  ]);

  // What is missing stands at its question.
  await expect(offline.save({ cmid, name, answers: { ...ANSWERS, q12: 0 } }, {}, siteId)).rejects.toMatchObject({
    details: { fields: { q12: expect.any(String) } },
  });

  site.faults.set('mod_survey_submit_answers', { kind: 'lost' });
  await offline.save({ cmid, name, answers: ANSWERS }, {}, siteId).catch(() => undefined);
  site.faults.clear();
  await services.get(CoreOfflineQueue).sendAll();
  expect([...data.answers.values()]).toEqual([ANSWERS]);
  expect((await surveys.getSurvey(cmid, siteId)).surveydone).toBe(true);
  expect(await offline.getItems(cmid, siteId)).toEqual([]);

  // Another device was first, and this one hasn't heard of it.
  const other = site.world.getModules('survey')[1];
  const work = { cmid: other.id, name: other.name, answers: { q11: 2, q12: 2 } };
  expect((await surveys.getSurvey(other.id, siteId)).surveydone).toBe(false);
  await site.callAs('mina', 'mod_survey_submit_answers', { cmid: other.id, answers: { q11: 1, q12: 1 } });
  await expect(offline.save(work, {}, siteId)).rejects.toThrow(/already/);
  expect([...other.data.answers.values()]).toEqual([{ q11: 1, q12: 1 }]);
  expect((await surveys.getSurvey(other.id, siteId)).surveydone).toBe(true);
  await site.stop();
});

test('whatever goes wrong, each user has answered once', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/survey'] });
  const [{ id: cmid, name, data }] = site.world.getModules('survey');
  const told = new Map<string, string[]>();
  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 150,
    features: [AddonModSurveyModule],
    act: async ({ services, siteId, username }) => {
      const own = told.get(username) ?? [];
      told.set(username, own);
      const q50 = `${username} ${own.length}`;
      own.push(q50);
      await services.get(AddonModSurveyOfflineProvider).save({ cmid, name, answers: { ...ANSWERS, q50 } }, {}, siteId);
    },
  });

  for (const [username, texts] of told) {
    expect(texts).toContain(data.answers.get(site.world.getUser(username)!.id)?.q50);
  }
  // The site takes no second answer, which stays with its writer.
  expect(left.every(({ isRefused }) => isRefused)).toBe(true);
  await site.stop();
});

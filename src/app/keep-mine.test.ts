// @vitest-environment jsdom
import { type Injector, type Type, runInInjectionContext } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { AddonCalendarModule } from '@addon/calendar/calendar.module';
import { AddonCalendarProvider } from '@addon/calendar/providers/calendar';
import { AddonCalendarOfflineProvider, type AddonCalendarSaveWork } from '@addon/calendar/providers/offline';
import { saveEvent } from '@addon/calendar/testing/save-event';
import { AddonModAssignModule } from '@addon/mod/assign/assign.module';
import { AddonModAssignOfflineProvider, type AddonModAssignSubmissionWork } from '@addon/mod/assign/providers/offline';
import { EDITOR_FIELD } from '@addon/mod/assign/submission/online-text/fields';
import { AddonModFeedbackModule } from '@addon/mod/feedback/feedback.module';
import { AddonModFeedbackOfflineProvider, type AddonModFeedbackWork } from '@addon/mod/feedback/providers/offline';
import { AddonModWorkshopModule } from '@addon/mod/workshop/workshop.module';
import {
  AddonModWorkshopOfflineProvider,
  type AddonModWorkshopSubmissionEvaluationWork,
  type AddonModWorkshopSubmissionWork,
} from '@addon/mod/workshop/providers/offline';
import { CoreForm, type CoreFormOptions } from '@components/form/core-form';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../testing/services';

interface Case<Work extends object> {
  content: string;
  feature: CoreFeature;
  username?: string;
  offline: Type<CoreFormOptions<Work>['offline']>;
  begin(site: PracticeSite, services: Injector): Promise<Work> | Work;
  write(work: Work, words: string): void;
  /** Some of it may depend on what is chosen. */
  rounds?: number;
  onSite(site: PracticeSite): unknown;
  /** Part of what stands there in the end. */
  wanted: object;
}

const placeOf = (site: PracticeSite, activity: string, name: string) =>
  site.world.getModules(activity).find((module) => module.name === name)!;
const one = <Work extends object>(it: Case<Work>): Case<any> => it;

const CASES: Record<string, Case<any>> = {
  'a submission to an assignment': one<AddonModAssignSubmissionWork>({
    content: 'addon/mod/assign',
    feature: AddonModAssignModule,
    offline: AddonModAssignOfflineProvider,
    begin: (site) => {
      const { instance, course } = placeOf(site, 'assign', 'Until noon');
      const edit = { assignid: instance!, courseid: course, timemodified: site.world.time, editid: 'mine' };

      return { ...edit, kind: 'submission', submitted: false, accepted: false, typed: { [EDITOR_FIELD]: '' } };
    },
    write: (work, words) => (work.typed = { [EDITOR_FIELD]: words }),
    onSite: async (site) => {
      const assignid = placeOf(site, 'assign', 'Until noon').instance!;
      const status = await site.callAs('mina', 'mod_assign_get_submission_status', { assignid, userid: 0 });

      return status.submission!.plugins.flatMap(({ texts = [] }) => texts.map(({ source }) => source));
    },
    wanted: ['Mine'],
  }),
  'a submission to a workshop': one<AddonModWorkshopSubmissionWork>({
    content: 'addon/mod/workshop',
    feature: AddonModWorkshopModule,
    username: 'omar',
    offline: AddonModWorkshopOfflineProvider,
    begin: (site) => {
      const { id: cmid, instance: workshopid, data } = placeOf(site, 'workshop', 'Page one');
      const [{ id, title, content }] = data.submissions;

      return { kind: 'submission', workshopid: workshopid!, cmid, submissionid: id, title, content, hasfiles: false };
    },
    write: (work, words) => Object.assign(work, { title: words, content: words }),
    onSite: (site) => placeOf(site, 'workshop', 'Page one').data.submissions[0],
    wanted: { title: 'Mine', content: 'Mine' },
  }),
  'what a teacher says': one<AddonModWorkshopSubmissionEvaluationWork>({
    content: 'addon/mod/workshop',
    feature: AddonModWorkshopModule,
    username: 'ada',
    offline: AddonModWorkshopOfflineProvider,
    begin: (site) => {
      const { id: cmid, instance: workshopid, data } = placeOf(site, 'workshop', 'A letter to nobody');
      data.phase = 4;
      const place = { workshopid: workshopid!, cmid, submissionid: data.submissions[0].id, title: '' };

      return { ...place, kind: 'submissionevaluation', published: false, gradeover: -1, feedbackauthor: '' };
    },
    write: (work, words) => Object.assign(work, { gradeover: words === 'Mine' ? 7 : 3, feedbackauthor: words }),
    onSite: (site) => placeOf(site, 'workshop', 'A letter to nobody').data.submissions[0],
    wanted: { gradeover: 7, feedback: 'Mine' },
  }),
  'answers of a feedback': one<AddonModFeedbackWork>({
    content: 'addon/mod/feedback',
    feature: AddonModFeedbackModule,
    offline: AddonModFeedbackOfflineProvider,
    begin: (site) => {
      const { id: cmid } = placeOf(site, 'feedback', 'Say it without your name');

      return { cmid, name: '', attempt: 0, answers: {}, page: 0, finish: false, captcha: '' };
    },
    write: ({ answers }, words) => (answers[1] = words),
    onSite: (site) => [...placeOf(site, 'feedback', 'Say it without your name').data.saved.values()],
    wanted: [{ answers: { 1: 'Mine' } }],
  }),
  'an event': one<AddonCalendarSaveWork>({
    content: '',
    feature: AddonCalendarModule,
    offline: AddonCalendarOfflineProvider,
    begin: async (_site, services) => {
      const calendar = services.get(AddonCalendarProvider);
      const { work } = await calendar.getWork(undefined, services.get(CoreSitesProvider).getCurrentSiteId());
      const data = { ...work.data, name: 'First', eventtype: 'user', timestart: 1900000000 };
      const { event } = await saveEvent(services, undefined, data);

      return (await calendar.getWork(event.id, services.get(CoreSitesProvider).getCurrentSiteId())).work;
    },
    write: ({ data }, words) => {
      const duration = words === 'Mine' ? { duration: 2, timedurationminutes: 30 } : { duration: 1 };
      Object.assign(data, { name: words, timedurationuntil: data.timestart + 600, ...duration });
    },
    rounds: 2,
    onSite: async (site) =>
      (await site.callAs('mina', 'core_calendar_get_month', { year: 2030, month: 3 })).events.map(
        ({ name, timeduration }) => [name, timeduration],
      ),
    wanted: [['Mine', 1800]],
  }),
};

let site: PracticeSite;

beforeEach(() => void vi.stubGlobal('matchMedia', () => ({ matches: false })));
afterEach(() => site.stop());

test.each(Object.entries(CASES))('"Keep mine" saves %s', async (_, it) => {
  site = await PracticeSite.start({ content: it.content ? [it.content] : [] });
  const services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([it.feature]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, it.username ?? 'mina', 'practice')).token);
  const value = await it.begin(site, services);
  const open = async (): Promise<CoreForm<any>> => {
    const form = runInInjectionContext(
      services,
      () => new CoreForm<any>({ offline: services.get(it.offline), saved: () => undefined, patience: Infinity }),
    );
    await form.begin({ value, askedAt: performance.now() });

    return form;
  };
  const mine = await open();
  const theirs = await open();
  it.write(theirs.value, 'Theirs');
  expect(await theirs.save()).toBe(true);
  theirs.end();

  it.write(mine.value, 'Mine');
  for (let round = 0; round < (it.rounds ?? 1); round++) {
    expect(await mine.save()).toBe(false);
    expect(Object.keys(mine.problem?.theirs ?? {})).not.toEqual([]);
    Object.keys(mine.problem!.theirs!).forEach((path) => mine.keepMine(path));
  }
  expect(await mine.save(), JSON.stringify(mine.problem)).toBe(true);
  expect(await it.onSite(site)).toMatchObject(it.wanted);
});

// @vitest-environment jsdom
import { Injectable, Injector, inject, runInInjectionContext } from '@angular/core';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';

import { WebFiles } from '@platform/files/web-files';
import type { CoreSiteFile } from '@classes/attachment';
import { CoreNetworkError, CoreRefusedError } from '@classes/errors';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFileProvider } from '@providers/file';
import { CorePageVisibility } from '@providers/nav/page-view';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import { CoreOfflineQueue, type CoreOfflineSending } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';
import { PracticeError, definePractice } from '@site/practice';
import { PracticeSite } from '@site/server';

import type { MemoryFiles } from '../../testing/memory-files';
import { passTime } from '../../testing/pass-time';
import { createServices, useKeysAsTexts } from '../../testing/services';
import { CoreForm, type CoreFormOptions } from './core-form';

interface Step {
  survey: number;
  page: number;
  answers: Record<string, { grade: number; remark: string }>;
}

interface Plan {
  id: number;
  title: string;
  room: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    test_save_step: { params: Step; answer: { next: number } };
    test_save_plan: {
      params: { id: number; plan: Omit<Plan, 'id'>; photos: number; notes: number; read?: number };
      answer: null;
    };
  }
}

@Injectable({ providedIn: 'root' })
class SurveyOffline extends CoreOfflineBaseProvider<Step, number, { next: number }> {
  readonly component = 'Survey';
  protected syncIdOf = ({ survey }: Step) => survey;
}

@Injectable({ providedIn: 'root' })
class SurveySync extends CoreSyncBaseProvider<Step> {
  protected readonly offline = inject(SurveyOffline);
  send = (step: Step, { write }: CoreOfflineSending) => write('test_save_step', step);
  describe = ({ page }: Step) => ({ name: `Page ${page}`, text: 'Answers' });
}

@Injectable({ providedIn: 'root' })
class PlanOffline extends CoreOfflineBaseProvider<Plan> {
  readonly component = 'Plan';
  protected syncIdOf = ({ id }: Plan) => id;
  protected override keyOf = ({ id }: Plan) => id;
}

@Injectable({ providedIn: 'root' })
class PlanSync extends CoreSyncBaseProvider<Plan> {
  protected readonly offline = inject(PlanOffline);
  send = async ({ id, ...plan }: Plan, { write, uploadFiles }: CoreOfflineSending) =>
    write('test_save_plan', { id, plan, photos: await uploadFiles('photos'), notes: await uploadFiles('notes') });
  override toWork = ({ plan }: { plan: Omit<Plan, 'id'> }) => plan;
  describe = ({ title }: Plan) => ({ name: title, text: title });
}

let site: PracticeSite;
let services: Injector;
const taken: Step[] = [];
const world = { plan: { title: 'Choir', room: 'A' }, read: 1, files: {} as Record<string, string[]> };

function makeForm<Work extends object>(options: CoreFormOptions<Work>): CoreForm<Work> {
  return runInInjectionContext(services, () => new CoreForm<Work>(options));
}

beforeEach(async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  site = await PracticeSite.start();
  const onSite: Record<string, CoreSiteFile[]> = { photos: [], notes: [] };
  site['practices'].push(
    definePractice({
      current: {
        test_save_plan: () => ({ plan: { ...world.plan }, read: world.read, files: onSite }),
      },
      functions: {
        test_save_plan: ({ plan, photos, notes }, { user, site }) => {
          world.plan = plan;
          for (const [name, itemid] of Object.entries({ photos, notes })) {
            if (itemid !== undefined) {
              onSite[name] = site.drafts.publish(user, itemid, `plan/${name}`);
              world.files[name] = [...site.world.files.keys()].filter((path) => path.startsWith(`plan/${name}/`));
            }
          }

          return null;
        },
        test_save_step: (step) => {
          const fields = Object.entries(step.answers).flatMap(([id, { remark }]) =>
            remark ? [] : [[`answers.${id}.remark`, 'Say why.']],
          );
          if (fields.length) {
            throw new PracticeError('incomplete', 'Some answers are missing.', true, {
              fields: Object.fromEntries(fields),
            });
          }
          taken.push(step);

          return { next: step.page + 1 };
        },
      },
    }),
  );
  services = createServices();
  useKeysAsTexts(services);
  const offline = { Survey: async () => SurveySync, Plan: async () => PlanSync };
  services.get(CoreFeaturesProvider).add([{ offline }]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);
});
afterEach(() => site.stop());

test('fifty criteria on one page after the other: errors at their fields, a draft for each page, each sent once', async () => {
  const answers = () => Object.fromEntries(Array.from({ length: 50 }, (_, id) => [id, { grade: 0, remark: 'Fine' }]));
  const open = (form: CoreForm<Step>, page: number): Promise<void> =>
    form.begin({ about: page, value: { survey: 7, page, answers: answers() } });
  const form: CoreForm<Step> = makeForm<Step>({
    offline: services.get(SurveyOffline),
    saved: (answer) => open(form, answer.next),
  });
  expect(form.isOpen).toBe(false);
  await open(form, 1);
  form.value.answers[12].remark = '';
  await form.save();
  expect(form.problem).toMatchObject({ fields: { 'answers.12.remark': 'Say why.' } });
  form.value.answers[3].remark = 'Good';
  form.noticeChanges();
  expect(form.problem).toMatchObject({ fields: { 'answers.12.remark': 'Say why.' } });
  form.value.answers[12].remark = 'Too long';
  form.noticeChanges();
  expect(form.problem?.fields).toEqual({});
  await Promise.all([form.save(), form.save()]);
  expect(taken.map(({ page, answers }) => [page, answers[12].remark])).toEqual([[1, 'Too long']]);
  expect(form.value).toMatchObject({ page: 2, answers: { 12: { remark: 'Fine' } } });

  form.value.answers[3].remark = 'Second page';
  form.noticeChanges();
  await vi.waitFor(async () => expect(await services.get(CoreOfflineStore).getAll(form.siteId)).toHaveLength(1));
  const again = makeForm<Step>({ offline: services.get(SurveyOffline) });
  const beginning = open(again, 2);
  expect(again.isBeginning, 'nobody types into fields that only look empty').toBe(true);
  await beginning;
  expect(again.isBeginning).toBe(false);
  expect(again.value.answers[3].remark).toBe('Second page');
  expect(again.isRecovered).toBe(true);

  // Somebody types on while the text before is being written.
  const remarkOnDisk = async () =>
    (await services.get(SurveyOffline).getDrafts(7)).map(({ draft }) => draft!.work.answers[3].remark);
  again.value.answers[3].remark = 'Second page, a';
  document.dispatchEvent(new Event('visibilitychange'));
  again.value.answers[3].remark = 'Second page, and more';
  await vi.waitFor(async () => expect(await remarkOnDisk()).toEqual(['Second page, a']));
  await new Promise((resolve) => setTimeout(resolve));
  again.noticeChanges();
  await vi.waitFor(async () => expect(await remarkOnDisk()).toEqual(['Second page, and more']));
});

test('two people change one record, each file finds its field, and what was read counts too', async () => {
  const file = services.get(CoreFileProvider);
  // On a busy machine the form would go on without the site's answer.
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), saved: () => undefined, patience: Infinity });
  const start = () => ({
    value: { id: 3, ...world.plan },
    files: { photos: [], notes: [] },
    askedAt: performance.now(),
    seen: { read: world.read },
  });
  await form.begin(start());
  form.value.title = 'Full choir';
  form.filesOf('photos').push(await file.writeFile('tmp/a.txt', 'a'));
  form.filesOf('notes').push(await file.writeFile('tmp/b.txt', 'b'));
  world.plan.room = 'B';
  // The page reads again when anything is stored.
  await Promise.all([form.save(), form.begin(start())]);
  expect(world).toMatchObject({
    plan: { title: 'Full choir', room: 'B' },
    files: { photos: ['plan/photos/a.txt'], notes: ['plan/notes/b.txt'] },
  });

  // The form goes on from what was saved.
  world.plan.title = 'Small choir';
  form.value.title = 'Choir';
  await form.save();
  expect(form.problem?.theirs).toEqual({ title: 'Small choir' });
  expect(world.plan.title).toBe('Small choir');
  form.keepMine('title');
  form.takeTheirs('title');
  await form.save();
  expect(world.plan.title).toBe('Choir');

  // Who gives up a change gives up nobody else's.
  world.plan.room = 'C';
  await form.begin(start());
  form.value.title = 'Trio';
  form.noticeChanges();
  const discarding = form.discard();
  expect(form.value).toMatchObject({ title: 'Choir', room: 'C' });

  world.read = 2;
  form.value.title = 'Quartet';
  await discarding;
  await form.save();
  expect(form.problem?.message).toBe('core.form.seenchanged');
  expect(world.plan.title).toBe('Choir');
  // The page may still show what was stored before.
  await form.begin({ ...start(), seen: { read: 1 }, askedAt: 0 });
  await form.save();
  expect(world.plan.title).toBe('Quartet');
  expect(await services.get(CoreOfflineStore).getAll(form.siteId)).toEqual([]);
});

test('a draft from before an update names less of what it goes by, and is saved all the same', async () => {
  const open = async (seen: Record<string, unknown>): Promise<CoreForm<Plan>> => {
    const form = makeForm<Plan>({ offline: services.get(PlanOffline) });
    await form.begin({ value: { id: 4, ...world.plan }, askedAt: performance.now(), seen });

    return form;
  };
  const before = await open({});
  before.value.title = 'Trio';
  before.noticeChanges();
  await vi.waitFor(async () => expect(await services.get(PlanOffline).getDrafts(4)).toHaveLength(1));
  const form = await open({ read: world.read });
  expect([form.value.title, form.problem]).toEqual(['Trio', undefined]);
  expect(await form.save()).toBe(true);
  expect(world.plan.title).toBe('Trio');
});

test('a form that stays open says what became of what it saved, and tries again to keep a text', async () => {
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), saved: () => undefined });
  await form.begin({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
  const app = services.get(CoreAppProvider);
  const sendAll = () => services.get(CoreOfflineQueue).sendAll(form.siteId);
  form.value.title = 'At home';
  void form.save();
  await form.whenSaved();
  expect(form.isWaiting, 'not for a moment once the site has it').toBe(false);

  for (const [title, refusal] of [
    ['On a train', undefined],
    ['Much too loud', 'Not in this house'],
  ]) {
    app.isOnline = () => false;
    form.value.title = title!;
    await form.save();
    expect(form).toMatchObject({ isWaiting: true, isChanged: false, problem: undefined });
    app.isOnline = () => true;
    if (refusal) {
      site.faults.set('test_save_plan', { kind: 'error', errorcode: 'x', message: refusal, final: true });
    }
    await sendAll();
    await vi.waitFor(() =>
      expect(form).toMatchObject({ isWaiting: !!refusal, problem: refusal && { message: refusal } }),
    );
  }
  // A dialog would only lie over it.
  expect(form.refusals).toBe(1);
  expect(vi.mocked(services.get(CoreDomUtilsProvider).showConfirm)).not.toHaveBeenCalled();

  const record = form['record']!;
  const write = vi.spyOn(record, 'write').mockRejectedValueOnce(new Error('The disk is full'));
  form.value.title = 'A bit softer';
  form.noticeChanges();
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(2));
});

test('leaving gives up what the user sees, and keeps what stands in another tab', async () => {
  const page = new CorePageVisibility();
  page.setShown(true);
  services = Injector.create({ parent: services, providers: [{ provide: CorePageVisibility, useValue: page }] });
  const value = { id: 4, title: '', room: '' };
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), value, asksBeforeLeaving: true });
  await form.beginWithOptions();
  const titles = async () => (await services.get(PlanOffline).getDrafts(4)).map(({ draft }) => draft!.work.title);
  const asked = vi.mocked(services.get(CoreDomUtilsProvider).showConfirm);
  asked.mockResolvedValue(undefined as never);

  form.value.title = 'Half a';
  page.setShown(false);
  await vi.waitFor(async () => expect(await titles()).toEqual(['Half a']));
  expect([await form.mayLeave(), asked.mock.calls.length, await titles()]).toEqual([true, 0, ['Half a']]);

  page.setShown(true);
  expect([await form.mayLeave(), asked.mock.calls.length, await titles()]).toEqual([true, 1, []]);
});

test('what is given up in a dialog over the page is gone from its form, in which the user goes on', async () => {
  const offline = services.get(PlanOffline);
  const form = makeForm<Plan>({ offline, value: { id: 6, title: '', room: '' }, saved: () => undefined });
  await form.beginWithOptions();
  form.value.title = 'Half a';
  form.noticeChanges();
  await vi.waitFor(() => expect(form['isDraftStored']).toBe(true));
  const [draft] = await offline.getDrafts(6);
  await services.get(CoreOfflineStore).discardDraft(draft);
  await vi.waitFor(() => expect(form).toMatchObject({ value: { title: '' }, isChanged: false }));
  form.value.title = 'Another one';
  expect(await form.save()).toBe(true);
  expect(world.plan.title).toBe('Another one');
});

describe('work that goes on elsewhere', () => {
  const open = async <Work extends object>(options: CoreFormOptions<Work>): Promise<CoreForm<Work>> => {
    const form = makeForm<Work>({ saved: () => undefined, ...options });
    await form.beginWithOptions();
    return form;
  };
  const type = async (form: CoreForm<any>, change: object): Promise<void> => {
    Object.assign(form.value, change);
    form.noticeChanges();
    await vi.waitFor(() => expect(form['isDraftStored']).toBe(true));
  };
  const offline = (isOffline: boolean): void => void (services.get(CoreAppProvider).isOnline = () => !isOffline);
  const sendAll = () => services.get(CoreOfflineQueue).sendAll();
  const step = (page: number): Step => ({ survey: 9, page, answers: {} });

  const openPlan = () =>
    open<Plan>({ offline: services.get(PlanOffline), value: { id: 3, ...world.plan }, askedAt: performance.now() });
  /** Tabs of a browser hear nothing of each other until the data is given back. */
  const elsewhere = async (work: () => Promise<unknown>): Promise<void> => {
    const events = services.get(CoreEventsProvider);
    const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
    const silence = vi.spyOn(events, 'trigger').mockImplementation(() => undefined);
    await work();
    silence.mockRestore();
    events.trigger(CoreOfflineQueue.CHANGED, { component: '', syncId: '' }, siteId);
  };

  test.each(['sent', 'waiting'])(
    'what another form has finished is nothing that a new one changes: %s',
    async (state) => {
      const before = taken.length;
      const options = { offline: services.get(SurveyOffline), value: step(0), next: async () => ({ survey: 10 }) };
      const form = await open<Step>(options);
      await type(form, { page: 1 });
      const other = await open<Step>({ ...options, localId: form['record']!.localId });
      expect(other.value.page).toBe(1);
      offline(state === 'waiting');
      Object.assign(other.value, { page: 2 });
      await other.save();
      await vi.waitFor(() => expect(form).toMatchObject({ value: { page: 0 }, isChanged: false, isWaiting: false }));
      await type(form, { page: 3 });
      await form.save();
      offline(false);
      await sendAll();
      expect(taken.slice(before).map(({ page, survey }) => [page, survey])).toEqual([
        [2, 9],
        [3, 10],
      ]);
    },
  );

  test('who takes back the only letter has changed nothing', async () => {
    const next = async () => ({ survey: 10 });
    const form = await open<Step>({ offline: services.get(SurveyOffline), value: step(0), next });
    await type(form, { page: 1 });
    await type(form, { page: 0 });
    await form['returnToPage']();
    expect(form).toMatchObject({ value: { survey: 9 }, isChanged: false });
  });

  test('what was begun after that in another tab of the browser is gone on with', async () => {
    const survey = services.get(SurveyOffline);
    const form = await open<Step>({ offline: survey, value: step(0) });
    const untouched = await open<Step>({ offline: survey, value: step(0) });
    await type(form, { page: 1 });
    await elsewhere(async () => {
      await (await open<Step>({ offline: survey, value: step(0) })).save();
      await type(await open<Step>({ offline: survey, value: step(0) }), { page: 2 });
    });
    await vi.waitFor(() => expect([form, untouched].map(({ value }) => value.page)).toEqual([2, 2]));
    await type(form, { page: 3 });
    expect((await survey.getDrafts(9)).map(({ draft }) => draft!.work.page)).toEqual([3]);
  });

  test('half a text is saved in another tab of the browser, and the next change begun there', async () => {
    world.plan = { title: 'Choir', room: 'A' };
    const form = await openPlan();
    await type(form, { title: 'Duo' });
    await elsewhere(async () => (await openPlan()).save());
    await vi.waitFor(() => expect(form.isChanged).toBe(false));
    await type(form, { title: 'Duo, loud' });
    expect([await form.save(), form.problem]).toEqual([true, undefined]);

    await type(form, { title: 'Tri' });
    await elsewhere(async () => {
      const other = await openPlan();
      await type(other, { title: 'Trio' });
      await other.save();
      await type(other, { title: 'Trio, lo' });
    });
    await vi.waitFor(() => expect(form.value.title).toBe('Trio, lo'));
    await form.discard();
    expect(form.value.title).toBe('Trio');
  });

  test('who types while the form reads what another tab has saved is asked before that is replaced', async () => {
    world.plan = { title: 'Choir', room: 'A' };
    offline(true);
    const form = await openPlan();
    await type(form, { title: 'Half' });
    await elsewhere(async () => {
      const other = await openPlan();
      other.value.title = 'Half and whole';
      await other.save();
    });
    await type(form, { title: 'Half a' });
    expect([await form.save(), form.problem?.message]).toEqual([false, 'core.form.theirs Half and whole']);
  });

  test.each([
    ['saved', 'waits'],
    ['saved', 'is sent'],
    ['kept as a draft', 'waits'],
    ['kept as a draft', 'is sent'],
  ])(
    'while a slow file is being %s, a newer text is saved in another tab of the browser, and %s',
    async (state, newer) => {
      world.plan = { title: 'Choir', room: 'A' };
      offline(newer === 'waits');
      const form = await openPlan();
      await type(form, { title: 'Half' });
      const files = services.get(CoreFileProvider);
      await files.writeFile('tmp/slow.mov', 'film');
      const copy = files.copyFile.bind(files);
      let finish = (): void => undefined;
      vi.spyOn(files, 'copyFile').mockImplementationOnce(async (...paths) => {
        await new Promise<void>((resolve) => (finish = resolve));

        return copy(...paths);
      });
      form.files.push({ name: 'slow.mov', fullPath: 'tmp/slow.mov' });
      const saving = state === 'saved' && form.save();
      form.noticeChanges();
      await vi.waitFor(() => expect(files.copyFile).toHaveBeenCalled());
      await elsewhere(async () => {
        const other = await openPlan();
        other.value.title = 'Half and whole';
        await other.save();
      });
      finish();
      if (!saving) {
        await vi.waitFor(() => expect(form['isDraftStored']).toBe(true));
        // The page has read its record again.
        await form['returnToPage']();
      }
      const newest = async () => (await services.get(PlanOffline).getItems(3))[0]?.work.title ?? world.plan.title;
      expect(await (saving || form.save())).toBe(false);
      expect(form.problem?.message).toBe('core.form.theirs Half and whole');
      expect([form.value.title, await newest()]).toEqual(['Half', 'Half and whole']);

      // Whoever has been told decides.
      await form.discard();
      expect(form.value.title).toBe('Half and whole');
      form.value.title = 'Half';
      expect([await form.save(), await newest()]).toEqual([true, 'Half']);
      offline(false);
      await sendAll();
      expect(world.plan.title).toBe('Half');
    },
  );

  test('who saves just when the site has taken the older version argues with nobody', async () => {
    world.plan = { title: 'Choir', room: 'A' };
    offline(true);
    const form = await openPlan();
    await type(form, { title: 'Duo' });
    await form.save();
    await type(form, { title: 'Trio' });
    offline(false);
    Object.defineProperty(document, 'hidden', { value: true, configurable: true });
    document.dispatchEvent(new Event('visibilitychange'));
    const events = services.get(CoreEventsProvider);
    let saving: Promise<boolean> | undefined;
    const listener = events.on(
      CoreOfflineQueue.CHANGED,
      () => {
        if (world.plan.title === 'Duo') {
          saving ??= form.save();
        }
      },
      form.siteId,
    );
    await sendAll();
    await vi.waitFor(() => expect(saving).toBeDefined());
    listener.off();
    delete (document as any).hidden;
    expect([await saving, form.problem, world.plan.title]).toEqual([true, undefined, 'Trio']);
  });

  test('who comes back and saves at once is asked before a newer text of others is replaced', async () => {
    world.plan = { title: 'Choir', room: 'A' };
    offline(true);
    const form = await openPlan();
    form.value.title = 'Duo';
    await form.save();
    await elsewhere(async () => {
      offline(false);
      await sendAll();
      world.plan = { title: 'Solo', room: 'B' };
      await type(await openPlan(), { title: 'Solo, lo' });
    });
    form.value.title = 'Trio';
    await form.save();
    await sendAll();
    expect(world.plan).toEqual({ title: 'Solo', room: 'B' });
  });

  test('what was withdrawn elsewhere and is saved here once more leaves alone what else is being written', async () => {
    const survey = services.get(SurveyOffline);
    const first = await open<Step>({ offline: survey, value: step(1) });
    await first.save();
    const form = await open<Step>({ offline: survey, value: step(1), localId: first['record']!.localId });
    first.end();
    const next = await open<Step>({ offline: survey, value: step(0) });
    await type(next, { page: 7 });
    next.end();
    await elsewhere(() => services.get(CoreOfflineQueue).remove(form['record']!.item!, true));
    form.value.page = 2;
    await form.save();
    expect((await survey.getDrafts(9)).map(({ draft }) => draft!.work.page)).toEqual([7]);
  });

  test('what waits is changed in another form, and then given up', async () => {
    const survey = services.get(SurveyOffline);
    offline(true);
    const options = { offline: survey, value: step(0) };
    const form = await open<Step>(options);
    Object.assign(form.value, { page: 1 });
    await form.save();
    const close = vi.fn();
    const other = await open<Step>({ ...options, localId: form['record']!.localId, removed: close });
    Object.assign(other.value, { page: 2 });
    await other.save();
    await vi.waitFor(() => expect(form).toMatchObject({ value: { page: 2 }, isChanged: false, isWaiting: true }));

    await services.get(CoreOfflineQueue).remove(other['record']!.item!);
    // Closing takes a moment, and other work changes meanwhile.
    await survey.keep(step(3));
    await vi.waitFor(() => expect(form).toMatchObject({ value: { page: 0 }, isChanged: false, isWaiting: false }));
    await vi.waitFor(() => expect(close).toHaveBeenCalledTimes(1));

    // A form that doesn't close shows what the site has, and the next "Save" replaces nothing.
    const plans = services.get(PlanOffline);
    await plans.keep({ id: 8, title: 'Duo', room: 'A' });
    const plan = await open<Plan>({ offline: plans, value: { id: 8, title: 'Trio', room: 'A' }, askedAt: 0 });
    expect(plan).toMatchObject({ value: { title: 'Duo' }, isWaiting: true });
    await services.get(CoreOfflineQueue).remove(plan['record']!.item!);
    await vi.waitFor(() =>
      expect(plan).toMatchObject({ value: { title: 'Trio' }, isChanged: false, isWaiting: false }),
    );
  });

  test('a newer text of the site is asked about before "Save" replaces it, also after other work and a restart', async () => {
    const plans = services.get(PlanOffline);
    const start = () => ({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
    world.plan = { title: 'Choir', room: 'A' };
    const form = await open<Plan>({ offline: plans, ...start() });
    await type(form, { title: 'Duo' });

    world.plan = { title: 'Trio', room: 'B' };
    await form.begin(start());
    await type(form, { title: 'Duet' });
    const later = await open<Plan>({ offline: plans, ...start() });
    const asked = { value: { title: 'Duet', room: 'B' }, problem: { theirs: { title: 'Trio' } } };
    expect(later).toMatchObject(asked);
    await services.get(SurveyOffline).keep(step(1));
    await later['returnToPage']();
    expect(later).toMatchObject(asked);
    expect([await later.save(), await later.save(), world.plan.title]).toEqual([false, false, 'Trio']);
    await vi.waitFor(async () => expect(await later.save()).toBe(true));
    expect(world.plan).toEqual({ title: 'Duet', room: 'B' });
  });

  test.each([true, false])(
    'who comes back is led to a newer text before "Save" replaces it, known before: %s',
    async (isKnown) => {
      const start = () => ({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
      world.plan = { title: 'Choir', room: 'A' };
      const form = await open<Plan>({ offline: services.get(PlanOffline), ...start() });
      offline(true);
      form.value.title = 'Duo';
      await form.save();
      await type(form, { title: 'Duet' });
      offline(false);
      world.plan.title = 'Trio';
      if (isKnown) {
        await form.begin(start());
        site.faults.set('test_save_plan', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' });
      }
      // Nobody looks at the form, so what waits is sent.
      const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
      document.dispatchEvent(new Event('visibilitychange'));
      await sendAll();
      const asked = { message: expect.any(String), theirs: { title: 'Trio' } };
      await vi.waitFor(() => expect(form.problem).toMatchObject(asked));
      hidden.mockRestore();
      site.faults.clear();
      expect([await form.save(), form.refusals, world.plan.title]).toEqual([false, 1, 'Trio']);
      expect(form.problem).toMatchObject(asked);
      await vi.waitFor(async () => expect(await form.save()).toBe(true));
      expect(world.plan.title).toBe('Duet');
    },
  );
});

test('who leaves a text that finds no room is asked first, and nobody says that it is kept', async () => {
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), value: { id: 4, title: '', room: '' } });
  await form.beginWithOptions();
  form.value.title = 'Half';
  expect(await form.mayLeave()).toBe(true);
  const dialogs = services.get(CoreDomUtilsProvider);
  const asked = vi.mocked(dialogs.showConfirm);
  expect(asked).not.toHaveBeenCalled();

  const write = vi.spyOn(form['record']!, 'write').mockRejectedValue({ errorcode: 'diskfull' });
  form.value.title = 'Half a text';
  asked.mockRejectedValueOnce(new Error('Canceled'));
  expect(await form.mayLeave()).toBe(false);
  asked.mockResolvedValue(undefined as never);
  expect(await form.mayLeave()).toBe(true);
  await form['leaveRecord']();
  expect(vi.mocked(dialogs.showToast)).not.toHaveBeenCalled();
  expect(vi.mocked(dialogs.showErrorModal)).not.toHaveBeenCalled();
  expect(write).toHaveBeenCalled();
});

test('only what the user writes counts as written, and nobody argues with their own words', async () => {
  const offline = services.get(PlanOffline);
  const app = services.get(CoreAppProvider);
  const open = async (): Promise<CoreForm<Plan>> => {
    const form = makeForm<Plan>({ offline, saved: () => undefined });
    await form.begin(start());
    return form;
  };
  const start = () => ({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
  const type = async (form: CoreForm<Plan>, title: string): Promise<void> => {
    form.value.title = title;
    form.noticeChanges();
    await vi.waitFor(() => expect(form['isDraftStored']).toBe(true));
  };
  world.plan = { title: 'Choir', room: 'A' };

  const form = await open();
  world.plan.room = 'B';
  await form.begin(start());
  expect(form).toMatchObject({ value: { room: 'B' }, isChanged: false });
  await type(form, 'Quartet');
  await type(form, 'Choir');
  expect(await offline.getDrafts(3)).toEqual([]);

  // The user has seen what somebody else has written, also when the page comes back.
  world.plan.title = 'Trio';
  form.value.title = 'Duo';
  await form.save();
  expect(form.problem?.theirs).toEqual({ title: 'Trio' });
  form.keepMine('title');
  await form['returnToPage']();
  await form.save();
  expect(world.plan.title).toBe('Duo');

  app.isOnline = () => false;
  await offline.keep({ id: 3, title: 'Solo', room: 'B' }, { base: { work: start().value, files: [] } });
  const later = await open();
  await type(later, 'Solo!');
  await type(later, 'Solo');
  expect(await offline.getDrafts(3)).toEqual([]);
  app.isOnline = () => true;
  await services.get(CoreOfflineQueue).sendAll(form.siteId);
  await later['returnToPage']();
  // What the page has read before may come only now.
  await later.begin({ ...start(), value: { id: 3, title: 'Duo', room: 'B' }, askedAt: 0 });
  expect(later).toMatchObject({ value: { title: 'Solo' }, isWaiting: false, isChanged: false });
  later.value.title = 'Solo, loud';
  expect(await later.save()).toBe(true);
  expect(world.plan.title).toBe('Solo, loud');
});

test('a refusal is newer than what was asked for before it, and a value that others set back is news', async () => {
  const offline = services.get(PlanOffline);
  const form = makeForm<Plan>({ offline, saved: () => undefined });
  const read = () => ({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
  world.plan = { title: 'Choir', room: 'A' };
  await form.begin(read());
  form.value.title = 'Duo';
  const late = read();
  world.plan.title = 'Trio';
  const saving = form.save();
  await form.begin(late);
  expect(await saving).toBe(false);
  expect(form.problem?.theirs).toEqual({ title: 'Trio' });
  const again = makeForm<Plan>({ offline });
  await again.begin(late);
  expect(again.problem?.theirs).toEqual({ title: 'Trio' });

  form.takeTheirs('title');
  form.value.room = 'B';
  expect(await form.save()).toBe(true);
  world.plan.title = 'Solo';
  await form.begin(read());
  expect(form.value.title).toBe('Solo');
  form.value.room = 'C';
  world.plan.title = 'Trio';
  await form.begin(read());
  expect(form.value).toMatchObject({ title: 'Trio', room: 'C' });
});

test('nobody else has written in a field that came while the site refused the work', async () => {
  const form = makeForm<Plan & { floor?: string }>({ offline: services.get(PlanOffline), saved: () => undefined });
  const begin = () => form.begin({ value: { id: 3, ...world.plan }, askedAt: performance.now() });
  world.plan = { title: 'Choir', room: 'A' };
  await begin();
  form.value.title = 'Duo';
  site.faults.set('test_save_plan', { kind: 'error', errorcode: 'incomplete', message: 'Which floor?', final: true });
  const saving = form.save();
  Object.assign(world.plan, { floor: '' });
  await begin();
  expect(await saving).toBe(false);
  expect(form.problem?.message).toBe('Which floor?');

  site.faults.clear();
  form.value.floor = 'Second';
  await form.save();
  expect(form.problem).toBeUndefined();
  expect(world.plan).toEqual({ title: 'Duo', room: 'A', floor: 'Second' });
});

describe('nobody quarrels with their own older version', () => {
  let form: CoreForm<Plan>;
  const save = async (title: string, photo?: string): Promise<void> => {
    form.value.title = title;
    if (photo) {
      form.filesOf('photos').push(await services.get(CoreFileProvider).writeFile('tmp/hall.txt', photo));
    }
    await form.save();
  };
  const expectOnSite = async (title: string): Promise<void> => {
    await vi.waitFor(async () => {
      await services.get(CoreOfflineQueue).sendAll(form.siteId);
      expect(world.plan.title).toBe(title);
    });
    expect(world.files['photos']).toHaveLength(1);
    expect(await services.get(CoreOfflineStore).getAll(form.siteId)).toEqual([]);
  };

  beforeEach(async () => {
    form = makeForm<Plan>({ offline: services.get(PlanOffline), saved: () => undefined, patience: 0 });
    await form.begin({ value: { id: 3, ...world.plan }, files: { photos: [] }, askedAt: performance.now() });
  });

  test.each(['upload', 'test_save_plan'])('while "%s" takes long', async (slow) => {
    const release = site.hold(slow);
    await save('One', 'Hall');
    await vi.waitFor(() => expect(site.calls).toContain(slow));
    await save('Two');
    release();
    await expectOnSite('Two');
  });

  test('which a page shows once more, when other forms have changed it since', async () => {
    const open = async (title: string): Promise<void> => {
      const value = { id: 3, title, room: world.plan.room };
      form = makeForm<Plan>({ offline: services.get(PlanOffline), value, askedAt: 0, saved: () => undefined });
      await form.beginWithOptions();
    };
    const { title } = world.plan;
    await save('One');
    await vi.waitFor(() => expect(world.plan.title).toBe('One'));
    services.get(CoreAppProvider).isOnline = () => false;
    await open('One');
    await save('Two');
    for (const read of [title, 'One']) {
      await open(read);
      expect(form).toMatchObject({ value: { title: 'Two' }, problem: undefined });
    }
  });

  test('after a lost answer, when the next try breaks off', async () => {
    site.faults.set('test_save_plan', { kind: 'lost' });
    await save('One');
    await vi.waitFor(() => expect(world.plan.title).toBe('One'));
    site.faults.set('upload', { kind: 'drop' });
    await save('Two', 'Hall');
    await expect(services.get(CoreOfflineQueue).sendNow(form.siteId)).rejects.toThrow('core.offline.blocked');
    site.faults.clear();
    await expectOnSite('Two');
  });
});

test('a file that was sent while its form was open can be sent again', async () => {
  const app = services.get(CoreAppProvider);
  const open = async (): Promise<CoreForm<Plan>> => {
    const form = makeForm<Plan>({ offline: services.get(PlanOffline), saved: () => undefined });
    await form.begin({ value: { id: 3, ...world.plan }, files: { photos: [] }, askedAt: performance.now() });
    return form;
  };
  app.isOnline = () => false;
  const first = await open();
  first.filesOf('photos').push(await services.get(CoreFileProvider).writeFile('tmp/hall.txt', 'Hall'));
  await first.save();
  const second = await open();
  first.end();
  app.isOnline = () => true;
  await services.get(CoreOfflineQueue).sendAll(first.siteId);
  second.value.title = 'In the hall';
  expect(await second.save()).toBe(true);
  expect(world).toMatchObject({ plan: { title: 'In the hall' }, files: { photos: ['plan/photos/hall.txt'] } });
});

test('a page that is hidden while a film is being copied keeps what is typed, and can still send the film', async () => {
  const file = services.get(CoreFileProvider);
  const value = { id: 3, title: '', room: '' };
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), value, saved: () => undefined });
  const hide = () => document.dispatchEvent(new Event('visibilitychange'));
  const drafts = async () => (await services.get(PlanOffline).getDrafts(3)).map(({ draft }) => draft!);
  await form.beginWithOptions();
  let finish!: () => void;
  const copying = new Promise<void>((resolve) => (finish = resolve));
  const copyFile = file.copyFile.bind(file);
  vi.spyOn(file, 'copyFile').mockImplementation(async (...places) => copying.then(() => copyFile(...places)));
  form.filesOf('photos').push(await file.writeFile('tmp/film.mp4', 'Hall'));
  hide();
  await vi.waitFor(() => expect(file.copyFile).toHaveBeenCalled());
  form.value.title = 'In the hall';
  hide();
  await vi.waitFor(async () => expect(await drafts()).toMatchObject([{ work: { title: 'In the hall' } }]));
  finish();
  await form['record']!.refresh();
  expect(await drafts()).toMatchObject([{ work: { title: 'In the hall' }, files: [{ name: 'film.mp4' }] }]);

  await services.get(CoreOfflineStore).tidyFiles(form.siteId);
  form.value.room = 'B';
  expect(await form.save()).toBe(true);
  expect(world).toMatchObject({ plan: { room: 'B' }, files: { photos: ['plan/photos/film.mp4'] } });
});

test('what was posted leaves no copies of its files behind', async () => {
  const file = services.get(CoreFileProvider);
  const value = { id: 3, title: 'Hall', room: '' };
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), value });
  await form.beginWithOptions();
  form.filesOf('photos').push(await file.writeFile('tmp/hall.txt', 'Hall'));
  await form.post(value, value);
  expect(world.files['photos']).toHaveLength(1);
  await vi.waitFor(async () => expect(await file.getDirectoryContents('tmp')).toEqual([]));
});

test('a file that finds no room takes no text with it, and what is kept is there once', async () => {
  const { disk } = services.get(WebFiles) as MemoryFiles;
  const file = services.get(CoreFileProvider);
  const plan = { id: 5, title: 'Film night', room: '' };
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), value: plan, saved: () => undefined });
  await form.beginWithOptions();
  const film = await file.writeFile('tmp/film.mp4', 'f'.repeat(1000));
  const space = disk.space;
  disk.space = 999;
  form.value.room = 'C';
  form.filesOf('photos').push(film);
  form.noticeChanges();
  const drafts = async () => (await services.get(PlanOffline).getDrafts(5)).map(({ draft }) => draft!);
  await vi.waitFor(async () => expect(await drafts()).toMatchObject([{ work: { room: 'C' }, files: [] }]));
  expect(disk.space).toBe(999);
  await form.save();
  expect(form).toMatchObject({ isWaiting: false, value: { room: 'C' } });
  expect(form.filesOf('photos')).toHaveLength(1);

  disk.space = space;
  await vi.waitFor(async () => expect(await drafts()).toMatchObject([{ files: [{ name: 'film.mp4' }] }]));
  form.end();
  await vi.waitFor(async () => expect(await file.getDirectoryContents('tmp')).toEqual([]));
  expect((await drafts())[0].files).toHaveLength(1);
});

test('what comes too late stays in its form, locked, until the site takes it again', async () => {
  let isOver = false;
  const form = makeForm<Plan>({
    offline: services.get(PlanOffline),
    value: { id: 6, title: '', room: '' },
    saved: () => undefined,
    canStillSave: async () => !isOver,
  });
  await form.beginWithOptions();
  site.faults.set('test_save_plan', { kind: 'error', errorcode: 'x', message: 'No', final: true });
  form.value.title = 'Too loud';
  await form.save();
  expect(form).toMatchObject({ isLocked: false, problem: { message: 'No' } });
  // The queue tells of it, too, but what the page has made of the refusal stays.
  form.problem = { message: 'Who are you?' };
  await services.get(CoreOfflineQueue).sendAll(form.siteId);
  await form['record']!.refresh();
  expect(form).toMatchObject({ refusals: 1, problem: { message: 'Who are you?' } });

  isOver = true;
  form.value.title = 'Too late';
  await form.save();
  site.faults.clear();
  expect(form).toMatchObject({ isLocked: true, canSave: false, value: { title: 'Too late' } });
  expect(await form.save()).toBe(false);

  // Whoever comes back to it, or gets news of the site, finds it as locked.
  const again = makeForm<Plan>({
    offline: services.get(PlanOffline),
    value: { id: 6, title: '', room: '' },
    canStillSave: () => Promise.reject(new CoreRefusedError('gone', 'Gone')),
  });
  await again.beginWithOptions();
  await vi.waitFor(() => expect(again).toMatchObject({ isLocked: true, value: { title: 'Too late' } }));
  again.end();
  await form.begin({ value: { id: 6, title: '', room: '' } });
  expect(form.isLocked).toBe(true);

  isOver = false;
  await form.begin({ value: { id: 6, title: '', room: '' } });
  await vi.waitFor(() => expect(form.isLocked).toBe(false));
  expect(await form.save()).toBe(true);
  expect(world.plan.title).toBe('Too late');
});

test('when the end passes in an open form, only the site can say that it still takes the work', async () => {
  const onlineChanges = new Subject<boolean>();
  Object.assign(services.get(CoreAppProvider), { onlineChanges });
  const page = new CorePageVisibility();
  page.setShown(true);
  services = Injector.create({ parent: services, providers: [{ provide: CorePageVisibility, useValue: page }] });
  const canStillSave = vi.fn(async () => true).mockRejectedValueOnce(new CoreNetworkError('No connection'));
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), asksBeforeLeaving: true, canStillSave });
  const value = { id: 8, title: '', room: '' };
  const until = services.get(CoreTimeUtilsProvider).timestamp() + 1;
  await form.begin({ value, until });
  form.value.title = 'Last words';
  expect(form.canSave).toBe(true);
  await vi.waitFor(() => expect(form).toMatchObject({ isLocked: true, refusals: 1 }), 5000);
  // Nobody is asked to give up what can't be saved.
  expect(await form.mayLeave()).toBe(true);
  expect(form).toMatchObject({ value: { title: 'Last words' }, isChanged: true });

  // With the next connection it turns out that there is more time. Not every page is read again then.
  onlineChanges.next(true);
  await vi.waitFor(() => expect(form.canSave).toBe(true));
  // The page is read again from what is stored, which knows nothing of that.
  canStillSave.mockRejectedValueOnce(new CoreNetworkError('No connection'));
  await form.begin({ value, until });
  await new Promise((resolve) => setTimeout(resolve));
  expect(form.canSave).toBe(true);

  // On a phone that sleeps, timers stand still.
  canStillSave.mockResolvedValueOnce(false);
  await form.begin({ value, until: until + 3600 });
  const wakeUp = passTime(3700000);
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(form.canSave).toBe(false));
  wakeUp();

  // The user reads on another page that there is more time, and comes back.
  page.setShown(false);
  const comeBack = passTime(3800000);
  page.setShown(true);
  await vi.waitFor(() => expect(form.canSave).toBe(true));
  comeBack();
});

test('what was saved in time gets to the site in time, though its writer goes on', async () => {
  const app = services.get(CoreAppProvider);
  const form = makeForm<Plan>({ offline: services.get(PlanOffline), saved: () => undefined });
  const until = services.get(CoreTimeUtilsProvider).timestamp() + 600;
  await form.begin({ value: { id: 9, title: '', room: '' }, until });
  app.isOnline = () => false;
  form.value.title = 'In time';
  await form.save();
  app.isOnline = () => true;
  form.value.title = 'In time, and more';
  form.noticeChanges();
  await services.get(CoreOfflineQueue).sendAll(form.siteId);
  expect(world.plan.title).not.toBe('In time');

  const goBack = passTime(550000);
  form.value.title = 'In time, and much more';
  form.noticeChanges();
  await vi.waitFor(() => expect(world.plan.title).toBe('In time'));
  expect(await form.save()).toBe(true);
  expect(world.plan.title).toBe('In time, and much more');
  goBack();
});

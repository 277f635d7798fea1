import type { Locator, Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { tapCourse } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import type { PracticeScorm } from '../practice/packages';

const COURSE = 'Under the microscope';

/** The content has a frame of its own around it. */
const contentOf = (app: Page): Locator =>
  app.locator('core-iframe iframe').contentFrame().locator('iframe').contentFrame().locator('body');
const tap = (place: Page | Locator, name: string): Promise<void> =>
  place.getByRole('button', { name, exact: true }).click();

function trackOf(site: PracticeSite, name: string, title: string, element: string, attempt = 1): string | undefined {
  const { scoes, attempts: all }: PracticeScorm = site.world.getModules('scorm').find((one) => one.name === name)!.data;
  const sco = scoes.find((candidate) => candidate.title === title)!;
  const attempts = all.get(site.world.getUser('mina')!.id);

  return attempts?.[attempt - 1]?.scoes[sco.id]?.tracks[`cmi.core.${element}`];
}

test('a learner stops in the middle, goes on at that place, and finishes', async ({ app, openCourse, site }) => {
  const name = 'Microscope course';
  const parts = 'The parts of a microscope';
  await openCourse(COURSE);
  await app.getByText(name).click();
  await expect(app.getByRole('img', { name: 'Locked until other parts are done' })).toBeVisible();
  await tap(app, 'Enter');
  const content = contentOf(app);
  await expect(content.getByRole('heading', { name: parts })).toBeVisible();
  // The keyboard alone is enough.
  await expect(app.locator('core-iframe iframe')).toBeFocused();
  await app.keyboard.press('Tab');
  await app.keyboard.press('Enter');
  await expect(content.getByText('2 / 2')).toBeVisible();
  await tap(app, 'Back');

  await expect(app.getByText('You go on where you stopped.')).toBeVisible();
  await expect(app.getByRole('img', { name: 'Begun', exact: true })).toBeVisible();
  await expect.poll(() => trackOf(site, name, parts, 'exit')).toBe('suspend');
  expect(trackOf(site, name, parts, 'lesson_status')).toBe('incomplete');
  await tap(app, 'Enter');
  await expect(content.getByText('2 / 2')).toBeVisible();
  await content.getByLabel('The large wheel').check();
  await tap(content, 'Finish');
  const openToc = (): Promise<void> => tap(app, 'Table of contents');
  await openToc();
  const toc = app.locator('page-addon-mod-scorm-toc');
  await expect(toc.getByText('Score: 100')).toBeVisible();
  await expect.poll(() => trackOf(site, name, parts, 'score.raw')).toBe('100');

  // What an entry says while it is closed is its own.
  await toc.getByText('A drop of pond water').click();
  await expect(content.getByRole('heading', { name: 'A drop of pond water' })).toBeVisible();
  await openToc();
  await toc.getByText('From the lowest').click();
  await expect(content.getByRole('heading', { name: 'Begin low' })).toBeVisible();
  await expect.poll(() => trackOf(site, name, 'A drop of pond water', 'exit')).toBe('suspend');
  expect(trackOf(site, name, parts, 'lesson_status')).toBe('completed');

  for (const [title, pages] of [
    ['From the lowest', 2],
    ['A drop of pond water', 3],
    ['Test', 2],
  ] as const) {
    if (title !== 'From the lowest') {
      await openToc();
      // The last result may unlock it a moment later.
      await toc.getByRole('button', { name: title }).click();
    }
    for (let page = 1; page <= pages; page++) {
      await expect(content.getByText(`${page} / ${pages}`)).toBeVisible();
      if (await content.getByRole('radio').count()) {
        await content.getByRole('radio').first().check();
      }
      await tap(content, page < pages ? 'Continue' : 'Finish');
    }
    await expect(content.getByText('You have finished this lesson.')).toBeVisible();
  }
  await expect.poll(() => trackOf(site, name, 'Test', 'lesson_status')).toBe('passed');
  // One step, however many entries were played.
  await app.goBack();
  await expect(app.getByText('You look at your last attempt.')).toBeVisible();
  await expect(app.getByText('Start a new attempt')).toBeVisible();
});

test('without a connection a new attempt is played to its end, and sent after a restart', async ({
  app,
  openCourse,
  site,
}) => {
  const name = 'Slides, two ways';
  await openCourse(COURSE);
  await app.getByText(name).click();
  await app.getByLabel('Version').selectOption('The long way');
  await tap(app, 'Enter');
  const content = contentOf(app);
  await expect(content.getByRole('heading', { name: 'A wet slide' })).toBeVisible();
  await app.reload();
  // The page had no time for more than its last words.
  await expect.poll(() => trackOf(site, name, 'A wet slide', 'exit')).toBe('suspend');

  // The site has a new version by now, which isn't on the device.
  const { data }: { data: PracticeScorm } = site.world.getModules('scorm').find((module) => module.name === name)!;
  data.organizations.forEach((organization) => (organization.identifier += '-2'));
  data.scoes.forEach((sco) =>
    Object.assign(sco, { launch: `new-${sco.launch}`, organization: `${sco.organization}-2` }),
  );
  await app.getByRole('article').filter({ hasText: COURSE }).getByRole('button', { name: COURSE }).first().click();
  await app.getByText(name).click();
  await expect(app.getByText('You go on where you stopped.')).toBeVisible();
  await app.context().setOffline(true);
  await tap(app, 'Enter');
  await tap(content, 'Finish');
  await expect(content.getByRole('heading', { name: 'A sheet to print' })).toBeVisible();
  await tap(app, 'Table of contents');
  await app.locator('page-addon-mod-scorm-toc').getByText('A dyed slide').click();
  await tap(content, 'Finish');
  await expect(content.getByText('You have finished this lesson.')).toBeVisible();
  await tap(app, 'Back');
  await expect(app.getByText('On this device, not sent yet')).toBeVisible();
  await app.reload();
  expect(trackOf(site, name, 'A dyed slide', 'lesson_status')).toBeUndefined();

  await app.context().setOffline(false);
  await expect.poll(() => trackOf(site, name, 'A dyed slide', 'lesson_status')).toBe('completed');
  expect(trackOf(site, name, 'A sheet to print', 'lesson_status')).toBe('completed');
});

test('what was passed in a second tab stays passed when the first one is closed', async ({ app, openCourse, site }) => {
  const name = 'Microscope course';
  const parts = 'The parts of a microscope';
  await openCourse(COURSE);
  await app.getByText(name).click();
  await tap(app, 'Enter');
  await tap(contentOf(app), 'Continue');

  const second = await app.context().newPage();
  await second.goto(app.url());
  await tap(second, 'Use it here');
  // The last words of the first tab.
  await expect.poll(() => trackOf(site, name, parts, 'exit')).toBe('suspend');
  await tapCourse(second, COURSE);
  await second.getByText(name).click();
  await tap(second, 'Enter');
  const content = contentOf(second);
  await expect(content.getByText('2 / 2')).toBeVisible();
  await content.getByLabel('The large wheel').check();
  await tap(content, 'Finish');
  await expect.poll(() => trackOf(site, name, parts, 'score.raw')).toBe('100');

  await tap(app, 'Use it here');
  await expect(app.getByRole('button', { name: 'Enter', exact: true })).toBeVisible();
  await app.close();
  await tap(second, 'Back');
  await expect.poll(() => trackOf(site, name, parts, 'lesson_status')).toBe('completed');
  expect(trackOf(site, name, parts, 'score.raw')).toBe('100');
});

test('a package opens in a second tab while the first one was downloading it', async ({ app, openCourse, site }) => {
  const name = 'Microscope course';
  await openCourse(COURSE);
  await app.getByText(name).click();
  site.faults.set('file', { kind: 'stall' });
  await tap(app, 'Enter');
  await expect(app.getByText('Downloading the package')).toBeVisible();
  site.faults.clear();

  const second = await app.context().newPage();
  await second.goto(app.url());
  await tap(second, 'Use it here');
  await tapCourse(second, COURSE);
  await second.getByText(name).click();
  await tap(second, 'Enter');
  await expect(contentOf(second).getByText('1 / 2')).toBeVisible();
});

test('a curious package reaches nothing, and reports for nobody else', async ({ app, openCourse, site }) => {
  const name = 'A curious package';
  await openCourse(COURSE);
  await app.getByText(name).click();
  await tap(app, 'Enter');
  const found = contentOf(app).locator('pre');
  await expect(found).toHaveText(/^{/);
  expect(JSON.parse(await found.innerText())).toEqual({
    'the page of the application': 'SecurityError',
    'what the application stores': 'journal',
    'another package': 404,
    'a lesson of its choice': 'true',
    'a result past the object': 'true',
  });
  await tap(app, 'Back');
  await expect.poll(() => trackOf(site, name, 'What can it reach?', 'lesson_status')).toBe('passed');
  expect(trackOf(site, name, 'What can it reach?', 'score.raw')).toBe('77');
  expect(trackOf(site, name, 'The other lesson', 'lesson_status')).toBeUndefined();
});

test('a teacher opens every part, also before the learners may', async ({ app, openCourse, site }) => {
  const name = 'Microscope course';
  const { data } = site.world.getModules('scorm').find((module) => module.name === name)!;
  data.settings.timeopen = site.world.inDays(3);
  await openCourse(COURSE, 'ada');
  await app.getByText(name).click();
  await app.getByRole('button', { name: 'Test' }).click();
  await expect(contentOf(app).getByText('What carries the slide?')).toBeVisible();
  await tap(app, 'Table of contents');
  await expect(app.locator('page-addon-mod-scorm-toc').getByRole('button', { name: 'Test' })).toBeVisible();
  // It lies at the side, and a tap beside it closes it, once it has moved in.
  await expect(async () => {
    await app.mouse.click(10, 400);
    await expect(app.locator('page-addon-mod-scorm-toc')).toHaveCount(0, { timeout: 2000 });
  }).toPass();
});

test('more time and another attempt are there as soon as the teacher gives them', async ({ app, openCourse, site }) => {
  const name = 'A curious package';
  const { data }: { data: PracticeScorm } = site.world.getModules('scorm').find((module) => module.name === name)!;
  const tracks = { 'cmi.core.lesson_status': 'passed' };
  const scoes = Object.fromEntries(data.scoes.map(({ id }) => [id, { revision: 1, device: '', tracks }]));
  data.attempts.set(site.world.getUser('mina')!.id, [{ key: 'first', number: 1, scoes }]);
  Object.assign(data.settings, { timeclose: site.world.inDays(-1), maxattempt: 1 });
  await openCourse(COURSE);
  await app.getByText(name).click();
  await expect(app.getByText(/^This package closed/)).toBeVisible();
  Object.assign(data.settings, { timeclose: 0, maxattempt: 2 });
  await expect(async () => {
    await app.goBack();
    await app.getByText(name).click();
    await expect(app.getByText('Start a new attempt')).toBeVisible({ timeout: 3000 });
  }).toPass();
});

test('a site that hands out no files shows its packages in the browser', async ({ app, signInByHand, site }) => {
  const { receive } = site;
  site.receive = async (call, ...rest) => {
    const answer = await receive.call(site, call, ...rest);
    const isInfo = call.function === 'core_site_get_info' && 'data' in answer;

    return isInfo ? { data: { ...(answer.data as object), downloadfiles: false } } : answer;
  };
  await signInByHand();
  await tapCourse(app, COURSE);
  await app.getByText('Microscope course').click();
  await expect(app.getByRole('link', { name: 'Open in browser' })).toBeVisible();
  await expect(app.getByRole('button', { name: 'Enter', exact: true })).toHaveCount(0);
});

test('whoever waits for a silent site hears of it, and can stop', async ({ app, openCourse, site }) => {
  // Before anything runs: frames that the application has asked for would otherwise mix with those of this clock.
  await app.clock.install();
  await openCourse(COURSE);
  await app.getByText('Microscope course').click();
  site.faults.set('file', { kind: 'stall' });
  await tap(app, 'Enter');
  await expect(app.getByText('Downloading the package')).toBeVisible();
  await expect(async () => {
    await app.clock.runFor(6000);
    await expect(app.getByText('The site is taking very long to answer.')).toBeVisible({ timeout: 100 });
  }).toPass();
  await tap(app, 'Cancel');
  await app.clock.runFor(2000);
  await expect(app.getByRole('button', { name: 'Enter', exact: true })).toBeVisible();
});

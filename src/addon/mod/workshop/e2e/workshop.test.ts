import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../../testing/accessibility';
import { expectKept, tapCourse } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { signInByHand } from '../../../../testing/sessions';
import type { PracticeWorkshop } from '../practice/workshops';

const COURSE = 'Short stories';
const EDITOR = '[contenteditable]';

const press = (app: Page, name: string | RegExp) =>
  app
    .getByRole('button', { name, exact: typeof name === 'string' })
    .last()
    .click();
const entry = (app: Page) => app.locator('addon-mod-workshop-index');
const addFile = async (app: Page, name: string): Promise<void> => {
  const chooser = app.waitForEvent('filechooser');
  await press(app, 'Add file');
  await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('Here') });
  await expect(app.getByText(name)).toBeVisible();
};

test('two learners and a teacher go through a whole workshop, each in a browser of their own', async ({
  browser,
  address,
  site,
}) => {
  test.setTimeout(180000);
  const data: PracticeWorkshop = site.world.getModules('workshop').find(({ name }) => name === 'Page one')!.data;
  data.submissions.length = 0;
  const join = async (username: string): Promise<Page> => {
    const context = await browser.newContext({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' });
    const page = await context.newPage();
    await page.goto(address);
    await signInByHand(page, site, username);
    await page.getByRole('article').filter({ hasText: COURSE }).getByRole('button', { name: COURSE }).first().click();
    await page.getByRole('button', { name: 'Page one', exact: true }).click();
    await expect(entry(page).getByText('Submission phase')).toBeVisible();

    return page;
  };
  const [mina, omar, ada] = await Promise.all([join('mina'), join('omar'), join('ada')]);
  const refresh = (page: Page) => press(page, 'Refresh');
  const switchTo = async (name: string): Promise<void> => {
    await entry(ada)
      .getByRole('button', { name: /phase$/ })
      .click();
    const opened = ada.context().waitForEvent('page');
    await ada.getByRole('link', { name }).click();
    const page = await opened;
    await page.getByRole('button', { name: 'Switch the phase' }).click();
    await expect(page.getByText('Done.')).toBeVisible();
    await page.close();
    await ada.evaluate(() => dispatchEvent(new Event('focus')));
  };

  for (const [page, title] of [
    [mina, 'The first snow'],
    [omar, 'Salt & <light>'],
  ] as const) {
    await press(page, 'Add submission');
    await page.getByRole('textbox', { name: 'Title' }).fill(title);
    await page.locator(EDITOR).last().click();
    await page.keyboard.type('It began with a letter.');
    await press(page, 'Save');
    await expect(entry(page).getByText(title)).toBeVisible();
  }
  await switchTo('Switch to the assessment phase');
  await expect(entry(ada).getByText('Assessment phase')).toBeVisible();

  for (const [page, title] of [
    [mina, 'Salt & <light>'],
    [omar, 'The first snow'],
  ] as const) {
    await refresh(page);
    await page.locator('ion-item', { hasText: title }).click();
    await page.getByLabel('I wanted to know what happens').check();
    await page.getByLabel('Clear, with a few words too many').check();
    await press(page, 'Save assessment');
    await expect(entry(page).getByText('Assessed', { exact: true })).toBeVisible();
  }

  await switchTo('Switch to the grading phase');
  await expect(entry(ada).getByText('Grading phase')).toBeVisible();
  await ada.locator('ion-item', { hasText: 'The first snow' }).click();
  await ada.getByText('Publish this submission').click();
  await ada.getByLabel('Grade in its place').selectOption('77');
  await ada.locator(EDITOR).last().click();
  await ada.keyboard.type('The letter stays with me.');
  await press(ada, 'Save feedback');
  await expect(entry(ada).getByText('Grading phase')).toBeVisible();
  await switchTo('Close the workshop');
  await expect(entry(ada).getByText('Closed')).toBeVisible();

  await refresh(mina);
  await expect(entry(mina).getByText('77 out of 80')).toBeVisible();
  await expect(entry(mina).getByText('The letter stays with me.')).toBeVisible();
  await refresh(omar);
  await expect(entry(omar).getByText('60 out of 80')).toBeVisible();
  await entry(omar).locator('ion-item', { hasText: 'The first snow' }).first().click();
  await expect(omar.getByText('It began with a letter.').last()).toBeVisible();
  await Promise.all([mina, omar, ada].map((page) => page.context().close()));
});

test('a reviewer assesses in flight mode: what is missing is refused there, and the rest arrives once', async ({
  app,
  site,
  openCourse,
}) => {
  const { data }: { data: PracticeWorkshop } = site.world
    .getModules('workshop')
    .find(({ name }) => name === 'A letter to nobody')!;
  data.feedbackfiles = 3;
  await openCourse(COURSE);
  await press(app, 'A letter to nobody');
  await expectAccessible(app, 'Workshop');
  await press(app, 'More options');
  await app.getByRole('menuitem', { name: 'Download' }).click();
  await expect.poll(() => site.calls.filter((name) => name === 'mod_workshop_get_whole_submissions')).toHaveLength(1);
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await press(app, 'More options');
  await expect(app.getByRole('menuitem', { name: /^Remove/ })).toBeVisible();
  await app.keyboard.press('Escape');
  await app.context().setOffline(true);

  const row = entry(app).locator('ion-item', { hasText: 'The lighthouse' });
  await row.click();
  await expect(app.getByText('there was one too many')).toBeVisible();
  await expectAccessible(app, 'Assessment');
  await press(app, 'Save assessment');
  await expect(app.getByText('Choose a grade.')).toHaveCount(2);
  await expect(app.getByText('Write something for the author.')).toBeVisible();
  // By keyboard: the first missing answer has the focus.
  await app.keyboard.press('End');
  await app.getByLabel('Grade for Place').selectOption('7 out of 10');
  await app.getByLabel('Comment on Voice').fill('a < b\nc');
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('More of the cat.');
  await addFile(app, 'cat.txt');
  await press(app, 'Save assessment');
  await expect(row.getByText('Not sent yet')).toBeVisible();
  await expect(row.getByText('Assessed')).toHaveCount(0);

  await app.context().setOffline(false);
  await expect(row.getByText('Assessed', { exact: true })).toBeVisible();
  expect(site.calls.filter((name) => name === 'mod_workshop_save_assessment')).toHaveLength(1);
  expect(data.assessments[0].data).toMatchObject({ grade_0: 0, grade_1: 7, peercomment_0: 'a &lt; b<br>c' });

  await row.click();
  await expect(app.getByLabel('Grade for Voice')).toHaveValue('0 out of 10');
  await expect(app.getByLabel('Comment on Voice')).toHaveValue('a < b\nc');

  await addFile(app, 'map.txt');
  await expectKept(app);
  await app.reload();
  await tapCourse(app, COURSE);
  await press(app, 'A letter to nobody');
  await row.click();
  await expect(app.getByText('map.txt')).toBeVisible();
  await press(app, 'Save assessment');
  await expect.poll(() => data.assessments[0].files.map(({ filename }) => filename)).toEqual(['cat.txt', 'map.txt']);
});

test('the other strategies work without a connection too, and hidden names stay hidden', async ({
  app,
  site,
  openCourse,
}) => {
  const assessmentOf = (name: string) =>
    site.world.getModules('workshop').find((other) => other.name === name)!.data.assessments[0];
  await openCourse(COURSE);
  const open = async (name: string, title: string): Promise<void> => {
    await press(app, name);
    await entry(app).locator('ion-item', { hasText: title }).click();
    await expect(app.getByRole('button', { name: 'Save assessment' })).toBeEnabled();
  };
  const leave = async (): Promise<void> => {
    await press(app, 'Save assessment');
    await expect(entry(app).getByText('Not sent yet').last()).toBeVisible();
    await app.goBack();
    await app.context().setOffline(false);
  };

  await open('Posters without names', 'Concert in the hall');
  await expect(app.locator('page-addon-mod-workshop-submission-page [core-user-avatar]')).toHaveCount(0);
  await app.context().setOffline(true);
  await app.getByRole('group', { name: 'Date' }).last().getByLabel('Missing').check();
  await press(app, 'Save assessment');
  await expect(app.getByText('Choose one of the answers.')).toHaveCount(1);
  await app.getByLabel('Can be read from afar').check();
  await leave();
  await expect.poll(() => assessmentOf('Posters without names').share).toBe(0.5);

  await open('One thing at a time', 'The last tram');
  await app.context().setOffline(true);
  await press(app, 'Save assessment');
  await expect(app.getByText('Write a comment.')).toBeVisible();
  await app.getByLabel('Comment on What stays with you?').fill('The silence.');
  await leave();
  await expect.poll(() => assessmentOf('One thing at a time').data).toEqual({ peercomment_0: 'The silence.' });
});

test('a teacher who assesses too saves one thing without the other, and every row leads somewhere', async ({
  app,
  site,
  openCourse,
}) => {
  const { data }: { data: PracticeWorkshop } = site.world
    .getModules('workshop')
    .find(({ name }) => name === 'A letter to nobody')!;
  const page = app.locator('page-addon-mod-workshop-submission-page');
  await openCourse(COURSE, 'ada');
  await press(app, 'A letter to nobody');
  const own = entry(app).locator('ion-item', { hasText: 'Letters to a broken clock' });
  // Among those to assess, and among all.
  await expect(own).toHaveCount(2);
  await own.last().click();
  // Only the button of the row leads somewhere.
  await press(app, 'Assess');
  await expect(page).toHaveCount(2);
  await app.getByLabel('Comment on Voice').fill('Half a thought');
  await page.last().getByLabel('Grade in its place').selectOption('70');
  await press(app, 'Save feedback');
  await expect.poll(() => data.submissions[0].gradeover).toBe(70);
  await expect(app.getByLabel('Comment on Voice')).toHaveValue('Half a thought');
  await app.goBack();
  await app.goBack();

  await entry(app).locator('ion-item', { hasText: 'A suitcase full of snow' }).click();
  await expect(page.getByText('Given')).toBeVisible();
  await page.locator('ion-item', { hasText: 'The lighthouse' }).click();
  await expect(app.getByText('9 out of 10')).toBeVisible();
  await app.getByLabel('Weight of the assessment').selectOption('2');
  // A colleague grades it meanwhile.
  const { id } = data.assessments[4];
  await site.callAs('jonas', 'mod_workshop_evaluate_assessment', { assessmentid: id, gradinggradeover: 15 });
  await press(app, 'Save feedback');
  await expect.poll(() => data.assessments[4]).toMatchObject({ weight: 2, gradeover: 15 });
});

test('a submission is written, changed, deleted and restored offline, and one that comes too late can be reached', async ({
  app,
  site,
  openCourse,
}) => {
  const { data }: { data: PracticeWorkshop } = site.world
    .getModules('workshop')
    .find(({ name }) => name === 'Page one')!;
  const mine = () =>
    data.submissions.filter(({ user, deleted }) => user === site.world.getUser('mina')!.id && !deleted);
  await openCourse(COURSE);
  await press(app, 'Page one');
  await press(app, 'Add submission');
  const write = async (title: string): Promise<void> => {
    await app.getByRole('textbox', { name: 'Title' }).fill(title);
    await press(app, 'Save');
  };
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('It snowed.');
  await addFile(app, 'map.txt');
  await app.context().setOffline(true);
  await write('First');
  await press(app, 'Show more');
  await expect(app.getByRole('button', { name: 'Delete submission' })).toBeVisible();
  // The site doesn't have it yet, so it says nothing of changing it.
  await press(app, 'Edit submission');
  await write('First of all');
  await expect(app.getByRole('heading', { name: 'First of all', level: 1 })).toBeVisible();
  await app.goBack();
  await press(app, 'Edit submission');
  await write('First');
  await app.context().setOffline(false);
  await expect.poll(() => mine().map(({ title }) => title)).toEqual(['First']);

  await app.context().setOffline(true);
  await press(app, 'Edit submission');
  await write('Second');
  await expect(entry(app).getByText('Second')).toBeVisible();
  await press(app, 'Show more');
  await press(app, 'Delete submission');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(app.getByText('Deleted, not sent yet').last()).toBeVisible();
  await press(app, 'Restore');
  await expect(app.getByRole('button', { name: 'Delete submission' })).toBeVisible();
  data.phase = 3;
  await app.context().setOffline(false);
  const refusal = app.getByRole('alertdialog').filter({ hasText: 'The submission phase has ended.' });
  // Whoever still waits for "Restore" is told at once, and with another button than later.
  await refusal.getByRole('button', { name: /^(OK|Close)$/ }).click();
  await app.goBack();
  await expect(entry(app).getByText('The submission phase has ended.')).toBeVisible();
  await expect(entry(app).getByRole('button', { name: /^Copy/ })).toBeVisible();
  await expect(entry(app).getByRole('button', { name: 'View', exact: true }), 'it would lead here').toHaveCount(0);
  expect(mine().map(({ title }) => title)).toEqual(['First']);

  data.phase = 2;
  await press(app, 'Try again');
  await expect.poll(() => mine().map(({ title }) => title)).toEqual(['Second']);
  expect(mine()[0].files.map(({ filename }) => filename)).toEqual(['map.txt']);

  const title = app.getByRole('textbox', { name: 'Title' });
  await press(app, 'Edit submission');
  await title.fill('Half');
  await expectKept(app);
  await app.reload();
  await tapCourse(app, COURSE);
  await press(app, 'Page one');
  await press(app, 'Show more');
  await press(app, 'Delete submission');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(mine).toEqual([]);
  await press(app, 'Add submission');
  await expect(title, 'nobody has given it up').toHaveValue('Half');
});

test('two devices assess the same, and the phase ends before the last word', async ({ app, site, openCourse }) => {
  const { data }: { data: PracticeWorkshop } = site.world
    .getModules('workshop')
    .find(({ name }) => name === 'A letter to nobody')!;
  const [assessment] = data.assessments;
  const row = entry(app).locator('ion-item', { hasText: 'The lighthouse' });
  const save = () => press(app, 'Save assessment');
  await openCourse(COURSE);
  await press(app, 'A letter to nobody');
  await row.click();
  await app.getByLabel('Grade for Voice').selectOption('3 out of 10');
  await app.getByLabel('Grade for Place').selectOption('7 out of 10');
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('More of the cat.');
  Object.assign(assessment, {
    data: { grade_0: 2, peercomment_0: 'Dull', grade_1: 7, peercomment_1: '' },
    feedback: 'Less of the cat.',
  });
  await save();
  const theirs = app.locator('core-form-state .core-warning-card');
  await expect(theirs).toHaveText([/Less of the cat/, /Grade for Voice\s*2 out of 10/]);
  await expect(theirs.first()).toBeInViewport();
  await expect(theirs.first()).toBeFocused();
  await theirs.last().getByRole('button', { name: 'Keep mine' }).click();
  await expect(theirs).toHaveCount(1);
  await theirs.getByRole('button', { name: 'Take this one' }).click();
  await save();
  await expect(row).toBeVisible();
  expect(assessment).toMatchObject({
    data: { grade_0: 3, peercomment_0: 'Dull', grade_1: 7 },
    feedback: 'Less of the cat.',
  });

  await row.click();
  const page = app.locator('page-addon-mod-workshop-submission-page');
  const comment = page.getByLabel('Comment on Voice');
  const lock = page.getByText("This can't be saved any more.");
  await comment.fill('Bright');
  await comment.evaluate((field) => field.scrollIntoView());
  for (const phase of [4, 4, 3]) {
    data.phase = phase;
    site.calls.length = 0;
    await expect(async () => {
      await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
      await expect(lock).toHaveCount(phase - 3, { timeout: 1000 });
      expect(site.calls).toContain('mod_workshop_get_assessment');
    }).toPass();
    // The reason stands far above what is being written.
    await expect(lock.or(comment).first()).toBeInViewport();
    await expect(comment).toHaveValue('Bright');
  }
  data.phase = 4;
  await save();
  await expect(page.getByText('The assessment phase has ended.')).toBeVisible();
  await expect(page.getByRole('textbox')).toHaveCount(0);
  await expect(page.locator('core-offline-item')).toContainText('Bright');
  await expect(page.getByRole('button', { name: 'Save assessment' })).toHaveCount(0);
});

test('the examples open from the first screen, without a look at the plan', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await press(app, 'Practice with examples');
  await expect(entry(app).getByRole('link', { name: 'Assess the examples' })).toHaveAttribute('href', /module\?id=/);
});

test('a workshop that a teacher has moved on opens as it is now, with what there is to assess', async ({
  app,
  site,
  openCourse,
}) => {
  const { data }: { data: PracticeWorkshop } = site.world
    .getModules('workshop')
    .find(({ name }) => name === 'A letter to nobody')!;
  const { assessments } = data;
  Object.assign(data, { phase: 2, assessments: [] });
  await openCourse(COURSE);
  await press(app, 'A letter to nobody');
  await expect(entry(app).getByText('Submission phase')).toBeVisible();
  Object.assign(data, { phase: 3, assessments });
  // Whoever comes back after a moment only sees what was just read.
  await expect(async () => {
    await app.goBack();
    await press(app, 'A letter to nobody');
    await expect(entry(app).getByText('Assessment phase')).toBeVisible({ timeout: 1000 });
  }).toPass();
  await expect(entry(app).locator('ion-item', { hasText: 'The lighthouse' })).toBeVisible();
  await expect(entry(app).getByRole('button', { name: /^(Add|Edit) submission$/ })).toHaveCount(0);
});

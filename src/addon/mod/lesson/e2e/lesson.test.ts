import type { Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { expectKept } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { type PracticeLesson, changePages, changeSettings } from '../practice/lessons';

const COURSE = 'Seamanship';
const lessonNamed = (site: PracticeSite, name: string) =>
  site.world.getModules('lesson').find((module) => module.name === name)!.data as PracticeLesson;
const player = (app: Page) => app.locator('page-addon-mod-lesson-player:visible');
const press = (app: Page, name: string | RegExp) => player(app).getByRole('button', { name, exact: true }).click();

async function download(app: Page): Promise<void> {
  const page = app.locator('page-core-course-activity');
  await expect(page.getByRole('button', { name: 'Start', exact: true })).toBeVisible();
  await page.getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Download', exact: true }).click();
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await page.getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitem', { name: 'Download again' })).toBeVisible();
  await app.keyboard.press('Escape');
}

async function reopen(app: Page, name: string): Promise<void> {
  await app.reload();
  await findIn(app, name);
}

async function findIn(app: Page, name: string): Promise<void> {
  await app.getByRole('button', { name: COURSE, exact: true }).first().click();
  await app.getByText(name, { exact: true }).first().click();
}

test('a lesson from a download to its grade, without a connection and with the application closed in between', async ({
  app,
  context,
  site,
  openCourse,
  openFromMenu,
}) => {
  await openCourse(COURSE);
  await app.getByText('Reading a tide table').click();
  await download(app);
  await context.setOffline(true);

  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await press(app, /to the questions/);
  await press(app, 'Submit');
  await expect(player(app).getByText('Please give an answer first.')).toBeVisible();
  await player(app).getByRole('radio', { name: /09:30/ }).check();
  await press(app, 'Submit');
  await expect(player(app).getByText('Your boat needs 2 metres, and')).toBeVisible();
  await expect(player(app).getByText('Points so far: 1 out of 1')).toBeVisible();
  await player(app).getByRole('button', { name: 'Continue' }).press('Enter');
  // Whoever listens goes on with the question, not with the button that has taken the place of the pressed one.
  await expect(player(app).locator(':focus')).toContainText('How many metres lie between');
  await player(app).getByRole('textbox').fill('2,6');
  await expectKept(app);

  await app.reload();
  await openFromMenu('Not sent yet');
  await app.locator('page-core-mainmenu-unsent').getByRole('button', { name: 'Continue' }).click();
  await expect(player(app).getByRole('textbox')).toHaveValue('2,6');
  await player(app).getByRole('textbox').press('Enter');
  await press(app, 'Continue');
  await press(app, 'Lesson menu');
  await app.locator('page-addon-mod-lesson-menu-modal').getByText('Summary').click();
  await press(app, 'To the end');
  await expect(player(app).getByText('You have finished without a connection.')).toBeVisible();
  await expect(player(app).getByText('Your grade is 10 out of 10.')).toBeVisible();

  await reopen(app, 'Reading a tide table');
  await context.setOffline(false);
  await expect(app.getByText('has been sent. You can look at it again')).toBeVisible();
  await app.getByRole('button', { name: 'Review', exact: true }).click();
  await press(app, /to the questions/);
  await expect(player(app).getByRole('radio', { name: /09:30/ })).toBeChecked();
  await expect(player(app).getByRole('radio', { name: /09:30/ })).toBeDisabled();
  await press(app, 'Continue');
  await press(app, 'Go to the end');
  await expect(player(app).getByText('Your grade is 10 out of 10.')).toBeVisible();
  const mina = site.world.getUser('mina')!.id;
  const { retakes } = lessonNamed(site, 'Reading a tide table');
  expect(retakes.filter(({ user }) => user === mina).map(({ retake }) => retake.getEnd().correct)).toEqual([6, 2]);
});

test('the last second of an only try', async ({ app, context, site, openCourse }) => {
  await openCourse(COURSE);
  await app.getByText('Two minutes on lights').click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  site.faults.set('mod_lesson_take', { kind: 'lost' });
  await player(app).getByRole('radio', { name: 'Red' }).check();
  await press(app, 'Submit');
  await expect(player(app).getByText("That's right.")).toBeVisible();
  await press(app, 'Continue');
  for (const [index, colour] of ['Red', 'Green', 'White'].entries()) {
    await player(app).getByRole('combobox').nth(index).selectOption(colour);
  }
  site.world.pass(108);
  await press(app, 'Submit');
  await press(app, 'Continue');

  // Leaving would end the attempt, so nobody does it by accident.
  await app.goBack();
  await expect(app.getByText('This lesson can be taken only once.')).toBeVisible();
  await app.getByRole('button', { name: 'Cancel' }).click();
  await player(app).locator('[contenteditable=true]').fill('I keep to starboard');
  await context.setOffline(true);
  await expect(player(app).getByText('Your answer is on this device.')).toBeVisible();
  await expect(player(app).locator('[contenteditable=true]')).toHaveText('I keep to starboard');
  await expect(app.getByText('Time is up')).toBeVisible();
  await context.setOffline(false);
  await expect(player(app).getByText('Your attempt is over')).toBeVisible();
  const { retakes } = lessonNamed(site, 'Two minutes on lights');
  await expect.poll(() => retakes[0].retake.finished?.isoutoftime).toBe(true);
  expect(retakes[0].retake.steps.map(({ text }) => text)).toEqual([undefined, undefined, '<p>I keep to starboard</p>']);
});

test('a lesson that went on in another tab comes back where it is by now', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await app.getByText('Reading a tide table').click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await press(app, /to the questions/);
  await player(app).getByRole('radio', { name: /09:30/ }).check();
  await expectKept(app);

  const second = await app.context().newPage();
  await second.goto(app.url());
  await second.getByRole('button', { name: 'Use it here' }).click();
  await findIn(second, 'Reading a tide table');
  await second.getByRole('button', { name: 'Yes' }).click();
  await player(second).getByRole('radio', { name: /09:30/ }).check();
  await press(second, 'Submit');
  await press(second, 'Continue');
  await expect(player(second).getByText('How many metres lie between')).toBeVisible();

  await app.getByRole('button', { name: 'Use it here' }).click();
  await expect(player(app).getByText('How many metres lie between')).toBeVisible();
  await player(app).getByRole('textbox').fill('2,6');
  await press(app, 'Submit');
  await press(app, 'Continue');
  const mina = site.world.getUser('mina')!.id;
  const own = lessonNamed(site, 'Reading a tide table').retakes.filter(({ user }) => user === mina);
  expect(own.at(-1)!.retake.steps).toHaveLength(3);
});

test('what was half-written when a lesson began again in another tab is there when its question comes', async ({
  app,
  openCourse,
}) => {
  await openCourse(COURSE);
  await app.getByText('Reading a tide table').click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await press(app, 'Lesson menu');
  await app.getByText('Your own harbour').click();
  await player(app).getByRole('textbox').fill('We leave at six');
  await expectKept(app);

  const second = await app.context().newPage();
  await second.goto(app.url());
  await second.getByRole('button', { name: 'Use it here' }).click();
  await findIn(second, 'Reading a tide table');
  await second.getByRole('button', { name: 'No', exact: true }).click();
  await expect(player(second).getByText('The water comes twice a day')).toBeVisible();

  await app.getByRole('button', { name: 'Use it here' }).click();
  await expect(player(app).getByText('The water comes twice a day')).toBeVisible();
  await expect(app.getByText('in the menu, under “Not sent yet”')).toBeVisible();
  await press(app, 'Lesson menu');
  await app.getByText('Your own harbour').click();
  await expect(player(app).getByRole('textbox')).toHaveText('We leave at six');
});

test('a lesson that went on in another tab of the main menu goes on from there without a connection', async ({
  app,
  context,
  site,
  openCourse,
  openFromMenu,
}) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse(COURSE);
  await app.getByText('Reading a tide table').click();
  await download(app);
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await press(app, /to the questions/);
  await player(app).getByRole('radio', { name: /06:00/ }).check();
  await expectKept(app);
  await openFromMenu('Not sent yet');
  await app.locator('page-core-mainmenu-unsent').getByRole('button', { name: 'Continue' }).click();
  await player(app).getByRole('radio', { name: /09:30/ }).check();
  await press(app, 'Submit');
  await press(app, 'Continue');
  await expect(player(app).getByText('How many metres lie between')).toBeVisible();

  await context.setOffline(true);
  await app.getByRole('tab').first().click();
  await expect(player(app).getByText('How many metres lie between')).toBeVisible();
  await player(app).getByRole('textbox').fill('2,6');
  await press(app, 'Submit');
  await press(app, 'Continue');
  await context.setOffline(false);
  const { retakes } = lessonNamed(site, 'Reading a tide table');
  await expect.poll(() => retakes.at(-1)!.retake.steps).toHaveLength(3);
});

test('of a lesson that is open twice the page that was in front last has the last word when the time is up', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  const name = 'Two minutes, as often as you like';
  await app.setViewportSize({ width: 1280, height: 800 });
  await app.clock.install();
  await openCourse(COURSE);
  await app.getByText(name).click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await player(app).getByRole('radio', { name: 'Green' }).check();
  await expectKept(app);
  await openFromMenu('Not sent yet');
  await app.locator('page-core-mainmenu-unsent').getByRole('button', { name: 'Continue' }).click();
  await player(app).getByRole('radio', { name: 'Red' }).check();
  await expectKept(app);

  await openFromMenu('Calendar');
  await app.getByRole('button', { name: 'Filter' }).click();
  const filter = app.locator('ion-popover');
  await expect(filter).toBeVisible();

  // The older page hears of it first.
  site.world.pass(121);
  await app.clock.fastForward(121000);
  const { retakes, versions } = lessonNamed(site, name);
  const red = versions[0][0].answers.find(({ text }) => text.includes('Red'))!;
  await expect.poll(() => retakes.at(-1)!.retake.steps.map(({ answers }) => answers)).toEqual([[red.id]]);
  await expect(filter, 'it has nothing to do with the lesson').toBeVisible();
  await app.goBack();
  await app.getByRole('tab').first().click();
  await expect(player(app).getByText('Your attempt is over')).toBeVisible();
  await expect(app.getByRole('alertdialog')).toHaveCount(0);
});

test('whoever goes on just as the site says that the attempt is over begins no new one', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await app.getByText('Reading a tide table').click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await press(app, /to the questions/);
  await player(app).getByRole('radio', { name: /09:30/ }).check();
  await press(app, 'Submit');
  await expect(player(app).getByText('Your answer', { exact: true })).toBeVisible();
  // On a slow site the device has judged the answer by itself.
  const { retakes } = lessonNamed(site, 'Reading a tide table');
  await expect.poll(() => retakes.at(-1)!.retake.steps).toHaveLength(2);

  const release = site.hold('mod_lesson_get_lesson');
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Yes', exact: true })).toBeVisible();
  const count = retakes.length;
  retakes.at(-1)!.retake.finish({ time: site.world.time });
  await app.locator('addon-mod-lesson-index').evaluate((index) => {
    const observer = new MutationObserver(() => {
      const start = [...index.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === 'Start');
      if (start) {
        observer.disconnect();
        start.click();
      }
    });
    observer.observe(index, { childList: true, subtree: true });
  });
  release();
  await expect(app.getByText('This attempt is over already.')).toBeVisible();
  expect(retakes).toHaveLength(count);
});

test('a lesson that only the site can judge waits for it, and goes on in the version in which it began', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await app.getByText('Examination at the site').click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  const module = site.world.getModules('lesson').find(({ name }) => name === 'Examination at the site')!;
  await player(app).getByRole('radio', { name: 'Red' }).check();
  changePages(site.world, module, (pages) => pages.slice(1));
  const release = site.hold('mod_lesson_take');
  await press(app, 'Submit');
  await expect(player(app).getByText('Your answer is on this device.')).toBeVisible();
  release();
  await expect(player(app).getByText("That's right.")).toBeVisible();
  await press(app, 'Continue');

  await reopen(app, 'Examination at the site');
  await app.getByRole('button', { name: 'Yes' }).click();
  await expect(player(app).getByText('The lesson has been changed since you began.')).toBeVisible();
  await expect(player(app).getByRole('combobox')).toHaveCount(3);
  expect(lessonNamed(site, module.name).retakes[0].retake.steps).toHaveLength(1);
});

test('a download asks for the password, which then opens the lesson', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await app.getByText('Night sailing').click();
  await app.locator('page-core-course-activity').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Download', exact: true }).click();
  await app.locator('page-addon-mod-lesson-password-modal').getByRole('textbox').fill('starboard');
  await app.keyboard.press('Enter');
  await expect(app.getByRole('button', { name: 'Start', exact: true })).toBeVisible();
});

test('reports tell only of those who are asked for', async ({ app, site, openCourse }) => {
  const course = site.world.courses.find(({ fullname }) => fullname === COURSE)!;
  const { retakes } = lessonNamed(site, 'Reading a tide table');
  const [{ retake }] = retakes;
  const morning = course.groups[0].members;
  for (let number = 0; number < 1000; number++) {
    const id = site.world.nextId();
    const user = { id, username: `s${number}`, firstname: 'Student', lastname: String(number + 1000) };
    site.world.users.push({ ...user, password: 'practice', email: `s${number}@example.org` });
    site.world.enrol(course, id, 'student');
    morning.add(id);
    retakes.push({ user: id, retake });
  }
  await openCourse(COURSE, 'ada');
  await app.getByText('Reading a tide table').click();
  await app.getByRole('tab', { name: 'Reports' }).click();
  const rows = app.locator('addon-mod-lesson-reports .addon-mod_lesson-student');
  await expect(rows.first()).toBeVisible();
  expect(await rows.count()).toBeLessThan(60);

  const release = site.hold('mod_lesson_get_report');
  const choose = async (group: string): Promise<void> => {
    await app
      .getByRole('combobox', { name: /groups/i })
      .or(app.locator('core-group-selector ion-select'))
      .first()
      .click();
    await app
      .getByRole('radio', { name: group })
      .or(app.getByRole('button', { name: group }))
      .last()
      .click();
  };
  await choose('Evening group');
  release();
  await expect(rows).toHaveCount(1);
  await rows.first().click();
  await expect(app.locator('page-addon-mod-lesson-user-retake').getByText('Lea Nov')).toBeVisible();
});

test('an only try goes on with the time that a teacher has given in the last second', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Two minutes on lights';
  await openCourse(COURSE);
  await app.getByText(name).click();
  await app.getByRole('button', { name: 'Start', exact: true }).click();
  await player(app).getByRole('radio', { name: 'Red' }).check();
  site.world.pass(108);
  await press(app, 'Submit');
  await press(app, 'Continue');
  await player(app).getByRole('combobox').first().selectOption('Red');
  changeSettings(
    site.world,
    site.world.getModules('lesson').find((module) => module.name === name)!,
    {
      timelimit: 1200,
    },
  );
  await expect(player(app).getByRole('timer')).toContainText(/0:1[78]:\d\d/);
  await expect(player(app).getByRole('combobox').first()).toHaveValue(/Red/);
  expect(lessonNamed(site, name).retakes[0].retake.finished).toBeUndefined();
});

test('a lesson without pages says so, and takes no try', async ({ app, site, openCourse }) => {
  const module = site.world.getModules('lesson').find(({ name }) => name === 'Two minutes on lights')!;
  const { versions } = lessonNamed(site, module.name);
  changePages(site.world, module, () => []);
  await openCourse(COURSE);
  await app.getByText(module.name).click();
  const start = app.getByRole('button', { name: 'Start', exact: true });
  await start.click();
  await expect(app.getByText('This lesson has no pages yet.')).toBeVisible();
  await app.getByRole('alertdialog').getByRole('button').click();
  await expect.poll(() => lessonNamed(site, module.name).retakes).toEqual([]);
  changePages(site.world, module, () => versions[0]);
  await start.click();
  await expect(player(app).getByRole('radio', { name: 'Red' })).toBeVisible();
});

test('on a site that takes long a lesson goes on, and its menu opens where the user is', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Five hundred signals';
  const { instance: lessonid } = site.world.getModules('lesson').find((module) => module.name === name)!;
  const { versions, retakes } = lessonNamed(site, name);
  const [first] = versions[0];
  const signal = versions[0].find(({ title }) => title === 'Signal 301')!;
  const retake = { id: crypto.randomUUID(), version: 1, timestart: site.world.time };
  const steps = [{ pageid: first.id, jump: signal.id, time: site.world.milliseconds }];
  await site.callAs('mina', 'mod_lesson_take', { lessonid, retake, from: 0, steps });

  await openCourse(COURSE);
  await app.getByText(name, { exact: true }).click();
  const goOn = app.getByRole('button', { name: 'Yes', exact: true });
  await expect(goOn).toBeVisible();
  site.faults.set('*', { kind: 'late', ms: 2500 });
  await goOn.click();
  await press(app, 'Lesson menu');
  await expect(app.locator('page-addon-mod-lesson-menu-modal').getByText(signal.title)).toBeInViewport();
  await expect(app.locator('page-addon-mod-lesson-menu-modal [aria-current]')).toBeFocused();
  await app.getByRole('button', { name: 'Close', exact: true }).click();
  await press(app, /Continue/);
  await expect(player(app).getByRole('heading', { name: 'Signal 302' })).toBeVisible();
  expect(retakes.map((own) => own.retake.steps.length)).toEqual([2]);
});

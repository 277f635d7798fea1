import type { Locator, Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { expectStored, tapCourse, useHereAndType } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { attemptsAt, findByName, finish } from '../practice/quizzes';
import { COURSE, begin, handIn, letAnswersAge, next, openAgain, player, question } from './steps';

test('an attempt is answered, handed in, marked and reviewed', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'Quiz: membranes');
  await app.getByRole('button', { name: 'Start attempt' }).click();

  await question(app, 1).getByRole('radio', { name: 'Glucose' }).check();
  await question(app, 2).getByLabel('Answer').fill('osmosis');
  // The enter key neither sends nor reloads anything.
  await question(app, 2).getByLabel('Answer').press('Enter');
  await next(app);
  await question(app, 3).getByRole('radio', { name: 'It shrinks' }).check();
  await next(app);
  await expect(player(app).getByRole('listitem').or(player(app).locator('ion-item'))).toHaveText([
    /1.*Answer saved/,
    /2.*Answer saved/,
    /3.*Answer saved/,
    /4.*Not yet answered/,
  ]);
  await handIn(app);

  await expect(app.getByText('Your grade: 5 out of 10')).toBeVisible();
  await app.locator('addon-mod-quiz-index ion-item').click();
  await app.getByRole('button', { name: 'Review' }).click();
  const review = app.locator('page-addon-mod-quiz-review');
  await expect(review.getByText('5 out of 10 (50%)')).toBeVisible();
  await expect(review.getByRole('region', { name: 'Question 1' })).toContainText(
    'It is small, but it needs a carrier.',
  );
  await expect(review.getByRole('region', { name: 'Question 2' })).toContainText('Mark 1 out of 1');
});

test('after a reload the attempt opens on the same page with every answer, and sends them', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await next(app);
  await question(app, 3).getByRole('radio', { name: 'It shrinks' }).check();
  await question(app, 4).getByLabel('Answer').fill('two');
  await expectStored(app, 'two');

  await openAgain(app);
  await begin(app, 'For the train');
  await expect(question(app, 3).getByRole('radio', { name: 'It shrinks' })).toBeChecked();
  await expect(question(app, 4).getByLabel('Answer')).toHaveValue('two');
  await next(app);
  await handIn(app);
  await expect(app.getByText('Your grade: 7.5 out of 10')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(1);
});

test('lost answers of the site start no second attempt, cost no try and call no success a failure', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  site.faults.set('mod_quiz_start_attempt', { kind: 'lost' });
  await begin(app, 'Three tries for each question');
  const start = player(app).getByRole('button', { name: 'Start attempt' });
  await expect(question(app, 1).or(start)).toBeVisible();
  if (await start.isVisible()) {
    await app.getByRole('button', { name: 'OK' }).click();
    await start.click();
  }

  await question(app, 2).getByLabel('Answer').fill('Diffusion');
  site.faults.set('mod_quiz_process_attempt', { kind: 'lost' });
  await question(app, 2).getByRole('button', { name: 'Check' }).click();
  await expect(question(app, 2).getByRole('button', { name: 'Try again' })).toBeVisible();
  await question(app, 2).getByRole('button', { name: 'Try again' }).click();
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await question(app, 2).getByRole('button', { name: 'Check' }).click();
  // One try has cost a third.
  await expect(question(app, 2)).toContainText('Mark 0.67 out of 1');

  await next(app);
  await expect(question(app, 3)).toBeVisible();
  await next(app);
  await expect(player(app).getByText('Summary of your attempt')).toBeVisible();
  site.faults.set('mod_quiz_process_attempt', { kind: 'lost' });
  await handIn(app);
  await expect(app.getByText('Your grade: 2.22 out of 10')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(1);
});

test('a button whose result gets lost on its way costs no second try, and calls nobody elsewhere', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'Try until it is right');
  const check = question(app, 1).getByRole('button', { name: 'Check' });
  await question(app, 1).getByRole('radio', { name: 'Glucose' }).check();
  site.faults.set('mod_quiz_get_attempt_data', { kind: 'drop' });
  await check.click();
  await expect(question(app, 1)).toContainText('The site is still looking at your answer.');
  await check.click({ force: true, timeout: 1000 }).catch(() => undefined);

  site.faults.clear();
  await expect(question(app, 1)).toContainText('Mark 0 out of 1');
  await expect(app.getByText('You have gone on with this attempt elsewhere.')).toBeHidden();
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await check.click();
  await expect(question(app, 1)).toContainText('Mark 0.67 out of 1');
});

test('a site that takes long to check an answer costs neither the result nor what is typed meanwhile', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  const release = site.hold('mod_quiz_process_attempt');
  await question(app, 2).getByRole('button', { name: 'Check' }).click();
  await expect(question(app, 2)).toContainText('The site is still looking at your answer.');
  await expect(question(app, 2).locator('core-question')).toHaveAttribute('inert');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await expectStored(app, ':1_answer\\":\\"1');

  site.faults.set('mod_quiz_get_attempt_data', { kind: 'late', ms: 6000 });
  release();
  // What was chosen meanwhile follows, and may arrive later than the page is read.
  const releaseNext = site.hold('mod_quiz_process_attempt');
  await expect(question(app, 2)).toContainText('Mark 1 out of 1');
  await expect(question(app, 1).getByRole('radio', { name: 'Oxygen' })).toBeChecked();
  await expect(question(app, 1).getByRole('radio', { name: 'Oxygen' })).toBeFocused();

  releaseNext();
  await expect.poll(() => attemptsAt(site.world)[0].questions[0].response['answer']).toBe('1');
  await question(app, 1).getByRole('button', { name: 'Check' }).click();
  await expect(question(app, 1)).toContainText('Mark 1 out of 1');
});

test('whoever goes on while the site is slow to show a result keeps the cursor and sees the result', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('Osmosi');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  const release = site.hold('mod_quiz_get_attempt_data');
  await question(app, 1).getByRole('button', { name: 'Check' }).click();
  await expect(question(app, 1)).toContainText('The site is still looking at your answer.');
  await answer.press('End');

  release();
  await expect(question(app, 1)).toContainText('Mark 1 out of 1');
  await app.keyboard.type('s');
  await expect(answer).toHaveValue('Osmosis');
});

test('an attempt that ends while the site still looks at an answer asks nobody to try again', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Hear at once what was right';
  findByName(site.world, name).module.data.timelimit = 300;
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, name);
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await expectStored(app, 'Osmosis');
  site.world.pass(290);
  await app.clock.fastForward(290000);
  const release = site.hold('mod_quiz_process_attempt');
  await question(app, 2).getByRole('button', { name: 'Check' }).click();
  await app.clock.runFor(5500);
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  site.world.pass(10);
  await app.clock.runFor(12000);
  await expect(player(app).getByText('The time is up.')).toBeVisible();
  release();
  await expect(app.getByText('The time is up. Your answers are saved on the site.')).toBeVisible();
  await expect(app.getByRole('alertdialog')).toHaveCount(0);
  expect(attemptsAt(site.world)[0].questions.map(({ mark }) => mark)).toEqual([1, 1, 0]);
});

test("the site's clock rules, and what it grants counts", async ({ app, site, openCourse }) => {
  await app.clock.install({ time: Date.now() + 3600000 });
  await openCourse(COURSE);
  await begin(app, 'Five minutes');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await expect(player(app).getByRole('timer')).toContainText(/0:0[45]:\d\d/);

  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  site.world.pass(290);
  await next(app);
  await expect(player(app).getByRole('timer')).toContainText(/0:00:\d\d/);
  attemptsAt(site.world)[0].extra = 600;
  await expect(player(app).getByRole('timer')).toContainText(/0:(10|09):\d\d/);
  await question(app, 3).getByLabel('Answer').fill('2');
  await next(app);
  await player(app).getByRole('button', { name: 'Hand in all and finish' }).click();
  await expect(app.getByRole('alertdialog')).toContainText('Hand in this attempt?');
  // The device has slept until the site has closed the attempt.
  site.world.pass(7200);
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(app.getByText('The time is up. Your answers are saved on the site.')).toBeVisible();
  await expect(app.getByText('Your grade: 6.67 out of 10')).toBeVisible();
  await expect(app.getByRole('alertdialog'), 'there is nothing left to ask').toHaveCount(0);
});

test('without a connection an attempt ends in time, after a restart too, and counts however late it arrives', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'Five minutes');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  site.world.pass(275);
  await next(app);
  await question(app, 3).getByLabel('Answer').fill('2');
  await expectStored(app, '\\"2\\"');
  await context.setOffline(true);
  await openAgain(app);
  await begin(app, 'Five minutes');
  await expect(player(app).getByRole('timer')).toContainText(/0:00:\d\d/);
  await expect(question(app, 3).getByLabel('Answer')).toHaveValue('2');
  await expect(player(app).getByText('The time is up.')).toBeVisible();

  // The site doesn't wait for ever, and closes the attempt by itself.
  site.world.pass(7200);
  await app.reload();
  await expect(app.getByRole('article').first()).toBeVisible();
  await context.setOffline(false);
  const [{ questions }] = attemptsAt(site.world);
  await expect.poll(() => questions[2].response['answer']).toBe('2');
  expect(attemptsAt(site.world)[0].timefinish).toBeGreaterThan(0);
});

test('an attempt that goes on elsewhere keeps the newest answer to each question', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await question(app, 2).getByLabel('Answer').fill('Diffusion');
  await expectStored(app, 'Diffusion');

  const [attempt] = attemptsAt(site.world);
  const prefix = `q${attempt.usage}`;
  await site.callAs('mina', 'mod_quiz_process_attempt', {
    attemptid: attempt.id,
    data: {
      [`${prefix}:1_:sequencecheck`]: '1',
      [`${prefix}:1_answer`]: '0',
      [`${prefix}:1_:answered`]: String(Date.now() - 60000),
      [`${prefix}:2_:sequencecheck`]: '1',
      [`${prefix}:2_answer`]: 'Osmosis',
    },
    preflightdata: {},
    finishattempt: false,
    timeup: false,
  });
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  expect(attempt.questions.slice(0, 2).map(({ response }) => response['answer'])).toEqual(['1', 'Osmosis']);
});

/** Answers the second question on another device. */
async function answerElsewhere(site: PracticeSite, answer = 'Osmosis'): Promise<void> {
  const [attempt] = attemptsAt(site.world);
  const prefix = `q${attempt.usage}:2_`;
  await site.callAs('mina', 'mod_quiz_process_attempt', {
    attemptid: attempt.id,
    data: {
      [`${prefix}:sequencecheck`]: attempt.questions[1].sequenceCheck.value,
      [`${prefix}answer`]: answer,
      [`${prefix}:answered`]: String(Date.now()),
    },
    preflightdata: {},
    finishattempt: false,
    timeup: false,
  });
}

test('an attempt that went on in another tab comes back with the answers that count, and the cursor where it was', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('Diffusion');
  const own = question(app, 1).getByRole('radio', { name: 'Oxygen' });
  await own.check();
  await expectStored(app, ':1_answer\\":\\"1');
  const second = await app.context().newPage();
  await second.goto(app.url());
  await second.getByRole('button', { name: 'Use it here' }).click();
  await expect(app.getByRole('button', { name: 'Use it here' })).toBeVisible();

  await answerElsewhere(site);
  await app.getByRole('button', { name: 'Use it here' }).click();
  await expect(answer).toHaveValue('Osmosis');
  await expect(own).toBeFocused();

  // What was written there is in sight before the next letter, however long the site takes.
  await question(app, 1).getByRole('radio', { name: 'Glucose' }).check();
  await answer.focus();
  await second.getByRole('button', { name: 'Use it here' }).click();
  await tapCourse(second, COURSE);
  await begin(second, 'For the train');
  await question(second, 2).getByLabel('Answer').fill('Osmosis, a long text');
  await expectStored(second, 'a long text');
  const release = site.hold('mod_quiz_get_attempt_data');
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await useHereAndType(app);
  await expect(answer).toHaveValue('Osmosis, a long text');
  await expect(answer).toBeFocused();
  release();
  await answer.press('!');
  await expectStored(app, 'a long text!');
});

test('an attempt that went on in another tab of the main menu shows what was written there, and ends with it', async ({
  app,
  site,
  openCourse,
}) => {
  findByName(site.world, 'For the train').module.data.timelimit = 300;
  await app.clock.install();
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  const answer = app.locator('page-addon-mod-quiz-player:visible').getByLabel('Answer');
  await answer.fill('Diffusion');
  await expectStored(app, 'Diffusion');
  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.getByRole('button', { name: 'Not sent yet' }).click();
  await app.getByRole('button', { name: 'View' }).click();
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await answer.fill('Osmosis');
  await expectStored(app, 'Osmosis');

  await app.getByRole('tab').first().click();
  await expect(answer).toHaveValue('Osmosis');

  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await answer.fill('Osmosis of water');
  await expectStored(app, 'Osmosis of water');
  const [attempt] = attemptsAt(site.world);
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  // The page behind this one may read it, too, and doesn't draw it.
  await letAnswersAge(app);
  site.world.pass(295);
  await app.clock.fastForward(295000);
  await expect.poll(() => attempt.timefinish).toBeGreaterThan(0);
  expect(attempt.questions[1].response['answer']).toBe('Osmosis of water');
});

test('an attempt that ends behind another page takes no letters there, and one that ends in a sleep loses no answer', async ({
  app,
  site,
  openCourse,
}) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, 'Five minutes');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await expectStored(app, 'Osmosis');
  await app.getByRole('tab', { name: 'Calendar', exact: true }).click();
  await app.getByRole('button', { name: 'New event' }).click();
  const title = app.getByRole('textbox', { name: 'Name' });
  await title.click();
  const release = site.hold('mod_quiz_process_attempt');
  site.world.pass(300);
  await app.clock.fastForward(300000);
  await app.keyboard.type('Rehearsal', { delay: 150 });
  await expect(title).toHaveValue('Rehearsal');

  // Whoever comes back waits until it is handed in.
  await app.getByRole('tab').first().click();
  await expect(app.getByText('Sending')).toBeVisible();
  release();
  await expect(app.getByText('The time is up. Your answers are saved on the site.')).toBeVisible();

  await app.getByRole('button', { name: 'Start another attempt' }).click();
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 2).getByLabel('Answer').fill('Diffusion');
  await expectStored(app, 'Diffusion');
  site.world.pass(7200);
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(player(app)).toHaveCount(0);
  await expect(app.getByRole('alertdialog')).toHaveCount(0);
  expect(attemptsAt(site.world)[1].questions[1].response['answer']).toBe('Diffusion');

  // A password that the teacher has changed isn't asked for there either.
  await app.getByRole('button', { name: 'Start another attempt' }).click();
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 2).getByLabel('Answer').fill('Salt');
  await expectStored(app, 'Salt');
  findByName(site.world, 'Five minutes').module.data.password = 'nucleus';
  await app.getByRole('tab', { name: 'Calendar', exact: true }).click();
  await title.click();
  await title.press('End');
  site.world.pass(300);
  await app.clock.fastForward(300000);
  await app.keyboard.type(' of the choir', { delay: 150 });
  await expect(title).toHaveValue('Rehearsal of the choir');
  await app.getByRole('tab').first().click();
  await expect(player(app).getByRole('button', { name: 'Enter the password' })).toBeVisible();
});

test('a computer that stays in front follows the phone, and gives back a long text that the phone never saw', async ({
  app,
  site,
  openCourse,
}) => {
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, 'For the train');
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('The water moves to the salt');
  await expectStored(app, 'to the salt');
  await answerElsewhere(site, 'Salt');
  site.world.pass(31);
  await app.clock.fastForward(31000);
  await answer.hover();
  await expect(app.getByRole('alertdialog')).toContainText('The water moves to the salt');
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(answer).toHaveValue('Salt');
  await expect(answer).toBeFocused();

  // Whoever has nothing new to say doesn't wait for the page that they leave.
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  await app.clock.fastForward(31000);
  const release = site.hold('mod_quiz_get_attempt_data');
  await question(app, 3).hover();
  await next(app);
  await expect(player(app).getByText('Summary of your attempt')).toBeVisible();
  release();
});

test('a long text on a page that was left elsewhere for good is given back', async ({ app, site, openCourse }) => {
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, 'Page by page');
  await next(app);
  await question(app, 2).getByLabel('Answer').fill('The water moves to the salt');
  await expectStored(app, 'to the salt');
  const [{ id: attemptid }] = attemptsAt(site.world);
  await site.callAs('mina', 'mod_quiz_get_attempt_data', { attemptid, page: 2, preflightdata: {} });

  await app.clock.fastForward(31000);
  await question(app, 2).hover();
  await expect(app.getByRole('alertdialog')).toContainText('The water moves to the salt');
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(question(app, 3)).toBeVisible();
});

test('a stored page that stood in for a slow site shows what was answered elsewhere once the site can be reached', async ({
  app,
  site,
  openCourse,
  context,
}) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('Diffusion');
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Continue your attempt' })).toBeVisible();
  await answerElsewhere(site);

  site.faults.set('mod_quiz_get_attempt_data', { kind: 'drop' });
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await expect(answer).toHaveValue('Diffusion');
  site.faults.clear();
  await context.setOffline(true);
  await context.setOffline(false);
  await expect(answer).toHaveValue('Osmosis');
});

test('whoever takes the device up again sees what was done elsewhere, and keeps the cursor in another question', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  const takeUpAgain = () => app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('Diffusion');
  await expectStored(app, 'Diffusion');
  await answerElsewhere(site);
  const own = question(app, 1).getByRole('radio', { name: 'Oxygen' });
  await own.check();
  await expectStored(app, ':1_answer\\":\\"1');
  await takeUpAgain();
  await expect(answer).toHaveValue('Osmosis');
  await expect(app.getByText('You have gone on with this attempt elsewhere.')).toBeVisible();
  await expect(own).toBeFocused();

  // A computer that was asleep may only notice that its connection is back.
  await context.setOffline(true);
  await answerElsewhere(site, 'Water');
  await context.setOffline(false);
  await expect(answer).toHaveValue('Water');

  // What is typed while a slow site is asked stays, and its writer hears of the other text.
  const release = site.hold('mod_quiz_get_attempt_data');
  await answerElsewhere(site, 'Diffusion of water');
  await takeUpAgain();
  await answer.press('End');
  await answer.pressSequentially(' it is');
  release();
  const notice = app.getByRole('alertdialog').filter({ hasText: 'your answer to question 2 elsewhere, too.' });
  await expect(notice).toContainText('Diffusion of water');
  await notice.getByRole('button', { name: 'OK' }).click();
  await expect(answer).toHaveValue('Water it is');
  await expect(answer).toBeFocused();

  finish(attemptsAt(site.world)[0], site.world.time);
  await takeUpAgain();
  await expect(app.locator('ion-alert')).toContainText('This attempt has already been finished.');
  await expect(player(app)).toHaveCount(0);
});

test('a password is asked once for an attempt, and one that is wrong or has changed can be mended', async ({
  app,
  site,
  openCourse,
}) => {
  const quiz = findByName(site.world, 'Behind a password').module.data;
  Object.assign(quiz, { autosaveperiod: 1, timelimit: 300 });
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, 'Behind a password');
  const enter = async (password: string): Promise<void> => {
    await expect(app.getByRole('textbox', { name: 'Quiz password' })).toBeFocused();
    await app.keyboard.type(password);
    await app.locator('page-addon-mod-quiz-preflight-modal').getByRole('button', { name: 'Start attempt' }).click();
  };
  await enter('membrane');
  await app.getByRole('button', { name: 'OK' }).click();
  await player(app).getByRole('button', { name: 'Start attempt' }).click();
  await enter('nucleus');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await app.goBack();
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await expect(question(app, 1).getByRole('radio', { name: 'Oxygen' })).toBeChecked();
  await next(app);

  const answer = question(app, 2).getByLabel('Answer');
  await expect(answer).toBeVisible();

  // The teacher changes it. Nothing comes between the keys, and the new one can be entered there.
  quiz.password = 'vacuole';
  await answer.pressSequentially('Osmo');
  const enterNew = player(app).getByRole('button', { name: 'Enter the password' });
  await expect(enterNew).toBeVisible();
  await expect(answer).toBeFocused();
  await answer.pressSequentially('sis');
  const goOnWith = async (password: string): Promise<void> => {
    await app.getByRole('textbox', { name: 'Quiz password' }).fill(password);
    await app
      .locator('page-addon-mod-quiz-preflight-modal')
      .getByRole('button', { name: 'Continue your attempt' })
      .click();
  };
  await enterNew.click();
  await goOnWith('vacuole');
  await expect(enterNew).toBeHidden();
  const [{ questions }] = attemptsAt(site.world);
  await expect.poll(() => questions[1].response['answer']).toBe('Osmosis');

  // The time is up before the next one is known.
  quiz.password = 'ribosome';
  site.world.pass(300);
  await app.clock.fastForward(300000);
  await expect(app.getByRole('textbox', { name: 'Quiz password' })).toBeVisible();
  await app.goBack();
  await expect(player(app).locator('form'), 'nothing typed there would count').toHaveAttribute('inert');
  await enterNew.click();
  await goOnWith('ribosome');
  await expect(app.getByText('The time is up. Your answers are saved on the site.')).toBeVisible();
});

/** Gives the button that goes on with it. */
async function leaveAttempt(app: Page): Promise<Locator> {
  await begin(app, 'For the train');
  await expect(question(app, 1)).toBeVisible();
  await app.goBack();
  const goOn = app.getByRole('button', { name: 'Continue your attempt' });
  await expect(goOn).toBeVisible();

  return goOn;
}

test('whoever wants to go on with an attempt that is over by now begins no new one', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  const goOn = await leaveAttempt(app);

  // The page is still asking the site, and would hear of it.
  const release = site.hold('mod_quiz_get_user_attempts');
  finish(attemptsAt(site.world)[0], site.world.time);
  await goOn.click();
  release();
  await expect(app.getByText('This attempt is over already.')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(1);
});

test('whoever goes on just as the site says that the attempt is over begins no new one', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  const goOn = await leaveAttempt(app);
  const button = await goOn.elementHandle();
  await app.locator('addon-mod-quiz-index ion-item').click();
  await expect(app.locator('page-addon-mod-quiz-attempt').getByText('In progress')).toBeVisible();
  await letAnswersAge(app);

  finish(attemptsAt(site.world)[0], site.world.time);
  await button!.evaluate((element) => {
    const observer = new MutationObserver(() => {
      observer.disconnect();
      (element as HTMLElement).click();
    });
    observer.observe(element, { characterData: true, subtree: true });
  });
  await app.goBack();
  await expect(app.getByText('This attempt is over already.')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(1);

  await app.getByRole('button', { name: 'OK' }).click();
  await app.getByRole('button', { name: 'Start another attempt' }).click();
  await expect(question(app, 1)).toBeVisible();
});

test('leaving without a connection asks, and the answers follow later', async ({ app, context, site, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'Every kind of question');
  await expect(player(app).getByRole('region')).not.toHaveCount(0);
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Continue your attempt' })).toBeVisible();
  await app.goBack();

  await begin(app, 'How sure are you?');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await question(app, 1).getByRole('radio', { name: /^Very/ }).check();
  await context.setOffline(true);
  await app.goBack();
  await expect(app.getByText('Your answers stay on this device')).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(app.getByText('Answers on this device, not sent yet')).toBeVisible();
  await context.setOffline(false);
  const response = () => attemptsAt(site.world)[1].questions[0].response['answer'];
  await expect.poll(response).toBe('1');

  // What the site refuses isn't sent later.
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await question(app, 1).getByRole('radio', { name: 'Glucose' }).check();
  findByName(site.world, 'How sure are you?').module.visible = false;
  await app.goBack();
  await expect(app.getByRole('alertdialog')).toContainText("You can't open this activity yet.");
  await expect(player(app)).toHaveCount(0);
});

test('an expired session costs no answer', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await expect(player(app).getByRole('button', { name: 'Questions' })).toBeVisible();
  site.tokens.clear();
  await next(app);
  await app.getByPlaceholder('Password').fill('practice');
  await app.getByRole('button', { name: 'Log in' }).click();
  const [attempt] = attemptsAt(site.world);
  await expect.poll(() => attempt.questions[1].response['answer']).toBe('Osmosis');
});

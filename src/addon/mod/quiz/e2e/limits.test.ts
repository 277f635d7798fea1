import { expect, test } from '../../../../testing/e2e';
import { attemptsAt, findByName, finish } from '../practice/quizzes';
import { AWKWARD, COURSE, begin, handIn, letAnswersAge, next, player, question } from './steps';

test('what the application does not know is said before the attempt', async ({ app, openCourse }) => {
  await openCourse(AWKWARD);
  for (const [name, reason] of [
    ['Nothing but crosswords', 'crossword'],
    ['In front of a camera', 'quizaccess_camera'],
    ['Answered aloud', 'spoken'],
    ['Without questions', 'There are no questions'],
  ]) {
    await app.getByRole('button', { name, exact: true }).click();
    const page = app.locator('page-core-course-activity');
    await expect(page.getByText(reason)).toBeVisible();
    await expect(page.getByRole('button', { name: 'Start the quiz' })).toHaveCount(0);
    await app.goBack();
  }

  await begin(app, 'A crossword among the questions');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await expect(question(app, 2)).toContainText("The app can't show questions of this type yet: crossword");
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  await next(app);
  await expect(player(app).getByText("You can't hand in this attempt here:")).toBeVisible();
  await expect(player(app).getByRole('button', { name: 'Hand in all and finish' })).toHaveCount(0);
});

test('in a sequential quiz the way leads from page to page and never back', async ({ app, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'Page by page');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await next(app);
  await expect(question(app, 2)).toBeVisible();
  await expect(player(app).getByRole('button', { name: 'Previous' })).toHaveCount(0);
  await player(app).getByRole('button', { name: 'Questions' }).click();
  await app.getByText('Question 1').click();
  await app.getByRole('button', { name: 'Close' }).click();
  await expect(question(app, 2)).toBeVisible();
});

test('what was chosen counts, however soon the next tap follows', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await expect(question(app, 1).getByText('Oxygen')).toBeVisible();
  const [{ questions }] = attemptsAt(site.world);
  // Faster than any finger: the screen isn't drawn again in between.
  const tap = (...names: string[]) =>
    player(app).evaluate(
      (page, buttons) =>
        buttons.forEach((name) =>
          [...page.querySelectorAll<HTMLElement>('label, button')]
            .find((it) => it.textContent?.trim() === name)!
            .click(),
        ),
      names,
    );
  await tap('Oxygen', 'Next');
  await expect(question(app, 3)).toBeVisible();
  expect(questions[0].response['answer']).toBe('1');

  await player(app).getByRole('button', { name: 'Previous' }).click();
  await expect(question(app, 1).getByText('Clear my choice')).toBeVisible();
  await tap('Clear my choice', 'Next');
  await expect(question(app, 3)).toBeVisible();
  expect(questions[0].response['answer']).toBe('');
});

test('turning a page makes two calls', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'For the train');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  // The other pages have been stored, and the site knows again which one is shown.
  const reads = () => site.calls.filter((name) => name === 'mod_quiz_get_attempt_data').length;
  await expect.poll(reads).toBe(3);
  const calls = site.calls.length;
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  // The menu asks now and then what else is new.
  const ofQuiz = site.calls.slice(calls).filter((name) => name.startsWith('mod_quiz'));
  expect(ofQuiz).toEqual(['mod_quiz_process_attempt', 'mod_quiz_get_attempt_data']);
});

test('a page with a hundred questions keeps the last of them, and each is in sight once it is chosen', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(AWKWARD);
  await begin(app, 'A hundred questions');
  await question(app, 100).getByLabel('Answer').fill('198');
  await next(app);
  await expect(player(app).locator('ion-item').last()).toContainText('Answer saved');
  expect(attemptsAt(site.world)[0].questions[99].response['answer']).toBe('198');

  await player(app).locator('ion-item').nth(49).click();
  await expect(question(app, 50).getByRole('heading')).toBeFocused();
  await expect(question(app, 50).getByLabel('Answer')).toBeInViewport();
  await next(app);
  await handIn(app);
  await app.locator('addon-mod-quiz-index ion-item').click();
  await app.getByRole('button', { name: 'Review' }).click();
  const review = app.locator('page-addon-mod-quiz-review');
  await review.getByRole('button', { name: 'Questions' }).click();
  await app.getByRole('button', { name: 'Question 60' }).click();
  const reviewed = review.getByRole('region', { name: 'Question 60' });
  await expect(reviewed.getByRole('heading')).toBeFocused();
  await expect(reviewed.getByLabel('Answer')).toBeInViewport();
});

test('the list of a hundred pages opens where the user is, and at its top where that is in sight', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = findByName(site.world, 'A hundred questions').module;
  data.pages = data.pages[0].map((only) => [only]);
  await openCourse(AWKWARD);
  await begin(app, 'A hundred questions');
  const list = app.locator('page-addon-mod-quiz-navigation-modal');
  const openList = () => player(app).getByRole('button', { name: 'Questions' }).click();
  await openList();
  await list.getByText('Question 60', { exact: true }).click();
  await expect(question(app, 60)).toBeVisible();
  await openList();
  await expect(list.getByText('Question 60', { exact: true })).toBeInViewport();
  await expect(list.locator('[aria-current]'), 'the tab key goes on from there').toBeFocused();
  await list.getByText('Question 8', { exact: true }).click();
  await expect(question(app, 8)).toBeVisible();
  await openList();
  await expect(list.getByText('Question 8', { exact: true })).toBeInViewport();
  await expect(list.getByText('Question 1', { exact: true })).toBeInViewport();
});

test('a text of a megabyte is read and answered, and a slow site has the answer soon', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(AWKWARD);
  await begin(app, 'A text of a megabyte');
  await question(app, 1).getByLabel('Answer').fill('The end');
  const release = site.hold('mod_quiz_process_attempt');
  await next(app);
  await expect(player(app).locator('ion-item').last()).toContainText('Answer on this device');
  release();
  await expect(player(app).locator('ion-item').last()).toContainText('Answer saved');
});

test('a slow site is waited for on the way to the next page, and out of the quiz', async ({
  app,
  site,
  openCourse,
}) => {
  await app.clock.install();
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await expect(player(app).getByRole('button', { name: 'Questions' })).toBeVisible();
  const expectCalls = (name: string, count: number) =>
    expect.poll(() => site.calls.filter((call) => call === name).length).toBe(count);
  const releaseAnswers = site.hold('mod_quiz_process_attempt');
  const releasePage = site.hold('mod_quiz_get_attempt_data');
  await next(app);
  await expectCalls('mod_quiz_process_attempt', 1);
  await app.clock.runFor(5500);
  releaseAnswers();
  await expectCalls('mod_quiz_get_attempt_data', 2);
  await app.clock.runFor(5500);
  releasePage();
  await expect(question(app, 3)).toBeVisible();

  await question(app, 3).getByLabel('Answer').fill('2');
  const releaseLast = site.hold('mod_quiz_process_attempt');
  await app.goBack();
  await expectCalls('mod_quiz_process_attempt', 2);
  await app.clock.runFor(5500);
  releaseLast();
  await expect(app.getByRole('button', { name: 'Continue your attempt' })).toBeVisible();
});

test('whoever does not wait for the next page stays on this one, and goes on', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  const answer = question(app, 2).getByLabel('Answer');
  await answer.fill('Osmo');
  const release = site.hold('mod_quiz_get_attempt_data');
  await next(app);
  await app.getByRole('button', { name: "Don't wait" }).click();
  await answer.press('End');
  await answer.pressSequentially('sis');
  release();
  await question(app, 2).getByRole('button', { name: 'Check' }).click();
  await expect(question(app, 2)).toContainText('Mark 1 out of 1');
});

test('a silent site blocks the page for a quarter of a minute at most, and gets the answers later', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await expect(player(app).getByRole('button', { name: 'Questions' })).toBeVisible();
  site.faults.set('*', { kind: 'stall' });
  await next(app);
  // Without that it would take the half minute after which any call is given up.
  await app.getByRole('button', { name: 'OK' }).click({ timeout: 25000 });
  await expect(question(app, 2).getByLabel('Answer')).toHaveValue('Osmosis');

  site.faults.clear();
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  const [attempt] = attemptsAt(site.world);
  await expect.poll(() => attempt.questions[1].response['answer'], { timeout: 45000 }).toBe('Osmosis');
});

test('where the site gives time to hand in, an attempt whose time is up stays until that is done', async ({
  app,
  site,
  openCourse,
}) => {
  findByName(site.world, 'Five minutes').module.data.graceperiod = 3600;
  await openCourse(COURSE);
  await begin(app, 'Five minutes');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  site.world.pass(290);
  await next(app);
  await question(app, 3).getByLabel('Answer').fill('1');
  await expect(player(app).getByText('The time is up. Hand in your attempt now.')).toBeVisible();
  const [attempt] = attemptsAt(site.world);
  const answers = () => attempt.questions.slice(1).map(({ response }) => response['answer']);
  expect(answers()).toEqual(['Osmosis', '1']);

  // A teacher gives more time, and that ends as well.
  attempt.extra = 3600;
  site.world.pass(3580);
  await player(app).getByRole('button', { name: 'Questions' }).click();
  await app.getByRole('button', { name: 'Question 3' }).click();
  await question(app, 3).getByLabel('Answer').fill('2');
  await expect(player(app).getByText('The time is up. Hand in your attempt now.')).toBeVisible();
  expect(answers()).toEqual(['Osmosis', '2']);

  // Whoever leaves comes back to the same.
  await app.goBack();
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await expect(player(app).getByText('The time is up. Hand in your attempt now.')).toBeVisible();
  expect(attempt.timefinish).toBe(0);
  await player(app).getByRole('button', { name: 'Hand in all and finish' }).click();
  await expect(app.getByText('Your grade: 6.67 out of 10')).toBeVisible();
});

test('when the time is up, nobody is left on a page that keeps nothing, or asks for what was done elsewhere', async ({
  app,
  site,
  openCourse,
}) => {
  const { module } = findByName(site.world, 'Five minutes');
  module.data.graceperiod = 3600;
  await openCourse(COURSE);
  await begin(app, 'Five minutes');
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await expect(question(app, 2)).toBeVisible();
  site.world.pass(295);
  await next(app);
  await expect(player(app).getByText('The time is up. Hand in your attempt now.')).toBeVisible();
  finish(attemptsAt(site.world)[0], site.world.time);
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(app.getByRole('alertdialog')).toContainText('This attempt is over already.');
  await expect(player(app)).toHaveCount(0);
  await app.getByRole('button', { name: 'OK' }).click();

  await app.getByRole('button', { name: 'Start another attempt' }).click();
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await expect(question(app, 2)).toBeVisible();
  site.world.pass(292);
  await next(app);
  await question(app, 3).getByLabel('Answer').fill('2');
  module.visible = false;
  await expect(app.getByRole('alertdialog')).toContainText("You can't open this activity yet.");
  await expect(player(app)).toHaveCount(0);
});

test('once a quiz is closed, its marks and its review are there without a refresh', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = findByName(site.world, 'Hear at once what was right').module;
  Object.assign(data, { review: 'closed', timeclose: site.world.time + 3600 });
  await openCourse(COURSE);
  await begin(app, 'Hear at once what was right');
  await question(app, 2).getByLabel('Answer').fill('Osmosis');
  await next(app);
  await expect(question(app, 3)).toBeVisible();
  await next(app);
  await handIn(app);
  const row = app.locator('addon-mod-quiz-index ion-item');
  await row.click();
  await expect(app.getByText('You are not allowed to review this attempt.')).toBeVisible();

  await letAnswersAge(app);
  site.world.pass(7200);
  const calls = site.calls.length;
  await app.goBack();
  await expect(app.getByText('Your grade: 3.33 out of 10')).toBeVisible();
  await expect(row).toContainText('3.33');
  // Each part of the screen is asked for once.
  const ofQuiz = site.calls.slice(calls).filter((name) => name.startsWith('mod_quiz'));
  expect(new Set(ofQuiz).size).toBe(ofQuiz.length);
  await row.click();
  await app.getByRole('button', { name: 'Review' }).click();
  await expect(app.locator('page-addon-mod-quiz-review').getByText('Mark 1 out of 1')).toBeVisible();
});

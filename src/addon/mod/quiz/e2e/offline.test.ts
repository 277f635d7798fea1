import { expect, test } from '../../../../testing/e2e';
import { attemptsAt, findByName } from '../practice/quizzes';
import { begin, handIn, next, openAgain, player, question } from './steps';

test('a quiz is taken along, answered and handed in on the way, and arrives once', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Exams without fear');
  await app.getByRole('button', { name: 'For the train', exact: true }).click();
  await app.locator('page-core-course-activity').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Download', exact: true }).click();
  await app.getByRole('button', { name: 'Start attempt' }).click();
  await expect(app.getByRole('button', { name: 'Continue your attempt' })).toBeVisible();

  await context.setOffline(true);
  await app.getByRole('button', { name: 'Continue your attempt' }).click();
  await app
    .locator('page-addon-mod-quiz-preflight-modal')
    .getByRole('button', { name: 'Continue your attempt' })
    .click();
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await next(app);
  await question(app, 4).getByLabel('Answer').fill('2');
  await next(app);
  await expect(player(app).locator('ion-item')).toHaveText([
    /1.*Answer on this device/,
    /2.*Not yet answered/,
    /3.*Not yet answered/,
    /4.*Answer on this device/,
  ]);
  await handIn(app);
  await expect(player(app).getByText('You have handed in your attempt.')).toBeVisible();
  await player(app).getByRole('button', { name: 'Close' }).click();
  await expect(app.getByText('Handed in on this device')).toBeVisible();

  await openAgain(app);
  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.getByRole('button', { name: 'Not sent yet' }).click();
  await app.getByRole('button', { name: 'View' }).click();
  await expect(app.getByText('Handed in on this device')).toBeVisible();
  await context.setOffline(false);
  const [attempt] = attemptsAt(site.world);
  await expect.poll(() => attempt.timefinish).toBeGreaterThan(0);
  expect(attempt.questions.map(({ response }) => response['answer'])).toEqual(['1', undefined, undefined, '2']);
  expect(site.calls.filter((name) => name === 'mod_quiz_process_attempt')).toHaveLength(1);
});

test('an attempt that has begun with a connection goes on without one, to its last page', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Exams without fear');
  await begin(app, 'For the train');
  await question(app, 1).getByRole('radio', { name: 'Oxygen' }).check();
  await expect.poll(() => attemptsAt(site.world)[0].opened).toHaveLength(2);
  await expect.poll(() => attemptsAt(site.world)[0].page).toBe(0);

  await context.setOffline(true);
  await next(app);
  await question(app, 4).getByLabel('Answer').fill('2');
  await next(app);
  await expect(player(app).locator('ion-item')).toHaveText([
    /1.*Answer on this device/,
    /2.*Not yet answered/,
    /3.*Not yet answered/,
    /4.*Answer on this device/,
  ]);
  await context.setOffline(false);
  await expect(player(app).getByText('Answer on this device')).toHaveCount(0);
});

test('a quiz that was only downloaded says before the way what it needs', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Exams without fear');
  const screen = app.locator('page-core-course-activity');
  const download = async (name: string): Promise<void> => {
    await app.getByRole('button', { name, exact: true }).click();
    await screen.getByRole('button', { name: 'More options' }).click();
    await app.getByRole('menuitem', { name: 'Download', exact: true }).click();
  };
  await download('Page by page');
  await expect(screen.getByText('You need a connection to take this quiz.')).toBeVisible();
  await app.goBack();

  await download('For the train');
  await app.getByRole('button', { name: 'Cancel' }).click();
  const hint = screen.getByText('To take this quiz offline, start it before you leave.');
  await expect(hint).toBeVisible();
  await context.setOffline(true);
  await expect(hint).toBeHidden();
  await context.setOffline(false);
  await expect(hint).toBeVisible();

  // In a browser.
  const quizid = findByName(site.world, 'For the train').module.instance;
  await site.callAs('mina', 'mod_quiz_start_attempt', { quizid, preflightdata: {} });
  await screen.getByRole('button', { name: 'Refresh' }).click();
  const other = screen.getByText('To take this quiz offline, continue it here before you leave.');
  await expect(other).toBeVisible();
  await screen.getByRole('button', { name: 'Continue your attempt' }).click();
  await expect(question(app, 1)).toBeVisible();
  await app.goBack();
  await expect(screen.getByRole('button', { name: 'Continue your attempt' })).toBeVisible();
  await expect(other).toBeHidden();
});

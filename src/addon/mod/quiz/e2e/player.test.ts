import type { Page } from '@playwright/test';

import { findService } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { attemptsAt } from '../practice/quizzes';

const COURSE = 'Exams without fear';

const player = (app: Page) => app.locator('page-addon-mod-quiz-player');
const question = (app: Page, number: number) => player(app).getByRole('region', { name: `Question ${number}` });
const next = (app: Page) => player(app).locator('ion-footer').getByRole('button', { name: 'Next' }).click();

/** Opens a quiz from its course and begins an attempt, or goes on with it. */
async function begin(app: Page, name: string): Promise<void> {
  await app.getByRole('button', { name, exact: true }).click();
  await app.getByRole('button', { name: /^(Start the quiz|Continue your attempt)$/ }).click();
}

async function handIn(app: Page): Promise<void> {
  await player(app).getByRole('button', { name: 'Submit all and finish' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
}

/** What was just answered is on the device within a second. */
async function expectStored(app: Page, answer: string): Promise<void> {
  const sites = await findService(app, 'getSiteDb');
  await expect
    .poll(
      () =>
        sites.evaluate(async (service) => JSON.stringify(await (await service.getSiteDb()).getRecords('offline_work'))),
      {
        timeout: 1000,
        intervals: [100],
      },
    )
    .toContain(answer);
}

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

  await app.reload();
  await app
    .getByRole('article')
    .filter({ hasText: COURSE })
    .getByRole('button', { name: COURSE, exact: true })
    .first()
    .click();
  await begin(app, 'For the train');
  await expect(question(app, 3).getByRole('radio', { name: 'It shrinks' })).toBeChecked();
  await expect(question(app, 4).getByLabel('Answer')).toHaveValue('two');
  await next(app);
  await handIn(app);
  await expect(app.getByText('Your grade: 7.5 out of 10')).toBeVisible();
  expect(attemptsAt(site.world)).toHaveLength(1);
});

/*
 * Walks through the competency screens as a user would: from a course to a competency and its
 * summaries, through learning plans with and without a network, and down to a very long list.
 * Within a test the steps build on each other, since each starts on the page where the one before
 * ended.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('on a wide screen the list stays beside the competency, and every way back leads one step', async ({
  app,
  openCourse,
}) => {
  // Wide enough for the list and the competency to stand side by side, which the checks on the
  // list below rely on.
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse('Working in the laboratory');
  await app.getByRole('tab', { name: 'Competencies' }).click();
  const course = app.locator('addon-competency-course');
  await expect(course.getByText('Competencies reached in this course: 1 out of 3')).toBeVisible();
  await expectAccessible(app, 'Competencies of a course');
  await course.getByRole('heading', { name: /Writes a clear report/ }).click();

  // Locators are resolved only when used, so they can be named before their pages exist.
  const list = app.locator('page-addon-competency-competencies');
  const competency = app.locator('page-addon-competency-competency');
  await expect(competency.getByText('Your figures are right')).toBeVisible();
  await expect(list.getByRole('heading', { name: /Works safely/ })).toBeVisible();
  await expectAccessible(app, 'A competency beside its list');

  // Summaries are stacked when one opens another, so the filter keeps to the one that is on show.
  const summary = app.locator('page-addon-competency-competency-summary').filter({ visible: true });
  await competency.getByRole('button', { name: 'Writes a clear report' }).click();
  await expect(summary.getByText('Says what was expected')).toBeVisible();
  // A step of the path, which puts a second summary on top of the first.
  await summary.getByRole('button', { name: 'Working' }).click();
  await expect(summary.getByText('Everything that is done with the hands')).toBeVisible();
  // Two summaries were opened, so it takes two steps back: the first shows the lower summary
  // again, the second the competency with its list still beside it.
  await app.goBack();
  await expect(summary.getByText('Says what was expected')).toBeVisible();
  await app.goBack();
  await expect(competency.getByText('Your figures are right')).toBeVisible();
  await expect(list.getByRole('heading', { name: /Works safely/ })).toBeVisible();

  await competency.getByRole('link', { name: 'Lab report: osmosis' }).click();
  await expect(app.getByText('Lab report: osmosis.')).toBeVisible();
  // The first step leaves the activity, the second goes from the competency and its list to the
  // course.
  await app.goBack();
  await app.goBack();
  // Several competencies can name the same plan, and a click needs exactly one match.
  await course.getByRole('link', { name: 'Laboratory assistant, first year' }).first().click();
  await expect(app.locator('page-addon-competency-plan').getByText('Competencies reached: 2 out of 5')).toBeVisible();
});

test('a plan that has ended keeps its ratings, offline too, and a failure is no empty list', async ({
  app,
  context,
  site,
  signIn,
}) => {
  const openPlans = async (): Promise<void> => {
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.locator('page-core-mainmenu-more').getByText('Mina Sato').click();
    await app.locator('page-core-user-profile').getByRole('button', { name: 'Learning plans' }).click();
  };
  const plans = app.locator('page-addon-competency-planlist');
  const plan = app.locator('page-addon-competency-plan');
  const competency = app.locator('page-addon-competency-competency');

  await signIn();
  // Makes the request for the plans fail, to see that an error is told as one.
  site.faults.set('core_competency_get_user_plans', { kind: 'drop' });
  await openPlans();
  await expect(plans.getByRole('alert')).toBeVisible();
  // Checked after the alert has appeared; before that the sentence would be absent simply because
  // nothing had loaded yet.
  await expect(plans.getByText('There are no learning plans')).toHaveCount(0);
  // Has to come before the second try, which would fail like the first otherwise.
  site.faults.clear();
  await plans.getByRole('button', { name: 'Try again' }).click();
  await expect(plans.getByText('Waiting for review')).toBeVisible();
  await expectAccessible(app, 'Learning plans');

  // The round with a network has to be first: it opens the plan and the competency, and the
  // offline round must find the same content again.
  for (const isOffline of [false, true]) {
    await context.setOffline(isOffline);
    await plans.getByRole('heading', { name: 'Getting started' }).click();
    const row = plan.locator('ion-item').filter({ hasText: 'Writes a clear report' });
    await expect(row).toContainText('Competent');
    await row.click();
    await expect(competency.getByText('A good beginning.')).toBeVisible();
    await expect(competency.getByText('Not yet competent')).toHaveCount(0);
    await expect(competency.getByText('Yes', { exact: true })).toBeVisible();
    // Back over the competency and the plan to the list, where the next round begins.
    await app.goBack();
    await app.goBack();
  }
});

test('of 500 competencies only those near the screen are built', async ({ app, openCourse }) => {
  await openCourse('Everything at once');
  await app.getByRole('tab', { name: 'Competencies' }).click();
  const cards = app.locator('addon-competency-course article');
  // Waits for the first card, because the count below is taken at once and doesn't wait for
  // anything.
  await expect(cards.first()).toContainText('CUR-1');
  // Far below the 500 of the course, so building them all fails the test, while the exact number
  // may vary with the height of the screen.
  expect(await cards.count()).toBeLessThan(60);
});

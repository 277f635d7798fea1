/*
 * Runs the dashboard and the site home in a browser against a practice site whose answers a test
 * can count, hold back or spoil. Each test signs in first and then looks at the page as a user
 * would, mostly by role and name. Beyond what the blocks show, the tests cover late, stalled and
 * dropped answers, which must not keep the user from the rest of the page.
 */
import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test('the dashboard shows what is due and the courses', async ({ app, signIn, site }) => {
  await signIn();
  await expect(app.getByRole('heading', { name: 'Timeline' })).toBeVisible();
  await expect(app.getByText('Essay outline is due')).toBeVisible();
  await expect(app.getByText('Exam: cell biology')).toBeHidden();
  // Two selects are called "Show". The first belongs to the timeline and the last to the course
  // overview, so this relies on the order of the blocks on the page.
  await app.getByRole('combobox', { name: 'Show' }).first().selectOption({ label: 'Next 3 months' });
  await expect(app.getByText('Exam: cell biology')).toBeVisible();

  await app.getByRole('combobox', { name: 'Show' }).last().selectOption({ label: 'With laboratory' });
  await expect(app.getByRole('heading', { name: /^Cell biology/ })).toBeVisible();
  await expect(app.getByRole('heading', { name: 'History of the Baltic' })).toHaveCount(0);
  // Still one request after the range was widened: the exam was already in the first answer and
  // was only filtered out.
  expect(site.calls.filter((name) => name === 'core_calendar_get_action_events')).toHaveLength(1);

  const timeline = app.locator('addon-block-timeline');
  await timeline.getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitemradio', { name: 'Sort by dates' })).toBeChecked();
  await app.getByRole('menuitemradio', { name: 'Sort by courses' }).click();
  await expect(timeline.getByRole('article').filter({ hasText: 'Exam: cell biology' })).toBeVisible();
});

test('every kind of block has its place on the dashboard', async ({ app, signIn }) => {
  await signIn('lea');
  const starred = app.locator('addon-block-starredcourses');
  await expect(starred.getByText('Star a course in its menu to find it here.')).toBeVisible();

  // What is done to a card is seen in the other blocks at once.
  const recent = app.locator('addon-block-recentlyaccessedcourses');
  // The star is set from one block's menu and looked for in two others, neither of which is
  // refreshed by hand.
  await recent.getByRole('button', { name: 'Options for Cell biology' }).click();
  await app.getByRole('button', { name: 'Star this course' }).click();
  await expect(starred.getByRole('article')).toHaveText(/Cell biology/);
  await expect(app.locator('addon-block-myoverview').getByRole('img', { name: 'Starred' })).toBeVisible();

  await app
    .locator('addon-block-recentlyaccesseditems')
    .getByRole('button', { name: /^Before you start/ })
    .click();
  await expect(app.getByRole('heading', { name: 'Before you start' })).toBeVisible();
  await app.goBack();
  await app.getByRole('button', { name: /^Essay outline is due/ }).click();
  await expect(app.getByRole('heading', { name: 'The Hanse' })).toBeVisible();
  await app.goBack();
  // The visit to "The Hanse" has to bring its course to the front of the recent ones, although the
  // dashboard was open underneath all the while.
  await expect(recent.getByRole('article').first()).toHaveText(/History of the Baltic/);

  await expect(app.getByRole('heading', { name: 'From the library' })).toBeVisible();
  await expect(app.getByText('until ten')).toBeVisible();
  // Exactly one, so a block placed twice would fail here.
  await expect(app.getByRole('heading', { name: 'Timeline' })).toHaveCount(1);

  await app.getByRole('button', { name: 'My courses' }).click();
  await expect(app.locator('page-core-courses-my-courses').getByRole('article')).toHaveCount(3);
});

test('a timeline that comes late keeps nobody from the courses, and the page at its beginning', async ({
  app,
  signIn,
  site,
}) => {
  // The answer is held until the returned function is called, so the test decides when the
  // timeline arrives.
  const timeline = site.hold('core_calendar_get_action_events');
  await signIn();
  await expect(app.locator('addon-block-myoverview').getByRole('article').first()).toBeVisible();

  // Let go only once the courses are visible, so that the timeline comes in above something the
  // user already sees.
  timeline();
  await expect(app.getByText('Essay outline is due')).toBeInViewport();
  // Leaves time for late scrolling to happen; without the pause the next check could pass before
  // the page moves. The ratio of 1 asks for the whole heading, not just its edge.
  await app.waitForTimeout(300);
  await expect(app.getByRole('heading', { name: 'Timeline' })).toBeInViewport({ ratio: 1 });
});

test('a site that never answers keeps nobody from the dashboard', async ({ app, signIn, site }) => {
  await signIn('lea');
  // Waits until this block has been shown once, since its content has to come from the device
  // later.
  await expect(app.getByText('until ten')).toBeVisible();
  const sites = await findService(app, 'getSiteDb');
  // Marks the stored answers as outdated, so that the application has reason to ask the site again
  // instead of just using them.
  await sites.evaluate((service) => service.getCurrentSite().invalidateWsCache());
  // From here every function stalls, which is not a failure: no error arrives that could trigger a
  // fallback.
  site.faults.set('*', { kind: 'stall' });
  await app.reload();

  await expect(app.getByText('Essay outline is due')).toBeVisible();
  await expect(app.getByText('until ten')).toBeVisible();
  await expect(app.locator('addon-block-recentlyaccesseditems').getByRole('button').first()).toBeVisible();
  await app.getByRole('tab', { name: 'Site home' }).click();
  await expect(app.getByText('Welcome to Northfield College')).toBeVisible();
  await app.getByRole('button', { name: 'My courses' }).first().click();
  await expect(app.locator('page-core-courses-my-courses').getByRole('article')).toHaveCount(3);
});

test('the site home leads to the course lists and shows its blocks, as soon as there is a connection', async ({
  app,
  context,
  site,
  signIn,
}) => {
  await signIn();
  site.faults.set('core_block_get_course_blocks', { kind: 'drop' });
  await app.getByRole('tab', { name: 'Site home' }).click();
  await expect(app.getByText('Welcome to Northfield College')).toBeVisible();
  // The request must have gone out before the faults are cleared. Otherwise it could succeed at
  // the first try, and the reconnection would prove nothing.
  await expect.poll(() => site.calls).toContain('core_block_get_course_blocks');
  site.faults.clear();
  // Going offline and back produces the change of connection that has the blocks asked for again;
  // the heading below needs that second request, as the first was dropped.
  await context.setOffline(true);
  await context.setOffline(false);
  await expect(app.getByRole('heading', { name: 'Main menu' })).toBeVisible();

  await app.getByRole('button', { name: 'Course categories' }).click();
  await expect(app.getByRole('button', { name: 'Humanities' })).toBeVisible();
  await app.goBack();
  await expect(app.getByText('Welcome to Northfield College')).toBeVisible();
});

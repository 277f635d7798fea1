import { expect, test } from '../../../testing/e2e';

test('a section and the whole course are downloaded with their progress, used offline, and removed', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  await expect(course.getByRole('heading', { name: 'Week 1: what is a cell?' })).toBeVisible();
  const choose = async (name: string | RegExp): Promise<void> => {
    await app
      .locator('page-core-course-section > ion-header')
      .getByRole('button', { name: 'More options' })
      .first()
      .click();
    await app.getByRole('menu').getByText(name).click();
  };
  await choose('Show download options');

  const week = course.locator('core-course-section', {
    has: app.getByRole('heading', { name: 'Week 1: what is a cell?' }),
  });
  const control = week.locator('core-course-section-download');
  site.faults.set('mod_page_get_page', { kind: 'late', ms: 400 });
  // Two quick taps start one download.
  await control.getByRole('button', { name: 'Download' }).dblclick();
  await expect(control.getByText(/^[01] \/ 2$/)).toBeVisible();
  await expect(control.getByRole('img', { name: 'Downloaded' })).toBeVisible();
  await expect(week.getByText('On this device')).toHaveCount(2);
  // Each of the two pages is read for its size, and again with its download.
  expect(site.calls.filter((name) => name === 'mod_page_get_page')).toHaveLength(4);

  await choose('Download course');
  await expect(course.locator('.core-course-selector').getByRole('img', { name: 'Downloaded' })).toBeVisible();
  site.faults.clear();
  await app.keyboard.press('Escape');

  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  await course.getByRole('button', { name: 'Before you start' }).click();
  await expect(app.getByText('An onion')).toBeVisible();
  await app.goBack();

  await choose(/^Remove downloads/);
  // The question takes no taps before the menu has gone.
  await expect(app.getByRole('menu')).toHaveCount(0);
  await app.getByRole('button', { name: 'Delete' }).click();
  await expect(course.getByText('On this device')).toHaveCount(0);
});

test('what is on the device opens at once when the site takes calls and never answers', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  await app
    .locator('page-core-course-section > ion-header')
    .getByRole('button', { name: 'More options' })
    .first()
    .click();
  await app.getByRole('menuitem', { name: 'Download course' }).click();
  // The menu closes when the course is there.
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await app.locator('page-core-course-section > ion-header').getByRole('button', { name: 'Back' }).click();

  // Weeks later nothing that is stored is current any more.
  site.faults.set('*', { kind: 'stall' });
  // The clock of the test tool would also replace the timers, and the screen wouldn't follow them any more.
  await app.evaluate(() => {
    const now = Date.now;
    Date.now = () => now() + 20 * 86400000;
  });
  // A call is given up after half a minute.
  const soon = { timeout: 25000 };
  await app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first().click();
  await expect(course.getByRole('button', { name: 'What is a cell?', exact: true })).toBeVisible(soon);
  await course.getByRole('button', { name: 'What is a cell?', exact: true }).click();
  await expect(app.getByText('about thirty trillion')).toBeVisible(soon);
  const picture = app.getByRole('img', { name: 'A cell with its nucleus and mitochondria' });
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth), soon)
    .toBeGreaterThan(0);
});

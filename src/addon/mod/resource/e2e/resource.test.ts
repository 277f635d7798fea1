import { expect, test } from '../../../../testing/e2e';

test('a page with all that belongs to it opens offline, and one press on back leaves it', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  const course = app.locator('page-core-course-section');
  const name = 'Guide to the island';
  const row = course.locator('core-course-module', { has: app.getByRole('button', { name, exact: true }) });
  await course.locator('ion-header').getByRole('button', { name: 'More options' }).first().click();
  await app.getByText('Show download options').click();
  await row.getByRole('button', { name: 'Download' }).click();
  await expect(row.getByText('On this device')).toBeVisible();

  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  site.faults.set('file', { kind: 'drop' });
  await row.getByRole('button', { name, exact: true }).click();
  const guide = app.frameLocator('core-iframe iframe').frameLocator('iframe');
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();
  await guide.getByRole('link', { name: 'north' }).click();
  await expect(guide.getByRole('heading', { name: 'The first north' })).toBeVisible();
  await guide.getByRole('link', { name: 'Back' }).click();
  await guide.getByRole('link', { name: 'شمالًا' }).click();
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();

  await app.goBack();
  await expect(row.getByText('On this device')).toBeVisible();
});

test('a file that the application can show stands in the screen, and any other behind a button', async ({
  app,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  const open = (name: string): Promise<void> => app.getByRole('button', { name, exact: true }).click();
  await open('Lighthouse');
  const picture = app.getByRole('img', { name: 'lighthouse.svg' });
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth))
    .toBeGreaterThan(0);
  await app.goBack();
  await open('Timetable of the ferry');
  await expect(app.getByText('Be there ten minutes before.').last()).toBeVisible();
  await expect(app.getByRole('button', { name: 'Open the file' })).toBeVisible();
  await app.goBack();
  await open('A file that somebody has forgotten');
  await expect(app.getByText('This activity has no file.')).toBeVisible();
});

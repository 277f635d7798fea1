/*
 * Checks page activities in the browser: downloading and reading offline, the messages when
 * something can't be loaded, and links between activities. Trouble is made in two ways, which the
 * tests keep apart. site.faults makes the practice site fail while the browser still counts as
 * online, and context.setOffline takes the connection from the browser itself.
 */
import { expect, test } from '../../../../testing/e2e';

test('a page is downloaded and read offline with its pictures, and goes from the device again', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Physics in the kitchen');
  const course = app.locator('page-core-course-section');
  const row = course.locator('core-course-module', {
    has: app.getByRole('button', { name: 'Why a lid saves gas', exact: true }),
  });
  // Takes the page's element name, because the header button must be the one of the screen in
  // front and not of another that is still in the document.
  const openMenu = (page: string) =>
    app.locator(`${page} > ion-header`).getByRole('button', { name: 'More options' }).first().click();
  await openMenu('page-core-course-section');
  await app.getByText('Show download options').click();
  await expect(row.getByText(/bytes$/)).toBeVisible();

  // A download that fails says so, leaves the row as it was, and can be tried again.
  site.faults.set('file', { kind: 'drop' });
  await row.getByRole('button', { name: 'Download' }).click();
  await app.getByRole('button', { name: 'OK' }).click();
  await row.getByRole('button', { name: 'Download' }).click();
  site.faults.clear();
  await expect(row.getByText('On this device')).toBeVisible();

  // A picture that the site has replaced shows with the next refresh, though the text is the same.
  const page = app.locator('page-core-course-activity');
  // Returns a function, as expect.poll calls it again and again until the value fits. It gives
  // false while the picture loads and 0 for one that is broken.
  const widthOf = (name: string) => () =>
    page.getByRole('img', { name }).evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth);
  await row.getByRole('button', { name: 'Why a lid saves gas', exact: true }).click();
  await expect.poll(widthOf('A pot with its lid')).toBeGreaterThan(0);
  // The width of 12 tells the new picture from the old one, which is drawn without a width of its
  // own.
  const small = '<svg xmlns="http://www.w3.org/2000/svg" width="12" height="12"><circle r="6" /></svg>';
  site.world.addFile('mod_page/kitchen/content/pot.svg', small, 'image/svg+xml');
  await openMenu('page-core-course-activity');
  await app.getByRole('menuitem', { name: 'Refresh' }).click();
  await expect.poll(widthOf('A pot with its lid')).toBe(12);
  await app.goBack();

  await context.setOffline(true);
  // With every request to the site dropped as well, text and pictures can only come from the
  // device.
  site.faults.set('*', { kind: 'drop' });
  await row.getByRole('button', { name: 'Why a lid saves gas', exact: true }).click();
  await expect(page.getByText('Steam carries most')).toBeVisible();
  // The second picture has spaces in its file name, so this also covers an encoded address.
  for (const name of ['A pot with its lid', 'Salt in water']) {
    await expect.poll(widthOf(name)).toBeGreaterThan(0);
  }

  await openMenu('page-core-course-activity');
  await app.getByRole('menuitem', { name: /^Remove files/ }).click();
  await app.getByRole('button', { name: 'Delete' }).click();
  await app.goBack();
  // The mark that the download set on the row must be gone once the files are removed.
  await expect(row.getByText('On this device')).toHaveCount(0);
});

test('a page that was never opened says offline what is wrong, and opens when there is a connection', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Physics in the kitchen');
  await expect(app.getByRole('button', { name: 'Put the kettle on' })).toBeVisible();
  // The browser is still online here, so the message blames the site and not the connection.
  site.faults.set('*', { kind: 'drop' });
  await app.getByRole('button', { name: 'Put the kettle on' }).click();
  const page = app.locator('page-core-course-activity');
  await expect(page.getByText("The site can't be reached.")).toBeVisible();
  site.faults.clear();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByText('Listen to it')).toBeVisible();
  await app.goBack();

  // This page wasn't opened before in this test, so there is no earlier visit to show it from.
  await context.setOffline(true);
  await app.getByRole('button', { name: 'Why a lid saves gas' }).click();
  await expect(page.getByText('You need a connection')).toBeVisible();
  await context.setOffline(false);
  // No tap comes before this: the page has to load by itself when the connection returns.
  await expect(page.getByText('Steam carries most')).toBeVisible();
});

test('a link to another activity stays in the application, and one to a closed activity shows what opens it', async ({
  app,
  openCourse,
}) => {
  await openCourse('Physics in the kitchen');
  await app.getByRole('button', { name: 'Put the kettle on' }).click();
  await app.getByRole('link', { name: 'about lids' }).click();
  await expect(app.getByText('Steam carries most')).toBeVisible();
  await app.goBack();
  await app.getByRole('link', { name: 'about pressure' }).click();
  // The link leads to a course section, and the one opened first may still be in the document, so
  // the last is taken. Being in the viewport means that the closed activity was brought into
  // sight.
  await expect(app.locator('page-core-course-section').last().getByText('Restricted')).toBeInViewport();
});

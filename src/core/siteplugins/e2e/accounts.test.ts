import type { Page } from '@playwright/test';

import { PracticeSite } from '@site/server';

import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

/** What the device and the desktop shell do when a link opens the application. */
const openFromOutside = (app: Page, url: string) =>
  app.evaluate((link) => window.handleOpenURL!(link), `calvenor://open?url=${encodeURIComponent(url)}`);
const style = (app: Page) => app.locator('head > [id^="siteplugin-"]');

test('between two accounts the application begins anew, and the user arrives where the link leads', async ({
  app,
  site,
  signIn,
}) => {
  const other = await PracticeSite.start();
  other.world.getCourse(2)!.fullname = 'Southfield biology';
  try {
    await signIn();
    await expect(style(app)).toHaveCount(1);
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.getByRole('button', { name: 'Switch account' }).click();
    // Nothing of the first site is there while a password for another one is typed.
    await expect(style(app)).toHaveCount(0);
    await signInByHand(app, other, 'ada');

    await openFromOutside(app, `${site.url}/course?id=2`);
    await app.locator('page-core-content-links-choose-site').getByText('Mina Sato').click();
    await expect(app.locator('page-core-course-section').getByText('Cell biology').first()).toBeVisible();
    await expect(style(app)).toHaveCount(1);
    await openFromOutside(app, `${other.url}/course?id=2`);
    await app.locator('page-core-content-links-choose-site').getByText('Ada Okafor').click();
    await expect(app.locator('page-core-course-section').getByText('Southfield biology').first()).toBeVisible();
    await expect(style(app)).toHaveCount(0);
  } finally {
    await other.stop();
  }
});

test('why a session has ended is still there after the new start', async ({ app, site, signIn }) => {
  await signIn();
  await expect(style(app)).toHaveCount(1);
  // Only what the user asks: the application's own questions would hear of it before.
  site.faults.set('core_courses_search_courses', {
    kind: 'error',
    errorcode: 'usersuspended',
    message: 'Your account is suspended.',
  });
  await app.getByRole('button', { name: 'Search' }).click();
  await app.getByRole('searchbox').fill('biology');
  await app.getByRole('searchbox').press('Enter');
  await expect(style(app)).toHaveCount(0);
  await expect(app.getByText('Your account is suspended.')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
});

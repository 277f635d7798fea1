import type { Page } from '@playwright/test';

import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

/** What the device and the desktop shell do when a link opens the application. */
const openFromOutside = (app: Page, url: string) =>
  app.evaluate((link) => window.handleOpenURL!(link), `calvenor://open?url=${encodeURIComponent(url)}`);

test('a link from outside opens the account that it belongs to', async ({ app, site, signIn }) => {
  await signIn();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();

  await openFromOutside(app, 'https://elsewhere.example.org/');
  await expect(app.getByText('You have no account in the app for')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();

  await openFromOutside(app, site.url);
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();

  // With a second account the user chooses, and may think better of it.
  await signInByHand(app, site, 'ada');
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();
  await openFromOutside(app, site.url);
  const choice = app.locator('page-core-content-links-choose-site');
  await choice.getByRole('button', { name: 'Cancel' }).click();
  await expect(choice).toHaveCount(0);
  await openFromOutside(app, site.url);
  await choice.getByText('Ada Okafor').click();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.locator('page-core-mainmenu-more').getByText('Ada Okafor')).toBeVisible();
});

test('a link that starts the application is not lost on the way', async ({ app, openNew }) => {
  await openNew();
  await app.addInitScript(() =>
    addEventListener('DOMContentLoaded', () =>
      window.handleOpenURL!('calvenor://open?url=https://elsewhere.example.org/'),
    ),
  );
  await app.reload();
  await expect(app.getByText('You have no account in the app for')).toBeVisible();
});

test('what the application has no page for opens in the browser, with the user signed in', async ({
  app,
  site,
  signIn,
  context,
}) => {
  await signIn();
  await openFromOutside(app, `${site.url}/login/change_password.php`);
  await expect(app.getByText('The app has no page for this link.')).toBeVisible();
  const [popup] = await Promise.all([
    context.waitForEvent('page'),
    app.getByRole('button', { name: 'OK', exact: true }).click(),
  ]);
  await expect(popup.getByText('Mina, choose a new password.')).toBeVisible();
  expect(await popup.evaluate(() => window.opener)).toBeNull();
});

test('the address of the site home opens the site home', async ({ app, site, signIn }) => {
  await signIn();
  await openFromOutside(app, `${site.url}/course?id=${site.world.siteCourseId}`);
  await expect(app.locator('page-core-sitehome-index').getByText('Welcome to Northfield College')).toBeVisible();
});

test('a link leaves the text that fills the screen, and so does one from outside', async ({
  app,
  site,
  openCourse,
}) => {
  const pages = site.world.getModules('page');
  const [cell, drawing] = ['What is a cell?', 'Draw a cell from memory'].map(
    (name) => site.world.getModule(pages.find((module) => module.name === name)!.id)!.module,
  );
  drawing.description = `<p>First <a href="${site.url}/module?id=${cell.id}">read this</a>.</p>`;
  await openCourse('Cell biology');
  await app.getByRole('button', { name: drawing.name }).click();
  const openDescription = async (): Promise<void> => {
    await expect(app.getByText('Close this page, take a sheet of paper')).toBeInViewport();
    await app.locator('page-core-course-activity > ion-header').getByRole('button', { name: 'More options' }).click();
    await app.getByRole('menuitem', { name: 'Description' }).click();
    await expect(app.locator('page-core-viewer-text')).toContainText('First read this.');
  };

  await openDescription();
  await app.getByRole('link', { name: 'read this' }).click();
  await expect(app.locator('page-core-viewer-text')).toHaveCount(0);
  await expect(app.getByText('Every living thing is made of cells.')).toBeInViewport();

  await app.goBack();
  await openDescription();
  await openFromOutside(app, `${site.url}/module?id=${cell.id}`);
  await expect(app.locator('page-core-viewer-text')).toHaveCount(0);
  await expect(app.getByText('Every living thing is made of cells.')).toBeInViewport();
});

test('a link from outside opens after the login that it leads to', async ({ app, site, signIn }) => {
  await signIn();
  await expect(app.getByRole('button', { name: 'Cell biology', exact: true })).toBeVisible();
  const { id } = site.world.getModules('page').find(({ name }) => name === 'What is a cell?')!;
  const logIn = async (): Promise<void> => {
    await app.getByPlaceholder('Password').fill('practice');
    await app.getByRole('button', { name: 'Log in' }).click();
  };

  site.tokens.clear();
  await openFromOutside(app, `${site.url}/module?id=${id}`);
  await expect(app.getByText('Your session has ended')).toBeVisible();
  await logIn();
  await expect(app.getByText('Every living thing is made of cells.')).toBeInViewport();

  // An account that the site had taken away begins with the login, and a link may come while that is open.
  // Any other call might end the session before the tap.
  site.faults.set('core_calendar_get_month', {
    kind: 'error',
    errorcode: 'usersuspended',
    message: 'Your account is suspended.',
  });
  await app.getByRole('tab', { name: 'Calendar' }).click();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  site.faults.clear();
  await app.getByRole('heading', { name: 'Mina Sato' }).click();
  await expect(app.getByPlaceholder('Password')).toBeVisible();
  const before = await app.getByPlaceholder('Password').elementHandle();
  await openFromOutside(app, `${site.url}/module?id=${id}`);
  await expect.poll(() => before!.evaluate((field) => field.isConnected)).toBe(false);
  await logIn();
  await expect(app.getByText('Every living thing is made of cells.')).toBeInViewport();
});

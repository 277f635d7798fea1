import { expect, test } from '../../../testing/e2e';

const NAME = { name: 'User name' };

test('a login on a page of the site comes back into the application, and its code into no address', async ({
  app,
  site,
  context,
  openNew,
}) => {
  await openNew();
  site.publicConfig.typeoflogin = 2;
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();

  const [popup] = await Promise.all([context.waitForEvent('page'), app.getByRole('button', { name: 'OK' }).click()]);
  await popup.getByRole('textbox', NAME).fill('mina');
  expect(await popup.evaluate(() => window.opener)).toBeNull();
  await popup.getByLabel('Password').fill('practice');
  await popup.getByRole('button').click();

  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  await expect.poll(() => popup.isClosed() || new URL(popup.url()).hash).toBe(true);
  expect(app.url()).not.toContain('code=');
});

test('an identity provider signs the user in, and renews the session where it ended', async ({
  app,
  site,
  context,
  openNew,
}) => {
  await openNew();
  site.publicConfig.identityproviders = [{ name: 'Northfield ID', url: 'https://id.example.org/' }];
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();

  const signIn = async (): Promise<void> => {
    const [popup] = await Promise.all([
      context.waitForEvent('page'),
      app.getByRole('button', { name: 'Northfield ID' }).click(),
    ]);
    await expect(popup.getByRole('heading', { name: 'Northfield ID' })).toBeVisible();
    await popup.getByRole('textbox', NAME).fill('mina');
    await popup.getByLabel('Password').fill('practice');
    await popup.getByRole('button').click();
  };
  await signIn();
  await app.getByRole('button', { name: 'Search' }).click();
  const field = app.getByRole('searchbox');
  await field.fill('biology');

  site.tokens.clear();
  await field.press('Enter');
  await expect(app.getByText('Your session has ended')).toBeVisible();
  // Long enough for the user to see that something is going on.
  site.faults.set('*', { kind: 'late', ms: 300 });
  await signIn();
  await expect(app.getByText('Your session has ended')).toHaveCount(0);
  await expect(field).toHaveValue('biology');
});

test('who has no window of the application any more is let in where the login ends', async ({
  app,
  site,
  context,
  openNew,
}) => {
  await openNew();
  site.publicConfig.typeoflogin = 2;
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  const [popup] = await Promise.all([context.waitForEvent('page'), app.getByRole('button', { name: 'OK' }).click()]);
  await popup.getByRole('textbox', NAME).fill('mina');
  await app.close();

  await popup.getByLabel('Password').fill('practice');
  await popup.getByRole('button').click();
  await expect(popup.getByRole('tab', { name: 'More' })).toBeVisible();
  expect(popup.url()).not.toContain('code=');
});

test('a login that was not started here is refused', async ({ app, address, openNew }) => {
  await openNew();
  await app.goto(`${address}assets/return.html#passport=forged&code=stolen`);
  await expect(app.getByText('This login was not started here')).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();
});

import { expect, test } from '../../../testing/roads';

test('a new user signs in, comes back after a reload and logs out', async ({ app, signIn }) => {
  await signIn();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByText('Mina Sato')).toBeVisible();

  await app.reload();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByText('Mina Sato')).toBeVisible();

  await app.getByText('Log out').click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
  await expect(app.getByRole('tab', { name: 'More' })).toHaveCount(0);
});

test('bad input gets a clear message and loses nothing', async ({ app, site }) => {
  await app.getByRole('button', { name: 'Add', exact: true }).click();
  const address = app.getByPlaceholder('Site address');

  await address.fill('http://127.0.0.1:9');
  await app.getByRole('button', { name: 'Connect' }).click();
  await expect(app.getByText("The site can't be reached.")).toBeVisible();
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(address).toHaveValue('http://127.0.0.1:9');

  await address.fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByPlaceholder('User name').fill('mina');
  await app.getByPlaceholder('Password').fill('wrong');
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByText('Your user name or password is wrong.')).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(app.getByPlaceholder('User name')).toHaveValue('mina');
});

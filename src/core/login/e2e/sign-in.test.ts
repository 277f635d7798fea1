import { expect, test } from '../../../testing/e2e';

test('a new user signs in, comes back after a reload and logs out', async ({ app, signInByHand }) => {
  await signInByHand();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByText('Mina Sato')).toBeVisible();

  await app.reload();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByText('Mina Sato')).toBeVisible();

  await app.getByText('Switch account').click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
  await expect(app.getByRole('tab', { name: 'More' })).toHaveCount(0);
});

test('bad input gets a clear message and loses nothing', async ({ app, site, openNew }) => {
  await openNew();
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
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

test('no token stands in an address or in the log', async ({ app, site, signInByHand }) => {
  const seen: string[] = [];
  app.on('request', (request) => seen.push(request.url()));
  app.on('console', (message) => seen.push(message.text()));
  await signInByHand();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.reload();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  site.faults.set('*', { kind: 'drop' });
  await app.reload();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();

  const secrets = [...site.tokens.keys(), ...site.privateTokens.keys()];
  expect(secrets.length).toBeGreaterThan(1);
  expect(seen.filter((text) => secrets.some((secret) => text.includes(secret)))).toEqual([]);
});

test('a site that wants a newer application says so, before and after the login', async ({
  app,
  site,
  signInByHand,
}) => {
  await signInByHand();
  site.publicConfig.tool_mobile_minimumversion = '99.0';
  // The browser gives up a reload while it still goes back over the steps of the login.
  await expect.poll(() => app.evaluate(() => history.state.coreStep)).toBe(0);
  await app.reload();
  await expect(app.getByText('This site needs version 99.0')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();

  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await expect(app.getByText('This site needs version 99.0')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByPlaceholder('Site address')).toHaveValue(site.url);
});

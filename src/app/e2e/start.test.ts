import { expect, test } from '../../testing/e2e';

test.use({ freshBrowser: true, serviceWorkers: 'block' });

test('who opens the application over a bad connection is told so, and can go on', async ({ app, address }) => {
  await app.route('**/assets/lang/*', (route) => route.abort());
  await app.goto(address);
  await expect(app.getByRole('heading', { name: "The app can't be opened" })).toBeVisible();

  await app.unroute('**/assets/lang/*');
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();
});

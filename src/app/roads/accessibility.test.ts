import { expectAccessible } from '../../testing/accessibility';
import { expect, test } from '../../testing/roads';

test('everybody can use the way from the start page to a course', async ({ app, site }) => {
  test.slow();
  await expect(app.getByRole('button', { name: 'Add', exact: true })).toBeVisible();
  await expectAccessible(app, 'start');

  await app.getByRole('button', { name: 'Add', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await expectAccessible(app, 'site address');

  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByPlaceholder('User name').fill('mina');
  await app.getByPlaceholder('Password').fill('practice');
  await expectAccessible(app, 'credentials');

  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByRole('article').first()).toBeVisible();
  await expectAccessible(app, 'dashboard');

  await app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first().click();
  await expect(app.getByText('Before you start')).toBeVisible();
  await expectAccessible(app, 'course');

  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByRole('heading', { name: 'More', exact: true })).toBeVisible();
  await expectAccessible(app, 'more');
});

import { expectAccessible } from '../../testing/accessibility';
import { expect, test } from '../../testing/e2e';

test('everybody can use the way from the start page to a course', async ({ app, site, openNew }) => {
  await openNew();
  test.slow();
  const check = async (screen: string): Promise<void> => {
    for (const [width, height] of [
      [1280, 800],
      [390, 844],
    ]) {
      await app.setViewportSize({ width, height });
      await expectAccessible(app, `${screen}, ${width} pixels wide`);
    }
  };

  await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();
  await check('start');

  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await check('site address');

  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByPlaceholder('User name').fill('mina');
  await app.getByPlaceholder('Password').fill('practice');
  await check('credentials');

  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByRole('article').first()).toBeVisible();
  await check('dashboard');

  await app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first().click();
  await expect(app.getByText('Before you start')).toBeVisible();
  await check('course');

  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByRole('heading', { name: 'More', exact: true })).toBeVisible();
  await check('more');
});

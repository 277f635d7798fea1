import { expect, test } from '../../../testing/e2e';

test.use({ serviceWorkers: 'block' });

test('a page that arrives when the session has ended leaves no step behind', async ({ app, signInByHand }) => {
  await signInByHand();
  await app.getByRole('tab', { name: 'More' }).click();
  await expect(app.getByRole('button', { name: 'Switch account' })).toBeVisible();
  await app.getByRole('tab', { name: 'Dashboard' }).click();

  let arrive!: () => void;
  const arrival = new Promise<void>((resolve) => (arrive = resolve));
  await app.route('**/*.js', async (route) => {
    await arrival;
    await route.continue();
  });
  await app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first().click();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByRole('button', { name: 'Switch account' }).click();
  await expect(app.getByRole('button', { name: 'Add site', exact: true })).toBeVisible();

  arrive();
  await app.waitForResponse((response) => response.url().endsWith('.js'));
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await expect(app.getByPlaceholder('Site address')).toBeVisible();
  await app.goBack();
  await expect(app.getByPlaceholder('Site address')).toHaveCount(0);
  await expect.poll(() => app.evaluate(() => history.state.coreStep)).toBe(0);
});

test('a page opens once there is a connection, though its scripts could not be loaded before', async ({
  app,
  signInByHand,
}) => {
  await signInByHand();
  const course = app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first();
  await expect(course).toBeVisible();

  await app.context().setOffline(true);
  await course.click();
  await expect(app.getByText("This page can't be opened now")).toBeVisible();
  await app.getByRole('button', { name: 'OK' }).click();
  await app.context().setOffline(false);

  const failed = new Set<string>();
  await app.route('**/*.js', async (route) => {
    const url = route.request().url();
    if (failed.has(url)) {
      await route.continue();
    } else {
      failed.add(url);
      await route.abort('connectionreset');
    }
  });
  await course.click();
  await expect(app.getByText('Week 1: what is a cell?').first()).toBeVisible();
  expect(failed.size).toBeGreaterThan(0);
});

import { expect, test } from '../../../testing/e2e';

const PLAY = { name: 'Play' };

test('a tap plays a content online, and the next time from the device, without a connection', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Learning by playing');
  await app.getByRole('button', { name: 'Knots', exact: true }).click();
  const player = app.locator('core-h5p-player').first();
  await player.getByRole('button', PLAY).click();
  // The site's own page, for somebody who is signed in there.
  const online = player.frameLocator('iframe');
  await expect(online.getByRole('heading', { name: 'The bowline' })).toBeVisible();
  await online.getByRole('button', { name: 'Out of its hole' }).click();
  await expect(online.getByText('Right', { exact: true })).toBeInViewport();
  await app.goBack();

  await expect(async () => {
    await app.getByRole('button', { name: 'Knots', exact: true }).click();
    await expect(player.getByRole('img', { name: 'Downloaded' })).toBeVisible({ timeout: 2000 });
  }).toPass();
  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  await player.getByRole('button', PLAY).click();
  const stored = player.frameLocator('iframe').frameLocator('iframe');
  await expect(stored.getByRole('heading', { name: 'The bowline' })).toBeVisible();
  await expect(stored.locator('mark')).toHaveText('never');
  await stored.getByRole('button', { name: 'Round the tree' }).click();
  await expect(stored.getByText('Try again')).toBeInViewport();
});

/*
 * Plays the packages of the course 'Learning by playing' in the app, online and from the device.
 * Each test opens an activity and works on its `core-h5p-player` elements by their order in the
 * text. The tests bend the practice site while the app runs: `site.world` changes its data,
 * `site.faults` its answers, and `site.calls` tells what has been asked.
 */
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
  // Visible alone would also hold for a text that the frame cuts off. In the viewport it can only
  // be once the frame has grown with its content.
  await expect(online.getByText('Right', { exact: true })).toBeInViewport();

  // The download starts in the background after the tap, and a player that plays doesn't work out
  // its state again. So each round leaves the page and opens it anew, and gives the mark two
  // seconds before the next round.
  await expect(async () => {
    await app.goBack();
    await app.getByRole('button', { name: 'Knots', exact: true }).click();
    await expect(player.getByRole('img', { name: 'Downloaded' })).toBeVisible({ timeout: 2000 });
  }).toPass();
  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  await player.getByRole('button', PLAY).click();
  // A stored content lies one frame deeper than the site's own page.
  const stored = player.frameLocator('iframe').frameLocator('iframe');
  await expect(stored.getByRole('heading', { name: 'The bowline' })).toBeVisible();
  // The package only holds the word as `*never*`. The element around it is made when the content
  // is built.
  await expect(stored.locator('mark')).toHaveText('never');
  await stored.getByRole('button', { name: 'Round the tree' }).click();
  await expect(stored.getByText('Try again')).toBeInViewport();
});

test('what a learner has begun stays while the text around it changes, and a lost connection is waited for', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Learning by playing');
  await app.getByRole('button', { name: 'Knots', exact: true }).click();
  // The order in which the practice page adds them: the bowline first, the Arabic one second.
  const [first, second] = [0, 1].map((index) => app.locator('core-h5p-player').nth(index));
  await first.getByRole('button', PLAY).click();
  await first.frameLocator('iframe').getByRole('button', { name: 'Round the tree' }).click();
  const result = first.frameLocator('iframe').getByText('Try again');
  await expect(result).toBeVisible();
  const { data } = site.world.getModules('page').find(({ name }) => name === 'Knots')!;
  data.content = `<p>Somebody has added this.</p>${data.content}`;
  await app.locator('page-core-course-activity > ion-header').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Refresh' }).click();
  // The new paragraph has to be there first, or the next line could look at the text before the
  // refresh.
  await expect(app.getByText('Somebody has added this.')).toBeVisible();
  await expect(result).toBeVisible();

  await context.setOffline(true);
  await second.getByRole('button', PLAY).click();
  await expect(second.getByText('You need a connection')).toBeVisible();
  await context.setOffline(false);
  // Nobody taps again: the player waits for the connection and then loads the site's page by
  // itself.
  await expect(second.frameLocator('iframe').getByRole('button', { name: 'أزرق' })).toBeVisible();
  // The frame has had a page before, and the way back doesn't lead there.
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Knots', exact: true })).toBeVisible();
});

test('packages come and go with their activity, and a hostile one finds nothing', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Learning by playing');
  const course = app.locator('page-core-course-section');
  const row = course.locator('core-course-module', {
    has: app.getByRole('button', { name: 'What others have made', exact: true }),
  });
  await course.locator('ion-header').getByRole('button', { name: 'More options' }).first().click();
  await app.getByText('Show download options').click();
  await row.getByRole('button', { name: 'Download' }).click();
  // The connection may only go once the packages are on the device.
  await expect(row.getByText('On this device')).toBeVisible();

  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  await row.getByRole('button', { name: 'What others have made', exact: true }).click();
  const [news, thief] = [0, 1].map((index) => app.locator('core-h5p-player').nth(index));
  await news.getByRole('button', PLAY).press('Enter');
  await expect(news.frameLocator('iframe').frameLocator('iframe').getByText('a newer patch')).toBeVisible();
  await thief.getByRole('button', PLAY).press('Enter');
  await expect(thief.frameLocator('iframe').frameLocator('iframe').getByText('Found nothing')).toBeVisible();
  // `FrameHeight` sets 10000 pixels at most, whatever a content says. The other 100 leave room for
  // what the player has around the frame.
  expect((await thief.boundingBox())!.height).toBeLessThan(10100);
  // This heading belongs to the text, not to the package, so the page stands although one of its
  // packages is broken.
  await expect(app.getByRole('heading', { name: 'A broken one' })).toHaveCount(1);
});

test('a text with thirty contents asks nothing and loads nothing before somebody plays', async ({
  app,
  site,
  openCourse,
}) => {
  const loaded: string[] = [];
  // Listening starts before the course opens, so nothing that is loaded on the way is missed.
  app.on('request', (request) => loaded.push(request.url()));
  await openCourse('Learning by playing');
  await app.getByRole('button', { name: 'Thirty questions', exact: true }).click();
  // Both counts wait until the thirty players are drawn. The two checks after them look only once,
  // so they have to come last.
  await expect(app.getByRole('button', PLAY)).toHaveCount(30);
  await expect(app.getByRole('button', { name: 'Download' })).toHaveCount(30);
  expect(site.calls).not.toContain('core_h5p_get_trusted_h5p_file');
  expect(loaded.filter((url) => /h5p/i.test(new URL(url).pathname))).toEqual([]);
});

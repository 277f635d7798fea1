/*
 * Plays a package in the first post of a discussion with more than a thousand posts, gives a wrong
 * answer, scrolls far away and back, and expects the result to be still there. The post is changed
 * in `site.world` before the course is opened, so the app meets it like any other.
 */
import { expect, test } from '../../../testing/e2e';

test.use({ content: ['core/h5p', 'addon/mod/forum'] });

test('a content goes on while its post is out of sight', async ({ app, site, openCourse }) => {
  const forum = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
  const discussions: { posts: { message: string }[] }[] = Object.values(forum.data.discussions);
  const long = discussions.find(({ posts }) => posts.length > 1000)!;
  const file = encodeURIComponent(`${site.url}/pluginfile/ship/knots.h5p`);
  long.posts[0].message = `<p><iframe src="${site.url}/h5p/embed?url=${file}" width="800" height="450"></iframe></p>`;
  await openCourse('Kitchen chemistry');
  await app.getByRole('button', { name: 'Without end', exact: true }).click();
  await app.getByRole('button', { name: 'Count the bubbles', exact: true }).click();
  const player = app.locator('core-h5p-player');
  await player.getByRole('button', { name: 'Play' }).click();
  await player.frameLocator('iframe').getByRole('button', { name: 'Round the tree' }).click();
  const result = player.frameLocator('iframe').getByText('Try again');
  await expect(result).toBeVisible();
  // The frame isn't what the user is at any more.
  const page = app.locator('page-addon-mod-forum-discussion');
  await page.getByRole('button').first().focus();
  // To the middle, the end and back to the start. Waiting for a post after each jump keeps the
  // jumps from running into one.
  for (const part of [0.5, 1, 0]) {
    await page.locator('ion-content').evaluate(async (content: HTMLIonContentElement, to) => {
      // Ionic scrolls an element inside `ion-content`, not `ion-content` itself.
      const scroller = await content.getScrollElement();
      scroller.scrollTop = to * scroller.scrollHeight;
    }, part);
    await expect(page.getByText(/^Bubble \d+$/).first()).toBeVisible();
  }
  await expect(result).toBeVisible();
});

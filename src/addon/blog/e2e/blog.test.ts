/*
 * Plays through the blog in the app against a practice site: comments written offline, their
 * numbers, tags with awkward names, and the toggle for one's own entries. Each test signs in and
 * opens the blog from the menu first. What others do meanwhile goes straight to the site, so the
 * app learns of it only by asking. The numbers and texts expected here come from the blog's
 * practice content.
 */
import type { PracticeSite } from '@site/server';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';
import { addEntry } from '../practice';

/** On the entry that has so many comments. */
async function commentAsLea(site: PracticeSite, content: string): Promise<void> {
  // Ten are enough: apart from a draft that Lea can't see, the onion entry is the newest of the
  // content.
  const { entries } = await site.callAs('lea', 'core_blog_get_entries', { from: 0, count: 10 });
  const { id, userid } = entries.find(({ subject }) => subject.includes('onion'))!;
  await site.callAs('lea', 'core_comment_add_comment', {
    contextlevel: 'user',
    instanceid: userid,
    component: 'blog',
    itemid: id,
    area: 'format_blog',
    content,
  });
}

test('a comment that was written offline arrives once, and can be taken back', async ({
  app,
  signIn,
  openFromMenu,
  context,
  site,
}) => {
  await signIn();
  await openFromMenu('Site blog');
  await expect(app.getByText('What an onion taught me')).toBeVisible();
  // 247 comments from a loop and three written singly.
  await app.getByRole('button', { name: 'Comments (250)' }).click();
  const page = app.locator('page-core-comments-viewer');
  // The angle brackets have to be shown, not taken for an HTML tag.
  await expect(page.getByText('What does List<Cell> look like?')).toBeVisible();
  await expectAccessible(app, 'Comments');

  await context.setOffline(true);
  await page.getByRole('button', { name: 'Add a comment' }).press('Enter');
  await app.getByPlaceholder('Comment').fill('Or List<Onion>?');
  await app.getByRole('button', { name: 'Send comment' }).click();
  await expect(page.getByText('Or List<Onion>?')).toBeVisible();
  await expect(page.locator('core-offline-item')).toHaveText(/Not sent yet/);

  // The unsent comment opens for editing under its author's name, with the text as it was left.
  await page.getByRole('button', { name: 'Mina Sato', exact: true }).click();
  await expect(app.getByPlaceholder('Comment')).toHaveValue('Or List<Onion>?');
  await app.getByPlaceholder('Comment').fill('Or List<Layer>?');
  await app.getByRole('button', { name: 'Send comment' }).click();
  // The new text replaces the waiting one. Were both kept, both would be sent later.
  await expect(page.getByText('Or List<Onion>?')).toHaveCount(0);

  // Somebody else comments meanwhile.
  await commentAsLea(site, 'Thank you all');
  await context.setOffline(false);
  // Lea's comment shows that the list was loaded again after the connection came back. Only then
  // do the next two lines prove that the waiting comment was sent and isn't shown twice.
  await expect(page.getByText('Thank you all')).toBeVisible();
  await expect(page.locator('core-offline-item')).toHaveCount(0);
  await expect(page.getByText('Or List<Layer>?')).toHaveCount(1);

  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  // The button pressed before is the page's own; this one belongs to the article of the comment,
  // and a dialog asks once more.
  await page
    .locator('article', { hasText: 'Or List<Layer>?' })
    .getByRole('button', { name: 'Delete', exact: true })
    .click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await expect(page.getByText('Or List<Layer>?')).toHaveCount(0);
  await app.goBack();
  // 250, plus Lea's and the user's own, less the deleted one.
  await expect(app.getByRole('button', { name: 'Comments (251)' })).toBeVisible();
  // The site now has 252 comments, while the button still says 251. Opening them must bring the
  // new one all the same.
  await commentAsLea(site, 'One more thing');
  await app.getByRole('button', { name: 'Comments (251)' }).click();
  await expect(page.getByText('One more thing')).toBeVisible();
});

test('new comments are counted, and nobody needs a connection or their number for the first one', async ({
  app,
  signIn,
  openFromMenu,
  context,
  site,
}) => {
  await signIn();
  await openFromMenu('Site blog');
  await expect(app.getByRole('button', { name: 'Comments (250)' })).toBeVisible();
  await commentAsLea(site, 'Goodbye');
  const refresh = app.getByRole('button', { name: 'Refresh' });
  await refresh.press('Enter');
  await expect(app.getByRole('button', { name: 'Comments (251)' })).toBeVisible();
  // The numbers may come before the entries, and until both are there nothing begins anew.
  await expect(refresh).toHaveAttribute('aria-busy', 'false');

  // The connection breaks before the comments of an entry have ever been counted.
  site.faults.set('core_comment_count_comments', { kind: 'drop' });
  // Only the function that counts is cut off, so the entry itself still arrives, but its button
  // gets no number.
  addEntry(site.world, 'ada', { subject: 'Just written' });
  await refresh.press('Enter');
  await expect(app.getByText('Just written')).toBeVisible();
  await context.setOffline(true);
  await app.getByRole('button', { name: 'Comments', exact: true }).click();
  const page = app.locator('page-core-comments-viewer');
  await page.getByRole('button', { name: 'Add a comment' }).click();
  await app.getByPlaceholder('Comment').fill('From the train');
  await app.getByRole('button', { name: 'Send comment' }).click();
  await expect(page.getByText('From the train')).toBeVisible();

  // That of an entry on which the site knows of no comment.
  await context.setOffline(false);
  // Once nothing waits any more, the first comment has been sent.
  await expect(page.locator('core-offline-item')).toHaveCount(0);
  await app.goBack();
  await app.getByRole('button', { name: 'Comments (0)' }).first().click();
  const none = page.getByText('Nobody has commented on this yet.');
  await expect(none).toBeVisible();
  await context.setOffline(true);
  await page.getByRole('button', { name: 'Add a comment' }).click();
  await app.getByPlaceholder('Comment').fill('The first one');
  await app.getByRole('button', { name: 'Send comment' }).click();
  await expect(page.getByText('The first one')).toBeVisible();
  // A waiting comment counts as one, so the note that there are none has to go.
  await expect(none).toHaveCount(0);
});

test('a tag with a difficult name leads to what carries it, from an entry and from the cloud', async ({
  app,
  signIn,
  openFromMenu,
}) => {
  await signIn();
  await openFromMenu('Site blog');
  await expectAccessible(app, 'Blog');
  // The ampersand, like the percent sign in the other tag below, has a meaning of its own in web
  // addresses, so such a name is easily cut short on its way to the site.
  await app.getByRole('button', { name: 'R&D', exact: true }).click();
  await app.getByRole('button', { name: /Blog entries/ }).click();
  await app.getByRole('link', { name: /What an onion taught me/ }).click();
  // The blog that was opened from the menu is an entries page too, hence the last one.
  await expect(app.locator('page-addon-blog-entries').last().getByText('room with a lamp in it')).toBeVisible();

  await openFromMenu('Tags');
  await expectAccessible(app, 'Tags');
  await app.getByRole('button', { name: '100 % R&D' }).click();
  await app.getByRole('button', { name: /Blog entries/ }).click();
  await expect(app.getByRole('link', { name: /لماذا السماء زرقاء/ })).toBeVisible();
});

test('"Only my entries" asks the site for these, and authors are asked for once', async ({
  app,
  signIn,
  openFromMenu,
  site,
}) => {
  await signIn();
  await openFromMenu('Site blog');
  await expect(app.getByText('Observation 2000')).toBeVisible();
  // The first ten entries come from four people: Mina, Lea, Omar and, among the observations,
  // Jonas. One call for each entry would make ten.
  expect(site.calls.filter((name) => name === 'core_user_get_profile').length).toBeLessThanOrEqual(4);
  await app.getByText('Only my entries').click();
  // Mina has written a single entry, her draft, so one article is the whole answer.
  await expect(app.locator('addon-blog-entries article')).toHaveCount(1);
  await expect(app.getByText('Things that I want to ask the astronomer')).toBeVisible();
});

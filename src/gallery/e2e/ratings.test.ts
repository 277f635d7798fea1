import { expect, galleryTest as test } from '../../testing/e2e';

test('a rating shows at once, waits for the connection, and leads to those who have given one', async ({
  app,
  open,
  site,
  context,
}) => {
  await open('Ratings');
  const [first, own] = [app.getByRole('article').first(), app.getByRole('article').nth(1)];
  await expect(first).toContainText('Average rating: Excellent (2)');
  await expect(own).toContainText('Average rating: Excellent (1)');
  await expect(own).not.toContainText('Your rating');

  const rate = async (name: string): Promise<void> => {
    await first.locator('ion-select').click();
    await app.locator('ion-action-sheet').getByText(name).click();
    await expect(app.locator('ion-action-sheet')).toHaveCount(0);
  };
  await rate('Needs work');
  await expect(first).toContainText('Average rating: Good (3)');

  await context.setOffline(true);
  await rate('Good');
  await expect(first).toContainText('Not sent yet');
  await app.goBack();
  await app.getByRole('button', { name: 'Ratings', exact: true }).click();
  await expect(first.locator('ion-select')).toContainText('Good');
  await expect(first).toContainText('Not sent yet');
  await context.setOffline(false);
  await expect(first).not.toContainText('Not sent yet');
  const mina = site.world.getUser('mina')!.id;
  const place = { contextlevel: 'module', instanceid: 1, component: 'gallery', area: 'answer', itemid: 1 };
  const { ratings } = await site.callAs('ada', 'core_rating_get_ratings', place);
  expect(ratings.filter(({ userid }) => userid === mina)).toMatchObject([{ rating: 'Good' }]);

  await first.getByRole('button', { name: 'Average rating' }).click();
  const list = app.locator('page-core-rating-ratings');
  await expect(list.getByRole('listitem')).toHaveText([/Mina.*Good/s, /Ada.*Good/s, /Lea.*Excellent/s]);
  await list.getByRole('button', { name: 'Lea' }).press('Enter');
  await expect(app.getByRole('heading', { name: /^Lea/ }).last()).toBeVisible();
  await app.locator('page-core-user-profile').getByRole('button', { name: 'Back', exact: true }).click();

  // The answer has the id of another user.
  await first.getByRole('button', { name: /عمر/ }).press('Enter');
  await expect(app.getByRole('heading', { name: /^عمر/ }).last()).toBeVisible();
});

test('the last rating counts, however late the site answers to an earlier one', async ({ app, open, site }) => {
  await open('Ratings');
  const answer = app.getByRole('article').last();
  const rate = async (name: string): Promise<void> => {
    await answer.locator('ion-select').click();
    await app.locator('ion-action-sheet').getByText(name).click();
    await expect(app.locator('ion-action-sheet')).toHaveCount(0);
  };
  const release = site.hold('core_rating_rate_item');
  await rate('Needs work');
  await rate('Excellent');
  await expect(answer.locator('ion-select')).toContainText('Excellent');
  release();
  await expect(answer).toContainText('Average rating: Excellent (1)');
  await expect(answer.locator('ion-select')).toContainText('Excellent');

  await rate('Not rated');
  await expect(answer).toContainText('Average rating: -');
});

test('the number of comments comes with the list, and leads to them', async ({ app, open }) => {
  await open('Ratings');
  await app.getByRole('article').first().getByRole('button', { name: 'Comments (7)' }).click();
  await expect(app.getByRole('button', { name: 'Add a comment' })).toBeVisible();
});

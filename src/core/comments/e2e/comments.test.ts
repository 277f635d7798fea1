import { expect, test } from '../../../testing/e2e';

test.use({ content: ['addon/blog'] });

test('a comment that is corrected after it was sent stands there once', async ({
  app,
  context,
  site,
  signIn,
  openFromMenu,
}) => {
  await signIn();
  await openFromMenu('Site blog');
  await app.getByRole('button', { name: 'Comments (250)' }).click();
  const page = app.locator('page-core-comments-viewer');
  const mine = page.locator('article', { hasText: /Yes, (plaese|please)/ });
  const field = app.getByPlaceholder('Comment');
  const send = async (text: string): Promise<void> => {
    await field.fill(text);
    await app.getByRole('button', { name: 'Send comment' }).click();
    await expect(field).toHaveCount(0);
  };
  await expect(page.getByText('What does List<Cell> look like?')).toBeVisible();
  // The list goes on loading, and would tell of the connection.
  await app.waitForTimeout(3000);
  await context.setOffline(true);
  await page.getByRole('button', { name: 'Add a comment' }).click();
  await send('Yes, plaese');
  await mine.getByRole('button', { name: 'Mina Sato', exact: true }).click();
  await expect(field).toHaveValue('Yes, plaese');
  await context.setOffline(false);
  await expect(page.getByText('Not sent yet')).toHaveCount(0);

  await context.setOffline(true);
  await send('Yes, please');
  await expect(mine).toHaveText(/Not sent yet.*Yes, please/s);
  await context.setOffline(false);
  await expect.poll(() => site.calls).toContain('core_comment_update_comment');
  await expect(mine).toHaveText(/^(?!.*Not sent yet).*Yes, please/s);
});

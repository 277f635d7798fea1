import { expectRead } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test('without a connection users write to people and groups whose messages this device has never shown', async ({
  app,
  signIn,
  site,
  context,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await expect(app.getByRole('button', { name: /blue book/ })).toBeVisible();
  await expectRead(app, '"section":"group"');
  await app.getByRole('button', { name: 'Contacts' }).click();
  await app.getByRole('tab', { name: 'Requests' }).click();
  const lea = app.getByRole('button', { name: /^Lea/ });
  await expect(lea).toBeVisible();
  await context.setOffline(true);

  const page = app.locator('page-addon-messages-discussion');
  const write = async (text: string): Promise<void> => {
    await page.getByPlaceholder('New message').fill(text);
    await page.getByRole('button', { name: 'Send' }).click();
    await expect(page.getByRole('listitem').filter({ hasText: text })).toContainText('Not sent yet');
  };
  await lea.click();
  await expect(page.getByRole('heading', { name: /^Lea/ })).toBeVisible();
  await expect(page.getByText("Earlier messages can't be shown")).toBeVisible();
  await write('Hello Lea');
  await expect(page.getByText("Earlier messages can't be shown")).toBeVisible();
  await app.goBack();
  await app.goBack();
  await app.getByRole('button', { name: /^Groups/ }).click();
  await app.getByRole('button', { name: /Reading circle/ }).click();
  await write('Hello all');

  await context.setOffline(false);
  await expect(page.getByText('Page 10000', { exact: true })).toBeVisible();
  await expect(page.getByText("Earlier messages can't be shown")).toHaveCount(0);
  await expect(page.getByText('Not sent yet')).toHaveCount(0);
  // What was there before isn't read out as if it had just come.
  expect(await app.locator('.core-announcer').allTextContents()).not.toContain(expect.stringContaining('Page 9999'));
  const { messages } = await site.callAs('lea', 'core_message_get_messages', {
    userid: site.world.getUser('mina')!.id,
    before: 0,
    count: 50,
  });
  expect(messages.map(({ text }) => text)).toEqual(['Hello Lea']);
});

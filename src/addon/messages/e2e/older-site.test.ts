import { PracticeSite } from '@site/server';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

test('a site without conversations has its older lists, beside a newer one in the same application', async ({
  app,
  signIn,
  openFromMenu,
}) => {
  test.slow();
  const older = await PracticeSite.start({ content: ['addon/messages'], older: true });
  await signIn();
  await openFromMenu('Messages');
  await expect(app.locator('page-addon-messages-group-conversations')).toBeVisible();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();
  await signInByHand(app, older, 'mina');

  await openFromMenu('Messages');
  const page = app.locator('page-addon-messages-index');
  const omar = page.getByRole('button', { name: /blue book/ });
  await expect(omar).toBeVisible();
  await expectAccessible(app, 'Messages of an older site');
  await omar.click();
  const conversation = app.locator('page-addon-messages-discussion');
  await conversation.getByPlaceholder('New message').fill('Which page?');
  await conversation.getByRole('button', { name: 'Send' }).click();
  await app.goBack();
  await expect(page.getByRole('button', { name: /Which page\?/ })).toBeVisible();

  await page.getByPlaceholder('Message').fill('goggles');
  await page.getByPlaceholder('Message').press('Enter');
  await expect(page.getByRole('button', { name: /Bring the goggles/ })).toBeVisible();

  await page.getByRole('tab', { name: 'Contacts' }).click();
  await expect(page.getByRole('heading', { name: 'Contacts (1)' })).toBeVisible();
  await page.getByPlaceholder('Name').fill('ada');
  await page.getByPlaceholder('Name').press('Enter');
  await page.getByRole('button', { name: /Ada Okafor/ }).click();
  await conversation.getByPlaceholder('New message').fill('Good morning');
  await conversation.getByRole('button', { name: 'Send' }).click();
  await expect
    .poll(async () => (await older.callAs('ada', 'core_message_get_discussions', {})).discussions[0].message.message)
    .toBe('Good morning');
  await older.stop();
});

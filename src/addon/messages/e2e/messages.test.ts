import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

const textsOn = (page: Page) =>
  page
    .locator('page-addon-messages-discussion .addon-messages-bubble > core-format-text')
    .evaluateAll((elements) => elements.map((element) => element.textContent!.trim()).slice(-5));
const write = async (page: Page, text: string): Promise<void> => {
  await page.getByPlaceholder('New message').fill(text);
  await page.getByRole('button', { name: 'Send' }).click();
};

test('two users write to each other in two browsers, and every message stands once on both screens', async ({
  app,
  signIn,
  openFromMenu,
  site,
  browser,
  address,
  context,
}) => {
  // The application starts three times.
  test.slow();
  await signIn();
  await openFromMenu('Messages');
  await app.getByRole('button', { name: /blue book/ }).click();
  await expect(app.locator('page-addon-messages-discussion').getByText('New messages')).toBeVisible();
  await expectAccessible(app, 'Conversation');

  const other = await (await browser.newContext({ viewport: { width: 390, height: 844 } })).newPage();
  await other.goto(address);
  await signInByHand(other, site, 'omar');
  await other.getByRole('tab', { name: 'Messages' }).click();
  await other.getByRole('button', { name: /^Private/ }).click();
  await other.getByRole('button', { name: /Mina Sato/ }).click();
  await expect(other.getByText('blue book')).toBeVisible();

  await write(other, 'One');
  await write(other, 'Two');
  await expect(app.getByText('Two', { exact: true })).toBeVisible();

  // The answer gets lost, and the page is loaded again before the next try.
  site.faults.set('core_message_send_message', { kind: 'lost' });
  await write(app, 'Three');
  await expect(app.getByText('Three', { exact: true })).toBeVisible();
  await app.reload();
  site.faults.clear();
  await openFromMenu('Messages');
  await app.getByRole('button', { name: /^Private/ }).click();
  await app.getByRole('button', { name: /Three/ }).click();

  await context.setOffline(true);
  await write(app, 'Four <b>');
  await expect(app.getByText('Not sent yet')).toBeVisible();
  await context.setOffline(false);
  await expect(app.getByText('Not sent yet')).toHaveCount(0);

  await expect(other.getByText('Four <b>')).toBeVisible();
  for (const page of [app, other]) {
    await expect
      .poll(() => textsOn(page))
      .toEqual(['I have the blue book with me.', 'One', 'Two', 'Three', 'Four <b>']);
  }
  await other.context().close();
});

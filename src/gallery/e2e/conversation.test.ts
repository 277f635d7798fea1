import { expect, galleryTest as test } from '../../testing/e2e';

test('a message is sent with the enter key, and one of several lines by its button', async ({ app, open }) => {
  await open('Conversation');
  const field = app.getByRole('textbox', { name: 'New message' });
  await expect(field).toBeFocused();

  await app.keyboard.press('Enter');
  await app.keyboard.type('One line');
  await app.keyboard.press('Enter');
  await expect(app.getByRole('listitem').last()).toContainText('One line');
  await expect(field).toHaveValue('');
  await expect(app.getByRole('button', { name: 'Send' })).toBeDisabled();

  const height = (await field.boundingBox())!.height;
  await app.keyboard.type('Two');
  await app.keyboard.press('Shift+Enter');
  await app.keyboard.press('Shift+Enter');
  await app.keyboard.type('lines');
  expect((await field.boundingBox())!.height).toBeGreaterThan(height);
  await app.getByRole('button', { name: 'Send' }).click();
  await expect(app.getByRole('listitem')).toHaveCount(5);
});

test('whoever is at the end of a conversation stays there when a row or the foot of the page grows', async ({
  app,
  open,
}) => {
  await open('Conversation');
  const field = app.getByRole('textbox', { name: 'New message' });
  for (let line = 1; line <= 15; line++) {
    await field.fill(`Line ${line}`);
    await app.keyboard.press('Enter');
  }
  const last = app.getByRole('listitem').last();
  await expect(last).toContainText('Line 15');
  await expect(last).toContainText('18:02');
  await expect(last).toBeInViewport({ ratio: 1 });

  // The list hears of its scrolling before it hears that a text has come.
  await last.evaluate((row) => {
    row.style.paddingTop = '200px';
    const scroller = row.closest('ion-content')!.shadowRoot!.querySelector('.inner-scroll')!;
    scroller.dispatchEvent(new Event('scroll'));
  });
  await expect(last).toBeInViewport({ ratio: 1 });
  await field.fill('One\nTwo\nThree\nFour');
  await expect(last).toBeInViewport({ ratio: 1 });

  // Once the site has a message, its row is drawn anew.
  await field.fill('And another one\n'.repeat(40));
  await app.getByRole('button', { name: 'Send' }).click();
  const time = last.filter({ hasText: 'And another one' }).locator('time');
  await expect(time).toHaveText('18:02');
  await expect(time).toBeInViewport();
});

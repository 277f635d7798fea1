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

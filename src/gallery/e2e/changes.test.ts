import { expect, galleryTest as test } from '../../testing/e2e';

test('what changes in place is said, and the focus stays where the user goes on', async ({ app, open }) => {
  await open('Changes in place');
  const row = (name: string) => app.getByRole('article', { name });

  await app.getByRole('button', { name: 'Delete Drossel' }).press('Enter');
  await expect(row('Fink')).toBeFocused();
  await expect(app.getByRole('status').filter({ hasText: 'Drossel is gone' })).toBeAttached();
  // Behind the last row there is none, and its own button comes next.
  await app.keyboard.press('Tab');
  await app.keyboard.press('Enter');
  await expect(row('Amsel')).toBeFocused();

  // The button goes with its page, and the focus doesn't go to what has taken its place.
  await app.getByRole('button', { name: 'Leave page 1' }).press('Enter');
  await expect(app.getByRole('heading', { name: 'Page 2' })).toBeFocused();

  const send = app.getByRole('button', { name: 'Send' });
  await send.press('Enter');
  await expect(send).toBeDisabled();
  await expect(send).toBeFocused();
});

test('what goes while a waiting dialog opens leaves the focus near its place', async ({ app, open }) => {
  await open('Changes in place');
  // The dialog takes the focus only when it has moved in.
  await app.emulateMedia({ reducedMotion: 'no-preference' });
  await app.getByRole('button', { name: 'Discard' }).press('Enter');
  await expect(app.getByText('The draft was here')).toBeFocused();
});

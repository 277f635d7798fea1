/*
 * Follows one half-written text through a change from a wide window to a narrow one and back. The
 * entry leaves the menu for the more page and returns, while the field opened under it has to keep
 * its text each time.
 */
import { expect, galleryTest as test } from '../../testing/roads';

test('entries move between the menu and the more page with the window, and what is open in them stays', async ({ app, signIn }) => {
  await app.setViewportSize({ width: 1280, height: 720 });
  await signIn();
  const menu = app.getByRole('navigation');
  const stars = menu.getByRole('tab', { name: 'Stars' });
  await expect(stars).toHaveText('5');
  await stars.click();
  await app.getByRole('button', { name: 'Form', exact: true }).click();
  const field = app.getByRole('textbox').first();
  await field.fill('Half a thought');

  await app.setViewportSize({ width: 390, height: 844 });
  await expect(stars).toBeHidden();
  await expect(field).toHaveText('Half a thought');

  await menu.getByRole('tab', { name: 'More' }).click();
  const entry = app.locator('.core-moremenu-handler');
  // A list of patterns checks number and order too: exactly these two entries, with or without
  // space before their counts.
  await expect(entry).toHaveText([/Stars\s*5/, /Stones\s*6/]);
  await entry.first().click();
  await expect(app.getByRole('heading', { name: 'Gallery' })).toBeVisible();

  await app.setViewportSize({ width: 1280, height: 720 });
  // Leaves the page opened from the more page, after which the wide window must list no entries
  // there.
  await app.goBack();
  await expect(entry).toHaveCount(0);
  await stars.click();
  await expect(field).toHaveText('Half a thought');
});

import { expectAccessible } from '../../testing/accessibility';
import { expect, galleryTest as test } from '../../testing/e2e';
import { GALLERY_PAGES } from '../pages';

for (const viewport of [
  { width: 390, height: 844 },
  { width: 1280, height: 800 },
]) {
  test(`everybody can use the shared screen parts on a screen ${viewport.width} pixels wide`, async ({
    app,
    signIn,
  }) => {
    test.slow();
    await app.setViewportSize(viewport);
    await signIn();

    for (const name of Object.keys(GALLERY_PAGES)) {
      await app.getByRole('button', { name, exact: true }).click();
      await expect(app.getByRole('heading', { name, exact: true })).toBeVisible();
      // Until its page has loaded, a bar has no open tab, and no label that the keyboard reaches.
      await expect(app.locator('core-tabs [role="tablist"]:not(:has([aria-selected="true"]))')).toHaveCount(0);
      await expectAccessible(app, name);
      await app.goBack();
    }
  });
}

test('everybody can use an open menu and a page at the side', async ({ app, open }) => {
  await open('Menus');

  await app.getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitem').first()).toBeFocused();
  await expectAccessible(app, 'menu');
  await app.keyboard.press('Escape');

  await app.getByRole('button', { name: 'Table of contents' }).click();
  await expect(app.getByRole('heading', { name: 'Contents' })).toBeVisible();
  await expectAccessible(app, 'page at the side');
});

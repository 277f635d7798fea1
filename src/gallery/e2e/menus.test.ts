import { expect, galleryTest as test } from '../../testing/e2e';

test('all menus of a header are one, which follows what the page offers', async ({ app, open }) => {
  await open('Menus');
  const button = app.getByRole('button', { name: 'More options' });
  const items = app.getByRole('menuitem');

  await expect(button).toHaveCount(1);
  await button.click();
  await expect(items).toHaveText(['Open in browser', 'Refresh', 'Choose a section', /Remove files\s*2/]);

  // It stays open while the page is refreshed, and an item that comes up meanwhile takes its place.
  await items.filter({ hasText: 'Refresh' }).click();
  await expect(items).toHaveText(['Open in browser', 'Refresh', 'Turn on', 'Choose a section', /Remove files/]);
  await expect(items.filter({ hasText: 'Refresh' }).getByRole('progressbar')).toBeVisible();
  await expect(items).toHaveCount(0);
  await expect(app.getByText('Refreshed 1 times, closed 1 times')).toBeVisible();

  // What a part of the page brought goes with it.
  await app.getByRole('button', { name: 'Switch the embedded part' }).click();
  await expect(app.getByRole('button', { name: 'Search the embedded part' })).toHaveCount(0);
  // Two quick taps open one list.
  await button.dblclick();
  await expect(items).toHaveText(['Open in browser', 'Refresh', /Remove files/]);

  // Going back closes the list, not the page.
  await app.goBack();
  await expect(items).toHaveCount(0);

  // Turning the device would leave it beside the screen.
  await button.click();
  await expect(items.first()).toBeVisible();
  await app.setViewportSize({ width: 844, height: 390 });
  await expect(items).toHaveCount(0);
  await expect(app.getByRole('heading', { name: 'Menus' })).toBeVisible();
});

test('a menu in the content stands alone, and one without an offer does not show', async ({ app, open }) => {
  await open('Menus');

  await expect(app.getByRole('button', { name: 'Nothing to offer' })).toHaveCount(0);
  await app.getByRole('button', { name: 'Options of the list' }).press('Enter');
  await expect(app.getByRole('menu', { name: 'Sort by' }).getByRole('menuitem')).toHaveText(['Name', 'Last access']);
  await expect(app.getByRole('menuitem', { name: 'Name' })).toBeFocused();
  await app.keyboard.press('ArrowDown');
  await app.keyboard.press('Enter');
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await expect(app.getByRole('button', { name: 'Options of the list' })).toBeFocused();
});

test('the steps of a resource, a page at the side, and room without the main menu', async ({ app, open }) => {
  await open('Menus');

  await expect(app.getByRole('button', { name: 'Previous' })).toHaveCount(0);
  await app.getByRole('button', { name: 'Next' }).click();
  await expect(app.getByText('Chapter 2')).toBeVisible();
  await app.getByRole('button', { name: 'Description' }).click();
  await expect(app.getByText('What this chapter is about')).toBeVisible();
  await app.getByRole('button', { name: 'Close' }).click();

  await app.getByRole('button', { name: 'Table of contents' }).click();
  await expect(app.getByRole('dialog', { name: 'Contents' })).toBeVisible();
  // A tap counts as the second half of a double tap until the page has moved in.
  await expect(async () => {
    await app.mouse.click(5, 400);
    await expect(app.getByRole('dialog')).toHaveCount(0, { timeout: 1000 });
  }).toPass();

  const menu = app.getByRole('navigation', { name: 'Main menu' });
  await app.getByRole('button', { name: 'Switch the main menu' }).click();
  await expect(menu).toBeHidden();
  await app.getByRole('button', { name: 'Switch the main menu' }).click();
  await expect(menu).toBeVisible();
});

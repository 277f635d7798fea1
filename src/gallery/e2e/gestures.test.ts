import { expect, galleryTest as test } from '../../testing/e2e';

test('elements tell taps from presses, and taps of their own from those around them', async ({ app, open }) => {
  await open('Gestures');
  const button = app.getByRole('button', { name: 'Tap or hold' });

  await button.click();
  await expect(app.getByText('Tapped', { exact: true })).toBeVisible();
  await button.click({ delay: 700 });
  await expect(app.getByText('Held', { exact: true })).toBeVisible();
  await app.getByRole('button', { name: 'Tap inside' }).click();
  await expect(app.getByText('Alone', { exact: true })).toBeVisible();
});

test('fields keep the keyboard and grow with what is typed', async ({ app, open }) => {
  await open('Gestures');
  const word = app.getByRole('textbox', { name: 'Word' });
  await word.fill('Nucleus');
  await app.getByRole('button', { name: 'Add word' }).click();
  await expect(word).toBeFocused();

  const lines = app.getByRole('textbox', { name: 'Lines' });
  const before = (await lines.boundingBox())!.height;
  await lines.fill('One\nTwo\nThree\nFour');
  expect((await lines.boundingBox())!.height).toBeGreaterThan(before + 40);
  expect(await lines.evaluate((area) => area.scrollHeight - area.clientHeight)).toBe(0);
  await expect(app.getByText(/^Resized [1-9]/)).toBeVisible();
});

test('a long text shows its beginning and opens whole, and the floating button leaves the last line free', async ({
  app,
  open,
}) => {
  await open('Gestures');
  const text = app.locator('page-gallery-gestures core-format-text');
  expect((await text.boundingBox())!.height).toBeLessThan(120);
  await expect(text.locator('mark').first()).toHaveText('Membrane');

  const last = app.getByText('The last line');
  await app.locator('page-gallery-gestures ion-content').evaluate((content: any) => content.scrollToBottom());
  const button = (await app.getByRole('button', { name: 'New entry' }).boundingBox())!;
  await expect
    .poll(async () => (await last.boundingBox())!.y + (await last.boundingBox())!.height)
    .toBeLessThan(button.y);

  await text.getByText('A cell has').first().click();
  await expect(app.getByRole('heading', { name: 'All about cells' })).toBeVisible();
  await app.getByRole('button', { name: 'Close' }).click();
  await expect(text).toBeVisible();
});

test('on a very low screen the bars make room for what is read', async ({ app, open }) => {
  await open('Long list');
  await app.setViewportSize({ width: 320, height: 256 });
  const title = app.getByRole('heading', { name: 'Long list' });
  const content = app.locator('page-gallery-long-list ion-content');
  const scroll = async (way: number): Promise<void> => {
    await content.hover();
    // A wheel turns more than once.
    for (let turn = 0; turn < 5; turn++) {
      await app.mouse.wheel(0, way);
      await app.waitForTimeout(100);
    }
  };
  await scroll(100);
  await expect(title).not.toBeInViewport();
  await expect.poll(async () => (await content.boundingBox())!.height).toBe(256);
  await scroll(-50);
  await expect(title).toBeInViewport();
  await scroll(100);
  await expect(title).not.toBeInViewport();
  // Whoever goes there by keyboard finds them.
  await app.getByRole('tab').first().focus();
  await expect(title).toBeInViewport();
});

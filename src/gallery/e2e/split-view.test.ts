import { expect, galleryTest as test } from '../../testing/e2e';

const PHONE = { width: 390, height: 844 };
const WIDE = { width: 1280, height: 800 };

test('a list opens its entries over itself on a phone and beside itself on a wide screen', async ({ app, open }) => {
  await open('Split view');
  const heading = (name: string) => app.getByRole('heading', { name, level: 1, exact: true });

  await app.getByRole('button', { name: /Entry 2 / }).click();
  await expect(heading('Entry 2')).toBeVisible();
  await expect(heading('Split view')).toBeHidden();
  await app.goBack();
  await expect(heading('Split view')).toBeVisible();

  await app.setViewportSize(WIDE);
  await expect(app.getByText('Choose something from the list')).toBeVisible();
  const third = app.getByRole('button', { name: /Entry 3 / });
  await third.press('Enter');
  await expect(heading('Entry 3')).toBeFocused();
  await app.keyboard.press('Shift+Tab');
  await expect(third, 'the way back leads to the row').toBeFocused();
  await app.getByRole('button', { name: /Entry 4 / }).click();
  await expect(heading('Entry 4')).toBeVisible();
  await expect(heading('Split view')).toBeVisible();
  await app.getByLabel('Reply').fill('I think so');

  // One more page covers both panes, and leaves them as they were.
  await app.getByRole('button', { name: 'Open a page over everything' }).click();
  await expect(heading('More of Entry 4')).toBeVisible();
  await expect(heading('Split view')).toBeHidden();
  await app.goBack();
  await expect(heading('More of Entry 4')).toHaveCount(0);
  await expect(heading('Split view')).toBeVisible();
  await expect(app.getByLabel('Reply')).toHaveValue('I think so');

  await app.getByRole('button', { name: 'Close entry' }).click();
  await expect(app.getByText('Choose something from the list')).toBeVisible();
});

test('a turned or resized window loses nothing that was typed, and back leads to the list', async ({ app, open }) => {
  await app.setViewportSize(WIDE);
  await open('Split view');
  const heading = (name: string) => app.getByRole('heading', { name, level: 1, exact: true });

  await app.getByRole('button', { name: /Entry 5 / }).click();
  await app.getByLabel('Reply').fill('Half a sentence');

  await app.setViewportSize(PHONE);
  await expect(heading('Split view')).toBeHidden();
  await expect(app.getByLabel('Reply')).toHaveValue('Half a sentence');
  await app.setViewportSize(WIDE);
  await expect(heading('Split view')).toBeVisible();
  await expect(app.getByLabel('Reply')).toHaveValue('Half a sentence');

  await app.setViewportSize(PHONE);
  await expect(heading('Split view')).toBeHidden();
  await app.goBack();
  await expect(heading('Split view')).toBeFocused();
  await expect(heading('Entry 5')).toBeHidden();

  // What was opened on the narrow screen stays over the list on the wide one.
  await app.getByRole('button', { name: /Entry 6 / }).click();
  await app.getByLabel('Reply').fill('More');
  await app.setViewportSize(WIDE);
  await expect(app.getByLabel('Reply')).toHaveValue('More');
  await app.getByRole('button', { name: 'Back' }).click();
  await expect(heading('Split view')).toBeVisible();
  await expect(app.getByText('Choose something from the list')).toBeVisible();
  await app.goBack();
  await expect(heading('Gallery')).toBeVisible();
});

test('lists in the tabs of one page each have an entry beside them', async ({ app, open }) => {
  await app.setViewportSize(WIDE);
  await open('Lists in tabs');
  const tab = (name: string) => app.getByRole('tab', { name, exact: true });
  const entry = (name: string) => app.getByRole('heading', { name, level: 1, exact: true });
  const header = async () => (await app.locator('page-gallery-split-tabs > ion-header').boundingBox())!.width;

  await app.getByRole('button', { name: 'Discussion 2' }).click();
  await expect(entry('About Discussion 2')).toBeVisible();
  await tab('People').click();
  await expect(entry('About Discussion 2')).toBeHidden();
  await app.getByRole('button', { name: 'Person 1' }).click();
  await expect(entry('About Person 1')).toBeVisible();

  await tab('Discussions').click();
  await expect(entry('About Discussion 2')).toBeVisible();
  await expect.poll(header).toBeLessThan(400);
  await tab('Rules').click();
  await expect.poll(header).toBeGreaterThan(1000);

  await tab('People').click();
  await app.setViewportSize(PHONE);
  await expect(app.getByRole('button', { name: 'Person 1' })).toBeHidden();
  await expect(entry('About Person 1')).toBeVisible();
  await app.goBack();
  await expect(app.getByRole('button', { name: 'Person 1' })).toBeVisible();
  await tab('Discussions').click();
  await expect(entry('About Discussion 2')).toBeVisible();
});

/*
 * Walks through the file pages in a browser: a refused and a successful upload, a change of area
 * while offline, and a folder after the connection is back. The steps build on each other, as the
 * quota and the chosen area carry on from one to the next.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('a private file is added, and areas and folders show their own files, also when the connection drops', async ({
  app,
  context,
  site,
  signIn,
  openFromMenu,
}) => {
  await signIn();
  await openFromMenu('Files');
  const list = app.locator('page-addon-files-list').last();
  await expect(list.getByText('Measurements.csv')).toBeVisible();
  await expect(list.getByText('339 kB of 400 kB used')).toBeVisible();
  await expectAccessible(app, 'the private files');

  const add = async (name: string, size: number): Promise<void> => {
    const chooser = app.waitForEvent('filechooser');
    await list.getByRole('button', { name: 'Add a file' }).click();
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.alloc(size, 'x') });
  };
  // With 339 of 400 kB used, about 61 kB are free, so 100000 bytes are too many and must be
  // refused before anything is sent.
  await add('Film.txt', 100000);
  await expect(app.getByRole('alertdialog')).toContainText('there is room for');
  expect(site.calls).not.toContain('upload');
  await app.getByRole('alertdialog').getByRole('button').click();
  await add('Notes.txt', 1000);
  await expect(list.locator('core-file', { hasText: 'Notes.txt' })).toBeVisible();

  await context.setOffline(true);
  const area = list.getByRole('combobox');
  await area.selectOption('Site files');
  await expect(list.getByRole('button', { name: 'Try again' })).toBeVisible();
  // The private files must not stay visible under the other area, even though its own can't be
  // loaded.
  await expect(list.getByText('Measurements.csv')).toHaveCount(0);
  await context.setOffline(false);
  // Nobody presses "Try again" here: the list has to load by itself once the connection returns.
  await list.getByText('Forms').click();
  await expect(app.locator('page-addon-files-list').last().getByText('Excursion.txt')).toBeVisible();
});

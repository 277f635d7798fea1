import { expect, galleryTest as test } from '../../testing/e2e';

test('a file of the site is downloaded, opened and fetched again', async ({ app, open, site }) => {
  await open('Files');
  const part = (name: string) =>
    app.locator('gallery-part').filter({ has: app.getByRole('heading', { name, exact: true }) });
  const notes = part('Files of the site').locator('core-file').filter({ hasText: 'notes.pdf' });
  const leaf = part('Files of the site').locator('core-file').filter({ hasText: 'A leaf' });
  const requests = (path: string) => site.fileRequests.filter((request) => request.path === path).length;

  // One download is seen by every row of the file, and opens nothing.
  await notes.getByRole('button', { name: 'Download' }).click();
  await expect(part('A list with pictures in it').getByRole('img', { name: 'Downloaded' })).toBeVisible();
  await expect(notes.getByRole('img', { name: 'Downloaded' })).toBeVisible();
  expect(app.context().pages()).toHaveLength(1);

  const opened = app.waitForEvent('popup');
  await notes.getByRole('button', { name: /^notes.pdf/ }).click();
  await opened;
  expect(requests('gallery/notes.pdf')).toBe(1);

  await notes.getByRole('button', { name: 'Delete' }).click();
  await expect(app.getByText('Delete notes')).toBeVisible();

  // Where a copy can't be trusted, the file is fetched whenever the user wants.
  const before = requests('gallery/leaf.svg');
  await leaf.getByRole('button', { name: 'Refresh' }).click();
  await expect.poll(() => requests('gallery/leaf.svg')).toBeGreaterThan(before);

  await part('A list with pictures in it').getByRole('button', { name: 'Add to the list' }).click();
  await expect(part('A list with pictures in it').locator('core-file')).toHaveCount(2);
  await expect(part('A list with pictures in it').locator('core-local-file')).toHaveCount(1);
});

test('a file of the device is chosen, renamed and deleted, and each tap does one thing', async ({ app, open }) => {
  await open('Files');
  const row = app.locator('gallery-part').filter({ hasText: 'Files of the device' }).locator('core-local-file');
  const told = app.locator('output');

  await row.getByRole('button', { name: 'draft.txt' }).click();
  await expect(told).toHaveText(/^( Loaded)? Chosen draft.txt( Loaded)?$/);

  await row.getByRole('button', { name: 'Edit' }).click();
  await app.keyboard.type('Final');
  await row.getByRole('textbox').click();
  await row.getByRole('button', { name: 'Save' }).click();
  await expect(row.getByRole('heading')).toHaveText('Final.txt');

  await row.getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(row).toHaveCount(0);
  await expect(told).toHaveText(/^( Loaded)? Chosen draft.txt( Loaded)?$/);
});

test('a frame shows its page when it is there, leaves it without an address, and opens it again', async ({
  app,
  open,
  site,
}) => {
  const answer = site.hold('file');
  await open('Files');
  const frame = app.locator('iframe.core-iframe');
  const shown = frame.contentFrame().locator('iframe').contentFrame();
  const heading = shown.getByRole('heading');
  const button = app.getByRole('button', { name: 'Leave or open the page' });
  const told = app.locator('output');

  await expect(app.locator('core-iframe .core-loading-container')).toBeVisible();
  await expect(frame).toBeHidden();
  await expect(told).toHaveText('');
  answer();
  await expect(heading).toHaveText('A page of the site');
  await expect(told).toHaveText('Loaded');
  await expect(frame).not.toHaveAttribute('allowfullscreen');

  await button.click();
  await expect(heading).toHaveCount(0);
  await expect(told).toHaveText('Loaded');
  await button.click();
  await expect(heading).toHaveText('A page of the site');
  await expect(told).toHaveText('Loaded Loaded');

  // Its link would put another page in the application's place.
  const opened = app.waitForEvent('popup');
  await shown.getByRole('link').click();
  await expect(await opened).toHaveURL(`${site.url}/`);
  await expect(button).toBeVisible();
});

test('a group is chosen from a list, and named beside what the groups are for', async ({ app, open }) => {
  await open('Files');
  await app.locator('core-group-selector ion-select').click();
  await app.getByRole('radio', { name: /^Those who/ }).click();
  await expect(app.locator('output')).toHaveText(/Group 22/);
  await expect(app.getByRole('button', { name: /^Separate groups, Those who/ })).toBeVisible();
});

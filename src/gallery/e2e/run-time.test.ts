import { expect, galleryTest as test } from '../../testing/e2e';

test('a template that a site sends uses the parts with its switches written as texts', async ({ app, open }) => {
  await open('Run-time template');
  const tabs = app.getByRole('tablist').last().getByRole('tab');

  await expect(tabs).toHaveText(['First', 'Second', 'Third']);
  await expect(tabs.nth(1)).toHaveAttribute('aria-selected', 'true');
  await expect(tabs.nth(2)).toBeDisabled();

  await app.getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitem')).toHaveText(['High', 'Low']);
  await app.getByRole('menuitem', { name: 'High' }).click();
  await expect(app.getByRole('menuitem')).toHaveCount(0);

  await app.getByRole('searchbox', { name: 'Site search' }).fill('x');
  await app.keyboard.press('Enter');
  await expect(app.getByText('Found x, high 1')).toBeVisible();
  await expect(app.getByRole('button', { name: 'Clear the search' })).toHaveCount(0);

  await expect(app.getByText('Still loading')).toBeVisible();
  await expect(app.getByText('Not yet')).toHaveCount(0);
  await expect(app.getByText('Loaded', { exact: true })).toBeVisible();
  await expect(app.getByRole('progressbar', { name: 'Progress' })).toHaveAttribute('aria-valuenow', '40');
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByText('Tried 1 times')).toBeVisible();
  await expect(app.getByText('Finished 1 times')).toBeVisible();
  await expect(app.getByText('Ended 1 times')).toBeVisible();
  await app.getByRole('button', { name: 'Previous' }).click();
  await expect(app.getByText('Chapter 4')).toBeVisible();
  await expect(app.getByRole('button', { name: 'Next' })).toHaveCount(0);
  await expect(app.getByRole('img', { name: 'Yes: 3, No: 5' })).toBeVisible();
  await expect(app.getByRole('textbox', { name: 'Code' })).toHaveAttribute('type', 'text');
  await app.getByRole('button', { name: 'Show password' }).click();
  await expect(app.getByRole('textbox', { name: 'Pin' })).toHaveAttribute('type', 'text');
  await expect(app.locator('ion-label').getByRole('img', { name: 'Required' })).toBeVisible();
  await expect(app.getByRole('img', { name: 'Unknown' })).toHaveClass(/core-icon-unknown/);
  await expect(app.getByRole('img', { name: 'Rocket' }).locator('svg')).toBeVisible();
  await expect(app.getByRole('img', { name: 'Not starred' })).toBeVisible();
  await expect(app.getByText('No part for this')).toBeVisible();
  await expect(app.getByText('Plain words', { exact: true })).toBeVisible();
  await expect(app.getByText(/^5 kB, 1 min/)).toBeVisible();

  // The record is about somebody: its own id is that of another user.
  await app.getByRole('button', { name: 'Omar, View profile' }).press('Enter');
  await expect(app.locator('page-core-user-profile').getByText('بيروت')).toBeVisible();
});

test('a template that a site sends has a form with files', async ({ app, open }) => {
  await open('Run-time template');
  await app.getByRole('tab', { name: 'First', exact: true }).click();
  const panel = app.getByRole('tabpanel').filter({ hasText: 'Told:' });

  await panel.getByRole('textbox', { name: 'Caption' }).fill('A cell');
  await expect(panel.getByText('Caption: <p>A cell</p>')).toBeVisible();
  await expect(panel.getByRole('img', { name: 'Required' })).toHaveCount(1);
  await expect(panel.getByRole('alert')).toHaveText('Too short');
  await expect(panel.getByText('Largest file: 1 MB. Number of files: 1.')).toBeVisible();
  await expect(panel.getByText('Images .')).toBeVisible();
  await expect(panel.getByRole('button', { name: 'Download' })).toHaveCount(0);
  await expect(panel.getByText('2 kB')).toHaveCount(0);
  await expect(panel.locator('iframe')).toHaveAttribute('allowfullscreen');

  for (const [name, told] of [
    ['Delete', 'delete'],
    ['sketch.png', 'sketch'],
    ['Refresh', 'again true'],
    ['Send', 'Hello'],
  ]) {
    await panel.getByRole('button', { name }).click();
    await expect(panel.getByText('Told:')).toHaveText(`Told: ${told}`);
  }
});

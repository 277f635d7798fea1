/*
 * Walks through a page whose template is compiled at run time and checks that its parts understand
 * switches given as plain texts. The steps build on each other: a choice in the menu is counted in
 * the result of the later search, and one press on the button for trying again must show exactly
 * one run.
 */
import { expect, galleryTest as test } from '../../testing/roads';

test('a template that a site sends uses the parts with its switches written as texts', async ({ app, open }) => {
  await open('Run-time template');
  // Takes the last list of tabs, as the screen may hold more than one. The positions below count
  // from 0, so nth(1) is 'Second'.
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
  // The 1 comes from choosing 'High' in the menu above, so that step has to come first and happen
  // once.
  await expect(app.getByText('Found x, high 1')).toBeVisible();
  await expect(app.getByRole('button', { name: 'Clear the search' })).toHaveCount(0);

  await expect(app.getByText('Still loading')).toBeVisible();
  // A count of 0 demands that the text is absent from the page, which is stricter than being
  // hidden.
  await expect(app.getByText('Not yet')).toHaveCount(0);
  // Without exact, a longer text containing the word would match as well.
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
  await expect(app.getByRole('img', { name: 'Not starred' })).toBeVisible();
  await expect(app.getByText('No part for this')).toBeVisible();
});

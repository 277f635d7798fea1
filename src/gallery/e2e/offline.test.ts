import { expect, galleryTest as test } from '../../testing/e2e';

test('what the site has refused says why, and can be tried again, changed, copied and discarded', async ({
  app,
  open,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await open('Offline work');
  const cards = app.locator('gallery-part').filter({ hasText: 'Below what the screen draws' }).getByRole('article');
  await expect(cards).toHaveText([
    /size of the molecule.*Not sent yet\s*$/s,
    /Or its charge.*Not sent yet\s*$/s,
    /went soft!.*Could not be sent.*no exclamation marks/s,
    /our results!.*Could not be sent.*no exclamation marks/s,
  ]);

  const potato = cards.nth(2);
  await potato.getByRole('button', { name: 'Copy text' }).click();
  await expect(app.getByText('Copied')).toBeVisible();
  expect(await app.evaluate(() => navigator.clipboard.readText())).toContain('Our potato went soft!');
  await potato.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByRole('alertdialog')).toContainText('no exclamation marks');
  await app.getByRole('button', { name: 'OK' }).click();
  await potato.getByRole('button', { name: 'Edit' }).click();
  await expect(cards).toHaveCount(3);

  const results = cards.nth(2);
  await results.getByRole('button', { name: 'Discard' }).click();
  const question = app.getByRole('alertdialog');
  await expect(question).toContainText('potato.txt, table.csv');
  await question.getByRole('button', { name: 'Cancel' }).click();
  await results.getByRole('button', { name: 'Discard' }).click();
  await question.getByRole('button', { name: 'Discard' }).click();
  await expect(cards).toHaveCount(2);
});

test('refused work can be reached without the screen that it was written on', async ({ app, open }) => {
  await open('Offline work');
  await expect(app.getByText('Could not be sent')).toHaveCount(4);
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByRole('button', { name: 'Could not be sent 2' }).click();
  const page = app.locator('page-core-mainmenu-unsent');
  await expect(page.getByRole('article')).toHaveCount(4);
  await page.getByRole('button', { name: 'Send now' }).click();
  await expect(app.getByRole('alertdialog')).toContainText('This is being edited');
  await app.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('button', { name: 'Discard' }).first().click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(page.getByRole('article')).toHaveCount(3);
  await page.getByRole('button', { name: 'Close' }).click();
  await expect(app.getByRole('button', { name: 'Could not be sent 1' })).toBeVisible();
});

import { expect, test } from '../../../testing/e2e';

test('a teacher notes something without a connection, and the site has it once', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Swimming', 'ada');
  await app.getByRole('tab', { name: 'Notes' }).click();
  await expect(app.getByText('Needs <b>warm</b> water')).toBeVisible();

  await app.getByRole('tab', { name: 'Participants' }).click();
  await app.locator('core-user-participants').getByRole('button', { name: /Mina/ }).first().click();
  await app.locator('page-core-user-profile').getByRole('button', { name: 'Notes' }).click();
  const page = app.locator('page-addon-notes-list-page');
  await expect(page.getByText('Dives like a seal')).toBeVisible();

  await context.setOffline(true);
  site.faults.set('*', { kind: 'drop' });
  await page.getByRole('button', { name: 'Add a note' }).click();
  const form = app.locator('page-addon-notes-add');
  expect((await form.getByRole('textbox').boundingBox())!.height, 'room for some lines').toBeGreaterThan(100);
  await form.getByRole('textbox').fill('1 < 2 lengths');
  await form.getByRole('button', { name: 'Add a note' }).click();
  const note = page.getByRole('article').filter({ hasText: '1 < 2 lengths' });
  await expect(note.getByText('Not sent yet')).toBeVisible();

  await page.getByRole('button', { name: 'Add a note' }).click();
  await form.getByRole('textbox').fill('Said in haste');
  await form.getByRole('button', { name: 'Add a note' }).click();
  const hasty = page.getByRole('article').filter({ hasText: 'Said in haste' });
  await page.getByRole('button', { name: 'Delete' }).first().click();
  await hasty.getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(hasty).toHaveCount(0);

  site.faults.clear();
  await context.setOffline(false);
  await expect(note.getByText('Not sent yet')).toHaveCount(0);
  await expect(note).toHaveCount(1);
});

test('students see no notes', async ({ app, openCourse }) => {
  await openCourse('Swimming');
  await expect(app.getByRole('tab', { name: 'Participants' })).toBeVisible();
  await expect(app.getByRole('tab', { name: 'Notes' })).toHaveCount(0);
});

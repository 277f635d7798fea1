/*
 * Walks through the practice folders as a user does: three levels down, a download from the
 * deepest one, and back up again. It then opens the folder with 2000 files to see that the list is
 * not built in full.
 */
import { expect, test } from '../../../../testing/e2e';

test('a folder is walked through level by level, and a long one builds only what is near the screen', async ({
  app,
  openCourse,
}) => {
  await openCourse('A shelf for everything');
  const open = (name: string): Promise<void> => app.getByRole('button', { name, exact: true }).click();
  await open('Maps and notes');
  await open('Maps');
  await open('Old maps');
  // Pages further up stay in the document, so the last one is the level on show. The locator is
  // resolved anew at each use.
  const level = app.locator('page-core-course-activity').last();
  await expect(level.getByText('1870 #2, 100 %.txt')).toBeVisible();
  await level.locator('ion-header').getByRole('button', { name: 'More options' }).click();
  // Every level offers the download of the whole folder.
  await app.getByRole('menuitem', { name: 'Download' }).click();
  // Either sign of a finished download will do.
  await expect(level.getByText('On this device').or(level.getByLabel('Downloaded'))).toBeVisible();
  await level.locator('ion-header').getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitem', { name: /^Remove files/ })).toBeVisible();
  await app.keyboard.press('Escape');
  // The menu has to be gone before the steps back begin, so that they act on the pages.
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  // Three levels are open by now, and each step back must remove exactly one.
  for (const levels of [2, 1, 0]) {
    await app.goBack();
    await expect(app.locator('page-core-course-activity')).toHaveCount(levels);
  }
  await open('Every reading of the buoy');
  await expect(app.getByText('Reading 1.txt')).toBeVisible();
  expect(await app.locator('page-core-course-activity core-file').count()).toBeLessThan(100);
});

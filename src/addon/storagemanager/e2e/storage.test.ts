import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('what a course and an account take up is shown and deleted, and then nothing counts as downloaded or opens offline', async ({
  app,
  context,
  openCourse,
}) => {
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  const choose = async (name: string): Promise<void> => {
    await app
      .locator('page-core-course-section > ion-header')
      .getByRole('button', { name: 'More options' })
      .first()
      .click();
    await app.getByRole('menu').getByText(name).click();
  };
  await choose('Show download options');
  await choose('Download course');
  await expect(course.locator('.core-course-selector').getByRole('img', { name: 'Downloaded' })).toBeVisible();
  await app.keyboard.press('Escape');

  await choose('Manage storage');
  const storage = app.locator('page-addon-storagemanager-course-storage');
  await expect(storage.getByText('What is a cell?', { exact: true })).toBeVisible();
  await expectAccessible(app, 'the storage of a course');
  await context.setOffline(true);
  await storage.getByRole('button', { name: 'Delete what is stored of the course' }).click();
  const question = app.getByRole('alertdialog');
  await expect(question).toContainText("can't be downloaded again until");
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(storage.getByText('What is a cell?', { exact: true })).toBeHidden();
  // Whoever uses the keyboard goes on where the button was.
  await expect(storage.locator('.core-storage-sum :focus')).toBeVisible();
  await app.goBack();
  await expect(course.getByText('On this device')).toHaveCount(0);
  // The course itself is still there.
  await course.getByRole('button', { name: 'What is a cell?' }).click();
  await expect(app.getByText('You need a connection to the internet for this.')).toBeVisible();
  await app.goBack();

  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  await app.getByText('Space usage').click();
  const usage = app.locator('page-core-settings-space-usage');
  await expect(usage.getByText(/^Entries: [1-9]/).first()).toBeVisible();
  await expectAccessible(app, 'the space usage');
  await usage.getByRole('button', { name: 'Delete the files?' }).click();
  await question.getByRole('button', { name: 'Delete' }).click();
  // With a connection the application may read something again before it counts.
  await expect(usage.getByText('Entries: 0')).toHaveCount(2);
  await context.setOffline(false);
  await app.goBack();

  await app.getByText('Synchronisation').click();
  await expectAccessible(app, 'the synchronisation');
});

/*
 * Follows completion through the app in a browser, first as a learner who ends a course, then as a
 * teacher who looks at a participant. Faults set on the practice site and an offline browser
 * context stand for bad connections. Both tests filter by visibility, because the report holds its
 * criteria twice, as a list and as a table.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('a learner sees what is missing, ends the course once, and every list knows it', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  await openCourse('Birds of the harbour');
  const report = app.locator('addon-course-completion-report');
  site.faults.set('core_completion_get_course_status', { kind: 'drop' });
  await app.getByRole('tab', { name: 'Course completion' }).click();
  await expect(report.getByRole('alert')).toBeVisible();
  // A failed load must not look like a course without completion tracking.
  await expect(report.getByText('is not followed')).toHaveCount(0);
  site.faults.clear();
  await report.getByRole('button', { name: 'Try again' }).click();
  // Of the two forms of the criteria, only one is there.
  await expect(report.getByText('Count the gulls').filter({ visible: true })).toHaveCount(1);
  // The course has two criteria, the activity and the learner's own word, and neither is met yet.
  await expect(report.getByText('No', { exact: true }).filter({ visible: true })).toHaveCount(2);
  await expectAccessible(app, 'Course completion');

  const complete = report.getByRole('button', { name: 'Complete course' });
  const dialog = app.getByRole('alertdialog');
  // The button stays usable offline, and the message comes before any question is asked.
  await context.setOffline(true);
  await complete.click();
  await expect(dialog).toContainText('as soon as you have a connection');
  await dialog.getByRole('button').click();
  await context.setOffline(false);

  // The site carries out the request but its answer doesn't arrive, so the app has to find out
  // from the status that it worked.
  site.faults.set('core_completion_complete_course', { kind: 'lost' });
  // Both clicks come before the dialog is answered, and still just one dialog may open.
  await complete.dblclick();
  await expect(dialog).toHaveCount(1);
  await dialog.getByRole('button', { name: 'Complete course' }).click();
  await expect(report.getByText('Complete', { exact: true }).filter({ visible: true }).first()).toBeVisible();
  await expect(complete).toHaveCount(0);

  await app.getByRole('button', { name: 'Back' }).click();
  const card = app.getByRole('article').filter({ hasText: 'Birds of the harbour' });
  // The card behind the report has to show the new progress after going back.
  await expect(card.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '100');
});

test('the table of a wide screen takes the place of the list, and a teacher sees it of a participant', async ({
  app,
  openCourse,
}) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse('A diary of the garden', 'ada');
  await app.getByRole('tab', { name: 'Participants' }).click();
  // The teacher is no student of this course, so the option for their own completion is missing.
  await expect(app.getByRole('tab', { name: 'Course completion' })).toHaveCount(0);
  await app.locator('core-user-participants').getByRole('button', { name: /Mina/ }).click();
  await app.locator('page-core-user-profile').getByRole('button', { name: 'Course completion' }).click();

  const report = app.locator('addon-course-completion-report');
  // The grade that the practice content gives to Mina.
  await expect(report.getByRole('row', { name: /Grade of 60 or more/ })).toContainText('76.2');
  await expect(report.getByText('Grade of 60 or more').filter({ visible: true })).toHaveCount(1);
  // The criterion holds its text in two languages, and the German one must be filtered out.
  await expect(report.getByText('Bewertung ab 60')).toHaveCount(0);
  await expect(report.getByRole('button', { name: 'Complete course' })).toHaveCount(0);
  await expectAccessible(app, 'Course completion as a table');
});

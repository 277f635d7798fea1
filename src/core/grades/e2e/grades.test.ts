/*
 * Walks through the grades in a real browser, as a student and as a teacher. The tests cover the
 * layout of the table in both writing directions, the keyboard, use without a network, the way
 * back, and who may see whose grades. Each signs in for itself, and the steps within a test build
 * on each other.
 */
import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

test('every grade is reached by keyboard, stands under its heading and is there offline', async ({
  app,
  signIn,
  openFromMenu,
  context,
}) => {
  await signIn();
  await openFromMenu('Grades');
  await app.getByRole('button', { name: /^A year of chemistry/ }).press('Enter');
  const table = app.getByRole('table');
  await expect(table.getByRole('button', { name: 'Examination' })).toHaveCount(15);

  // Cells must begin where their heading begins: at the left edge in `ltr`, at the right edge in
  // `rtl`. Positions are rounded, so 120.2 and 120.4 count as equal.
  for (const dir of ['ltr', 'rtl']) {
    const misplaced = await table.evaluate((element, direction) => {
      document.documentElement.dir = direction;
      const start = (cell: Element): number => {
        const { left, right } = cell.getBoundingClientRect();

        return Math.round(direction === 'rtl' ? right : left);
      };

      // Leaves out the first heading and returns the misplaced cells with their text, so that a
      // failure names them.
      return [...element.querySelectorAll('thead th')]
        .slice(1)
        .flatMap((heading) =>
          [...element.querySelectorAll(`td.core-grades-table-${heading.id}`)]
            .filter((cell) => start(cell) !== start(heading))
            .map((cell) => `${heading.id}: ${cell.textContent}`),
        );
    }, dir);
    expect(misplaced, dir).toEqual([]);
  }
  // The direction was set on the document itself and would otherwise stay for the remaining steps.
  await app.evaluate(() => (document.documentElement.dir = 'ltr'));

  await app.goBack();
  const statistics = app.getByRole('button', { name: /^Statistics/ });
  // Until its page is back, a button takes no key.
  await expect(statistics).toBeVisible();
  await statistics.press('Enter');
  await expect(app.getByRole('button', { name: 'Lab report' })).toBeVisible();
  await expectAccessible(app, 'Grades of a course');
  await app.getByRole('button', { name: 'Lab report' }).press('Enter');
  const grade = app.locator('page-core-grades-grade');
  await expect(grade.getByText('0.0', { exact: true })).toBeVisible();

  await app.goBack();
  // The quiz's grade has not been opened in this test, so it must show from what was stored while
  // the network was there.
  await context.setOffline(true);
  // A link in a cell leads nowhere by itself: the whole row opens the grade.
  await app.getByRole('button', { name: 'Quiz: means & medians' }).click();
  await expect(grade.getByText('Clear and complete, Mina.')).toBeVisible();
});

test('on a wide screen, too, the way back from a grade leads to the others of its course', async ({
  app,
  signIn,
  openFromMenu,
}) => {
  // A wide window, where the list of courses can stay beside the course.
  await app.setViewportSize({ width: 1280, height: 800 });
  await signIn();
  await openFromMenu('Grades');
  await app.getByRole('button', { name: /^Statistics/ }).click();
  await app.getByRole('button', { name: 'Lab report' }).click();
  await app.locator('page-core-grades-grade').getByRole('button', { name: 'Back' }).click();
  await expect(app.getByRole('button', { name: 'Lab report' })).toBeVisible();
});

test('a teacher sees the grades of a participant, who sees nobody else’s', async ({ app, openCourse }) => {
  const openProfile = async (name: string): Promise<void> => {
    await app.getByRole('tab', { name: 'Participants' }).click();
    await app.locator('core-user-participants').getByText(name).click();
    await expect(app.locator('page-core-user-profile').getByText('Roles: Student')).toBeVisible();
  };
  const grades = app.locator('page-core-user-profile').getByRole('button', { name: 'Grades' });

  await openCourse('Statistics for the natural sciences', 'ada');
  // The teacher has no grades tab of her own in this course and reaches grades through a
  // participant's profile instead.
  await expect(app.locator('core-tabs').getByRole('tab', { name: 'Grades' })).toHaveCount(0);
  await openProfile('Mina Sato');
  await grades.click();
  await expect(app.getByRole('row', { name: /Lab report/ })).toContainText('0.0');
  await expect(app.locator('core-grades-course')).toContainText('Mina Sato');

  await openCourse('Statistics for the natural sciences', 'mina');
  await openProfile('Lea Novák');
  // The profile's entries must have finished loading first; otherwise the count of zero below
  // would pass before the button had a chance to appear.
  await expect(app.locator('.core-loading-handlers')).toHaveCount(0);
  await expect(grades).toHaveCount(0);
});

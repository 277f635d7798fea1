/*
 * Checks what a mark does beyond its own checkbox. One test sets marks offline, loses an answer
 * while they are sent, and counts at the site how often each one arrived. The other opens a
 * restricted activity at the site and expects the next mark to bring that to the screen, with the
 * buttons to read and download it.
 */
import type { Locator } from '@playwright/test';

import { tapCourse } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test('marks set on the train reach the site once, though an answer gets lost on the way', async ({
  app,
  site,
  openCourse,
  context,
}) => {
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  // Neither of the two is done at the start, so they raise the count from 1 to 3 of 4, which is 75
  // percent.
  const marks = [/Before you start/, /Draw a cell/].map((name) => course.getByRole('checkbox', { name }));
  await expect(course.getByText('1 of 4 done')).toBeVisible();

  await context.setOffline(true);
  for (const mark of marks) {
    await mark.click();
    await expect(mark).toBeChecked();
  }
  await expect(course.getByText("Will be sent when you're online")).toHaveCount(2);
  await expect(course.getByText('3 of 4 done')).toBeVisible();
  await expect(course.getByRole('progressbar').first()).toHaveAttribute('aria-valuenow', '75');

  const done: number[] = [];
  // Bound to its object, because it is called on its own below.
  const setCompletion = site.world.setCompletion.bind(site.world);
  // Notes the second argument of each call and then lets the site do its work as before.
  site.world.setCompletion = (...values) => {
    done.push(values[1]);

    return setCompletion(...values);
  };
  site.faults.set('core_completion_set_module_state', { kind: 'lost' });
  await app.goBack();
  const card = app.getByRole('article').filter({ hasText: 'Cell biology' });
  // Offline the card still shows what the site knows, 1 of 4. It moves to 75 only after the marks
  // have been sent.
  await expect(card.getByRole('progressbar').first()).toHaveAttribute('aria-valuenow', '25');
  await context.setOffline(false);
  await expect(card.getByRole('progressbar').first()).toHaveAttribute('aria-valuenow', '75');

  await tapCourse(app, 'Cell biology');
  await expect(marks[0]).toBeVisible();
  await expect(course.getByText("Will be sent when you're online")).toHaveCount(0);
  // A mark that was applied again after the lost answer would make three entries. One mark applied
  // twice in place of the other would make two entries, but only one different value.
  expect(done).toHaveLength(2);
  expect(new Set(done).size).toBe(2);
  for (const mark of marks) {
    await expect(mark).toBeChecked();
  }
});

test('an activity that a mark has opened can be read and downloaded at once', async ({ app, site, openCourse }) => {
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  const energy = course.locator('core-course-module').filter({ hasText: 'How cells store energy' });
  await course.locator('> ion-header').getByRole('button', { name: 'More options' }).first().click();
  await app.getByRole('menuitemcheckbox', { name: 'Show download options' }).click();
  // Rows far from the screen are not there yet.
  const isSeen = (seen: Locator) =>
    expect(async () => {
      // last() is looked up anew in each round, so it follows the rows that the scroll before has
      // added.
      await course.locator('core-course-module').last().scrollIntoViewIfNeeded();
      await expect(seen).toBeVisible({ timeout: 500 });
    }).toPass();
  await isSeen(energy.getByText('Restricted'));
  // While it is restricted, the row has neither a button to open it nor one to download it.
  await expect(energy.getByRole('button')).toHaveCount(0);

  // Changed before the mark is set, because the mark is what makes the page read the course again.
  site.world.getCourse(2)!.sections[3].modules[0].availabilityinfo = undefined;
  await course.getByRole('checkbox', { name: /Before you start/ }).click();
  await isSeen(energy.getByRole('button', { name: 'How cells store energy', exact: true }));
  await expect(energy.getByRole('button', { name: 'Download' })).toBeVisible();
});

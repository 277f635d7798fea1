/*
 * Drives the course page through the browser against a practice site whose data and faults the
 * tests change in place. The first test signs in and taps the course itself, and the others start
 * from openCourse. After that they find everything by role, label or text, as a user would. A
 * change to site.world or site.faults only shows once the app asks the site again, so the order of
 * change, navigation and expectation is part of each test.
 */
import { tapCourse } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test('a course opens, shows its sections and takes marks, also without a connection', async ({
  app,
  site,
  signIn,
  context,
}) => {
  await signIn();
  // What comes into sight is selected then, of which the browser tells nothing.
  await app.keyboard.press('Control+a');
  await tapCourse(app, 'Cell biology');
  const course = app.locator('page-core-course-section');
  await expect(course.getByRole('heading', { name: 'Week 1: what is a cell?' })).toBeVisible();
  // An expected count of zero passes at once on a page that is still empty, so the heading has to
  // be visible first.
  await expect(course.getByText('Solutions for teachers')).toHaveCount(0);

  const mark = course.getByRole('checkbox', { name: /Before you start/ });
  await mark.click();
  await expect(mark).toBeChecked();
  // One mark makes two, so another of the four activities was done already.
  await expect(course.getByText('2 of 4 done')).toBeVisible();

  await context.setOffline(true);
  // Without a connection the box has to follow the user at once, while the change itself waits.
  await mark.click();
  await expect(mark).not.toBeChecked();
  await expect(course.getByText("Will be sent when you're online")).toBeVisible();
  // The rest needs the site again, because the view of an activity is looked for among its calls
  // at the end.
  await context.setOffline(false);

  await course.getByRole('button', { name: /^Sections: All sections/ }).click();
  await app.getByRole('menuitem', { name: 'Week 3: energy' }).click();
  await expect(course.getByText('Restricted')).toBeVisible();
  // A restricted activity is listed, but has no button with which it could be opened.
  await expect(course.getByRole('button', { name: 'How cells store energy' })).toHaveCount(0);
  // Each of these buttons belongs to the section chosen before it, so the two clicks lead from
  // week 3 over week 2 to week 1.
  await course.getByRole('button', { name: 'Week 2: membranes' }).click();
  await course.getByRole('button', { name: 'Week 1: what is a cell?' }).click();

  // Two quick taps open one page, and reading it completes it.
  await course.getByRole('button', { name: 'What is a cell?', exact: true }).dblclick();
  await expect(app.getByText('about thirty trillion')).toBeVisible();
  // Counted while the activity is still open. A second page from the double click would make it
  // two.
  await expect(app.locator('page-core-course-activity')).toHaveCount(1);
  await app.goBack();
  await expect(course.getByRole('img', { name: '"What is a cell?": done.' })).toBeVisible();
  // The picture alone could come from the app's own state. This call shows that the site was told
  // of the view.
  expect(site.calls).toContain('core_course_view_module');
});

test('what the site has opened to the user meanwhile is open on the way back, and from a link', async ({
  app,
  site,
  openCourse,
}) => {
  // Found by its name, so the test doesn't depend on the id that the practice site gives it.
  const { id } = site.world.getModules('page').find(({ name }) => name === 'How cells store energy')!;
  // The test counts on this being the record from which the site answers, because it changes
  // availabilityinfo on it directly.
  const { module } = site.world.getModule(id)!;
  const { availabilityinfo } = module;
  // Hands over a link in the way the app gets one from outside. The inner address has a query of
  // its own, so it is encoded to stay one value of the outer one.
  const follow = () =>
    app.evaluate(
      (url) => window.handleOpenURL!(`calvenor://open?url=${encodeURIComponent(url)}`),
      `${site.url}/module?id=${id}`,
    );
  await openCourse('Cell biology');
  const course = app.locator('page-core-course-section');
  await course.getByRole('button', { name: /^Sections/ }).click();
  await app.getByRole('menuitem', { name: 'Week 3: energy' }).click();
  await expect(course.getByText('Restricted')).toBeVisible();
  // Opens another activity, so that going back makes the course page enter again. Its text has to
  // be in sight first, or goBack could come before the page has opened.
  const lookElsewhere = async (): Promise<void> => {
    await course.getByRole('button', { name: 'كيف تخزن الخلايا الطاقة' }).click();
    await expect(app.getByText('في السكر والدهون')).toBeInViewport();
  };

  await lookElsewhere();
  // Changed while the course page is covered, so only reading again on the way back can bring it
  // to the screen.
  module.availabilityinfo = undefined;
  await app.goBack();
  await expect(course.getByText('Restricted')).toHaveCount(0);

  await lookElsewhere();
  // The way back has to work in both directions, so the restriction is put back as it was.
  module.availabilityinfo = availabilityinfo;
  await app.goBack();
  await expect(course.getByText('Restricted')).toBeVisible();
  // The course on the screen still says "Restricted" now, though the site has opened the activity.
  // The link must not go by that older answer.
  module.availabilityinfo = undefined;
  await follow();
  await expect(app.getByText('In sugar, in fat')).toBeInViewport();
});

test('the sections are chosen with the keyboard', async ({ app, openCourse }) => {
  await openCourse('Cell biology');
  const button = app.getByRole('button', { name: /^Sections/ });
  await button.press('Enter');
  await expect(app.getByRole('menuitem', { name: 'All sections' })).toBeFocused();
  await app.keyboard.press('Escape');
  await expect(app.getByRole('menu')).toHaveCount(0);
  // Whoever closes the menu without a choice has to be back where they opened it, or the keyboard
  // would start somewhere else on the page.
  await expect(button).toBeFocused();

  await button.press('Enter');
  await expect(app.getByRole('menuitem', { name: 'All sections' })).toBeFocused();
  // From "All sections" the arrow goes round to the other end of the list, which is why Enter then
  // chooses week 3.
  await app.keyboard.press('ArrowUp');
  await app.keyboard.press('Enter');
  // The label of the button holds the choice, so this checks the chosen section and the focus in
  // one step.
  await expect(app.getByRole('button', { name: 'Sections: Week 3: energy' })).toBeFocused();

  // From the foot of a section the user goes on at the beginning of the other one.
  await app.getByRole('button', { name: 'Week 2: membranes', exact: true }).press('Enter');
  await expect(app.getByRole('button', { name: 'Sections: Week 2: membranes' })).toBeFocused();
});

test('an activity that the app cannot show explains itself and leads to the site', async ({ app, openCourse }) => {
  await openCourse('Cell biology');
  await app.getByRole('button', { name: 'Who is in class today?' }).click();
  const page = app.locator('page-core-course-unsupported-module');
  await expect(page.getByText("The app can't show this kind of activity yet.")).toBeVisible();
  // Any id will do, as long as the link leads to the page of an activity.
  await expect(page.getByRole('link', { name: 'Open in browser' })).toHaveAttribute('href', /\/module\?id=\d+/);
});

test('a course that is one activity opens as that activity', async ({ app, openCourse }) => {
  await openCourse('Safety in the laboratory');
  await expect(app.getByText('Know where the shower is.')).toBeVisible();
  // Comes after the text of the activity, because the count would also be zero before anything has
  // loaded.
  await expect(app.getByRole('button', { name: /^Sections/ })).toHaveCount(0);
});

test('a course of 2,000 activities shows those that are near, and the others on the way', async ({
  app,
  openCourse,
}) => {
  await openCourse('Mathematics in a thousand steps');
  const course = app.locator('page-core-course-section');
  await expect(course.getByRole('button', { name: 'Numbers 1, lesson 1: read this first' })).toBeVisible();
  // count() reads once and doesn't wait, so the first lesson has to be visible before. Fewer than
  // 200 of 2,000 rows means that less than a tenth is there.
  expect(await course.locator('core-course-module').count()).toBeLessThan(200);

  const last = course.getByRole('button', { name: 'Numbers 1, lesson 4: for the curious' });
  // Each scroll to the last row can bring new rows after it, so the step is repeated until lesson
  // 4 is there. The short timeout inside ends a round quickly and lets the next scroll begin.
  await expect(async () => {
    await course.locator('core-course-module').last().scrollIntoViewIfNeeded();
    await expect(last).toBeAttached({ timeout: 100 });
  }).toPass();
});

test('a course whose contents cannot be loaded says so and can be tried again', async ({ app, site, openCourse }) => {
  // Set before the course is opened, so that the first read already fails.
  site.faults.set('core_course_get_contents', {
    kind: 'error',
    errorcode: 'broken',
    message: 'The archive is on fire.',
  });
  await openCourse('Cell biology');
  // The message may stand in more than one place, and an expectation on several elements would
  // fail.
  await expect(app.getByText('The archive is on fire.').first()).toBeVisible();
  // Has to come before the button, or the second try would meet the same error.
  site.faults.clear();
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByRole('heading', { name: 'Week 1: what is a cell?' })).toBeVisible();
});

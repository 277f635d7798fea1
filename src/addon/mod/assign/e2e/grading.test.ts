import type { Page } from '@playwright/test';

import { continueInAnotherTab, expectKept, tapCourse, useHereAndType } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { type PracticeAssignmentPlace, openSubmission, submissionsAt } from '../practice/assignments';
import { addGrade, gradesAt } from '../practice/grades';

const COURSE = 'Writing workshop';

const open = (app: Page, name: string) => app.getByRole('button', { name, exact: true }).click();
const row = (app: Page, name: string) =>
  app.locator('page-addon-mod-assign-submission-list ion-item', { hasText: name });
const review = (app: Page) => app.locator('page-addon-mod-assign-submission-review');
const field = (app: Page) => review(app).getByLabel('Grade out of 20');

async function openList(app: Page, name = 'Essay outline'): Promise<void> {
  await open(app, name);
  await app.locator('addon-mod-assign-index ion-item', { hasText: 'Participants' }).click();
}

/** A teacher at a wide screen opens what a learner has handed in, beside the list. */
async function openReview(
  app: Page,
  openCourse: (name: string, username: string) => Promise<void>,
  learner: string,
  assignment?: string,
): Promise<void> {
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse(COURSE, 'ada');
  await openList(app, assignment);
  await row(app, learner).first().click();
}

test('a teacher grades one learner after another by keyboard, and the list follows', async ({
  app,
  site,
  openCourse,
}) => {
  await openReview(app, openCourse, 'Mina');
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('12.5');
  await app.keyboard.press('Enter');
  await expect(row(app, 'Mina').getByText('Graded')).toBeVisible();
  await expect(row(app, 'عمر').getByRole('button')).toBeFocused();

  await app.keyboard.press('Enter');
  await expect(review(app).getByRole('heading', { name: 'عمر' })).toBeVisible();
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('25');
  await app.keyboard.press('Enter');
  await expect(app.getByText('is no grade from 0 to 20')).toBeVisible();
  await app.keyboard.press('Escape');
  await field(app).fill('15');
  await field(app).press('Enter');
  await expect(row(app, 'عمر').getByText('Graded')).toBeVisible();
  await expect
    .poll(() => gradesAt(site.world).map(({ user, grade }) => `${site.world.getUser(user)!.username}: ${grade}`))
    .toEqual(expect.arrayContaining(['mina: 12.5', 'omar: 15', 'lea: 17']));

  // Without a connection it goes on in the same way.
  await app.context().setOffline(true);
  await row(app, 'Mina').click();
  await expect(field(app)).toHaveValue('12.5');
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('13');
  await app.keyboard.press('Enter');
  await expect(row(app, 'عمر').getByRole('button')).toBeFocused();
  await expect(field(app)).toHaveValue('13');
  await app.keyboard.press('Enter');
  await expect(review(app).getByRole('heading', { name: 'عمر' })).toBeVisible();
  await app.context().setOffline(false);
  await expect.poll(() => gradesAt(site.world).some(({ grade }) => grade === 13)).toBe(true);

  // Who doesn't wait for the site keeps the focus when it answers.
  const release = site.hold('mod_assign_save_grade');
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('16');
  const next = await row(app, 'Mina').elementHandle();
  // At once, as on a device that is slow to store it.
  await review(app)
    .getByRole('button', { name: 'Save' })
    .evaluate((save: HTMLElement, other) => {
      save.click();
      (other as HTMLElement).click();
    }, next);
  await expect(field(app)).toHaveValue('13');
  await expect(field(app)).toBeFocused();
  release();
  await app.keyboard.type('14', { delay: 500 });
  await expect(field(app)).toHaveValue('14');
});

test('a grade is saved however early it is typed', async ({ app, site, openCourse }) => {
  await openReview(app, openCourse, 'Lea');
  await expect(field(app)).toHaveValue('17');
  // A device that is slow to say what it has stored.
  await app.evaluate(() => {
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (this: Worker, ...message: any): void {
      setTimeout(() => postMessage.apply(this, message), 500);
    };
  });
  await row(app, 'Mina').click();
  await expect(field(app)).toHaveValue('');
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('12.5');
  await app.keyboard.press('Enter');
  await expect.poll(() => gradesAt(site.world).some(({ grade }) => grade === 12.5)).toBe(true);
});

test('a grade and a comment outlive a reload, and are not left behind unasked', async ({ app, site, openCourse }) => {
  await openReview(app, openCourse, 'عمر');
  await field(app).fill('14');
  await review(app).getByRole('button', { name: 'Refresh' }).click();
  await review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  await app.getByRole('textbox', { name: 'Feedback comments' }).fill('Name your sources.');
  await app.getByRole('button', { name: 'Done' }).click();
  await expect(review(app).getByText('Name your sources.')).toBeVisible();
  await row(app, 'Mina').click();
  await app.getByRole('button', { name: 'Cancel' }).click();
  await expect(field(app)).toHaveValue('14');

  await expectKept(app);
  await app.reload();
  await tapCourse(app, COURSE);
  await openList(app);
  await row(app, 'عمر').click();
  await expect(field(app)).toHaveValue('14');
  await expect(review(app).getByText('Name your sources.')).toBeVisible();
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect(row(app, 'عمر').getByText('Graded')).toBeVisible();
  await expect
    .poll(() => gradesAt(site.world).at(-1))
    .toMatchObject({ grade: 14, comment: expect.stringContaining('Name your sources.') });
  await expect(review(app).getByText('Not sent yet')).toHaveCount(0);
  await expect(review(app).getByText('Name your sources.')).toBeVisible();
});

test('a comment outlives a kill while it is being written, and one that was only looked at leaves nothing', async ({
  app,
  site,
  openCourse,
}) => {
  const assignment = 'Critique without names';
  await openReview(app, openCourse, 'Submitted', assignment);
  const edit = () => review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  const text = app.getByRole('textbox', { name: 'Feedback comments' });
  const kill = async (): Promise<void> => {
    await expectKept(app);
    await app.reload();
    await tapCourse(app, COURSE);
    await openList(app, assignment);
    await row(app, 'Submitted').first().click();
  };
  // Who grades by keyboard begins with the scale.
  const scale = review(app).locator('ion-select').first();
  await expect(scale).toBeFocused();
  await edit();
  await expect(text).toBeVisible();
  await kill();
  await expect(scale).toBeVisible();
  await expect(review(app).getByRole('button', { name: 'Discard' })).toHaveCount(0);
  await review(app).getByRole('button', { name: 'Save' }).click();
  expect(site.calls).not.toContain('mod_assign_save_grade');

  await edit();
  await text.fill('Name your sources.');
  await kill();
  await expect(review(app).getByText('Name your sources.')).toBeVisible();
  await review(app).getByRole('button', { name: 'Discard' }).click();
  await expect(review(app).getByText('Name your sources.')).toHaveCount(0);
});

test('a learner reads grade and feedback, and sees no fields for them', async ({ app, openCourse }) => {
  await openCourse(COURSE, 'lea');
  await open(app, 'Essay outline');
  await app.getByRole('tab', { name: 'Grade', exact: true }).last().click();
  const grade = app.locator('addon-mod-assign-grade');
  await expect(grade.getByText('17 / 20')).toBeVisible();
  await expect(grade.getByText('Outline with notes.pdf')).toBeVisible();
  await expect(grade.getByText('Ada Okafor')).toBeVisible();
  await expect(grade.getByRole('textbox')).toHaveCount(0);
});

test('who saves over the grade of a colleague is told first', async ({ app, site, openCourse }) => {
  // As browsers send it.
  gradesAt(site.world).find(({ grade }) => grade === 17)!.comment = '<p>Fine.</p>\r\n<p>Go on!</p>';
  await openReview(app, openCourse, 'Novák');
  await review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  const comment = app.getByRole('textbox', { name: 'Feedback comments' });
  await expect(comment).toContainText('Go on!');
  await app.goBack();
  await expect(comment).toHaveCount(0);
  // What is said about the submission lies over it, and the way back leads to where it was.
  const comments = review(app).getByRole('button', { name: /^Comments/ });
  await comments.press('Enter');
  await expect(app.locator('page-core-comments-viewer')).toBeVisible();
  await app.goBack();
  await expect(comments).toBeFocused();
  await field(app).focus();
  // What is typed takes the place of the 17.
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('19');
  const { assign, user, timemodified } = gradesAt(site.world).find(({ grade }) => grade === 17)!;
  const others = { assignid: assign, userid: user, grade: 11, attemptnumber: 0, timemodified, editid: 'other' };
  await site.callAs('jonas', 'mod_assign_save_grade', others);

  const release = site.hold('mod_assign_get_submission_status');
  await field(app).press('Enter');
  await expect(review(app)).toContainText('Jonas Lind has graded this since you opened it: 11 / 20.');
  // Until it is known what stands there, nothing is taken that would be lost or replace it.
  await expect(review(app).getByRole('button', { name: 'Sending' })).toBeDisabled();
  await field(app).press('5');
  await field(app).press('Enter');
  await expect(field(app)).toBeFocused();
  release();
  await expect(review(app).getByRole('button', { name: 'Save' })).toBeEnabled();
  await expect(field(app)).toHaveValue('19');
  expect(gradesAt(site.world).find((grade) => grade.user === user)!.grade).toBe(11);
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => gradesAt(site.world).find((grade) => grade.user === user)!.grade).toBe(19);
  await expect(review(app).getByText('Could not be sent')).toBeHidden();

  // Also when it comes while a comment is being written.
  await review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  const known = gradesAt(site.world).find((grade) => grade.user === user)!;
  const { timemodified: version } = known;
  await site.callAs('jonas', 'mod_assign_save_grade', {
    ...others,
    timemodified: version,
    plugindata: { comments: 'By Jonas' },
  });
  await expect(async () => {
    // One that is still going on takes no other.
    await review(app).locator('button[aria-label="Refresh"]').dispatchEvent('click');
    await expect(review(app)).toContainText('By Jonas', { timeout: 3000 });
  }).toPass();
  await app.getByRole('textbox', { name: 'Feedback comments' }).fill('By Ada');
  await app.getByRole('button', { name: 'Done' }).click();
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect(review(app)).toContainText('Jonas Lind has graded this since you opened it');
  await expect(review(app).getByText('By Jonas')).toBeVisible();
  await expect(review(app).getByText('By Ada')).toBeVisible();
  expect(known.comment).toBe('By Jonas');

  // It would be refused each time, so there is only the way to where one decides.
  await app.goBack();
  await app.getByRole('button', { name: /could not be sent/i }).click();
  const unsent = app.locator('page-core-mainmenu-unsent');
  await expect(unsent.getByRole('button', { name: 'View' })).toBeVisible();
  await expect(unsent.getByRole('button', { name: 'Try again' })).toHaveCount(0);
});

test('a comment that is written while the grade is on its way is not taken for saved', async ({
  app,
  site,
  openCourse,
}) => {
  await openReview(app, openCourse, 'Novák');
  await expect(field(app)).toBeFocused();
  await app.keyboard.type('19');
  const { user } = gradesAt(site.world).find(({ grade }) => grade === 17)!;
  const release = site.hold('mod_assign_save_grade');
  await review(app).getByRole('button', { name: 'Save' }).click();
  await review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  await app.getByRole('textbox', { name: 'Feedback comments' }).fill('Meanwhile');
  await app.getByRole('button', { name: 'Done' }).click();
  release();
  const known = () => gradesAt(site.world).find((grade) => grade.user === user)!;
  await expect.poll(() => known().grade).toBe(19);
  await expect(review(app).getByText('Meanwhile')).toBeVisible();
  expect(known().comment).not.toContain('Meanwhile');
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => known()).toMatchObject({ grade: 19, comment: expect.stringContaining('Meanwhile') });
});

test('whoever allows another attempt has changed nothing behind their own back', async ({ app, site, openCourse }) => {
  await openReview(app, openCourse, 'عمر');
  await field(app).fill('7');
  await review(app).getByText('Allow another attempt').click();
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect(review(app).getByText('Reopened', { exact: true })).toBeVisible();
  await expect(field(app)).toHaveValue('');
  await expect(review(app)).not.toContainText('has changed meanwhile');
  expect(gradesAt(site.world).filter(({ grade }) => grade === 7)).toHaveLength(1);
});

test('a grade waits for nobody, and never lands on a text that its giver has not read', async ({
  app,
  site,
  openCourse,
}) => {
  await openReview(app, openCourse, 'عمر');
  // Upright, a tablet has room for the submission or its grade, whichever the teacher is at.
  const [wide, upright] = [app.viewportSize()!, { width: 800, height: 1280 }];
  await expect(field(app)).toBeFocused();
  await app.setViewportSize(upright);
  await expect(field(app)).toBeHidden();
  await app.setViewportSize(wide);
  await field(app).fill('9');
  await app.setViewportSize(upright);
  await expect(review(app).getByRole('tab', { name: 'Submission' })).toHaveAttribute('aria-selected', 'false');
  await expect(field(app)).toBeFocused();
  await app.setViewportSize(wide);
  const omar = site.world.getUser('omar')!.id;
  const { instance } = site.world.getModules('assign').find(({ name }) => name === 'Essay outline')!;
  const submission = submissionsAt(site.world).find(({ user, assign }) => user === omar && assign === instance)!;
  submission.timemodified++;
  await field(app).press('Enter');
  await expect(review(app)).toContainText('What you went by has changed meanwhile.');
  expect(gradesAt(site.world).filter(({ user, grade }) => user === omar && grade === 9)).toEqual([]);
  await expect(review(app).getByRole('button', { name: 'Save' })).toBeEnabled();
  site.faults.set('mod_assign_save_grade', { kind: 'stall' });
  await field(app).press('Enter');
  await expect(row(app, 'عمر').getByText('Graded', { exact: true })).toBeVisible();
  await expect(review(app).getByText('Not sent yet')).toBeVisible();
});

test('points out of 20 that wait don’t become points out of 100', async ({ app, site, openCourse }) => {
  await openReview(app, openCourse, 'Mina');
  await expect(field(app)).toBeFocused();
  await app.context().setOffline(true);
  await field(app).fill('18');
  await field(app).press('Enter');
  await expect(review(app).getByText('Not sent yet')).toBeVisible();
  site.world.getModules('assign').find(({ name }) => name === 'Essay outline')!.data.grade = 100;
  await app.context().setOffline(false);
  await expect(review(app)).toContainText('What you went by has changed meanwhile.');
  const newField = review(app).getByLabel('Grade out of 100');
  await expect(newField).toHaveValue('18');
  await newField.fill('90');
  await newField.press('Enter');
  await expect.poll(() => gradesAt(site.world).map(({ grade }) => grade)).toContain(90);
  expect(gradesAt(site.world).map(({ grade }) => grade)).not.toContain(18);
});

test('who can’t save grades here reads them, and finds the way to the site', async ({ app, openCourse }) => {
  await openCourse(COURSE, 'ada');
  await openList(app, 'Last year’s reports');
  await row(app, 'عمر').click();
  await expect(review(app).getByText('81 / 100')).toBeVisible();
  await expect(review(app).getByText("can't be graded here")).toBeVisible();
  await expect(review(app).getByRole('link', { name: 'Open in browser' })).toBeVisible();
  await expect(review(app).getByRole('textbox')).toHaveCount(0);
  await expect(review(app).getByRole('button', { name: 'Save' })).toHaveCount(0);
});

test('what was changed after it was graded waits for a grade, and where there are none only a comment is asked for', async ({
  app,
  site,
  openCourse,
}) => {
  const lea = submissionsAt(site.world).find(({ user }) => user === site.world.getUser('lea')!.id)!;
  lea.timemodified = site.world.time;
  const { data } = site.world.getModules('assign').find(({ name }) => name === 'Reading diary')!;
  data.grade = 0;
  await openReview(app, openCourse, 'Lea');
  const chip = 'Changed since it was graded';
  await expect(row(app, 'Lea').getByText(chip)).toBeVisible();
  await expect(review(app).getByText(chip)).toBeVisible();
  await field(app).fill('18');
  await field(app).press('Enter');
  await expect(app.getByText(chip)).toHaveCount(0);
  await expect(row(app, 'Lea').getByText('Graded')).toBeVisible();

  await app.goBack();
  await app.goBack();
  await openList(app, 'Reading diary');
  await row(app, 'Mina').click();
  await expect(review(app).getByText(/Grade out of|Current grade/)).toHaveCount(0);
  await expect(review(app).locator('.core-due')).toHaveCount(0);
  await review(app).getByRole('button', { name: 'Edit Feedback comments' }).click();
  await app.getByRole('textbox', { name: 'Feedback comments' }).fill('I like the cog.');
  await app.getByRole('button', { name: 'Done' }).click();
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect
    .poll(() => gradesAt(site.world).at(-1))
    .toMatchObject({ comment: expect.stringContaining('the cog'), grade: null });
});

test('who grades on the site’s page finds that on coming back, also in the list', async ({ app, site, openCourse }) => {
  await openCourse(COURSE, 'ada');
  await openList(app, 'Speech before the council');
  await row(app, 'عمر').click();
  await review(app).getByRole('tab', { name: 'Grade' }).click();
  await expect(
    review(app).getByText('can’t be graded here').or(review(app).getByText("can't be graded here")),
  ).toBeVisible();
  const omar = site.world.getUser('omar')!.id;
  const speech = site.world.getModules('assign').find(({ name }) => name === 'Speech before the council')!;
  const place = site.world.getModule(speech.id) as PracticeAssignmentPlace;
  addGrade(omar, place, site.world, { grade: 64, rubric: { criteria: [] }, timemodified: site.world.time });
  // Whoever comes back after a moment only sees what was just read.
  await expect(async () => {
    await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(review(app).getByText('64 / 100')).toBeVisible({ timeout: 1000 });
  }).toPass();
  await app.goBack();
  await expect(row(app, 'عمر').getByText('Graded')).toBeVisible();

  // Whoever is no longer a teacher there sees why the list is gone.
  place.course.participants.delete(site.world.getUser('ada')!.id);
  await expect(async () => {
    await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(row(app, 'عمر')).toBeHidden({ timeout: 1000 });
  }).toPass();
});

test('on a phone the work is read before it is graded, for the whole team, and its group stays chosen', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Guide through the harbour';
  const { id } = site.world.getModules('assign').find((module) => module.name === name)!;
  const place = site.world.getModule(id) as PracticeAssignmentPlace;
  const text = '<p>We begin at the crane.</p>';
  openSubmission(site.world.getUser('mina')!.id, place, site.world, { status: 'submitted', timemodified: 1, text });
  await openCourse(COURSE, 'ada');
  await open(app, name);
  const chosen = app.getByRole('button', { name: /^Separate groups/ });
  const choose = async (group: string): Promise<void> => {
    await app.locator('ion-select:visible').click();
    await app.locator('ion-action-sheet').getByText(group).click();
    await expect(app.locator('ion-action-sheet')).toHaveCount(0);
  };
  await choose('Evening group');
  await app.locator('addon-mod-assign-index ion-item', { hasText: 'Teams' }).click();
  await expect(row(app, 'عمر')).toBeVisible();
  await choose('Morning group');
  await row(app, 'Mina').click();
  await expect(review(app).getByText('We begin at the crane.')).toBeVisible();
  await review(app).getByRole('tab', { name: 'Grade' }).click();
  await review(app).getByLabel('Grade out of 100').fill('80');
  await review(app).getByText('Give the grade and feedback to the whole team').click();
  // Who reads the work again meanwhile learns that the site has refused the grade.
  await review(app).getByRole('tab', { name: 'Submission' }).click();
  site.faults.set('mod_assign_save_grade', { kind: 'error', errorcode: 'closed', message: 'Not now.', final: true });
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect(review(app).getByText('Not now.')).toBeVisible();
  site.faults.clear();
  await review(app).getByRole('button', { name: 'Save' }).click();
  await expect(row(app, 'Mina').getByText('Graded')).toBeVisible();
  await expect(row(app, 'عمر')).toHaveCount(0);

  await row(app, 'Mina').click();
  await expect(review(app).getByLabel('Grade out of 100')).toHaveValue('80');
  await expect(review(app).getByText('Lea Novák', { exact: false })).toBeVisible();
  await expect(review(app).getByRole('button', { name: 'Discard' })).toHaveCount(0);
  await app.goBack();
  await app.goBack();
  await expect(chosen).toHaveAccessibleName(/Evening group/);
});

test('a comment that was written on in another tab is gone on with here', async ({ app, openCourse }) => {
  const edit = (tab: Page) => tab.getByRole('button', { name: 'Edit Feedback comments' }).filter({ visible: true });
  const comment = (tab: Page) => tab.locator('page-addon-mod-assign-edit-feedback-modal [contenteditable]');
  await openReview(app, openCourse, 'Mina');
  await edit(app).click();
  await comment(app).fill('Good');
  await expectKept(app);

  const second = await continueInAnotherTab(app);
  await edit(second).click();
  await comment(second).fill('Good, but short');
  await expectKept(second);
  await useHereAndType(app);
  await expect(comment(app)).toHaveText('Good, but short?');
});

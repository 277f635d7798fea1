import type { PracticeSite } from '@site/server';
import type { PracticeModule } from '@site/world';

import { expectKept } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';
import { TestBrowser } from '../../../../testing/sessions';

function moduleOf({ world }: PracticeSite, name: string): PracticeModule {
  return world.getModule(world.getModules('feedback').find((module) => module.name === name)!.id)!.module;
}

test('a form is answered back and forth, across a restart and without a connection', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('After the lab week');
  await app.getByText('Looking back at the lab week').click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  const next = app.getByRole('button', { name: 'Next page' });
  await next.click();
  await expect(app.getByText('Please answer this question.')).toBeVisible();
  await expect(app.getByRole('radio').first()).toBeFocused();
  await app.getByLabel('Mostly clear').check();
  await next.click();
  const hours = app.getByLabel('How many hours did you prepare?', { exact: true });
  await hours.fill('45');
  await next.click();
  await expect(app.getByText('out of range [0 – 20]')).toBeVisible();
  await hours.fill('many');
  await next.click();
  await expect(app.getByText('This is not a number.')).toBeVisible();
  await hours.fill('0');
  // Nothing forces whoever goes back to finish first.
  await app.getByRole('button', { name: 'Previous page' }).click();
  await expect(app.getByLabel('Mostly clear')).toBeChecked();
  await next.click();
  await expect(hours).toHaveValue('0');

  await app.context().setOffline(true);
  await next.click();
  await app.getByLabel('Microscope').check();
  await app.getByRole('combobox').selectOption('No');
  await next.click();
  await expect(app.getByText('Why not?')).toBeVisible();
  await app.getByRole('textbox').fill('1 < 2 & "so"');
  await app.getByRole('button', { name: 'Previous page' }).click();
  await app.getByRole('combobox').selectOption('Yes');
  await next.click();
  await expect(app.getByText('What should we change?')).toBeVisible();
  await app.getByRole('button', { name: 'Submit answers' }).click();
  await expect(app.getByText('Your answers are on this device')).toBeVisible();

  const { responses } = site.world.getModules('feedback')[0].data;
  expect(responses).toHaveLength(500);
  await app.context().setOffline(false);
  await expect.poll(() => responses.length).toBe(501);
  await expect(app.getByText('Your answers are on this device')).toHaveCount(0);
  expect(Object.values(responses[500].answers)).toEqual([2, 0, 1, [1]]);
});

test('a page follows its answers: what they ask for, and whether it is the last one', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('After the lab week');
  await app.getByText('Shall we meet again?').click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  const submit = app.getByRole('button', { name: 'Submit answers' });
  await app.getByRole('radio', { name: 'Yes' }).check();
  await expect(app.getByRole('button', { name: 'Next page' })).toBeVisible();
  await app.getByRole('radio', { name: 'No' }).check();
  await submit.click();
  await expect(app.getByText('Please answer this question.')).toBeVisible();
  const score = app.getByLabel('What did it score?', { exact: true });
  await score.pressSequentially('1,5');
  await submit.click();
  await expect(app.getByRole('button', { name: 'Continue' })).toBeVisible();

  const { responses } = site.world.getModules('feedback').find(({ name }) => name === 'Shall we meet again?')!.data;
  expect(responses.map(({ answers }: { answers: object }) => Object.values(answers))).toEqual([[2, 1.5]]);

  await app.getByRole('button', { name: 'Continue' }).click();
  await expect(app.getByRole('tab', { name: 'Contents' })).toBeVisible();
  await expect(app.getByRole('tab', { name: 'More', exact: true })).toBeVisible();
});

test('on a small phone people see what is missing below many choices, and can give up what they have only ticked', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  await app.setViewportSize({ width: 320, height: 568 });
  const [question] = moduleOf(site, 'Shall we meet again?').data.items;
  Object.assign(question, { required: true, choices: ['Yes', 'No', 'In May', 'In June', 'In July', 'Later', 'Never'] });
  await openCourse('After the lab week');
  await app.getByText('Shall we meet again?').click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  await app.getByRole('button', { name: 'Submit answers' }).click();
  await expect(app.getByRole('radio', { name: 'Yes' })).toBeFocused();
  await expect(app.getByText('Please answer this question.')).toBeInViewport({ ratio: 0.9 });

  await app.getByRole('radio', { name: 'Never' }).check();
  await openFromMenu('Not sent yet');
  await app.getByRole('button', { name: 'Discard' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(app.getByText('The site has everything that you did here.')).toBeVisible();
  await app.getByRole('button', { name: 'Close' }).click();
  await app.getByRole('tab', { name: 'Dashboard' }).click();
  await expect(app.getByRole('radio', { name: 'Never' })).not.toBeChecked();
});

test('a question that is added while somebody answers is asked for at the end', async ({ app, site, openCourse }) => {
  await openCourse('After the lab week');
  await app.getByText('Shall we meet again?').click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  await app.getByRole('radio', { name: 'Yes' }).check();
  await app.getByRole('button', { name: 'Next page' }).click();
  await app.getByRole('textbox').fill('In May');
  const { data } = site.world.getModules('feedback').find(({ name }) => name === 'Shall we meet again?')!;
  data.items.unshift({ ...data.items.at(-1), id: 9999, name: 'Who are you?', required: true, dependitem: 0 });
  const submit = app.getByRole('button', { name: 'Submit answers' });
  await submit.click();
  const added = app.getByRole('textbox', { name: 'Who are you?' });
  await expect(added).toBeFocused();
  await expect(app.getByText('Please answer this question.')).toBeVisible();
  await added.fill('Mina');
  await app.getByRole('button', { name: 'Next page' }).click();
  await expect(app.getByRole('textbox')).toHaveValue('In May');
  await submit.click();
  await expect(app.getByRole('button', { name: 'Continue' })).toBeVisible();
  expect(Object.values(data.responses[0].answers)).toEqual([1, 'In May', 'Mina']);
});

test('a teacher reads the analysis, who has answered and who has not', async ({ app, openCourse }) => {
  await openCourse('After the lab week', 'ada');
  await app.getByText('Looking back at the lab week').click();
  await app.getByRole('tab', { name: 'Analysis' }).click();
  await expect(app.getByText('Average: 3.98')).toBeVisible();
  await app.getByRole('button', { name: 'Submitted answers' }).click();
  await app.getByText('Student 0500').click();
  await expect(app.getByRole('paragraph').filter({ hasText: 'Not clear at all' })).toBeVisible();
});

test('a response that is written on two devices at once keeps the answers of both', async ({
  app,
  site,
  openCourse,
  browser,
  address,
}) => {
  const begin = async (page: typeof app): Promise<void> => {
    await page.getByText('Looking back at the lab week').click();
    await page.getByRole('button', { name: 'Answer the questions' }).click();
    await expect(page.getByLabel('Mostly clear')).toBeVisible();
  };
  await openCourse('After the lab week');
  await begin(app);

  const others = new TestBrowser();
  const phone = await (await others.open(browser, {})).newPage();
  await others.openSignedIn(phone, address, site, 'mina');
  await phone.getByRole('button', { name: 'After the lab week', exact: true }).first().click();
  await begin(phone);
  await phone.getByLabel('Mostly clear').check();
  await phone.getByRole('button', { name: 'Next page' }).click();
  await phone.getByLabel('How many hours did you prepare?', { exact: true }).fill('3');
  await phone.getByRole('button', { name: 'Next page' }).click();
  await expect(phone.getByText('Which stations helped you?')).toBeVisible();
  await others.close();

  // The first device knows nothing of that, and its next page doesn't wait for a slow site.
  site.faults.set('mod_feedback_save_response', { kind: 'late', ms: 2500 });
  await app.getByLabel('Very clear').check();
  await app.getByRole('button', { name: 'Next page' }).click();
  await expect(app.locator('blockquote')).toHaveText('How clear were the instructions? Mostly clear');
  site.faults.clear();
  await app.getByRole('button', { name: /keep mine/i }).click();
  await app.getByRole('button', { name: 'Previous page' }).click();
  await expect(app.getByLabel('Very clear')).toBeChecked();
  await app.getByRole('button', { name: 'Next page' }).click();
  await expect(app.getByLabel('How many hours did you prepare?', { exact: true })).toBeVisible();
  await app.goBack();
  await app.getByRole('button', { name: 'Continue answering' }).click();
  await expect(app.getByLabel('How many hours did you prepare?', { exact: true })).toHaveValue('3');
  await app.getByRole('button', { name: 'Previous page' }).click();
  await expect(app.getByLabel('Very clear')).toBeChecked();
});

test('somebody who may see no group has the activity without its analysis, also when it is downloaded', async ({
  app,
  context,
  site,
  openCourse,
}) => {
  const name = 'Looking back at the lab week';
  moduleOf(site, name).groupmode = 1;
  await openCourse('After the lab week', 'jonas');
  const open = (): Promise<void> => app.getByRole('button', { name, exact: true }).click();
  await open();
  const refusal = app.getByText('You may not see this group.');
  await expect(refusal).toBeVisible();
  await expect(app.getByRole('button', { name: 'Preview' })).toBeVisible();
  await app.getByRole('tab', { name: 'Analysis' }).click();
  await expect(app.getByRole('tabpanel', { name: 'Analysis' }).getByText('You may not see this group.')).toHaveCount(1);

  const menu = app.getByRole('button', { name: 'More options' }).last();
  await menu.click();
  await app.getByRole('menuitem', { name: 'Download' }).click();
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await menu.click();
  await expect(app.getByRole('menuitem', { name: 'Download again' })).toBeVisible();
  await app.keyboard.press('Escape');
  await app.goBack();
  await context.setOffline(true);
  await open();
  await expect(app.getByRole('button', { name: 'Preview' })).toBeVisible();
});

test('whoever is moved to another group gets its analysis, also when the old one was chosen', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Looking back at the lab week';
  moduleOf(site, name).groupmode = 1;
  const { id } = site.world.getUser('jonas')!;
  const [tuesday, thursday] = site.world.courses.find(({ fullname }) => fullname === 'After the lab week')!.groups;
  tuesday.members.add(id);
  thursday.members.add(id);
  await openCourse('After the lab week', 'jonas');
  await app.getByRole('button', { name, exact: true }).click();
  const group = app.getByRole('button', { name: /^Separate groups/ }).first();
  await app.locator('ion-select:visible').click();
  await app.locator('ion-action-sheet').getByText(thursday.name).click();
  await expect(group).toHaveAccessibleName(new RegExp(thursday.name));
  thursday.members.delete(id);
  await app.getByRole('button', { name: 'Refresh' }).click();
  await expect(group).toHaveAccessibleName(new RegExp(tuesday.name));
});

test('a page without questions gives way to the nearest one that has some', async ({ app, site, openCourse }) => {
  const name = 'Shall we meet again?';
  const { data } = moduleOf(site, name);
  const pagebreak = { ...data.items[0], id: 9998, typ: 'pagebreak', name: '' };
  const mina = site.world.getUser('mina')!.id;
  data.items.unshift(pagebreak);
  await openCourse('After the lab week');
  await app.getByText(name).click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  await app.getByRole('radio', { name: 'Yes' }).check();
  await expect(app.getByRole('button', { name: 'Previous page' })).toHaveCount(0);
  await app.getByRole('button', { name: 'Next page' }).click();
  await expect(app.getByText('When?')).toBeVisible();
  await expect.poll(() => data.saved.get(mina)?.page).toBe(2);
  await app.goBack();

  // The teacher has put everything on one page since.
  data.items = data.items.filter(({ typ }: { typ: string }) => typ !== 'pagebreak');
  await app.getByRole('button', { name: 'Continue answering' }).click();
  await expect(app.getByRole('radio', { name: 'Yes' })).toBeChecked();
  await expect(app.getByRole('button', { name: 'Submit answers' })).toBeVisible();
});

test('what was submitted in another tab of the main menu is not asked for again', async ({
  app,
  openCourse,
  openFromMenu,
}) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse('After the lab week');
  await app.getByText('Shall we meet again?').click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  await app.getByRole('radio', { name: 'Yes' }).check();
  await expectKept(app);
  await openFromMenu('Not sent yet');
  await app.locator('page-core-mainmenu-unsent').getByRole('button', { name: 'Continue' }).click();
  const form = app.locator('page-addon-mod-feedback-form:visible');
  await expect(form.getByRole('radio', { name: 'Yes' })).toBeChecked();
  await form.getByRole('button', { name: 'Next page' }).click();
  await form.getByRole('button', { name: 'Submit answers' }).click();
  await expect(form.getByRole('status')).toBeVisible();

  await app.getByRole('tab').first().click();
  await expect(form.getByRole('status')).toBeVisible();
  await expect(form.getByRole('radio')).toHaveCount(0);
});

test('whoever may see the analysis only after answering gets to it from the form', async ({
  app,
  site,
  openCourse,
}) => {
  const name = 'Shall we meet again?';
  await openCourse('After the lab week');
  await app.getByText(name).click();
  await app.getByRole('button', { name: 'Answer the questions' }).click();
  await app.getByRole('radio', { name: 'Yes' }).check();
  await app.getByRole('button', { name: 'Next page' }).click();
  moduleOf(site, name).rights = { 'feedback:viewanalysis': ['student'] };
  await app.getByRole('button', { name: 'Submit answers' }).click();
  await app.getByRole('button', { name: 'Submitted answers' }).click();
  await expect(app.getByRole('tab', { name: 'Submitted answers' })).toHaveAttribute('aria-selected', 'true');
  await expect(app.getByRole('heading', { name: 'When?' })).toBeVisible();
});

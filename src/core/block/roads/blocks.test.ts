import { expect, test } from '../../../testing/roads';

test('the dashboard shows what is due and the courses', async ({ app, signIn, site }) => {
  await signIn();
  await expect(app.getByRole('heading', { name: 'Timeline' })).toBeVisible();
  await expect(app.getByText('Essay outline is due')).toBeVisible();
  await expect(app.getByText('Exam: cell biology')).toBeHidden();
  await app.getByRole('combobox', { name: 'Show' }).first().selectOption({ label: 'Next 3 months' });
  await expect(app.getByText('Exam: cell biology')).toBeVisible();

  await app.getByRole('combobox', { name: 'Show' }).last().selectOption({ label: 'All' });
  await expect(app.getByRole('heading', { name: /^Cell biology/ })).toBeVisible();
  expect(site.calls.filter((name) => name === 'core_calendar_get_action_events')).toHaveLength(1);
});

test('the site home leads to the course lists and shows its blocks', async ({ app, signIn }) => {
  await signIn();
  await app.getByRole('tab', { name: 'Site home' }).click();
  await expect(app.getByText('Welcome to Northfield College')).toBeVisible();
  await expect(app.getByRole('heading', { name: 'Main menu' })).toBeVisible();

  await app.getByRole('button', { name: 'Course categories' }).click();
  await expect(app.getByRole('button', { name: 'Humanities' })).toBeVisible();
  await app.goBack();
  await expect(app.getByText('Welcome to Northfield College')).toBeVisible();
});

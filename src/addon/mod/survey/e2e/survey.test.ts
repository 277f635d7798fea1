import { expectKept } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

test('a half-filled survey survives a reload, and is sent once with every answer', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Halfway through');
  const open = (): Promise<void> => app.getByText('How is this course for you?').first().click();
  await open();
  const row = (text: string) => app.getByRole('radiogroup').filter({ hasText: text }).getByRole('combobox');
  await row('interest me').selectOption('Often');
  await row('important for my work').selectOption('Seldom');
  await app.getByLabel(/What else/).fill('More time, please.');
  const submit = app.getByRole('button', { name: 'Submit' });
  await expect(submit).toBeDisabled();
  await expectKept(app);
  await row('interest me').focus();
  for (let count = 0; count < 5; count++) {
    await app.keyboard.press('Tab');
    const { y, height } = (await app.locator('select:focus').boundingBox())!;
    expect(y + height, 'the tab key leads to nothing behind the button').toBeLessThan((await submit.boundingBox())!.y);
  }

  await app.reload();
  await app.getByRole('button', { name: 'Halfway through', exact: true }).first().click();
  await open();
  await expect(row('interest me')).toHaveValue(/3|4/);
  await expect(app.getByLabel(/What else/)).toHaveValue('More time, please.');
  await row('how to improve').selectOption('Sometimes');
  await row('I explain').selectOption('Often');
  await row('others ask').selectOption('Often');
  await app.getByLabel(/How long/).selectOption('Less than a minute');

  site.faults.set('mod_survey_submit_answers', { kind: 'lost' });
  await submit.click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  await expect(app.getByText('You have answered this survey.')).toBeVisible();
  expect([...site.world.getModules('survey')[0].data.answers.values()]).toEqual([
    { q11: 4, q12: 2, q13: 3, q21: 4, q22: 4, q30: 0, q50: 'More time, please.' },
  ]);
});

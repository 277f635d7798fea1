import { expect, galleryTest as test } from '../../testing/e2e';

test('a grading strategy from elsewhere is shown, filled in, checked and sent; one that nobody knows is not', async ({
  app,
  site,
  open,
}) => {
  const { data } = site.world.getModules('workshop').find(({ name }) => name === 'Stars')!;
  await open('Grading strategy');
  await expect(app.getByText('of the kind “unknown”')).toBeVisible();
  // There is only one button, that of the known one.
  await app.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(app.getByText('How many?')).toHaveCount(2);
  expect(site.calls).not.toContain('mod_workshop_save_assessment');

  await app.getByRole('group', { name: 'Idea' }).getByLabel('★★★').check();
  await app.getByRole('group', { name: 'Colours' }).getByLabel('★', { exact: true }).check();
  await app.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => data.assessments[0].data).toEqual({ stars_0: 3, stars_1: 1 });
  await expect(app.getByText('How many?')).toHaveCount(0);
});

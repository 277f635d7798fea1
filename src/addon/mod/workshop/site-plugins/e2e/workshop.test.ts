import { expect, test } from '../../../../../testing/e2e';

test('an assessment with the criteria of a plugin reaches the site', async ({ app, site, openCourse }) => {
  await openCourse('Drawings');
  await app.getByRole('button', { name: 'A face for each drawing', exact: true }).click();
  await app.getByText('A cat').last().click();
  await app.getByRole('group', { name: 'Light' }).getByLabel('Wonderful').check();
  await app.getByRole('group', { name: 'Lines' }).getByLabel('Fine').check();
  await app.getByRole('button', { name: 'Save assessment' }).last().click();
  await expect
    .poll(() => site.world.getModules('workshop')[0].data.assessments[0].data)
    .toMatchObject({ face_0: 2, face_1: 1 });
});

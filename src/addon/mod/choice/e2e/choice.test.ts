import { findService } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

test('a place that has gone meanwhile is told, and the answer that counts is shown', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Plans for January');
  await app.getByText('Which evening for the lab?').click();
  const monday = app.getByRole('radio', { name: 'Monday' });
  const thursday = app.getByRole('radio', { name: 'Thursday' });
  await expect(app.getByText('Full')).toBeVisible();
  await monday.check();
  await app.getByRole('button', { name: 'Save my choice' }).click();
  await expect(app.getByRole('heading', { name: 'Responses' })).toBeVisible();
  await expect(monday, 'the button is blocked until something else is chosen').toBeFocused();

  await app.context().setOffline(true);
  await thursday.check();
  await app.getByRole('button', { name: 'Save my choice' }).click();
  await expect(app.getByText('Your last answer is not among them yet.')).toBeVisible();
  await expect(thursday).toBeChecked();

  const { id: cmid, data } = site.world.getModules('choice')[0];
  for (const name of ['omar', 'lea']) {
    await site.callAs(name, 'mod_choice_answer', { cmid, options: [data.options[2].id] });
  }
  await app.context().setOffline(false);
  await expect(app.getByText(/is full now/).first()).toBeVisible();
  await app.getByRole('button', { name: 'Close' }).last().click();
  await expect(monday).toBeChecked();
  await expect(monday).toBeEnabled();
  await expect(thursday).toBeDisabled();
  expect(data.answers.get(site.world.getUser('mina')!.id)).toEqual([data.options[0].id]);
});

test('whoever deletes an account learns first what is lost with it', async ({ app, openCourse }) => {
  await openCourse('Plans for January');
  await app.getByText('Which evening for the lab?').click();
  await app.getByRole('radio', { name: 'Monday' }).check();
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Save my choice' }).click();
  await expect(app.getByText('Some of your work here has not been sent yet.')).toBeVisible();
  await app.goBack();
  await app.goBack();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();
  await app.getByRole('button', { name: 'Delete' }).click();
  await app.locator('.core-list-row', { hasText: 'Mina Sato' }).getByRole('button', { name: 'Delete' }).click();
  await expect(app.locator('ion-alert')).toContainText('Unsent work: 1');
});

for (const count of [334, 5]) {
  test(`whoever reads the names below one answer stays there when another one gets its ${count}th`, async ({
    app,
    site,
    openCourse,
  }) => {
    const { data } = site.world.getModules('choice').find(({ name }) => name === 'The colour of the flag')!;
    const green = [...data.answers].filter(([, [option]]) => option === data.options[0].id);
    const [[id, vote]] = green;
    // Of a few names all are drawn, and the new one gets its height late.
    [green[0], ...green.slice(count)].forEach(([userId]) => data.answers.delete(userId));
    await openCourse('A thousand votes', 'ada');
    await app.getByText('The colour of the flag').click();
    await expect(app.getByText('Student 0004')).toBeVisible();
    await app.goBack();

    data.answers.set(id, vote);
    const sites = await findService(app, 'getSiteDb');
    await sites.evaluate((service) => service.getCurrentSite().invalidateWsCache());
    const answer = site.hold('mod_choice_get_choice');
    await app.getByText('The colour of the flag').click();
    await app.getByRole('heading', { name: 'Blue' }).evaluate((element) => element.scrollIntoView());
    const read = app.getByText('Student 0014');
    await expect(async () => {
      // Until the lists have found their heights, they may move what somebody has just scrolled to.
      await app.getByText('Student 0011').evaluate((element) => element.scrollIntoView());
      await expect(read).toBeInViewport({ timeout: 1000 });
    }).toPass();
    const { y } = (await read.boundingBox())!;
    answer();
    await expect(app.getByText(`: ${count} (`)).toBeAttached();
    expect(Math.abs((await read.boundingBox())!.y - y)).toBeLessThan(2);
  });
}

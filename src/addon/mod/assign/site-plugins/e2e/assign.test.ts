/*
 * Drives the app in a browser through the whole way of a plugin part: the form is filled in,
 * saved, sent, and then looked up in the practice site's world. The first two tests hand in a web
 * address, offline and with a template that breaks; the third gives stars as a teacher; the last
 * holds back the list of plugins. What reaches the site is polled, since sending goes on after the
 * click that starts it.
 */
import { expect, test } from '../../../../../testing/e2e';
import { type PracticeAssignmentPlace, openSubmission, submissionsAt } from '../../practice/assignments';
import { addGrade, gradesAt } from '../../practice/grades';

test('what only the site knows is handed in from offline work', async ({ app, site, openCourse }) => {
  await openCourse('Pages on the web');
  await app.getByRole('button', { name: 'Your own page', exact: true }).click();
  await app.getByRole('button', { name: 'Add submission' }).click();
  const form = app.locator('page-addon-mod-assign-edit');
  await expect(form.getByLabel('Web address')).toBeVisible();
  // The connection is cut after the form and its field are there, so the test covers saving
  // without a connection, not loading without one.
  await app.context().setOffline(true);
  await form.getByLabel('Web address').fill('https://example.org/mina');
  await form.getByRole('button', { name: 'Save' }).click();
  await expect(app.locator('addon-mod-assign-submission').getByText('Not sent yet')).toBeVisible();

  await app.context().setOffline(false);
  // There may be no submission at all until the waiting work is sent, hence the optional access;
  // further down the first one is known to exist.
  await expect.poll(() => submissionsAt(site.world)[0]?.others['weblink']).toBe('https://example.org/mina');

  await app.getByRole('button', { name: 'Edit submission' }).click();
  // The field is filled from what the site now has, which shows that the address made the round
  // trip before it is changed once more.
  await expect(form.getByLabel('Web address')).toHaveValue('https://example.org/mina');
  await form.getByLabel('Web address').fill('https://example.org/sato');
  await form.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => submissionsAt(site.world)[0].others['weblink']).toBe('https://example.org/sato');
});

test('a part that fails while it is filled in keeps what was written, and the rest is not saved unasked', async ({
  app,
  site,
  openCourse,
}) => {
  // Both parts have to be set before the course is opened, as the app then reads the assignment
  // from this world.
  site.world.getModules('assign')[0].data.plugins = { onlinetext: {}, weblink: {} };
  const { methods } = site.world.plugins!.find(({ addon }) => addon === 'weblink')!;
  // The original template is fetched before the method is replaced below, so the real field stays
  // in use inside the wrapper.
  const [{ html }] = methods['submission']({}, {} as never).templates!;
  // The wrapper notes the typed text, and once it is longer than 8 characters the template reads a
  // property of something undefined and throws. With nothing typed the comparison is false, so the
  // part is drawn properly at first.
  methods['submission'] = () => ({
    templates: [{ html: `<div (input)="text = $any($event.target).value">${html}{{ text?.length > 8 && a.b }}</div>` }],
  });
  await openCourse('Pages on the web');
  await app.getByRole('button', { name: 'Your own page', exact: true }).click();
  await app.getByRole('button', { name: 'Add submission' }).click();
  const form = app.locator('page-addon-mod-assign-edit');
  await form.getByLabel('Web address').pressSequentially('https://a');
  await expect(form.getByText('This part could not be shown.')).toBeVisible();
  await form.getByRole('textbox', { name: 'Online text' }).fill('A page about cats.');
  await form.getByRole('button', { name: 'Save' }).click();
  // Cancelling rejects the confirmation, which ends the saving before anything is sent; the form
  // stays open for the second try.
  await app.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  expect(submissionsAt(site.world)).toHaveLength(0);
  await form.getByRole('button', { name: 'Save' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  // The address was copied with the last input event and lives on in hidden fields, so it is
  // handed in although its own field is gone.
  await expect
    .poll(() => submissionsAt(site.world)[0])
    .toMatchObject({ text: expect.stringContaining('cats'), others: { weblink: 'https://a' } });
});

test('a teacher gives back what only the site knows', async ({ app, site, openCourse }) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse('Pages on the web', 'ada');
  await app.getByRole('button', { name: 'Your own page', exact: true }).click();
  await app.locator('addon-mod-assign-index ion-item', { hasText: 'Participants' }).click();
  await app.locator('page-addon-mod-assign-submission-list ion-item', { hasText: 'Mina' }).click();
  const review = app.locator('page-addon-mod-assign-submission-review');
  await review.getByRole('button', { name: 'Give stars' }).click();
  await app.getByRole('combobox', { name: 'Stars' }).selectOption('2');
  await app.getByRole('button', { name: 'Done' }).click();
  // At this point the stars are a draft on the device: the card is drawn anew from it before the
  // grade is saved.
  await expect(review.getByText('Stars: 2')).toBeVisible();
  await review.getByLabel('Grade out of 100').fill('80');
  await review.getByLabel('Grade out of 100').press('Enter');
  // The value is the text '2' and not a number, because it comes from a form field.
  await expect.poll(() => gradesAt(site.world)[0]?.others).toEqual({ stars: '2' });
});

test('whoever is quicker than the site sees what only the site knows as soon as it has told how', async ({
  app,
  site,
  openCourse,
}) => {
  const { world } = site;
  const place = world.getModule(world.getModules('assign')[0].id) as PracticeAssignmentPlace;
  const { id } = world.getUser('mina')!;
  // Submission and grade are put on the site beforehand, so there is something to show for both
  // tabs when the app opens.
  openSubmission(id, place, world, { status: 'submitted', others: { weblink: 'https://example.org/mina' } });
  addGrade(id, place, world, { grade: 70, others: { stars: '2' } });
  // The answer about plugins is held until the returned function is called; until then no handler
  // is registered for either part.
  const tellPlugins = site.hold('tool_mobile_get_plugins');
  await openCourse('Pages on the web');
  await app.getByRole('button', { name: 'Your own page', exact: true }).click();
  await expect(app.getByText("The app doesn't know this kind of submission yet")).toBeVisible();
  await app.getByRole('tab', { name: 'Grade', exact: true }).click();
  await expect(app.getByText("The app doesn't know this kind of feedback yet")).toBeVisible();

  tellPlugins();
  // Nothing is reopened here: the tab that is already on screen has to take up the new handler by
  // itself.
  await expect(app.getByText('Stars: 2')).toBeVisible();
  await app.getByRole('tab', { name: 'Submission', exact: true }).click();
  await expect(app.getByRole('link', { name: 'https://example.org/mina' })).toBeVisible();
});

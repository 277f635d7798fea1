import type { Locator, Page } from '@playwright/test';

import { expectAccessible } from '../../../../testing/accessibility';
import { tapCourse } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const form = (app: Page): Locator => app.locator('page-addon-mod-data-edit');
const card = (app: Page, name: string): Locator => app.locator('.core-entry').filter({ hasText: name });
const save = (app: Page): Promise<void> => form(app).getByRole('button', { name: 'Save' }).click();

async function choose(app: Page, field: string, content: Buffer): Promise<void> {
  const chooser = app.waitForEvent('filechooser');
  await form(app).getByRole('group', { name: field }).getByRole('button', { name: 'Add file' }).click();
  await (await chooser).setFiles({ name: '1.jpg', mimeType: 'image/jpeg', buffer: content });
  await expect(form(app).getByRole('group', { name: field }).getByText('1.jpg')).toBeVisible();
}

test('entries written while the site is silent arrive once, with each file in its own field', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Trees around us');
  await app.getByText('Herbarium', { exact: true }).click();
  await expect(card(app, 'Ginkgo').first()).toBeVisible();
  site.faults.set('*', { kind: 'drop' });

  for (const [index, name] of ['Elm', 'Lime', 'Yew'].entries()) {
    await app.getByRole('button', { name: 'Add entry' }).click();
    await form(app).getByLabel('Name', { exact: true }).fill(name);
    await choose(app, 'Picture', PIXEL);
    await choose(app, 'Drawing', Buffer.from(`drawing ${index}`));
    await form(app).getByLabel('Height').fill('1,5');
    await save(app);
    await expect(card(app, name)).toContainText('Not sent yet');
  }
  await expect(card(app, 'Yew').getByRole('button', { name: 'View entry' }).first().locator('img')).toHaveJSProperty(
    'naturalWidth',
    1,
  );
  await card(app, 'Lime').getByRole('button', { name: 'Edit' }).click();
  await expect(form(app).getByLabel('Height')).toHaveValue('1.5');
  await form(app).getByLabel('Name', { exact: true }).fill('Linden');
  await save(app);
  await card(app, 'Elm').getByRole('button', { name: 'View entry' }).first().click();
  const entry = app.locator('page-addon-mod-data-entry');
  await entry.getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(entry, 'no other entry takes its place').toHaveCount(0);
  await expect(card(app, 'Elm')).toHaveCount(0);
  await app.reload();
  await tapCourse(app, 'Trees around us');
  await app.getByText('Herbarium', { exact: true }).click();
  await expect(card(app, 'Linden')).toContainText('Not sent yet');

  site.faults.clear();
  site.faults.set('mod_data_add_entry', { kind: 'lost' });
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const [nameField, , picture, , height] = data.fields;
  const drawing = data.fields.at(-1);
  const own = () => data.entries.filter(({ userid }: any) => userid === site.world.getUser('mina')!.id);
  await expect.poll(() => own().length, { timeout: 60000 }).toBe(2);
  await expect(app.getByText('Not sent yet')).toHaveCount(0);
  const contents = own().map(({ id, contents: all }: any) => [
    all[nameField.id].content,
    all[height.id].content,
    ...[picture, drawing].map((field) =>
      site.world.files.get(`mod_data/${id}/f_${field.id}/1.jpg`)!.content.toString(),
    ),
  ]);
  expect(contents.sort()).toEqual([
    ['Linden', '1.5', PIXEL.toString(), 'drawing 1'],
    ['Yew', '1.5', PIXEL.toString(), 'drawing 2'],
  ]);
});

test('what teachers write into their templates shows, and does nothing', async ({ app, openCourse }) => {
  await openCourse('Trees around us');
  await app.getByText('Names of all kinds').click();
  const row = app.getByRole('row').nth(1);

  await expect(row.getByRole('cell').first()).toHaveText('{{1+1}} <b>[[Link]]</b>');
  await expect(row.getByRole('cell').nth(1)).toHaveText('1.5');
  await expect(row.getByRole('cell').nth(2)).toHaveText('القاهرة');
  await expect(row.getByRole('link', { name: 'Visit' })).toHaveAttribute('href', 'https://learn.example.org/');
  await expect(app.getByRole('heading', { name: '{ People } & costs' })).toBeVisible();
  await expect(app.getByText('{{1+1}}Log in again')).toBeVisible();
  await row.locator('img').scrollIntoViewIfNeeded();
  await expect(row.locator('img')).toHaveJSProperty('naturalWidth', 600);
  expect(await app.evaluate(() => document.scrollingElement!.scrollWidth <= innerWidth)).toBe(true);
  // The activity's styles would cover it.
  await app.getByRole('button', { name: 'Search' }).click();
  await expect(app.getByRole('heading', { name: 'Search' })).toBeVisible();
});

test('a search and its pages begin at the first, and single entries follow one another', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Trees around us', 'ada');
  await app.getByText('Herbarium', { exact: true }).click();
  await expect(card(app, 'Coast redwood').first()).toContainText('37.774929°N, 122.419416°W');
  await expect(app.locator('.core-entry h2').filter({ hasNotText: /./ }), 'all entries are drawn').toHaveCount(0);
  await expectAccessible(app, 'a database');
  const next = app.locator('addon-mod-data-index').getByRole('button', { name: 'Next' });
  await next.scrollIntoViewIfNeeded();
  await expect(app.getByRole('button', { name: 'Add entry' }), 'it floats').toBeInViewport();
  site.calls.length = 0;
  for (const first of ['English oak 5', 'Field maple 9']) {
    await next.click();
    await expect(app.locator('.core-entry').first()).toContainText(first);
  }
  expect(site.calls.filter((name) => /^(mod_data|core_(comment|user|group))/.test(name))).toEqual([
    'mod_data_get_entries',
    'mod_data_get_entries',
  ]);

  const search = async (text: string): Promise<void> => {
    await app.getByRole('button', { name: 'Search', exact: true }).first().click();
    await expect(app.getByRole('searchbox')).toBeFocused();
    await app.keyboard.type(text);
    await app.keyboard.press('Enter');
  };
  await search('English oak');
  await expect(app.getByText('Entries found: 167 of 1000')).toBeVisible();
  await expect(app.locator('.core-entry').first()).toContainText('English oak');

  // With the keyboard alone.
  await app.getByRole('button', { name: 'A leaf: English oak' }).first().focus();
  await app.keyboard.press('Enter');
  const entry = app.locator('page-addon-mod-data-entry');
  await expect(entry.getByRole('heading', { name: 'English oak' })).toBeVisible();
  await entry.getByRole('button', { name: 'Next' }).click();
  await expect(entry.getByRole('heading', { name: 'Field maple' })).toBeVisible();
  await entry.getByRole('button', { name: 'Previous' }).click();
  await entry.getByRole('button', { name: 'Previous' }).click();
  await expect(entry.getByRole('heading', { name: 'Ginkgo' })).toBeVisible();
  await expect(entry.getByRole('button', { name: 'Previous' })).toHaveCount(0);
  await app.goBack();

  await app.context().setOffline(true);
  // A busy device shows a page long after it has built it.
  await app.evaluate(() => {
    const name = '__zone_symbol__requestAnimationFrame';
    const { [name]: inTime } = window as any;
    Object.assign(window, { [name]: (draw: () => void) => setTimeout(draw, 600) });
    setTimeout(() => Object.assign(window, { [name]: inTime }), 2000);
  });
  await search('Ash');
  await expect(app.getByRole('alertdialog')).toBeVisible();
  await app.getByRole('alertdialog').getByRole('button').click();
  await expect(app.getByText('Entries found: 167 of 1000')).toBeVisible();
  await expect(app.getByText('No entry matches')).toHaveCount(0);
});

test('a form says at each field what is wrong, and keeps what was typed', async ({ app, site, openCourse }) => {
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const entry = data.entries.at(-2);
  const kind = data.fields.find(({ name }: any) => name === 'Kind of tree');
  kind.options = 'Street tree\nPark tree';
  const before = structuredClone({ ...entry.contents, [data.fields[2].id]: 0 });
  await openCourse('Trees around us', 'ada');
  await app.getByText('Herbarium', { exact: true }).click();
  // Who goes through the entries by keyboard stays where they are.
  const maple = card(app, 'Field maple 2').first();
  await maple.getByRole('button', { name: 'Approve' }).press('Enter');
  await expect(maple.getByRole('button', { name: 'Take approval back' })).toBeFocused();
  await card(app, 'English oak').first().getByRole('button', { name: 'Edit' }).click();
  await expect(form(app).getByRole('button', { name: 'Kind of tree, Forest tree' })).toBeVisible();
  await expectAccessible(app, 'the form of an entry');

  await form(app).getByRole('button', { name: 'My location' }).click();
  await app.getByRole('alertdialog').getByRole('button').click();
  await expect(form(app).getByLabel('Latitude')).toHaveValue('52.2043');
  await form(app).getByLabel('Height').fill('tall');
  await form(app).getByLabel('Name', { exact: true }).fill('');
  await save(app);
  await expect(form(app).getByLabel('Name', { exact: true })).toHaveAccessibleDescription('Required');
  await expect(form(app).getByLabel('Height')).toHaveAccessibleDescription('This is not a number.');
  await expect(form(app).getByLabel('Height')).toHaveValue('tall');

  await form(app).getByLabel('Height').fill('14.5');
  await form(app).getByLabel('Name', { exact: true }).fill('English oak');
  // Only the site knows it, and it is silent for now.
  data.fields[1].required = true;
  site.faults.set('*', { kind: 'drop' });
  await form(app).getByLabel('Scientific name').fill('');
  await save(app);
  await expect(form(app)).toHaveCount(0);
  site.faults.clear();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Close' }).click();
  await card(app, 'English oak').first().getByRole('button', { name: 'Edit' }).last().click();
  await expect(form(app).getByLabel('Scientific name')).toHaveAccessibleDescription('"Scientific name" is needed.');
  await form(app).getByLabel('Scientific name').fill('Quercus robur');
  await save(app);
  await expect(form(app)).toHaveCount(0);
  expect({ ...entry.contents, [data.fields[2].id]: 0 }, 'and all else is as it was').toEqual(before);

  await app.getByRole('button', { name: 'A leaf: English oak' }).first().click();
  const page = app.locator('page-addon-mod-data-entry');
  site.faults.set('*', { kind: 'drop' });
  await page.getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByText('Deleted, not sent yet')).toBeVisible();
  await page.getByRole('button', { name: 'Restore' }).click();
  await expect(page.getByText('Deleted, not sent yet')).toHaveCount(0);
  site.faults.clear();
  await page.getByRole('button', { name: 'Delete' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(page).toHaveCount(0);
  expect(data.entries).not.toContain(entry);
});

test('a database whose teachers have written no templates shows all fields, and nobody approves there', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const templates = ['listtemplateheader', 'listtemplate', 'listtemplatefooter', 'singletemplate', 'addtemplate'];
  [...templates, 'asearchtemplate'].forEach((name) => (data[name] = ''));
  data.approval = false;
  data.fields[1].name = 'Name & <family>';
  await openCourse('Trees around us', 'ada');
  await app.getByText('Herbarium', { exact: true }).click();
  const ginkgo = card(app, 'Ginkgo biloba').first();
  await expect(ginkgo).toContainText('Name & <family>');
  await expect(ginkgo.getByRole('button', { name: 'Edit' })).toBeVisible();
  await expect(app.getByRole('button', { name: /^(Approve|Take approval back)$/ })).toHaveCount(0);
  await ginkgo.getByRole('button', { name: 'View entry' }).last().click();
  const entry = app.locator('page-addon-mod-data-entry');
  await expect(entry.getByText('Ginkgo biloba')).toBeVisible();
  await entry.getByRole('button', { name: 'Edit' }).click();
  await form(app).getByLabel('Name & <family>').fill('Ginkgoaceae');
  await save(app);
  await expect(entry.getByText('Ginkgoaceae')).toBeVisible();
});

test('who was moved to another group writes there, and what is written stays in view when the site refuses the rest', async ({
  app,
  site,
  openCourse,
}) => {
  const { course, data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const [morning, evening] = site.world.courses.find(({ id }) => id === course)!.groups;
  await openCourse('Trees around us');
  await app.getByText('Herbarium', { exact: true }).click();
  await expect(card(app, 'Ginkgo').first()).toBeVisible();
  const { id } = site.world.getUser('mina')!;
  morning.members.delete(id);
  evening.members.add(id);
  // What was read just now would still count.
  await app.waitForTimeout(3500);

  await app.getByRole('button', { name: 'Add entry' }).click();
  await form(app).getByLabel('Name', { exact: true }).fill('Elm');
  await expect(form(app).getByRole('button', { name: /Evening/ })).toBeVisible();

  site.faults.set('mod_data_get_fields', { kind: 'error', errorcode: 'x', message: 'Not now', final: true });
  await app.waitForTimeout(3500);
  site.calls.length = 0;
  // As after a look into another application.
  await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect.poll(() => site.calls).toContain('mod_data_get_fields');
  await app.waitForTimeout(500);
  await expect(form(app).getByLabel('Name', { exact: true })).toHaveValue('Elm');
  site.faults.clear();
  await save(app);
  await expect.poll(() => data.entries.at(-1)).toMatchObject({ userid: id, groupid: evening.id });
});

test('fields that are added, changed and removed while somebody writes strand nobody, and take no text away', async ({
  app,
  site,
  openCourse,
}) => {
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const add = (name: string): void => {
    data.fields.push({ id: site.world.nextId(), name, type: 'text', required: true });
    data.addtemplate += `<p>[[${name}]]</p>`;
  };
  const field = (name: string) => form(app).getByLabel(name, { exact: true });
  await openCourse('Trees around us');
  await app.getByText('Herbarium', { exact: true }).click();
  await app.getByRole('button', { name: 'Add entry' }).click();
  await field('Name').fill('Elm');
  await field('Scientific name').fill('Ulmus minor');
  await field('Height').fill('12');
  add('Bark');
  const [height] = data.fields.splice(4, 1, { ...data.fields[4], type: 'menu', options: 'Low\nHigh' });
  data.fields.splice(1, 1);
  await save(app);
  await expect(field('Bark')).toHaveAccessibleDescription('"Bark" is needed.');
  await expect(form(app).locator('.core-field-problem'), 'also at fields that were there before').toHaveCount(2);
  await expect(field('Name')).toHaveValue('Elm');
  await expect(form(app).getByText('Ulmus minor')).toBeVisible();
  await expectAccessible(app, 'a form whose fields have changed');

  await field('Bark').fill('Rough');
  await form(app).getByRole('button', { name: 'Height, 12' }).press('Enter');
  await app.locator('ion-action-sheet').getByText('High').click();
  await save(app);
  await expect(form(app)).toHaveCount(0);
  const { contents } = data.entries.at(-1);
  const bark = data.fields.at(-1);
  expect([contents[height.id].content, contents[bark.id].content]).toEqual(['High', 'Rough']);

  // The same with what the site has already.
  await card(app, 'Elm').getByRole('button', { name: 'Edit' }).click();
  await field('Bark').fill('Smooth');
  add('Smell');
  await save(app);
  // The form says it before the site does when it has read the fields again in time.
  await expect(field('Smell')).toHaveAccessibleDescription(/^("Smell" is needed\.|Required)$/);
  await field('Smell').fill('None');
  await save(app);
  await expect(form(app), 'nobody else has changed anything').toHaveCount(0);
  expect(data.entries.at(-1).contents[bark.id].content).toBe('Smooth');

  // The form opens with the fields that were read before, and its user has written nothing in them.
  data.fields.splice(data.fields.indexOf(bark), 1);
  await app.waitForTimeout(3500);
  await card(app, 'Elm').getByRole('button', { name: 'Edit' }).click();
  await expect(form(app).getByText('[[Bark]]')).toBeVisible();
  await expect(field('Smell')).toHaveValue('None');
  await expect(form(app).getByText('changed or removed meanwhile')).toHaveCount(0);
});

test('who quarrels with others twice reads what they have written last', async ({ app, site, openCourse }) => {
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  const getContent = () => data.entries.at(-2).contents[data.fields[1].id];
  await openCourse('Trees around us', 'ada');
  await app.getByText('Herbarium', { exact: true }).click();
  await card(app, 'English oak').first().getByRole('button', { name: 'Edit' }).click();
  await form(app).getByLabel('Scientific name').fill('Quercus');
  for (const theirs of ['Q. robur', 'Q. petraea']) {
    getContent().content = theirs;
    const count = site.calls.length;
    await save(app);
    // By then the form has taken over what it has read since.
    await expect.poll(() => site.calls.slice(count)).toContain('mod_data_get_entry');
    await expect(form(app).getByText('This was changed elsewhere')).toBeVisible();
    await app.waitForTimeout(500);
    await expect(form(app).locator('blockquote')).toContainText(theirs);
    await form(app).getByRole('button', { name: 'Keep mine' }).click();
  }
  await save(app);
  await expect(form(app)).toHaveCount(0);
  expect(getContent().content).toBe('Quercus');
});

test('a database that closes while somebody writes offline takes nothing more', async ({ app, site, openCourse }) => {
  await app.clock.install();
  const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
  data.timeavailableto = site.world.time + 3600;
  const add = app.getByRole('button', { name: 'Add entry' });
  await openCourse('Trees around us');
  await app.getByText('Herbarium', { exact: true }).click();
  await add.click();
  await form(app).getByLabel('Name', { exact: true }).fill('Elm');
  await app.context().setOffline(true);
  site.world.pass(3601);
  await app.clock.fastForward(3602000);
  await expect(form(app).getByText("This can't be saved any more.")).toBeVisible();
  await app.goBack();
  await expect(card(app, 'Ginkgo').first()).toBeVisible();
  await expect(add).toBeHidden();
});

for (const [when, seconds] of [
  ['has closed', -60],
  ['closes meanwhile', 3600],
] as const) {
  test(`teachers go on without a connection in a database that ${when}`, async ({ app, site, openCourse }) => {
    await app.clock.install();
    const { data } = site.world.getModules('data').find(({ name }) => name === 'Herbarium')!;
    data.timeavailableto = site.world.time + seconds;
    await openCourse('Trees around us', 'ada');
    await app.getByText('Herbarium', { exact: true }).click();
    await expect(card(app, 'Ginkgo').first()).toBeVisible();
    await app.context().setOffline(true);
    await app.clock.fastForward(3602000);
    await app.getByRole('button', { name: 'Add entry' }).click();
    await form(app).getByLabel('Name', { exact: true }).fill('Lime');
    await save(app);
    await expect(card(app, 'Lime')).toContainText('Not sent yet');

    // The entry of a learner, in a group whose own list was never opened.
    await card(app, 'Ginkgo').first().getByRole('button', { name: 'Edit' }).click();
    await form(app).getByLabel('Name', { exact: true }).fill('Maidenhair');
    // The form finds out a moment later whether it is too late.
    await app.waitForTimeout(1500);
    await save(app);
    await expect(card(app, 'Maidenhair')).toContainText('Not sent yet');
  });
}

test.describe('on a phone', () => {
  test.use({ hasTouch: true, isMobile: true });

  test('the name of a tree can be selected, in the list and in its entry', async ({ app, openCourse }) => {
    await openCourse('Trees around us');
    await app.getByText('Herbarium', { exact: true }).click();
    const select = async (place: Locator): Promise<void> => {
      await place
        .getByText('biloba')
        .first()
        .dblclick({ position: { x: 5, y: 5 } });
      expect(await app.evaluate(() => `${getSelection()}`)).toBe('Ginkgo');
    };
    await select(card(app, 'Ginkgo').first());
    await card(app, 'Ginkgo').first().getByRole('button', { name: 'View entry' }).first().click();
    await select(app.locator('page-addon-mod-data-entry'));
  });
});

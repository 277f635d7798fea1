import { expect, test } from '../../../../testing/e2e';

const EDITOR = '[contenteditable]';

test('two people change the same page, and neither text is lost', async ({ app, site, openCourse }) => {
  await openCourse('The school paper');
  await app.getByText('Handbook', { exact: true }).click();
  await app.getByRole('link', { name: 'Who writes what' }).click();
  const page = app.locator('page-core-course-activity').last();
  await expect(page.getByText('Omar: the puzzle.')).toBeVisible();

  await page
    .getByRole('button', { name: 'Options' })
    .or(page.getByRole('button', { name: /menu/i }))
    .last()
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  const editor = app.locator(EDITOR).last();
  await editor.click();
  await app.keyboard.press('Control+End');
  await app.keyboard.type(' Lea: the pictures.');

  const [, writers] = site.world.getModules('wiki')[0].data.subwikis[0].pages;
  // The device of the writer has slept, and the page was free for a while.
  writers.lock = undefined;
  const others = `<p>Omar: everything. ${'And all the rest. '.repeat(90)}</p>`;
  await site.callAs('omar', 'mod_wiki_edit_page', { pageid: writers.id, content: others });
  writers.lock = undefined;
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByRole('blockquote').or(app.locator('blockquote'))).toContainText('Omar: everything.');
  // The question stands above the text, which is longer than the screen.
  await expect(app.locator('blockquote strong')).toBeInViewport();
  expect(writers.source).toBe(others);
  await app.getByRole('button', { name: /keep mine/i }).click();
  site.faults.set('mod_wiki_edit_page', { kind: 'late', ms: 3000 });
  await app.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => writers.source).toContain('Lea: the pictures.');
  expect(writers.source).toContain('[[From idea to print]]');
  await expect(page.getByText('Lea: the pictures.')).toBeVisible();
});

test('a first page is written without a connection, and one whose name is taken can be renamed', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('The school paper');
  await app.getByText('Nothing yet').click();
  await expect(app.getByText('Nobody has written anything')).toBeVisible();
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Create page' }).click();
  await app.getByRole('textbox', { name: 'Name' }).fill('Start');
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('Welcome.');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByText('Some of your work here has not been sent yet.')).toBeVisible();
  await expect(app.getByText('Welcome.')).toBeVisible();

  const { instance: wikiid, data } = site.world.getModules('wiki').find(({ name }) => name === 'Nothing yet')!;
  await site.callAs('omar', 'mod_wiki_new_page', { wikiid, groupid: 0, userid: 0, title: 'Start', content: 'Mine.' });
  await app.context().setOffline(false);
  await expect(app.getByText(/already/).first()).toBeVisible();
  await app.getByRole('button', { name: 'Close' }).last().click();
  await app.getByRole('button', { name: 'Edit' }).click();
  await app.getByRole('textbox', { name: 'Name' }).fill('A new start');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByText('Welcome.').last()).toBeVisible();
  await expect
    .poll(() => data.subwikis[0].pages.map(({ title, source }: any) => [title, source.replace(/<.*?>/g, '')]))
    .toEqual([
      ['Start', 'Mine.'],
      ['A new start', 'Welcome.'],
    ]);
});

test('the first pages of two groups, written without a connection, stay apart', async ({ app, site, openCourse }) => {
  const { data } = site.world.getModules('wiki').find(({ name }) => name === 'Each team by itself')!;
  data.subwikis = [];
  await openCourse('The school paper', 'ada');
  await app.getByText('Each team by itself').click();
  const choose = async (group: string): Promise<void> => {
    await app.getByRole('button', { name: 'Choose whose pages' }).click();
    await app.locator('addon-mod-wiki-subwiki-picker').getByText(group).click();
    await expect(app.locator('addon-mod-wiki-index').getByText(group, { exact: true })).toBeVisible();
    await expect(app.getByText('Nobody has written anything')).toBeVisible();
  };
  await choose('Photos');
  await choose('Layout');
  await app.context().setOffline(true);
  for (const group of ['Layout', 'Photos']) {
    await choose(group);
    await app.getByRole('button', { name: 'Create page' }).click();
    await app.locator(EDITOR).last().click();
    await app.keyboard.type(`Of ${group}.`);
    await app.getByRole('button', { name: 'Save' }).click();
    await expect(app.getByText(`Of ${group}.`).last()).toBeVisible();
  }
  await app.context().setOffline(false);
  await expect
    .poll(() => data.subwikis.map(({ pages }: any) => pages[0].source.replace(/<.*?>/g, '')).sort())
    .toEqual(['Of Layout.', 'Of Photos.']);
});

test('links lead to pages that others have just written, and a new page shows once it is saved', async ({
  app,
  site,
  openCourse,
}) => {
  const { instance: wikiid, data } = site.world.getModules('wiki').find(({ name }) => name === 'Handbook')!;
  const place = { wikiid, groupid: 0, userid: 0 };
  const [first, writers] = data.subwikis[0].pages;
  first.source += '<p>[[Ink &amp; glue]].</p>';
  const shown = app.locator('page-core-course-activity').last();
  await openCourse('The school paper');
  await app.getByText('Handbook', { exact: true }).click();
  await expect(shown.getByRole('link', { name: 'Who writes what' })).toBeVisible();
  const { page } = await site.callAs('omar', 'mod_wiki_new_page', {
    ...place,
    title: 'Staples',
    content: '<p>Two.</p>',
  });
  writers.source = '<p>[[Staples]]</p>';
  await shown.getByRole('link', { name: 'Who writes what' }).click();
  await shown.getByRole('link', { name: page.title }).click();
  await expect(shown.getByText('Two.')).toBeVisible();
  await app.goBack();
  await app.goBack();

  await shown.getByRole('link', { name: 'Ink & glue' }).click();
  await expect(app.getByRole('textbox', { name: 'Name' })).toHaveValue('Ink & glue');
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('From the cupboard.');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(shown.getByText('From the cupboard.')).toBeVisible();
});

test('a page with "&" in its name, written without a connection, stays in view when the site gets it', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('The school paper');
  await app.getByText('Handbook', { exact: true }).click();
  await expect(app.getByRole('link', { name: 'Who writes what' })).toBeVisible();
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Create page' }).click();
  await app.getByRole('textbox', { name: 'Name' }).fill('Ink & glue');
  await app.locator(EDITOR).last().click();
  await app.keyboard.type('From the cupboard.');
  await app.getByRole('button', { name: 'Save' }).click();
  const shown = app.locator('page-core-course-activity').last();
  await expect(shown.getByText('From the cupboard.')).toBeVisible();
  await app.context().setOffline(false);
  await expect(shown.getByText('Some of your work here has not been sent yet.')).toHaveCount(0);
  const { data } = site.world.getModules('wiki').find(({ name }) => name === 'Handbook')!;
  await expect.poll(() => data.subwikis[0].pages.at(-1).title).toBe('Ink &amp; glue');
  await app.getByRole('button', { name: 'Refresh' }).last().click();
  await expect(shown.getByText('From the cupboard.')).toBeVisible();

  // The site takes the first version of another one while the second is being written. The list comes later.
  const sendFirst = site.hold('mod_wiki_new_page');
  await app.getByRole('button', { name: 'Create page' }).last().click();
  await app.getByRole('textbox', { name: 'Name' }).fill('Paste');
  await app.locator(EDITOR).last().fill('From flour.');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(shown.getByText('From flour.')).toBeVisible();
  await shown.getByRole('button', { name: /Options|menu/i }).click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await app.locator(EDITOR).last().fill('From water.');
  site.hold('mod_wiki_get_pages');
  sendFirst();
  await expect.poll(() => data.subwikis[0].pages.at(-1).title).toBe('Paste');
  site.hold('mod_wiki_edit_page');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.locator('page-addon-mod-wiki-edit')).toHaveCount(0);
  expect(await shown.innerText(), 'shown at once').toContain('From water.');
});

test('an empty wiki opens while the site is silent, and a page that is gone is not taken for another', async ({
  app,
  site,
  openCourse,
}) => {
  const { pages } = site.world.getModules('wiki').find(({ name }) => name === 'Handbook')!.data.subwikis[0];
  const shown = app.locator('page-core-course-activity').last();
  await openCourse('The school paper');
  await app.getByText('Nothing yet').click();
  await expect(app.getByText('Nobody has written anything')).toBeVisible();
  await app.goBack();

  // What was stored before is old now.
  site.world.pass(60);
  await app.getByText('Handbook', { exact: true }).click();
  await shown.getByRole('link', { name: 'Who writes what' }).click();
  await expect(shown.getByText('Omar: the puzzle.')).toBeVisible();
  pages.splice(1, 1);
  await app.getByRole('button', { name: 'Refresh' }).last().click();
  await expect(shown.getByText('This page is no longer there.')).toBeVisible();
  await app.goBack();
  await app.goBack();

  const release = site.hold('mod_wiki_get_pages');
  await app.getByText('Nothing yet').click();
  await expect(app.getByText('Nobody has written anything')).toBeVisible();
  release();
});

test('the map of a large wiki opens at the page that is shown', async ({ app, site, openCourse }) => {
  const { data } = site.world.getModules('wiki').find(({ name }) => name === 'Two thousand pages')!;
  data.subwikis[0].pages[0].source = '<p>[[Page 1500]]</p>';
  await openCourse('The school paper');
  await app.getByText('Two thousand pages', { exact: true }).click();
  const shown = app.locator('page-core-course-activity').last();
  await shown.getByRole('link', { name: 'Page 1500' }).click();
  await expect(shown.getByText('1500', { exact: true })).toBeVisible();
  await shown.getByRole('button', { name: 'Map' }).click();
  await expect(app.locator('page-addon-mod-wiki-map').getByText('Page 1500', { exact: true })).toBeInViewport();
  await expect(app.locator('page-addon-mod-wiki-map [aria-current]')).toBeFocused();
});

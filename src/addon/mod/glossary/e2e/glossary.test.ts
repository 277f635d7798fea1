/*
 * Drives the app in a browser and compares what it shows with a test site whose data can be read
 * and changed directly. Most of the work lies in the moments around a lost or slow connection:
 * entries, ratings and comments are made first and reach the site later. Calls through callAs act
 * for other users, and a call stopped with hold waits until the function it returned is run. The
 * order of steps matters, since going offline, holding and releasing decide which case is tested.
 */
import { expect, test } from '../../../../testing/e2e';

test('an entry is written without a connection, refused, renamed and found by others', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Cells, word by word');
  await app.getByText('Words about cells', { exact: true }).click();
  const osmosis = app.getByRole('listitem').filter({ hasText: 'Osmosis' }).last();
  // The row has its position in the list, so the list is loaded before the connection goes.
  await expect(osmosis).toHaveAttribute('aria-posinset', /\d/);
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Add entry' }).click();
  await app.getByRole('textbox', { name: 'Word', exact: true }).fill('Plasmolysis');
  await app.locator('[contenteditable]').last().click();
  await app.keyboard.type('The cell shrinks.');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByRole('heading', { name: 'Not sent yet' })).toBeVisible();

  const glossary = site.world.getModules('glossary')[0];
  // Omar takes the word while the first user's entry is still unsent. His differs only in its
  // capital letter, so the refusal below also shows that case does not count.
  await site.callAs('omar', 'mod_glossary_add_entry', {
    glossaryid: glossary.instance,
    concept: 'plasmolysis',
    definition: 'Mine.',
    itemid: 0,
    options: { aliases: '', categories: '' },
  });
  await app.context().setOffline(false);
  const row = app.locator('ion-item').filter({ hasText: 'Plasmolysis' }).first();
  // The alert about the refusal lies over the page and has to be closed before the row can be
  // clicked.
  await app.getByRole('alertdialog').getByRole('button', { name: 'Close' }).click();
  await expect(row).toContainText('is there already');
  await row.click();
  await app.getByRole('textbox', { name: 'Word', exact: true }).fill('Wilting & <light>');
  // With the list's request held, the renamed entry has to appear under its letter without a fresh
  // answer from the site.
  const release = site.hold('mod_glossary_get_entries');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByText('Saved on the site')).toBeVisible();
  // The group is found by its heading, so this also checks that the new word has moved to W.
  const letter = app.locator('ion-list > div').filter({ has: app.getByRole('heading', { name: 'W', exact: true }) });
  await expect(letter.getByText('Wilting & <light>', { exact: true })).toBeVisible();
  await expect(app.getByRole('heading', { name: 'Not sent yet' })).toBeHidden();
  release();

  // The site keeps the word as markup: & has become &amp; and < has become &lt;, while > stays as
  // it is. The list above showed it as it was typed.
  await expect.poll(() => glossary.data.entries.at(-1).concept).toBe('Wilting &amp; &lt;light>');
  const seen = await site.callAs('lea', 'mod_glossary_get_entries', {
    glossaryid: glossary.instance,
    mode: 'search',
    query: 'wilting',
    lang: 'en',
    from: 0,
    count: 10,
  });
  expect(seen.entries, 'it waits for approval').toEqual([]);
});

test('the correction of an entry that the site has taken meanwhile is listed with its refusal', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Cells, word by word');
  await app.getByText('Words about cells', { exact: true }).click();
  // Keeps the first sending under way, so that the user can open the row and correct the word
  // before the site has answered.
  const send = site.hold('mod_glossary_add_entry');
  await app.getByRole('button', { name: 'Add entry' }).click();
  const word = app.getByRole('textbox', { name: 'Word', exact: true });
  await word.fill('Plasmolysis');
  await app.locator('[contenteditable]').last().fill('The cell shrinks.');
  await app.getByRole('button', { name: 'Save' }).click();
  const row = (name: string) => app.locator('ion-item').filter({ hasText: name });
  await row('Plasmolysis').click();
  await word.fill('Wilting');
  // The first text goes through only now, while the correction stands unsaved in the form.
  send();
  const { data } = site.world.getModules('glossary')[0];
  // Saving must wait for this. Before the site has the entry, the correction would still meet an
  // unsent one, which is another case.
  await expect.poll(() => data.entries.at(-1).concept).toBe('Plasmolysis');
  await app.getByRole('button', { name: 'Save' }).click();
  await expect(app.getByText("it can't be changed here").first()).toBeVisible();
  await app.goBack();
  // Both have to be there: the entry once, as the site took it, and the correction as a row of its
  // own with the reason.
  await expect(row('Plasmolysis')).toHaveCount(1);
  await expect(row('Wilting')).toContainText("it can't be changed here");
});

test('a word in a text opens its entry, which others rate and comment', async ({ app, openCourse }) => {
  await openCourse('Cells, word by word');
  await app.getByText('What a cell drinks').click();
  // The way to the entry leads through the link in the text, without the glossary's list.
  await app.getByRole('link', { name: 'osmosis' }).click();
  await expect(app.locator('article').getByRole('heading', { name: 'Osmosis' })).toBeVisible();
  await expect(app.getByText('equally strong')).toBeVisible();
  await expect(app.getByText(/Comments/)).toBeVisible();
});

test('a downloaded entry that was never opened is rated and commented on without a connection', async ({
  app,
  site,
  context,
  openCourse,
}) => {
  await openCourse('Cells, word by word');
  await app
    .locator('page-core-course-section > ion-header')
    .getByRole('button', { name: 'More options' })
    .first()
    .click();
  await app.getByRole('menuitem', { name: 'Download course' }).click();
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await context.setOffline(true);
  // The glossary is opened for the first time after the connection has gone, so all that follows
  // has to come from the download.
  await app.getByText('Words about cells', { exact: true }).click();
  const osmosis = app.locator('ion-item').filter({ hasText: 'Osmosis' }).last();
  await osmosis.click();

  const page = app.locator('page-addon-mod-glossary-entry');
  await page.locator('core-rating-rate ion-select').click();
  await app.locator('ion-action-sheet').getByText('4', { exact: true }).click();
  // The sheet covers the page until it is gone, and the next steps need the page.
  await expect(app.locator('ion-action-sheet')).toHaveCount(0);
  await expect(page.getByText('Not sent yet')).toBeVisible();
  await page.getByRole('button', { name: 'Comments (1)' }).click();
  await app.getByRole('button', { name: 'Add a comment' }).click();
  await app.getByRole('textbox').last().fill('Like raisins');
  await app.getByRole('button', { name: 'Send comment' }).click();
  await expect(app.locator('page-core-comments-add')).toHaveCount(0);
  await app.goBack();
  // One comment came with the download and one is unsent, and the button counts both.
  await expect(page.getByRole('button', { name: 'Comments (2)' })).toBeVisible();
  await app.goBack();
  // Opening the entry again shows that the count does not hang on the page that was just left.
  await osmosis.click();
  await expect(page.getByRole('button', { name: 'Comments (2)' })).toBeVisible();

  await context.setOffline(false);
  const glossary = site.world.getModules('glossary')[0];
  // Ratings and comments share this place and differ only in their area. The instanceid is the id
  // of the module, not the glossary's own instance that the calls above use as glossaryid.
  const place = {
    contextlevel: 'module',
    instanceid: glossary.id,
    component: 'mod_glossary',
    itemid: glossary.data.entries[0].id,
  };
  // The app sends on its own after the connection returns, so the site is asked until the rating
  // has arrived.
  await expect
    .poll(async () => (await site.callAs('ada', 'core_rating_get_ratings', { ...place, area: 'entry' })).ratings.length)
    .toBe(1);
  const countComments = () =>
    site.callAs('ada', 'core_comment_count_comments', { ...place, area: 'glossary_entry' }).then(({ total }) => total);
  await expect.poll(countComments).toBe(2);
});

test('whoever comes back to a long list finds it as long as it was, with what is new in it', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Cells, word by word');
  await app.getByText('Ten thousand words', { exact: true }).click();
  const list = app.locator('addon-mod-glossary-index');
  const word = (name: string) => list.getByText(name, { exact: true });
  await expect(word('Word 1')).toBeVisible();
  // The list grows as it is scrolled. Each try goes to the present end and gives Word 150 a second
  // to show up, until enough has been loaded.
  await expect(async () => {
    await list
      .locator('ion-content')
      .first()
      .evaluate((content: HTMLIonContentElement) => content.scrollToBottom());
    await expect(word('Word 150')).toBeVisible({ timeout: 1000 });
  }).toPass();
  await word('Word 150').click();
  await expect(app.locator('page-addon-mod-glossary-entry h1')).toHaveText('Word 150');

  const { entries } = site.world.getModules('glossary').find(({ name }) => name === 'Ten thousand words')!.data;
  // Index 149 is the 150th entry, counted from zero. It is changed in the site's data, so the app
  // can learn of it only by asking again.
  entries[149].concept = 'Word 150 and a half';
  await app.goBack();
  await expect(async () => {
    // The event is sent by hand in each try to make the app look for news. The word has to be in
    // view, not just in the list, which shows that the place was kept too.
    await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(word('Word 150 and a half')).toBeInViewport({ timeout: 500 });
  }).toPass();
});

/*
 * Visits the places where a plugin can show something: activities, course formats, tabs, menus,
 * profiles, settings and blocks. The tests change the practice site behind the application, by
 * holding an answer, dropping requests or replacing the methods of a plugin, and then look at what
 * the user sees. Going to about:blank ends the application while its storage stays, so a later
 * start with all requests dropped shows what the device has kept.
 */
import type { Page } from '@playwright/test';

import { tapCourse } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

const FOREST = 'A path through the forest';

test('an activity and a course format of the site work, also without a connection', async ({
  app,
  site,
  address,
  openCourse,
}) => {
  // Whoever is quicker than the site sees the activity and the course change.
  const tellPlugins = site.hold('tool_mobile_get_plugins');
  // The course opens while the answer about plugins is still held. That is why the activity first
  // appears as an unsupported one; after the release the same page changes without another tap.
  await openCourse(FOREST);
  await app.getByRole('button', { name: 'Which tree is it?' }).click();
  await expect(app.locator('page-core-course-unsupported-module')).toBeVisible();
  tellPlugins();
  // A locator is looked up each time it is used, so this one also serves after the new start
  // below. The last match is taken as earlier pages may still be in the document.
  const sheet = app.locator('page-core-course-activity').last();
  await expect(sheet.getByText('Find a tree')).toBeVisible();
  await sheet.getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Download', exact: true }).click();
  // The old menu has to be gone before the button is tapped again, or the next step could find an
  // entry of the menu that is closing.
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await sheet.getByRole('button', { name: 'More options' }).click();
  await expect(app.getByRole('menuitem', { name: 'Download again' })).toBeVisible();
  // The script of the plugin does without it.
  await expect(app.getByRole('menuitem', { name: /^Remove/ })).toHaveCount(0);
  await app.keyboard.press('Escape');
  await sheet.getByRole('button', { name: 'Back' }).click();
  await expect(app.getByText('Stop 2')).toBeVisible();

  await app.goto('about:blank');
  site.faults.set('*', { kind: 'drop' });
  await app.goto(address);
  await app.getByRole('button', { name: FOREST, exact: true }).first().click();
  await app.getByRole('button', { name: 'Which tree is it?' }).click();
  await sheet.getByLabel('Draw a leaf').check();
  await expect(sheet.getByText('Steps done: 1')).toBeVisible();
  // An image that could not be loaded has a natural width of 0, so 96 shows that the picture
  // itself is there without a connection.
  await expect(sheet.getByRole('img', { name: 'A leaf' })).toHaveJSProperty('naturalWidth', 96);
  // With one step ticked, going back brings up a question, and Cancel keeps both the page and the
  // tick. After the second tick the same button leads straight back to the course.
  await sheet.getByRole('button', { name: 'Back' }).click();
  await app.getByRole('button', { name: 'Cancel' }).click();
  await expect(sheet.getByText('Steps done: 1')).toBeVisible();
  await sheet.getByLabel('Look at the bark').check();
  await sheet.getByRole('button', { name: 'Back' }).click();
  await expect(app.getByText('Stop 2')).toBeVisible();
});

test('a course that was downloaded unopened has its own look, and opens its activities also without that', async ({
  app,
  site,
  address,
  signIn,
}) => {
  await signIn();
  const card = app.getByRole('article').filter({ hasText: FOREST });
  await card.getByRole('button', { name: /options/i }).click();
  await app.getByRole('button', { name: 'Download course' }).click();
  // The download must be complete before the application is ended and the connection dropped.
  await expect(card.getByText('On this device')).toBeVisible();
  await app.goto('about:blank');
  site.faults.set('*', { kind: 'drop' });
  await app.goto(address);
  await tapCourse(app, FOREST);
  await expect(app.getByText('Stop 2')).toBeVisible();

  site.faults.clear();
  // The plugin of the course format now has no methods, so a refresh finds nothing to show for it.
  // The activity belongs to another plugin, labsheet, and still opens.
  site.world.plugins!.find(({ addon }) => addon === 'path')!.methods = {};
  await app.locator('page-core-course-section').getByRole('button', { name: 'Refresh' }).click();
  await expect(app.getByText('This part of the site is no longer there.')).toBeVisible();
  await app.getByRole('button', { name: 'Which tree is it?' }).click();
  await expect(app.getByText('Find a tree')).toBeVisible();
});

test('a tab, the menu of a course, profiles and settings have something of the site', async ({
  app,
  openCourse,
  openFromMenu,
}) => {
  await openCourse('Microscopy', 'ada');
  await app.getByRole('tab', { name: 'Lab seats' }).click();
  // Whoever taps twice goes back once.
  await app.getByRole('button', { name: 'First look at cells' }).dblclick();
  await expect(app.getByText('عمر الحداد')).toBeVisible();
  await app.getByRole('button', { name: 'Back' }).last().click();

  await app.getByRole('tab', { name: 'Contents' }).click();
  await app.locator('page-core-course-section').getByRole('button', { name: 'More options' }).press('Enter');
  await app.getByRole('menuitem', { name: 'Rules of the lab' }).press('Enter');
  await expect(app.getByText('Goggles on')).toBeVisible();
  await app.getByRole('button', { name: 'Back' }).last().click();

  await app.getByRole('tab', { name: 'Participants' }).click();
  await app.getByRole('button', { name: /Lea Novák/ }).click();
  await app.getByRole('button', { name: 'Lab seats' }).last().click();
  // Either text will do, but together they may match one element only, since Playwright refuses to
  // check several at once.
  await expect(app.getByText('Your seat').or(app.getByText('Seat 4'))).toBeVisible();

  await openFromMenu('Settings');
  await app.getByRole('button', { name: 'Rules of the lab' }).click();
  await expect(app.getByText('Goggles on')).toBeVisible();
});

test('a script that has stopped the application is not started again unless it is wanted', async ({
  app,
  site,
  address,
  signIn,
}) => {
  // The original method is taken out first because its replacement calls it, to put the fault in
  // front of the script that the plugin has itself.
  const { methods } = site.world.plugins!.find(({ addon }) => addon === 'labsheet')!;
  const { sheet } = methods;
  // It is long over when what it has begun stops everything.
  const fault = `
    window.steps ??= [];
    this.ionViewDidEnter = () => window.steps.push('entered');
    this.ionViewDidLeave = () => window.steps.push('left');
    if (!localStorage.getItem('mended')) {
      setTimeout(() => { for (;;); }, 300);
    }
  `;
  methods['sheet'] = (...args) => ({ ...sheet(...args), javascript: `${fault}${sheet(...args).javascript}` });
  const open = async (page: Page): Promise<void> => {
    await tapCourse(page, FOREST);
    await page.getByRole('button', { name: 'Which tree is it?' }).click();
  };
  await signIn();
  // A page of the same context shares its storage, so the account is there too. The script may
  // block this page for good, while the one of the fixture remains usable and later finds what was
  // noted about the stop.
  const first = await app.context().newPage();
  await app.goto('about:blank');
  await first.goto(address);
  await open(first);
  // A blocked page never answers the evaluate call, so after 1000 ms the timer wins and gives
  // undefined. As long as the page still runs, the result is true and the poll goes on.
  const answer = (): Promise<unknown> =>
    Promise.race([first.evaluate(() => true), new Promise((resolve) => setTimeout(resolve, 1000))]);
  await expect.poll(answer).toBeUndefined();
  await first.close();

  await app.goto(address);
  await open(app);
  await expect(app.getByText('This part has stopped the app before')).toBeVisible();
  // The script reads this when it runs, so it has to be set before “Try again”; otherwise the
  // endless loop would start once more after 300 ms.
  await app.evaluate(() => localStorage.setItem('mended', 'yes'));
  await app.getByRole('button', { name: 'Try again' }).click();
  await expect(app.getByText('Find a tree')).toBeVisible();
  // Whoever closes the application while the part is shown finds it again.
  await app.reload();
  await open(app);
  await expect(app.getByText('Find a tree')).toBeVisible();

  await app.locator('page-core-course-activity').last().getByRole('button', { name: 'Refresh' }).click();
  // The reload has emptied window, so the list begins with the last opening: “entered”. Refresh
  // then makes the old content leave and the new one enter, which adds “left” and “entered”.
  await expect.poll(() => app.evaluate(() => (window as any).steps)).toEqual(['entered', 'left', 'entered']);
});

test('blocks and a profile field of the site are shown', async ({ app, site, signIn }) => {
  // Set before the sign-in, so that the field is there whenever the application asks for the
  // profile. The site gives the bare value “Birch”; “House of Birch” is how the plugin shows it.
  site.world.getUser('mina')!.customprofilefields = [{ type: 'menu', name: 'profile_field_house', value: 'Birch' }];
  await signIn();
  await app.getByRole('tab', { name: 'Site home' }).click();
  await expect(app.getByText('Weather at school')).toBeVisible();
  await expect(app.getByText('17 °C')).toBeVisible();
  await expect(app.getByText('Bring boots on Friday.')).toBeVisible();
  await app.locator('core-siteplugins-only-title-block').getByRole('button', { name: 'Lab seats' }).press('Enter');
  await expect(app.getByText('First look at cells')).toBeVisible();
  await app.getByRole('button', { name: 'Back' }).last().click();

  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.getByRole('heading', { name: 'Mina Sato' }).click();
  await app.getByRole('button', { name: 'Details' }).click();
  await expect(app.getByText('House of Birch')).toBeVisible();
});

test('a profile that was opened before the site has told how follows it', async ({ app, site, signIn }) => {
  site.world.getUser('mina')!.customprofilefields = [{ type: 'menu', name: 'profile_field_house', value: 'Birch' }];
  const tellPlugins = site.hold('tool_mobile_get_plugins');
  await signIn();
  await app.getByRole('tab', { name: 'More', exact: true }).click();
  await app.getByRole('heading', { name: 'Mina Sato' }).click();
  await app.getByRole('button', { name: 'Details' }).click();
  // Exact matters here, because “House of Birch” contains the word as well. It proves that the
  // bare value is shown first, and that the open page changes after the answer is released.
  await expect(app.getByText('Birch', { exact: true })).toBeVisible();
  tellPlugins();
  await expect(app.getByText('House of Birch')).toBeVisible();
});

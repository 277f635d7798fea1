import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../../testing/accessibility';
import { expectRead, findService } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

const COURSE = 'Kitchen chemistry';

const open = (app: Page, name: string) => app.getByRole('button', { name, exact: true }).click();
const list = (app: Page) => app.locator('addon-mod-forum-index');
const form = (app: Page) => app.locator('page-addon-mod-forum-new-discussion');
const write = async (app: Page, subject: string, message: string): Promise<void> => {
  await form(app).getByPlaceholder('Subject').fill(subject);
  await form(app).getByRole('textbox', { name: 'What is it about?' }).fill(message);
};

test('a discussion for three groups stands there once for each, with its file, whatever breaks', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE, 'ada');
  await open(app, 'Plans of the groups');
  await expect(list(app).getByText('What everybody brings')).toBeVisible();
  await expectAccessible(app, 'Forum');
  await open(app, 'Start a discussion');
  await expectAccessible(app, 'New discussion');
  // Nobody writes to everybody by mistake.
  await expect(form(app).getByLabel('Group', { exact: true })).toHaveValue(/Salt|0/);
  await write(app, 'Lab coats', 'Bring one.');
  await form(app).getByText('Post a copy to each group').click();
  const chooser = app.waitForEvent('filechooser');
  await open(app, 'Add file');
  await (await chooser).setFiles({ name: 'sizes.txt', mimeType: 'text/plain', buffer: Buffer.from('S M L') });
  await expect(form(app).getByText('sizes.txt')).toBeVisible();

  const letGo = site.hold('mod_forum_save_discussions');
  await open(app, 'Post to forum');
  await expect.poll(() => site.calls).toContain('mod_forum_save_discussions');
  // The application is killed while it sends.
  await app.reload();
  letGo();
  await open(app, COURSE);
  await open(app, 'Plans of the groups');
  await expect(list(app).getByRole('button', { name: 'Lab coats' })).toHaveCount(3);
  await expect(list(app).getByText('Not sent yet')).toHaveCount(0);
  for (const group of ['Salt', 'Sugar', 'Acid']) {
    await list(app).getByRole('listitem').filter({ hasText: 'Lab coats' }).filter({ hasText: group }).click();
    await expect(app.locator('page-addon-mod-forum-discussion').getByText('sizes.txt')).toBeVisible();
    await app.goBack();
  }
});

test('a discussion that comes too late stays on the device, to be read, copied and discarded', async ({
  app,
  site,
  openCourse,
}) => {
  const forum = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
  await openCourse(COURSE);
  await open(app, 'Without end');
  await expect(list(app).getByText('Count the bubbles')).toBeVisible();
  // The form asks for it.
  await expectRead(app, 'core_group_get_activity_groupmode');
  await app.context().setOffline(true);
  await open(app, 'Start a discussion');
  await write(app, 'Last words', 'Salt & <light>');
  await open(app, 'Post to forum');
  await expect(list(app).getByText('Not sent yet')).toBeVisible();

  forum.data.cutoffdate = site.world.time - 1;
  await app.context().setOffline(false);
  const entry = list(app).locator('article', { hasText: 'Last words' });
  await expect(entry.getByText('This forum has closed.')).toBeVisible();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Close' }).click();
  await expect(entry.getByRole('button', { name: /^Copy/ })).toBeVisible();
  await entry.getByRole('button', { name: 'Last words' }).click();
  await expect(form(app).getByRole('textbox', { name: 'What is it about?' })).toHaveText('Salt & <light>');
  await expect(form(app).getByText('This forum has closed.')).toBeVisible();
  await form(app).getByRole('button', { name: 'Discard' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(entry).toHaveCount(0);
});

test('a discussion that waits can be withdrawn', async ({ app, site, openCourse }) => {
  await openCourse(COURSE);
  await open(app, 'Without end');
  await expectRead(app, 'core_group_get_activity_groupmode');
  await app.context().setOffline(true);
  for (const subject of ['Once', 'Twice']) {
    await open(app, 'Start a discussion');
    await write(app, subject, 'Said in haste');
    await open(app, 'Post to forum');
    await expect(list(app).getByRole('button', { name: subject })).toBeVisible();
  }
  await open(app, 'Start a discussion');
  await expect(form(app).getByPlaceholder('Subject')).toBeVisible();
  await expect(form(app).getByRole('button', { name: 'Discard' })).toHaveCount(0);
  await app.goBack();
  await list(app).getByRole('button', { name: 'Twice' }).click();
  await expect(form(app).getByRole('textbox', { name: 'What is it about?' })).toHaveText('Said in haste');
  await form(app).getByRole('button', { name: 'Discard' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(form(app)).toHaveCount(0);
  await expect(list(app).getByRole('button', { name: 'Twice' })).toHaveCount(0);

  await app.context().setOffline(false);
  await expect(list(app).getByText('Not sent yet')).toHaveCount(0);
  const { data } = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
  const subjects: string[] = data.discussions.map(({ posts }: any) => posts[0].subject);
  expect(subjects).toContain('Once');
  expect(subjects).not.toContain('Twice');
});

test('a new discussion opens as soon as the site has it, and is not missing when another one is read meanwhile', async ({
  app,
  site,
  openCourse,
}) => {
  const expectCall = async (name: string, act: () => Promise<void> | void): Promise<void> => {
    const before = site.calls.length;
    await act();
    await expect.poll(() => site.calls.slice(before)).toContain(name);
  };
  await app.setViewportSize({ width: 1280, height: 800 });
  await openCourse(COURSE);
  await open(app, 'Questions about week 3');
  await open(app, 'Start a discussion');
  await write(app, 'My pan', 'Who has seen it?');
  const endPosting = site.hold('mod_forum_save_discussions');
  await open(app, 'Post to forum');
  await expect(list(app).getByText('Not sent yet')).toBeVisible();

  const endReading = site.hold('mod_forum_view_discussion');
  await expectCall('mod_forum_view_discussion', () => open(app, 'Why does salt draw water out?'));
  const showList = site.hold('mod_forum_get_discussions');
  await expectCall('mod_forum_get_discussions', endPosting);
  await open(app, 'My pan');
  await expect(app.locator('page-addon-mod-forum-discussion').getByText('Who has seen it?')).toBeVisible();
  endReading();
  const sites = await findService(app, 'getSiteDb');
  await expect
    .poll(() =>
      sites.evaluate(async (service) => (await service.getSiteDb()).countRecords('offline_work', { saved: 1 })),
    )
    .toBe(0);
  showList();
  await expect(list(app).getByRole('listitem').filter({ hasText: 'My pan' })).toBeVisible();

  await app.context().setOffline(true);
  await app
    .locator('addon-mod-forum-post')
    .first()
    .getByRole('button', { name: /^Options/ })
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await app.locator('addon-mod-forum-edit-post').getByPlaceholder('Subject').fill('My blue pan');
  await open(app, 'Save changes');
  await expect(list(app).getByRole('listitem').filter({ hasText: 'My blue pan' })).toBeVisible();
});

test('a half-written discussion without a subject is there under "Not sent yet"', async ({
  app,
  openCourse,
  openFromMenu,
}) => {
  await openCourse(COURSE);
  await open(app, 'Without end');
  await open(app, 'Start a discussion');
  await write(app, '', 'Half a thought');
  await app.goBack();
  await expect(form(app)).toHaveCount(0);
  await openFromMenu('Not sent yet');
  const unsent = app.locator('page-core-mainmenu-unsent');
  await expect(unsent.getByRole('article')).toContainText(/Something you did.*Half a thought/s);
  await unsent.getByRole('button', { name: 'Discard' }).click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(unsent.getByRole('article')).toHaveCount(0);
});

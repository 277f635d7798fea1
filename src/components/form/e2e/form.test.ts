import type { BrowserContext, Page } from '@playwright/test';

import type { PracticeFault, PracticeSite } from '@site/server';

import { expectKept, expectStored } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';

test.use({ content: ['addon/notes', 'addon/mod/forum'] });

const open = (app: Page, name: string) => app.getByRole('button', { name, exact: true }).click();
const form = (app: Page) => app.locator('page-addon-notes-add');
const note = (app: Page) => form(app).getByRole('textbox', { name: 'Note' });
const save = (app: Page) => form(app).getByRole('button', { name: 'Add a note' });
const list = (app: Page) => app.locator('page-addon-notes-list-page');

async function openNotes(app: Page): Promise<void> {
  await app.getByRole('tab', { name: 'Participants' }).click();
  await app.locator('core-user-participants').getByRole('button', { name: /Mina/ }).first().click();
  await app.locator('page-core-user-profile').getByRole('button', { name: 'Notes' }).click();
  await list(app).getByRole('button', { name: 'Add a note' }).click();
}

/** Ends the application without a word, and starts it again. */
async function kill(app: Page, context: BrowserContext, address: string): Promise<Page> {
  const session = await context.newCDPSession(app);
  const next = await context.newPage();
  session.send('Page.crash').catch(() => undefined);
  await app.waitForEvent('crash');
  await next.goto(address);

  return next;
}

const onSite = async (site: PracticeSite, text: string) => {
  const { id } = site.world.courses.find(({ fullname }) => fullname === 'Swimming')!;
  const { notes } = await site.callAs('ada', 'core_notes_get_notes', { courseid: id, publishstate: 'course' });

  return notes.filter(({ content }) => content === text).length;
};

test('a kill while typing, while sending and after', async ({ app, context, address, site, openCourse }) => {
  await openCourse('Swimming', 'ada');
  await openNotes(app);
  await note(app).pressSequentially('Swims like a seal today', { delay: 30 });
  await expectStored(app, 'Swims like a seal today');
  let next = await kill(app, context, address);
  await open(next, 'Swimming');
  await openNotes(next);
  await expect(note(next)).toHaveValue('Swims like a seal today');

  site.faults.set('core_notes_create_note', { kind: 'late', ms: 1500 });
  await save(next).click();
  await expect.poll(() => site.calls).toContain('core_notes_create_note');
  next = await kill(next, context, address);
  site.faults.clear();
  await open(next, 'Swimming');
  await openNotes(next);
  await expect(note(next)).toHaveValue('');
  await expect.poll(() => onSite(site, 'Swims like a seal today')).toBe(1);
  await next.waitForTimeout(2000);
  expect(await onSite(site, 'Swims like a seal today')).toBe(1);
  await next.close();
});

test('closing loses nothing, and another way leads back', async ({ app, site, openCourse, openFromMenu }) => {
  await openCourse('Swimming', 'ada');
  await openNotes(app);
  await note(app).fill('Half a');
  await form(app).getByRole('button', { name: 'Close' }).click();
  await expect(app.getByText('Not saved yet')).toBeVisible();
  await app.reload();
  await expect(app.locator('page-core-mainmenu')).toBeVisible();
  await openFromMenu('Not sent yet');
  await open(app, 'Continue');
  await expect(note(app)).toHaveValue('Half a');
  await note(app).fill('Half a word');
  await save(app).dblclick();
  await expect.poll(() => onSite(site, 'Half a word')).toBe(1);
  await expect(form(app)).toHaveCount(0);
  await expect(app.getByText('You were writing this')).toHaveCount(0);
  await app.waitForTimeout(1000);
  expect(await onSite(site, 'Half a word')).toBe(1);
});

test('a lost answer, a silent site, a refusal at once and one later', async ({ app, site, openCourse, context }) => {
  await openCourse('Swimming', 'ada');
  await openNotes(app);
  site.faults.set('core_notes_create_note', { kind: 'lost' });
  await note(app).fill('Lost');
  await save(app).click();
  await expect(form(app)).toHaveCount(0);
  await list(app).getByRole('button', { name: 'Add a note' }).click();
  await expect(note(app)).toHaveValue('');

  await form(app).getByRole('button', { name: 'Close' }).click();

  site.faults.set('core_notes_create_note', {
    kind: 'error',
    errorcode: 'x',
    message: 'No such words',
    final: true,
    fields: { text: 'Too rude' },
  } as PracticeFault);
  await list(app).getByRole('button', { name: 'Add a note' }).click();
  await note(app).fill('Bad word');
  await save(app).click();
  await expect(form(app).getByText('No such words')).toBeVisible();
  await expect(note(app)).toHaveValue('Bad word');
  await expect(note(app)).toHaveAccessibleDescription('Too rude');
  site.faults.clear();
  await note(app).fill('Good word');
  await save(app).click();
  await expect(form(app)).toHaveCount(0);

  site.faults.set('*', { kind: 'stall' });
  await list(app).getByRole('button', { name: 'Add a note' }).click();
  await note(app).fill('Silence');
  await save(app).click();
  // A call is given up after half a minute.
  await expect(form(app)).toHaveCount(0, { timeout: 25000 });
  site.faults.clear();

  await expect.poll(() => onSite(site, 'Good word')).toBe(1);
  expect(await onSite(site, 'Bad word')).toBe(0);
  await expect.poll(() => onSite(site, 'Lost')).toBe(1);

  await context.setOffline(true);
  await list(app).getByRole('button', { name: 'Add a note' }).click();
  await note(app).fill('Tomorrow');
  await save(app).click();
  await expect(form(app)).toHaveCount(0);
  site.faults.set('core_notes_create_note', { kind: 'error', errorcode: 'x', message: 'Too late', final: true });
  await context.setOffline(false);
  await expect(list(app).getByText('Too late').last()).toBeVisible();
});

test("a colleague's newer version, also of files, and a change that two have made", async ({
  app,
  context,
  address,
  site,
  openCourse,
}) => {
  const SALT = 'Why does salt draw water out?';
  const enter = async (page: Page): Promise<void> => {
    await open(page, 'Questions about week 3');
    await open(page, SALT);
  };
  const edit = async (page: Page): Promise<void> => {
    await page
      .locator('addon-mod-forum-post', {
        hasText: /Mostly|says Ada|Ada on|Their osmosis|see file|Osmosis one|Osmosis two/,
      })
      .getByRole('button', { name: /^Options/ })
      .first()
      .click();
    await page.getByRole('menuitem', { name: 'Edit' }).click();
  };
  const editing = (page: Page) => page.locator('addon-mod-forum-edit-post');
  const message = (page: Page) => editing(page).getByRole('textbox', { name: 'Write your reply' });
  const { instance } = site.world.getModules('forum').find(({ name }) => name === 'Questions about week 3')!;
  const read = async () => {
    const { discussions } = await site.callAs('ada', 'mod_forum_get_discussions', {
      forumid: instance,
      sortorder: 1,
      from: 0,
      count: 5,
    });
    const discussionid = discussions.find(({ subject }) => subject === SALT)!.discussion;
    return (await site.callAs('ada', 'mod_forum_get_discussion', { discussionid })).posts.find((post) =>
      /osmosis/i.test(post.message),
    )!;
  };

  await openCourse('Kitchen chemistry', 'ada');
  await enter(app);
  await edit(app);
  const { id } = await read();
  await message(app).fill('Only osmosis, says Ada');
  // Somebody else changes another field: both stay.
  await site.callAs('ada', 'mod_forum_update_post', {
    postid: id!,
    subject: 'Their subject',
    message: (await read()).written ?? (await read()).message,
    itemid: 0,
  });
  await editing(app).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(app)).toHaveCount(0);
  expect(await read()).toMatchObject({ subject: 'Their subject', message: expect.stringContaining('says Ada') });

  // The same field.
  await edit(app);
  await message(app).fill('Ada on osmosis');
  await site.callAs('ada', 'mod_forum_update_post', {
    postid: id!,
    subject: 'Their subject',
    message: 'Their osmosis',
    itemid: 0,
  });
  await editing(app).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(app).getByText('Their osmosis')).toBeVisible();
  expect((await read()).message.replace(/<[^>]*>/g, '')).toContain('Their osmosis');
  await open(app, 'Keep mine');
  await editing(app).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(app)).toHaveCount(0);
  expect((await read()).message.replace(/<[^>]*>/g, '')).toContain('Ada on osmosis');

  // The colleague was there while the draft was lying about.
  await edit(app);
  await message(app).fill('Ada on osmosis again');
  await editing(app).getByRole('button', { name: 'Close' }).click();
  await site.callAs('ada', 'mod_forum_update_post', {
    postid: id!,
    subject: 'New subject',
    message: 'Their osmosis 2',
    itemid: 0,
  });
  await expect(editing(app)).toHaveCount(0);
  await expectKept(app);
  await app.reload();
  await open(app, 'Kitchen chemistry');
  await enter(app);
  await app.locator('page-addon-mod-forum-discussion').getByRole('button', { name: 'Refresh' }).click();
  await expect(app.locator('addon-mod-forum-post', { hasText: 'Their osmosis 2' })).toBeVisible();
  await edit(app);
  await expect(message(app)).toHaveText('Ada on osmosis again');
  await expect(editing(app).getByRole('textbox', { name: 'Subject' })).toHaveValue('New subject');
  await expect(editing(app).getByText('Their osmosis 2')).toBeVisible();
  await open(app, 'Take this one');
  await expect(message(app)).toHaveText('Their osmosis 2');
  await message(app).fill('Their osmosis 2, and mine');
  await editing(app).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(app)).toHaveCount(0);
  await expect.poll(async () => (await read()).message.replace(/<[^>]*>/g, '')).toBe('Their osmosis 2, and mine');

  // A file that was chosen before a crash.
  await edit(app);
  await editing(app).getByRole('button', { name: 'Advanced' }).click();
  const chooser = app.waitForEvent('filechooser');
  await open(app, 'Add file');
  await (await chooser).setFiles({ name: 'salt.txt', mimeType: 'text/plain', buffer: Buffer.from('NaCl') });
  await expect(editing(app).getByText('salt.txt')).toBeVisible();
  await message(app).fill('Osmosis, see file');
  await expectStored(app, 'Osmosis, see file');
  const next = await kill(app, context, address);
  await open(next, 'Kitchen chemistry');
  await enter(next);
  await edit(next);
  await expect(message(next)).toHaveText('Osmosis, see file');
  await expect(editing(next).getByText('salt.txt')).toBeVisible();
  await editing(next).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(next)).toHaveCount(0);
  await expect.poll(async () => (await read()).attachments?.map(({ filename }) => filename)).toEqual(['salt.txt']);
  expect((await read()).message.replace(/<[^>]*>/g, '')).toContain('see file');

  // An own answer that got lost is no colleague's change.
  await edit(next);
  await message(next).fill('Osmosis one');
  site.faults.set('mod_forum_update_post', { kind: 'lost' });
  await editing(next).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(next)).toHaveCount(0);
  await edit(next);
  await message(next).fill('Osmosis two');
  await editing(next).getByRole('button', { name: 'Save changes' }).click();
  await expect(editing(next)).toHaveCount(0);
  await expect.poll(async () => (await read()).message.replace(/<[^>]*>/g, '')).toContain('Osmosis two');
  expect((await read()).attachments).toHaveLength(1);

  // Who deletes the only file may add another one.
  await edit(next);
  await editing(next).getByRole('button', { name: 'Delete salt.txt' }).click();
  await next.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(editing(next).getByText('salt.txt')).toHaveCount(0);
  await expect(editing(next).getByRole('button', { name: 'Add file' })).toBeVisible();
  await next.close();
});

test('what waits goes out although somebody was changing it when the application ended', async ({
  app,
  context,
  address,
  site,
  openCourse,
}) => {
  const list = (page: Page) => page.locator('addon-mod-forum-index');
  const form = (page: Page) => page.locator('page-addon-mod-forum-new-discussion');
  const text = (page: Page) => form(page).getByRole('textbox', { name: 'What is it about?' });
  await openCourse('Kitchen chemistry');
  await open(app, 'Without end');
  await expect(list(app).getByText('Count the bubbles')).toBeVisible();
  await open(app, 'Start a discussion');
  await expect(form(app).getByRole('textbox', { name: 'Subject' })).toBeVisible();
  await context.setOffline(true);
  await form(app).getByRole('textbox', { name: 'Subject' }).fill('Foam');
  await text(app).fill('First');
  await open(app, 'Post to forum');
  await list(app).getByRole('button', { name: 'Foam' }).click();
  await expect(text(app)).toHaveText('First');
  await text(app).fill('Second');
  await expectStored(app, 'Second');
  await context.setOffline(false);
  await app.waitForTimeout(1500);
  expect(site.calls).not.toContain('mod_forum_save_discussions');
  const next = await kill(app, context, address);
  await expect.poll(() => site.calls).toContain('mod_forum_save_discussions');
  await next.getByRole('tab', { name: 'More', exact: true }).press('Enter');
  await next.locator('page-core-mainmenu-more').getByRole('button', { name: 'Not sent yet' }).press('Enter');
  await open(next, 'Continue');
  await expect(text(next)).toHaveText('Second');
  await open(next, 'Post to forum');
  await expect(form(next)).toHaveCount(0);
  const forum = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
  const { discussions } = await site.callAs('ada', 'mod_forum_get_discussions', {
    forumid: forum.instance,
    sortorder: 1,
    from: 0,
    count: 5,
  });
  expect(
    discussions.filter(({ subject }) => subject === 'Foam').map(({ message }) => message.replace(/<[^>]*>/g, '')),
  ).toEqual(['Second']);
  await next.close();
});

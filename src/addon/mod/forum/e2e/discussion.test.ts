import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../../testing/accessibility';
import { expectKept, useHereAndType } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

const COURSE = 'Kitchen chemistry';
const FORUM = 'Questions about week 3';
const SALT = 'Why does salt draw water out?';

const open = (app: Page, name: string) => app.getByRole('button', { name, exact: true }).click();
const page = (app: Page) => app.locator('page-addon-mod-forum-discussion');
const post = (app: Page, text: string) => page(app).locator('addon-mod-forum-post', { hasText: text });
const editor = (app: Page) => page(app).getByRole('textbox', { name: 'Write your reply' });
const answer = (app: Page, text: string) => post(app, text).getByRole('button', { name: 'Reply', exact: true }).click();
const menu = async (app: Page, item: string): Promise<void> => {
  await page(app).getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: item }).click();
};

test('a half-written reply survives scrolling, another order, a refresh and a crash, and is never given up unasked', async ({
  app,
  openCourse,
  openFromMenu,
}) => {
  await openCourse(COURSE);
  await open(app, 'Without end');
  await open(app, 'Count the bubbles');
  await post(app, 'Bubble 5').evaluate((element) => element.scrollIntoView({ block: 'end' }));
  await answer(app, 'Bubble 5');
  await expect(editor(app)).toBeInViewport({ ratio: 0.9 });
  await editor(app).fill('I saw it too');
  await page(app).getByRole('textbox', { name: 'Subject' }).fill('Number five');
  for (const part of [0.5, 1, 0]) {
    await page(app)
      .locator('ion-content')
      .evaluate(async (content: HTMLIonContentElement, to) => {
        const scroller = await content.getScrollElement();
        scroller.scrollTop = to * scroller.scrollHeight;
      }, part);
  }
  await expect(editor(app)).toHaveText('I saw it too');
  await menu(app, 'Oldest replies first');
  await expect(editor(app)).toHaveText('I saw it too');

  await answer(app, 'One post for each bubble.');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  await expect(editor(app)).toHaveText('I saw it too');

  // The second time it goes on with what was found again.
  for (let time = 0; time < 2; time++) {
    await editor(app).press('End');
    for (const key of ['!', 'Backspace']) {
      await editor(app).press(key);
      await expectKept(app);
    }
    await app.reload();
    await open(app, COURSE);
    await open(app, 'Without end');
    await open(app, 'Count the bubbles');
    await expect(editor(app)).toHaveText('I saw it too');
    await expect(page(app).getByRole('textbox', { name: 'Subject' })).toHaveValue('Number five');
  }

  await openFromMenu('Not sent yet');
  await open(app, 'Continue');
  await expect(editor(app)).toBeInViewport();
  await expect(editor(app)).toHaveText('I saw it too');
});

test.describe('on a wide screen', () => {
  test.use({ viewport: { width: 1200, height: 800 } });

  test('a half-written reply stays in sight while others answer earlier posts', async ({ app, site, openCourse }) => {
    await openCourse(COURSE);
    await open(app, 'Without end');
    await open(app, 'Count the bubbles');
    await answer(app, 'Bubble 3');
    await editor(app).fill('I saw it');
    const before = (await editor(app).boundingBox())!;

    const { discussions } = site.world.getModules('forum').find(({ name }) => name === 'Without end')!.data;
    const { posts } = discussions.find(({ posts: [first] }: any) => first.subject === 'Count the bubbles');
    const text = { subject: 'Re', message: '<p>Me too</p>'.repeat(30), itemid: 0, isprivatereply: false };
    await site.callAs('omar', 'mod_forum_add_post', { ...text, parent: posts[1].id });
    await expect(async () => {
      await app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
      await expect(post(app, 'Me too')).toHaveCount(1, { timeout: 500 });
    }).toPass();
    await expect(editor(app)).toBeFocused();
    await expect.poll(async () => Math.abs((await editor(app).boundingBox())!.y - before.y)).toBeLessThan(5);
    await app.keyboard.type(' too');
    await expect(editor(app)).toHaveText('I saw it too');
  });
});

test('a reply that is finished in another tab is there once, and the first tab begins anew', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  const { instance } = site.world.getModules('forum').find(({ name }) => name === FORUM)!;
  const replies = async (): Promise<string[]> => {
    const list = { forumid: instance, sortorder: 1, from: 0, count: 5 };
    const { discussions } = await site.callAs('ada', 'mod_forum_get_discussions', list);
    const { discussion: discussionid } = discussions.find(({ subject }) => subject === SALT)!;
    const { posts } = await site.callAs('ada', 'mod_forum_get_discussion', { discussionid });

    return posts.map(({ message }) => message.replace(/<[^>]*>/g, '')).filter((text) => text.startsWith('Reply'));
  };
  const shown = (tab: Page) => editor(tab).filter({ visible: true });
  const finish = async (tab: Page, text: string): Promise<void> => {
    await shown(tab).fill(text);
    await tab.getByRole('button', { name: 'Post to forum' }).filter({ visible: true }).click();
    await expect(shown(tab)).toHaveCount(0);
  };
  const useHere = async (tab: Page): Promise<void> => {
    await tab.getByRole('button', { name: 'Use it here' }).click();
    await expect(tab.getByRole('button', { name: 'Use it here' })).toBeHidden();
  };
  await openCourse(COURSE);
  await open(app, FORUM);
  await open(app, SALT);
  await answer(app, 'We tried it');
  await editor(app).fill('Reply');
  await expectKept(app);

  // In another tab of the main menu.
  await openFromMenu('Not sent yet');
  await open(app, 'Continue');
  await expect(shown(app)).toHaveText('Reply');
  await finish(app, 'Reply 1');
  await app.getByRole('tab', { name: 'Dashboard' }).click();
  await expect(shown(app)).toHaveText('');
  await shown(app).fill('Reply, half');
  await expectKept(app);

  // In another tab of the browser.
  const second = await app.context().newPage();
  await second.goto(app.url());
  await useHere(second);
  await second.getByRole('tab', { name: 'More' }).click();
  await second.getByRole('button', { name: 'Not sent yet' }).click();
  await open(second, 'Continue');
  await shown(second).fill('Reply, and more');
  await expectKept(second);
  // Whoever types on at once doesn't bring back the older text.
  await useHereAndType(app);
  await expect(shown(app)).toHaveText('Reply, and more?');
  await expectKept(app);
  await useHere(second);
  await finish(second, 'Reply 2');
  await useHere(app);
  await expect(shown(app)).toHaveText('');

  // What waits, and is sent there.
  await app.context().setOffline(true);
  await finish(app, 'Reply 3');
  await post(app, 'Reply 3')
    .getByRole('button', { name: /^Options/ })
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await expect(shown(app)).toHaveText('Reply 3');
  await useHere(second);
  await app.context().setOffline(false);
  await expect.poll(replies).toEqual(['Reply 1', 'Reply 2', 'Reply 3']);
  await useHere(app);
  // Whoever is correcting it goes on with the post.
  await finish(app, 'Reply 3, corrected');
  await expect(post(app, 'Reply 3').getByText('Not sent yet')).toHaveCount(0);
  await expect.poll(replies).toEqual(['Reply 1', 'Reply 2', 'Reply 3, corrected']);

  // What is on its way there.
  await useHere(second);
  const release = site.hold('mod_forum_add_post');
  await answer(second, 'We tried it');
  await finish(second, 'Reply 4');
  await useHere(app);
  await expect(post(app, 'Reply 4')).toBeVisible();
  release();
  await expect(post(app, 'Reply 4').getByRole('button', { name: 'Reply', exact: true })).toBeVisible();
  expect(await replies()).toEqual(['Reply 1', 'Reply 2', 'Reply 3, corrected', 'Reply 4']);
});

test('a private reply stays private when it is kept, changed and sent later', async ({ app, site, openCourse }) => {
  const { instance } = site.world.getModules('forum').find(({ name }) => name === FORUM)!;
  const findSalt = async () => {
    const list = { forumid: instance, sortorder: 1, from: 0, count: 5 };
    const { discussions } = await site.callAs('ada', 'mod_forum_get_discussions', list);

    return discussions.find(({ subject }) => subject === SALT)!;
  };
  const { discussion: discussionid, id: parent } = await findSalt();
  await site.callAs('ada', 'mod_forum_view_discussion', { discussionid, lastpostid: parent + 1000 });
  await openCourse(COURSE, 'ada');
  await open(app, FORUM);
  await open(app, SALT);
  await answer(app, 'We tried it');
  await expect(editor(app)).toBeFocused();
  await app.context().setOffline(true);
  await editor(app).fill('You get a star');
  await page(app).getByText('Reply privately').click();
  await open(app, 'Post to forum');
  await expect(post(app, 'You get a star').getByText('Not sent yet')).toBeVisible();
  // The editor with the text goes.
  await expect(post(app, 'You get a star')).toHaveCount(1);
  // Whoever has posted goes on there.
  await expect(post(app, 'You get a star').locator('header')).toBeFocused();

  await post(app, 'You get a star')
    .getByRole('button', { name: /^Options/ })
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await expect(page(app).getByLabel('Reply privately')).toBeChecked();
  await editor(app).fill('You get two stars');
  await open(app, 'Post to forum');
  const early = { subject: 'Re', message: 'Pepper does not', itemid: 0, isprivatereply: false };
  await site.callAs('omar', 'mod_forum_add_post', { ...early, parent });
  const release = site.hold('mod_forum_get_discussion');
  await expect(post(app, 'You get two stars').locator('header')).toBeFocused();
  const { y } = (await post(app, 'You get two stars').boundingBox())!;
  await app.context().setOffline(false);
  const sent = post(app, 'You get two stars').filter({ hasNot: app.locator('core-offline-item') });
  await expect(sent.getByText(/^Private reply/)).toBeVisible();
  await expect(sent.locator('header')).toBeFocused();
  // The page has got shorter, and ends where the reply does.
  await expect.poll(async () => Math.abs((await sent.boundingBox())!.y - y)).toBeLessThan(50);
  release();
  await expect(post(app, early.message)).toHaveCount(1);
  await expect.poll(async () => (await findSalt()).numunread, 'it was read, though it is older').toBe(0);

  const readers = await Promise.all(
    ['omar', 'lea'].map(async (user) => (await site.callAs(user, 'mod_forum_get_discussion', { discussionid })).posts),
  );
  expect(readers.map((posts) => posts.some(({ message }) => message.includes('two stars')))).toEqual([true, false]);
});

test('what somebody was making of an unsent reply survives a crash, also when the reply is sent before it is opened', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  await openCourse(COURSE);
  await open(app, FORUM);
  await open(app, SALT);
  await answer(app, 'We tried it');
  await app.context().setOffline(true);
  await editor(app).fill('How long?');
  await open(app, 'Post to forum');
  const unsent = post(app, 'How long?').filter({ hasText: 'Not sent yet' });
  await unsent.getByRole('button', { name: /^Options/ }).click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await editor(app).fill('How many hours did it take?');
  await app.context().setOffline(false);
  await expect.poll(() => app.evaluate(() => document.visibilityState)).toBe('visible');
  await app.reload();
  await expect.poll(() => site.calls).toContain('mod_forum_add_post');
  await open(app, COURSE);
  await open(app, FORUM);
  await open(app, SALT);
  await expect(editor(app)).toHaveText('How many hours did it take?');

  // Who gives that up keeps what was sent, also when another reply follows.
  await openFromMenu('Not sent yet');
  await open(app, 'Discard');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(app.getByText('The site has everything that you did here.')).toBeVisible();
  await open(app, 'Close');
  await app.getByRole('tab', { name: 'Dashboard' }).click();
  await editor(app).fill('And at night?');
  await open(app, 'Post to forum');
  const changes = () => site.calls.filter((name) => /^mod_forum_(add|update|delete)_/.test(name));
  await expect.poll(changes).toEqual(['mod_forum_add_post', 'mod_forum_add_post']);
});

test('who discards an unsent reply finds what they were making of it', async ({ app, openCourse, openFromMenu }) => {
  await openCourse(COURSE);
  await open(app, FORUM);
  await open(app, SALT);
  await answer(app, 'We tried it');
  await app.context().setOffline(true);
  await editor(app).fill('How long?');
  await open(app, 'Post to forum');
  const unsent = post(app, 'How long?').filter({ hasText: 'Not sent yet' });
  const choose = async (name: string): Promise<void> => {
    await unsent.getByRole('button', { name: /^Options/ }).click();
    await app.getByRole('menuitem', { name }).click();
  };
  await choose('Edit');
  await editor(app).fill('How many hours did it take?');
  await expectKept(app);
  await choose('Discard');
  await app.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect(app.getByText('in the menu, under “Not sent yet”')).toBeVisible();
  await expect(unsent).toHaveCount(0);

  await openFromMenu('Not sent yet');
  await open(app, 'Continue');
  await expect(editor(app).filter({ visible: true })).toHaveText('How many hours did it take?');
});

test('a teacher changes a post as it was written, and learners see that, the lock and the pin', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse(COURSE, 'ada');
  await open(app, FORUM);
  await open(app, SALT);
  await expectAccessible(app, 'Discussion');
  await post(app, 'Mostly osmosis')
    .getByRole('button', { name: /^Options/ })
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  const form = app.locator('addon-mod-forum-edit-post');
  const message = form.getByRole('textbox', { name: 'Write your reply' });
  await expect(message.getByRole('link')).toHaveCount(0);
  await message.fill('Nothing but osmosis.');
  await form.getByRole('button', { name: 'Close' }).click();
  await post(app, 'Mostly osmosis')
    .getByRole('button', { name: /^Options/ })
    .click();
  await app.getByRole('menuitem', { name: 'Edit' }).click();
  await expect(message).toHaveText('Nothing but osmosis.');
  await open(app, 'Save changes');
  await expect(post(app, 'Nothing but osmosis.')).toBeVisible();
  const replies = page(app).getByRole('button', { name: 'Reply' });
  await expect(replies.first()).toBeVisible();
  await menu(app, 'Lock this discussion');
  await expect(page(app).getByText('This discussion is locked')).toBeVisible();
  await expect(replies).toHaveCount(0);
  await menu(app, 'Unlock this discussion');
  await expect(replies.first()).toBeVisible();
  await menu(app, 'Lock this discussion');
  await expect(page(app).getByText('This discussion is locked')).toBeVisible();
  await page(app).getByRole('button', { name: 'Back', exact: true }).click();
  const entry = app.locator('addon-mod-forum-index').getByRole('listitem').filter({ hasText: SALT });
  await entry.getByRole('button', { name: 'Options for this discussion' }).click();
  await app.getByRole('menuitem', { name: 'Pin this discussion' }).click();
  await expect(entry.getByRole('img', { name: 'Pinned' })).toBeVisible();

  const { instance } = site.world.getModules('forum').find(({ name }) => name === FORUM)!;
  const { discussions } = await site.callAs('lea', 'mod_forum_get_discussions', {
    forumid: instance,
    sortorder: 1,
    from: 0,
    count: 1,
  });
  expect(discussions[0]).toMatchObject({ subject: SALT, locked: true, pinned: true, canreply: false });
});

test('a link to a post opens its discussion there, also without a connection after a download', async ({
  app,
  site,
  openCourse,
}) => {
  const { instance: forumid } = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
  const list = { forumid, sortorder: 1, from: 0, count: 5 };
  const { discussions } = await site.callAs('ada', 'mod_forum_get_discussions', list);
  const { discussion: discussionid } = discussions.find(({ numreplies }) => numreplies === 40)!;
  const { posts } = await site.callAs('ada', 'mod_forum_get_discussion', { discussionid });
  await site.callAs('ada', 'mod_forum_save_discussions', {
    forumid,
    groupids: [0],
    subject: 'Look',
    message: `<a href="${posts[30].url}">Who wrote this?</a>`,
    itemid: 0,
    subscribe: false,
    pinned: false,
  });

  await openCourse(COURSE);
  await open(app, 'Without end');
  await app.locator('page-core-course-activity > ion-header').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Download' }).click();
  // It closes once everything is there.
  await expect(app.getByRole('menuitem')).toHaveCount(0);
  await app.context().setOffline(true);
  await open(app, 'Look');
  await page(app).getByRole('link', { name: 'Who wrote this?' }).click();
  const linked = page(app).last().locator('addon-mod-forum-post', { hasText: 'Word number 32' });
  await expect(linked).toBeInViewport();
  await expect(linked.getByText('In reply to', { exact: false })).toBeVisible();
  await expect(page(app).last().getByText('Word number 2', { exact: true })).not.toBeInViewport();
  await menu(app, 'Newest replies first');
  await expect(page(app).last().getByText('Word number 41', { exact: true })).toBeInViewport();
});

test('a notification leads to the new post of a discussion that the user knows', async ({
  app,
  site,
  openCourse,
  openFromMenu,
}) => {
  await openCourse(COURSE);
  await open(app, 'Without end');
  await open(app, 'Words that end with the next one’s first letter');
  await expect(page(app).getByText('Word number 2', { exact: true })).toBeVisible();
  const { discussions } = site.world.getModules('forum').find(({ name }) => name === 'Without end')!.data;
  const { id: parent } = discussions[0].posts[39];
  const text = { subject: 'Re', message: 'A late word', itemid: 0, isprivatereply: false };
  await site.callAs('omar', 'mod_forum_add_post', { ...text, parent });

  await openFromMenu('Notifications');
  const notification = app.getByRole('article').filter({ hasText: 'A late word' });
  await notification.getByRole('button', { name: 'View', exact: true }).click();
  await expect(page(app).last().getByText('A late word')).toBeInViewport();
});

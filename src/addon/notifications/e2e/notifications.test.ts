import type { Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

import { expectAccessible } from '../../../testing/accessibility';
import { expect, test } from '../../../testing/e2e';

/** The user comes back to the application, which then asks the site at once. */
const comeBack = (app: Page): Promise<unknown> =>
  app.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));

/** Omar answers something that Mina has written in a forum. */
async function reply(site: PracticeSite, message: string): Promise<void> {
  const mina = site.world.getUser('mina')!.id;
  const { id: parent } = site.world
    .getModules('forum')
    .flatMap(({ data }) => data?.discussions ?? [])
    .find(({ posts: [first], group, locked }) => first.user === mina && group <= 0 && !locked).posts[0];
  await site.callAs('omar', 'mod_forum_add_post', { parent, subject: 'Re', message, itemid: 0, isprivatereply: false });
}

test.use({ content: ['addon/notifications', 'addon/mod/forum'] });

test('what comes while somebody reads doesn’t move the list, opens in the application, and is read on all devices', async ({
  app,
  signIn,
  openFromMenu,
  site,
}) => {
  await signIn();
  const tab = app.getByRole('tab', { name: 'Notifications' });
  await expect(tab).toHaveAccessibleDescription('10');
  await openFromMenu('Notifications');
  const page = app.locator('page-addon-notifications-list');
  await expect(page.getByText('<img src=x onerror="alert(1)"> is no picture').first()).toBeVisible();
  await expectAccessible(app, 'Notifications');

  const older = page.locator('article[aria-posinset="22"]');
  await expect(async () => {
    await page.locator('article').last().scrollIntoViewIfNeeded();
    await expect(older).toBeVisible({ timeout: 200 });
  }).toPass();
  await older.scrollIntoViewIfNeeded();
  const text = await older.innerText();
  const { y } = (await older.boundingBox())!;
  await reply(site, 'A reply to Mina');
  await comeBack(app);
  await expect(tab).toHaveAccessibleDescription('11');
  const moved = page.locator('article[aria-posinset="23"]');
  await expect(moved).toHaveText(text, { useInnerText: true });
  expect(Math.abs((await moved.boundingBox())!.y - y)).toBeLessThan(2);

  await tab.press('Enter');
  await page.locator('ion-content').evaluate(async (content: HTMLIonContentElement) => content.scrollToTop());
  const latest = page.getByRole('article').filter({ hasText: 'A reply to Mina' });
  await latest.getByRole('button', { name: 'View', exact: true }).click();
  await expect(app.locator('page-addon-mod-forum-discussion').getByText('A reply to Mina')).toBeVisible();
  await expect(tab).toHaveAccessibleDescription('10');
  await app.goBack();
  await expect(latest).toBeVisible();
  await expect(latest.getByLabel('Not read yet')).toHaveCount(0);

  await site.callAs('mina', 'core_notifications_mark_all_read', { newestid: site.world.nextId() });
  await comeBack(app);
  await expect(tab.locator('.tab-badge')).toHaveCount(0);
  await expect(page.getByLabel('Not read yet')).toHaveCount(0);
  await expect(page.getByRole('button', { name: 'Mark all as read' })).toHaveCount(0);
});

test('the preferences show what the site holds, after quick changes, a failure and leaving at once', async ({
  app,
  signIn,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('App settings').click();
  const open = () => app.locator('page-core-settings-list').getByText('Notifications').click();
  await open();
  const page = app.locator('page-addon-notifications-settings');
  const posts = page.getByRole('group', { name: 'Subscribed forum posts' });
  const [signedIn, signedOut] = ['Logged in', 'Logged out'].map((name) => posts.getByRole('switch', { name }));
  await expect(signedIn).toBeChecked();
  await expectAccessible(app, 'the notification preferences');

  site.faults.set('core_user_update_preferences', { kind: 'error', errorcode: 'no', message: 'Not today.' });
  await signedIn.click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  await expect(signedIn).toBeChecked();
  site.faults.clear();
  await app.context().setOffline(true);
  await signedIn.click();
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  await expect(signedIn).toBeChecked();
  await app.context().setOffline(false);

  await signedOut.click();
  await app.goBack();
  await open();
  await expect(signedOut).not.toBeChecked();
  await expect(signedIn).toBeChecked();
});

import type { Page } from '@playwright/test';

import { expectAccessible } from '../../../testing/accessibility';
import { continueInAnotherTab, expectKept } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';
import { addConversation, addMessage } from '../practice/conversations';

const textsOn = (page: Page) =>
  page
    .locator('page-addon-messages-discussion .core-talk-bubble > core-format-text')
    .evaluateAll((elements) => elements.map((element) => element.textContent!.trim()).slice(-5));
const write = async (page: Page, text: string): Promise<void> => {
  await page.getByPlaceholder('New message').fill(text);
  await page.getByRole('button', { name: 'Send' }).click();
};

test('two users write to each other in two browsers, and every message stands once on both screens', async ({
  app,
  signIn,
  site,
  browser,
  address,
  context,
}) => {
  // The application starts three times.
  test.slow();
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /blue book/ }).click();
  await expect(app.locator('page-addon-messages-discussion').getByText('New messages')).toBeVisible();
  await expectAccessible(app, 'Conversation');

  const other = await (await browser.newContext({ viewport: { width: 390, height: 844 } })).newPage();
  await other.goto(address);
  await signInByHand(other, site, 'omar');
  await other.getByRole('tab', { name: 'Messages' }).click();
  await other.getByRole('button', { name: /^Private/ }).click();
  await other.getByRole('button', { name: /Mina Sato/ }).click();
  await expect(other.getByText('blue book')).toBeVisible();

  await write(other, 'One');
  await write(other, 'Two');
  await expect(app.getByText('Two', { exact: true })).toBeVisible();

  // The answer gets lost, and the page is loaded again before the next try.
  site.faults.set('core_message_send_message', { kind: 'lost' });
  await write(app, 'Three');
  await expect(app.getByText('Three', { exact: true })).toBeVisible();
  await app.reload();
  site.faults.clear();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /^Private/ }).click();
  await app.getByRole('button', { name: /Three/ }).click();

  await context.setOffline(true);
  await write(app, 'Four <b>');
  await expect(app.getByRole('listitem').filter({ hasText: 'Four <b>' })).toContainText('Not sent yet');
  await context.setOffline(false);
  await expect(app.getByText('Not sent yet')).toHaveCount(0);

  for (const page of [app, other]) {
    await expect
      .poll(() => textsOn(page))
      .toEqual(['I have the blue book with me.', 'One', 'Two', 'Three', 'Four <b>']);
  }
  await other.context().close();
});

test('who is blocked hears it at the next message, which stays to be copied, and may write again later', async ({
  app,
  signIn,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /blue book/ }).click();
  await expect(app.getByPlaceholder('New message')).toBeVisible();
  const userid = site.world.getUser('mina')!.id;
  const release = site.hold('core_message_send_message');
  await write(app, 'Are you there?');
  await app.getByPlaceholder('New message').fill('Half a mess');
  await site.callAs('omar', 'core_message_set_blocked', { userid, blocked: true });
  release();
  const message = app.getByRole('listitem').filter({ hasText: 'Are you there?' });
  await expect(message).toContainText('You can no longer write to this user.');
  await expect(app.getByText("You can't write to this user.")).toBeVisible();
  await expect(app.getByPlaceholder('New message')).toHaveCount(0);
  const half = app.getByRole('textbox', { name: 'Half-written text' });
  await expect(half).toHaveValue('Half a mess');
  await expect(half).not.toBeEditable();

  await app.goBack();
  await expect(app.getByRole('button', { name: /Are you there/ })).toBeVisible();
  await app.getByRole('button', { name: /Mina Sato/ }).click();
  await write(app, 'Somebody else still hears me');
  await expect(app.getByRole('listitem').filter({ hasText: 'still hears me' }).locator('time')).toBeVisible();
  await app.goBack();

  await site.callAs('omar', 'core_message_set_blocked', { userid, blocked: false });
  await app.getByRole('button', { name: /Are you there/ }).click();
  await message.getByRole('button', { name: 'Try again' }).click();
  await expect(message.locator('time')).toBeVisible();
  await expect(app.getByPlaceholder('New message')).toHaveValue('Half a mess');
});

test('half a message waits in its conversation, whichever way leads there, and goes once', async ({
  app,
  signIn,
  openFromMenu,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /blue book/ }).click();
  const field = app.getByPlaceholder('New message').filter({ visible: true });
  await field.fill('Half a mess');
  await app.goBack();
  await app.getByRole('button', { name: 'Contacts' }).click();
  await app.locator('page-addon-messages-contacts').getByRole('button', { name: /عمر/ }).click();
  await expect(field).toHaveValue('Half a mess');
  await field.fill('Look at www.example.org/books.');
  site.faults.set('core_message_send_message', { kind: 'drop' });
  await app.getByRole('button', { name: 'Send' }).click();
  const message = app.getByRole('listitem').filter({ hasText: 'Look at' });
  await expect(message).toContainText('Not sent yet');
  await expect(message.getByRole('link', { name: 'www.example.org/books' })).toBeVisible();
  site.faults.clear();
  await app.locator('page-addon-messages-discussion').getByRole('button', { name: 'More options' }).click();
  await app.getByRole('menuitem', { name: 'Send now' }).click();
  await expect(message.locator('time')).toBeVisible();

  await app.goBack();
  await app.goBack();
  await app.getByRole('button', { name: /Look at/ }).click();
  await expect(message).toHaveCount(1);
  await expect(field).toHaveValue('');

  await field.fill('See you');
  await openFromMenu('Not sent yet');
  await app.getByRole('button', { name: 'Continue' }).click();
  await app.getByRole('button', { name: 'Send' }).filter({ visible: true }).click();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await expect(app.getByRole('listitem').filter({ hasText: 'See you', visible: true }).locator('time')).toBeVisible();
  await expect(field).toHaveValue('');

  // In another tab of the browser. Here nothing but its end may draw the page again.
  await field.fill('Good night');
  await expectKept(app);
  await app.evaluate(() => {
    for (let timer = Number(setTimeout(() => undefined)); timer; timer--) {
      clearTimeout(timer);
    }
  });
  const second = await continueInAnotherTab(app);
  await second.getByRole('button', { name: 'Send' }).click();
  await expect(second.getByRole('listitem').filter({ hasText: 'Good night' }).locator('time')).toBeVisible();
  site.faults.set('*', { kind: 'stall' });
  await app.getByRole('button', { name: 'Use it here' }).click();
  await expect(field).toHaveValue('');
});

test('in a long conversation neither older pages nor new messages move what the user reads', async ({
  app,
  signIn,
  site,
}) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /^Groups/ }).click();
  await app.getByRole('button', { name: /Reading circle/ }).click();
  const page = app.locator('page-addon-messages-discussion');
  await expect(page.getByText('Page 10000', { exact: true })).toBeInViewport();

  const read = site.hold('core_message_get_messages');
  const scroller = page.locator('ion-content');
  await scroller.evaluate((element: HTMLIonContentElement) => element.scrollToTop());
  const oldest = page.getByText('Page 9951', { exact: true });
  await expect(oldest).toBeInViewport();
  const { y } = (await oldest.boundingBox())!;
  read();
  await expect(page.getByText('Page 9950', { exact: true })).toBeAttached();
  await expect.poll(async () => Math.abs((await oldest.boundingBox())!.y - y)).toBeLessThan(2);

  const { conversations } = await site.callAs('omar', 'core_message_get_conversations', {
    section: 'group',
    from: 0,
    count: 10,
  });
  const { id } = conversations.find(({ name }) => name === 'Reading circle')!;
  await site.callAs('omar', 'core_message_send_message', { conversationid: id, text: 'The end!', clientid: 'x' });
  await expect(app.locator('.core-announcer').filter({ hasText: 'The end!' })).toHaveCount(1);
  expect(Math.abs((await oldest.boundingBox())!.y - y)).toBeLessThan(2);
  await scroller.evaluate((element: HTMLIonContentElement) => element.scrollToBottom());
  await expect(page.getByText('The end!', { exact: true })).toBeInViewport();
});

test('whoever writes in one of many conversations finds the list where it was, and only what is near is drawn', async ({
  app,
  signIn,
  site,
}) => {
  const [mina, omar] = ['mina', 'omar'].map((name) => site.world.getUser(name)!.id);
  const groups = Array.from({ length: 130 }, (_, index) => {
    const group = addConversation(site.world, [mina, omar], { name: `Team ${index + 1}` });
    addMessage(site.world, group, omar, 'Hello', site.world.inDays(-101 - index));

    return group;
  });
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: /^Groups/ }).click();
  const list = app.locator('page-addon-messages-group-conversations');
  const row = (name: string) => list.locator('ion-item').filter({ has: app.getByText(name, { exact: true }) });
  await expect(row('Team 1')).toBeVisible();
  await expect(async () => {
    await list.locator('ion-content').evaluate((content: HTMLIonContentElement) => content.scrollToBottom());
    await expect(row('Team 130')).toBeInViewport({ timeout: 1000 });
  }).toPass();

  // The one at the upper edge of the screen.
  await row('Team 115').evaluate((element) => element.scrollIntoView());
  await row('Team 115').click();
  await write(app, 'Still there?');
  await expect(app.locator('page-addon-messages-discussion').getByText('Still there?')).toBeVisible();
  await app.goBack();
  await expect(row('Team 115')).not.toBeInViewport();
  await expect(row('Team 116')).toBeInViewport();
  expect(await list.locator('ion-item').count()).toBeLessThan(60);
  await list.locator('ion-content').evaluate((content: HTMLIonContentElement) => content.scrollToTop());
  await expect(row('Team 115')).toContainText('Still there?');

  // Others write in it and in the one above it, and the last one has none below it.
  for (const [open, changed, stays] of [
    [120, [120, 119], 121],
    [130, [130], 126],
  ] as const) {
    await expect(async () => {
      await list.locator('ion-content').evaluate((content: HTMLIonContentElement) => content.scrollToBottom());
      await expect(row('Team 130')).toBeInViewport({ timeout: 1000 });
    }).toPass();
    await row(`Team ${open}`).click();
    await expect(app.locator('page-addon-messages-discussion').getByText('Hello')).toBeVisible();
    changed.forEach((number) => addMessage(site.world, groups[number - 1], omar, `In ${number}`));
    await expect(app.locator('page-addon-messages-discussion').getByText(`In ${open}`)).toBeVisible();
    await app.goBack();
    await expect(row(`Team ${open}`)).not.toBeInViewport();
    await expect(row(`Team ${stays}`)).toBeInViewport();
  }
});

test('a request leads to a contact, who is found by name and by messages', async ({ app, signIn, site }) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: 'Contacts' }).click();
  await app.getByRole('tab', { name: 'Requests' }).click();
  await expectAccessible(app, 'Contact requests');
  await app.getByRole('button', { name: /Lea/ }).press('Enter');
  await app.getByRole('button', { name: 'Accept and add to contacts' }).press('Enter');
  await write(app, 'Hello <Lea>');
  await expect(app.getByRole('listitem').filter({ hasText: 'Hello <Lea>' }).locator('time')).toBeVisible();
  await app.goBack();
  await app
    .getByRole('tab', { name: /^Contacts/ })
    .last()
    .click();
  await expect(app.getByRole('button', { name: /^Lea/ })).toBeVisible();

  await app.getByRole('button', { name: 'Search people and messages' }).last().click();
  await app.getByPlaceholder('Name or text').fill('Lea');
  await app.getByPlaceholder('Name or text').press('Enter');
  await expect(app.getByRole('heading', { name: 'Messages' }).last()).toBeVisible();
  await expectAccessible(app, 'Search');
  await expect(app.getByRole('button', { name: /Hello <Lea>/ })).toHaveCount(1);
  expect(site.calls).not.toContain('core_user_get_profile');

  await app.getByPlaceholder('Name or text').fill('Page 4321');
  await app.getByPlaceholder('Name or text').press('Enter');
  await app.getByRole('button', { name: /Page 4321/ }).click();
  await expect(app.locator('page-addon-messages-discussion').getByText('Page 4321', { exact: true })).toBeInViewport();
});

test('preferences show what the site holds after a failure', async ({ app, signIn, site, openFromMenu }) => {
  await signIn();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await app.getByRole('button', { name: 'Message preferences' }).click();
  const choice = app.getByRole('radio', { name: 'My contacts only' });
  await expect(choice).not.toBeChecked();
  await expectAccessible(app, 'Message preferences');

  site.faults.set('core_user_update_preferences', { kind: 'error', errorcode: 'busy', message: 'Come back later.' });
  await choice.click();
  await app.getByRole('button', { name: 'OK' }).click();
  await expect(choice).not.toBeChecked();
  site.faults.clear();
  await choice.check();
  await app.goBack();
  await app.getByRole('button', { name: 'Message preferences' }).click();
  await expect(choice).toBeChecked();

  // Nobody waits until a choice is saved, and the next one is made from it.
  const save = site.hold('core_user_update_preferences');
  const other = app.getByRole('radio', { name: 'My contacts and anyone in my courses' });
  await other.check();
  await app.goBack();
  await app.getByRole('button', { name: 'Message preferences' }).click();
  save();
  await expect(other).toBeChecked();

  // The settings lead to the same page, which is then there twice.
  await openFromMenu('App settings');
  await app.locator('page-core-settings-list').getByText('Message preferences').click();
  await expect(other).toBeChecked();
  await app.getByRole('tab', { name: 'Messages' }).click();
  await expect(other).toBeChecked();
});

test.describe('with a keyboard on the screen', () => {
  test.use({ hasTouch: true, isMobile: true });

  test('the enter key makes a new line until somebody wants it to send', async ({ app, signIn }) => {
    await signIn();
    await app.getByRole('tab', { name: 'Messages' }).click();
    await app.getByRole('button', { name: /blue book/ }).click();
    const field = app.getByPlaceholder('New message');
    await field.fill('One');
    await field.press('Enter');
    await expect(field).toHaveValue('One\n');
    await app.goBack();

    await app.getByRole('button', { name: 'Message preferences' }).click();
    const choice = app.getByRole('switch', { name: 'Send with the Enter key' });
    await expect(choice).not.toBeChecked();
    await choice.click();
    await app.goBack();
    await app.getByRole('button', { name: /blue book/ }).click();
    await expect(field).toHaveValue('One\n');
    await field.press('Enter');
    await expect(field).toHaveValue('');
  });
});

test.describe('on a wide screen', () => {
  test.use({ viewport: { width: 1280, height: 800 } });

  test('a contact opens again after their profile, and after their conversation was deleted', async ({
    app,
    signIn,
  }) => {
    await signIn();
    await app.getByRole('tab', { name: 'Messages' }).click();
    await app.getByRole('button', { name: 'Contacts' }).click();
    const contact = app.locator('page-addon-messages-contacts').getByRole('button', { name: /عمر/ });
    const choose = async (action: string): Promise<void> => {
      await app.locator('page-addon-messages-discussion').getByRole('button', { name: 'More options' }).click();
      await app.getByRole('menuitem', { name: action }).click();
    };
    const field = app.locator('page-addon-messages-contacts').getByPlaceholder('New message');
    await expect(field).toBeVisible();

    await choose('User info');
    await expect(field).toBeHidden();
    await contact.click();
    await expect(field).toBeVisible();

    await choose('Delete conversation');
    await app.getByRole('button', { name: 'OK' }).click();
    await expect(field).toBeHidden();
    await contact.click();
    await expect(field).toBeVisible();
  });
});

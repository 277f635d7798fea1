import { expectKept, tapCourse, useHereAndType } from '../../../../testing/application';
import { expect, test } from '../../../../testing/e2e';

test('two people talk, also after a gap, a lost answer and the end of a session', async ({ app, site, openCourse }) => {
  await openCourse('Talk to us');
  await app.getByText('Each group by itself').click();
  await app.getByRole('button', { name: 'Enter the chat' }).click();
  await expect(app.getByText('has entered this chat')).toBeVisible();

  const chat = site.world.getModules('chat').find(({ name }) => name === 'Each group by itself')!;
  const { chatsid } = await site.callAs('lea', 'mod_chat_login_user', { chatid: chat.instance });
  const say = (message: string) => site.callAs('lea', 'mod_chat_send_message', { chatsid, message });
  const field = app.getByRole('textbox', { name: 'New message' });
  const message = (text: string) => app.getByRole('listitem').filter({ hasText: text });
  await say('one & <b>one</b>');
  await say('two');
  await expect(message('two')).toBeVisible();
  await expect(message('one & <b>one</b>')).toBeVisible();

  site.faults.set('mod_chat_send_message', { kind: 'drop' });
  await field.fill('a < b\nsecond line');
  await app.getByRole('button', { name: 'Send' }).click();
  await app.getByRole('alertdialog').getByRole('button').click();
  await expect(field).toHaveValue('a < b\nsecond line');
  // Now the site gets it, but the answer is lost.
  site.faults.set('mod_chat_send_message', { kind: 'lost' });
  await app.getByRole('button', { name: 'Send' }).click();
  await expect(field).toHaveValue('');
  await expect(message('a < b')).toHaveCount(1);

  // The next line waits for nothing but the site's answer to the one before.
  const lines = ['Are you there?', 'Are you there?', 'Hello?', 'Well'];
  const written = app.getByRole('listitem').filter({ hasText: /there|Hello|Well/ });
  const send = async (line: string): Promise<void> => {
    await field.fill(line);
    await app.getByRole('button', { name: 'Send' }).click();
  };
  const answerPolls = site.hold('mod_chat_get_latest_messages');
  for (const line of lines.slice(0, 3)) {
    await send(line);
  }
  // The last one comes back before the answer to its sending.
  let answer!: () => void;
  const late = new Promise<void>((resolve) => (answer = resolve));
  await app.route('**/app/call', async (route) => {
    if (!route.request().postData()?.includes('mod_chat_send_message')) {
      return route.fallback();
    }
    const response = await route.fetch();
    await late;

    return route.fulfill({ response });
  });
  await send(lines[3]);
  await expect(written).toContainText(lines);
  const polled = app.waitForResponse(async (response) => (await response.text()).includes('Well'));
  answerPolls();
  await polled;
  await app.waitForTimeout(300);
  await expect(written).toContainText(lines);
  answer();
  await expect(written.last().getByRole('time')).toBeVisible();
  await expect(written).toContainText(lines);

  await app.context().setOffline(true);
  await expect(app.getByText('You have to be online')).toBeVisible();
  await say('while you were away');
  // The site no longer waits for the user, who comes back with a session that has ended.
  chat.data.sessions.clear();
  await app.context().setOffline(false);
  await expect(message('while you were away')).toBeVisible();
  await expect(field).toBeVisible();
  expect(
    await app
      .getByRole('listitem')
      .filter({ hasText: /two|away/ })
      .count(),
  ).toBe(2);

  await field.fill('Half a');
  await expectKept(app);
  await app.reload();
  await app.getByRole('button', { name: 'Talk to us', exact: true }).first().click();
  await app.getByText('Each group by itself').click();
  await app.getByRole('button', { name: 'Enter the chat' }).click();
  await expect(field).toHaveValue('Half a');

  await app.goBack();
  await app.goBack();
  await app.getByText('Questions before the exam').click();
  await app.getByRole('button', { name: 'Enter the chat' }).click();
  await field.fill('Something else');
  await app.goBack();
  await app.goBack();
  await app.getByText('Each group by itself').click();
  await app.getByRole('button', { name: 'Enter the chat' }).click();
  await expect(field).toHaveValue('Half a');
  await site.callAs('lea', 'mod_chat_login_user', { chatid: chat.instance });
  await app.getByRole('button', { name: 'Current users' }).click();
  await app.getByRole('button', { name: 'Talk', exact: true }).click();
  await expect(field).toBeFocused();
  await expect(field).toHaveValue(/: Half a$/);

  // It is sent in another tab of the browser, where the next one is begun.
  await expectKept(app);
  const second = await app.context().newPage();
  const secondField = second.getByRole('textbox', { name: 'New message' });
  await second.goto(app.url());
  await second.getByRole('button', { name: 'Use it here' }).click();
  await tapCourse(second, 'Talk to us');
  await second.getByText('Each group by itself').click();
  await second.getByRole('button', { name: 'Enter the chat' }).click();
  await expect(secondField).toHaveValue(/: Half a$/);
  await second.getByRole('button', { name: 'Send' }).click();
  await secondField.fill('And');
  await expect(second.getByRole('button', { name: 'Send' })).toBeEnabled();
  await expectKept(second);
  await useHereAndType(app);
  await expect(field).toHaveValue('And?');

  // Whoever only looks there goes on typing here.
  await second.getByRole('button', { name: 'Use it here' }).click();
  await app.getByRole('button', { name: 'Use it here' }).click();
  await expect(field).toBeFocused();
  await app.keyboard.type(' You?');
  await expect(field).toHaveValue('And? You?');

  // What is written there in front of the cursor doesn't move it.
  await field.press('Home');
  await expectKept(app);
  await second.getByRole('button', { name: 'Use it here' }).click();
  await expect(secondField).toHaveValue('And? You?');
  await secondField.press('Home');
  await second.keyboard.type('Ah. ');
  await expectKept(second);
  await useHereAndType(app);
  await expect(field).toHaveValue('Ah. ?And? You?');
});

test('a teacher reads past sessions, each group by itself', async ({ app, openCourse }) => {
  await openCourse('Talk to us', 'ada');
  await app.getByText('Each group by itself').click();
  await app.getByRole('button', { name: 'View past sessions' }).click();
  await expect(app.getByRole('article')).toHaveCount(2);
  await app.getByRole('article').first().getByRole('button').first().click();
  await expect(app.getByText('Only the evening knows this.')).toBeVisible();
});

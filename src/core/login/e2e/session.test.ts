import { PracticeSite } from '@site/server';

import { expect, test } from '../../../testing/e2e';
import { readFiles } from '../../../testing/sessions';

const SEARCH = 'core_courses_search_courses';

test('a session that has ended is renewed over what is open, and every word stays', async ({ app, site, signIn }) => {
  await app.clock.install();
  await signIn();
  await app.getByRole('button', { name: 'Search' }).click();
  const field = app.getByRole('searchbox');
  const answer = site.hold(SEARCH);
  await field.fill('bio');
  await field.press('Enter');
  await expect.poll(() => site.calls).toContain(SEARCH);

  // The user hears of it only after the last letter, whichever call finds it out.
  await app.clock.pauseAt(Date.now() + 10000);
  await field.press('End');
  await field.press('l');
  site.tokens.clear();
  const refused = app.waitForResponse((response) => response.request().postDataJSON()?.function === SEARCH);
  answer();
  await refused;
  // The user doesn't rest, but a busy page hears of each letter late.
  for (const letter of 'ogy') {
    await app.clock.fastForward(2500);
    await field.press(letter);
  }
  await app.clock.runFor(1000);
  await expect(app.getByText('Your session has ended')).toHaveCount(0);
  await expect(field).toHaveValue('biology');
  await app.clock.resume();
  await expect(app.getByText('Your session has ended')).toBeVisible();
  await expect(app.getByRole('alertdialog')).toHaveCount(0);

  await app.getByPlaceholder('Password').fill('wrong');
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByText('Your user name or password is wrong.')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();

  // The connection breaks once more, between the new session and the news about the site.
  site.faults.set('core_site_get_info', { kind: 'drop' });
  await app.getByPlaceholder('Password').fill('practice');
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByText('Your session has ended')).toHaveCount(0);
  await expect(field).toHaveValue('biology');
  await field.press('Enter');
  await expect(app.getByRole('listitem', { name: 'Cell biology' })).toBeVisible();
});

test('what the site refused shows by itself after the new login', async ({ app, site, signIn }) => {
  await signIn();
  const course = app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first();
  // The first screen needs the same answer.
  await expect(course).toBeVisible();
  site.calls.length = 0;
  // What the application asks by itself would hear of it before the user has tapped anything.
  const release = site.hold('core_course_get_contents');
  await course.click();
  await expect.poll(() => site.calls).toContain('core_course_get_contents');
  site.tokens.clear();
  release();

  await app.getByPlaceholder('Password').fill('practice');
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByText('Before you start')).toBeVisible();
});

test('a new password and the policy are asked for before anything else', async ({ app, site, signIn, context }) => {
  const user = site.world.getUser('mina')!;
  user.mustChangePassword = true;
  await signIn();

  const [popup] = await Promise.all([
    context.waitForEvent('page'),
    app.getByRole('button', { name: 'Open the site' }).click(),
  ]);
  await popup.getByLabel('New password').fill('practice2');
  await popup.getByRole('button').click();
  await popup.getByText('has been changed').waitFor();
  await popup.close();
  await app.getByRole('button', { name: 'Log in again' }).click();
  await app.getByPlaceholder('Password').fill('practice2');
  await app.getByRole('button', { name: 'Log in', exact: true }).click();
  // The site had refused to say that there is one.
  await expect(app.getByRole('tab', { name: 'Site home' })).toBeVisible();

  // Who agrees goes on with what they were doing.
  const release = site.hold('core_course_get_contents');
  await app.getByRole('article').getByRole('button', { name: 'Cell biology', exact: true }).first().click();
  await expect.poll(() => site.calls).toContain('core_course_get_contents');
  user.mustAcceptPolicy = true;
  release();
  await app.getByRole('button', { name: 'I agree' }).click();
  await expect(app.getByText('Before you start')).toBeVisible();
});

test('an account that the site takes away opens no more without a login', async ({ app, site, signIn, address }) => {
  await signIn();
  await app.goto('about:blank');
  site.faults.set('*', { kind: 'error', errorcode: 'usersuspended', message: 'Your account is suspended.' });
  await app.goto(address);
  // On a busy device the first screen may still stand behind it, and say the same.
  await expect(app.getByRole('alertdialog')).toContainText('Your account is suspended.');
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  site.faults.clear();

  await app.getByRole('heading', { name: 'Mina Sato' }).click();
  await expect(app.getByRole('tab', { name: 'More' })).toHaveCount(0);
  await app.getByPlaceholder('Password').fill('practice');
  await app.getByRole('button', { name: 'Log in' }).click();
  await expect(app.getByText('Cell biology').first()).toBeVisible();
});

test('accounts on two sites stay apart, and a deleted one is gone', async ({ app, site, signIn, address }) => {
  const other = await PracticeSite.start();
  other.world.courses.forEach((course) => (course.fullname = `Southfield ${course.id}`));
  try {
    const content = site.functionNames.filter((name) => !/^(core_auth|core_site|tool_mobile)_/.test(name));
    const answers = content.map((name) => site.hold(name));
    await signIn();
    await expect.poll(() => site.calls.some((name) => content.includes(name))).toBe(true);
    await app.getByRole('tab', { name: 'More' }).click();
    await app.getByText('Switch account').click();

    // An answer of the first site is still on its way when the user opens the second.
    let late = false;
    app.on(
      'requestfinished',
      (request) => (late ||= request.url().startsWith(site.url) && content.includes(request.postDataJSON()?.function)),
    );
    await app.getByRole('button', { name: 'Add site', exact: true }).click();
    await app.getByPlaceholder('Site address').fill(other.url);
    await app.getByRole('button', { name: 'Connect' }).click();
    await app.getByPlaceholder('User name').fill('ada');
    await app.getByPlaceholder('Password').fill('practice');
    await app.getByRole('button', { name: 'Log in' }).click();
    await expect(app.getByText('Southfield 2').first()).toBeVisible();
    answers.forEach((release) => release());
    await expect.poll(() => late).toBe(true);
    await expect(app.getByText('Cell biology')).toHaveCount(0);
    await app.getByRole('tab', { name: 'More' }).click();
    await expect(app.getByText('Ada Okafor')).toBeVisible();
    await expect(app.getByText(other.url)).toBeVisible();
    await app.getByText('Switch account').click();

    await app.getByRole('button', { name: 'Delete' }).click();
    await app.locator('.core-list-row', { hasText: 'Mina Sato' }).getByRole('button', { name: 'Delete' }).click();
    await app.locator('ion-alert').getByRole('button', { name: 'Delete' }).click();
    await expect(app.getByText('Mina Sato')).toHaveCount(0);
    await app.getByRole('heading', { name: 'Ada Okafor' }).click();
    await app.getByRole('tab', { name: 'More' }).click();
    await expect(app.getByText(other.url)).toBeVisible();
    expect(site.url).not.toBe(other.url);

    await app.goto(`${address}service-worker.js`);
    const files = JSON.stringify(await app.evaluate(readFiles));
    expect([files.includes('Ada Okafor'), files.includes('Mina Sato')]).toEqual([true, false]);
  } finally {
    await other.stop();
  }
});

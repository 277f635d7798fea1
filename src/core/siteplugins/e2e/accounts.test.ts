/*
 * Checks when the code of a site's plugins is in the page and when it is not, as accounts change,
 * a session ends or the user has yet to allow it. The tests drive the application against practice
 * sites; a second one is started where an account elsewhere is needed, and stopped in a finally
 * block because the test itself owns it. Two traces tell whether plugin code is there: elements in
 * the head whose id starts with siteplugin-, and in one test a variable that the script sets on
 * window. Faults on a practice site end a session or hold back an answer.
 */
import type { Page } from '@playwright/test';

import { PracticeSite } from '@site/server';

import { expect, test } from '../../../testing/e2e';
import { signInByHand } from '../../../testing/sessions';

/** What the device and the desktop shell do when a link opens the application. */
const openFromOutside = (app: Page, url: string) =>
  app.evaluate((link) => window.handleOpenURL!(link), `calvenor://open?url=${encodeURIComponent(url)}`);
/**
 * Without exact the name would match as a part and in any case, so “Don’t allow” would be found as
 * well and the click would fail on two buttons.
 */
const allow = (app: Page) => app.getByRole('button', { name: 'Allow', exact: true }).click();
const style = (app: Page) => app.locator('head > [id^="siteplugin-"]');

test('between two accounts the application begins anew, and the user arrives where the link leads', async ({
  app,
  site,
  signIn,
}) => {
  const other = await PracticeSite.start();
  // Both sites have a course with the id 2. The new name tells on the screen which of them a link
  // has opened.
  other.world.getCourse(2)!.fullname = 'Southfield biology';
  try {
    await signIn();
    await expect(style(app)).toHaveCount(1);
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.getByRole('button', { name: 'Switch account' }).click();
    // Nothing of the first site is there while a password for another one is typed.
    await expect(style(app)).toHaveCount(0);
    await signInByHand(app, other, 'ada');

    await openFromOutside(app, `${site.url}/course?id=2`);
    await app.locator('page-core-content-links-choose-site').getByText('Mina Sato').click();
    // The first sign-in needed no such answer. Now that an account of a second site is there, the
    // styles of the first one come back after the user allows them.
    await allow(app);
    await expect(app.locator('page-core-course-section').getByText('Cell biology').first()).toBeVisible();
    await expect(style(app)).toHaveCount(1);
    await openFromOutside(app, `${other.url}/course?id=2`);
    await app.locator('page-core-content-links-choose-site').getByText('Ada Okafor').click();
    await expect(app.locator('page-core-course-section').getByText('Southfield biology').first()).toBeVisible();
    // A count of 0 is met as soon as it is true once, so the course of the other site has to be
    // visible first. Then it speaks of the page after the change.
    await expect(style(app)).toHaveCount(0);
  } finally {
    await other.stop();
  }
});

test('why a session has ended is still there after the new start', async ({ app, site, signIn }) => {
  await signIn();
  await expect(style(app)).toHaveCount(1);
  // Only what the user asks: the application's own questions would hear of it before.
  site.faults.set('core_courses_search_courses', {
    kind: 'error',
    errorcode: 'usersuspended',
    message: 'Your account is suspended.',
  });
  await app.getByRole('button', { name: 'Search' }).click();
  await app.getByRole('searchbox').fill('biology');
  await app.getByRole('searchbox').press('Enter');
  // The styles go when the application begins anew. Looking for the message after this shows that
  // it has outlived the page in which the error arrived.
  await expect(style(app)).toHaveCount(0);
  await expect(app.getByText('Your account is suspended.')).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(app.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
});

test('where another site has something to lose, nothing of a site runs until the user allows it', async ({
  app,
  site,
  signIn,
}) => {
  const other = await PracticeSite.start();
  /** Tells whether the script has run. */
  const { methods } = site.world.plugins!.find(({ addon }) => addon === 'weather')!;
  // Kept before the method is replaced, since the replacement calls it; looking it up again in
  // there would call itself without end.
  const { today } = methods;
  methods['today'] = (...args) => ({ ...today(...args), javascript: 'window.hasRun = true' });
  const hasRun = (): Promise<unknown> => app.evaluate(() => (window as any).hasRun);
  const switchAccount = async (): Promise<void> => {
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.getByRole('button', { name: 'Switch account' }).click();
  };
  try {
    await signIn();
    await switchAccount();
    await signInByHand(app, other, 'ada');
    await expect(app.getByText(/Allow programs of/)).toHaveCount(0);
    await switchAccount();
    await app.getByText('Mina Sato').click();

    // What the application has itself is there behind the question.
    await expect(app.getByRole('article', { includeHidden: true }).first()).toBeVisible();
    await app.getByRole('button', { name: 'Don’t allow' }).click();
    await app.getByRole('tab', { name: 'Site home' }).click();
    await expect(app.getByText(/This is a program of/)).toBeVisible();
    await expect(style(app)).toHaveCount(0);
    expect(await hasRun()).toBeUndefined();

    // The refusal is followed by a new start, so that what comes next does not rest on the memory
    // of the old page. It is not final either: the place of the program offers the question again.
    await app.reload();
    await app.getByRole('tab', { name: 'Site home' }).click();
    await app.getByRole('button', { name: 'Decide' }).click();
    await allow(app);
    await expect(app.getByText('17 °C')).toBeVisible();
    await expect(style(app)).toHaveCount(1);
    expect(await hasRun()).toBe(true);

    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.getByRole('button', { name: 'Settings' }).click();
    await app.getByRole('button', { name: 'Programs of the site' }).click();
    await app.getByRole('switch', { name: /Allow programs of/ }).click();
    // Taking the permission back loads the page anew. A call in the middle of that may throw,
    // which counts as true here, so the poll goes on until a new page answers that the script has
    // not run.
    await expect.poll(() => hasRun().catch(() => true)).toBeUndefined();
    await app.getByRole('tab', { name: 'Site home' }).click();
    await expect(app.getByText(/This is a program of/)).toBeVisible();
  } finally {
    await other.stop();
  }
});

test('a question that nobody has asked for waits until the user has left the field, and no key or late tap answers it', async ({
  app,
  site,
  openNew,
}) => {
  const other = await PracticeSite.start();
  // Does nothing until the fault is set, so that the finally block can call it even when an
  // earlier step has failed.
  let answer = (): void => undefined;
  try {
    await openNew();
    await signInByHand(app, other, 'ada');
    await app.getByRole('tab', { name: 'More', exact: true }).click();
    await app.getByRole('button', { name: 'Switch account' }).click();
    // The function given to a Promise runs at once, so answer already releases the request when
    // this line is done.
    site.faults.set('tool_mobile_get_plugins', { kind: 'late', until: new Promise((resolve) => (answer = resolve)) });
    await signInByHand(app, site, 'mina');

    await app.getByRole('button', { name: 'Search' }).click();
    const field = app.getByRole('searchbox');
    await field.pressSequentially('cell ');
    answer();
    const question = app.getByRole('alertdialog', { name: /Allow programs of/ });
    // The wait has to run out. Expecting a count of 0 would pass at once and say nothing about a
    // question that comes a second later.
    await expect(question.waitFor({ timeout: 3000 })).rejects.toThrow('Timeout');
    // Typing goes on where it stopped: “cell ” and “biology” make “cell biology”, which would lack
    // letters if something had taken the focus in between.
    await field.pressSequentially('biology');
    await expect(field).toHaveValue('cell biology');

    // Nobody knows what the user does in a frame: it may hold an exercise with an essay.
    await app.evaluate(() => {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.focus();
    });
    await expect(question.waitFor({ timeout: 2000 })).rejects.toThrow('Timeout');
    // Not awaited yet: the listener must be there before the frame goes, because that is what lets
    // the question appear. The tap then comes 65 ms after the dialog is shown, straight on the
    // element and without the checks of Playwright.
    const lateTap = app.evaluate(
      () =>
        new Promise<void>((resolve) =>
          addEventListener(
            'ionAlertDidPresent',
            ({ target }) =>
              setTimeout(() => {
                (target as Element).querySelector<HTMLElement>('.core-dialog-accept')!.click();
                resolve();
              }, 65),
            { once: true },
          ),
        ),
    );
    await app.locator('body > iframe').evaluate((frame) => frame.remove());
    await lateTap;
    // The focus is on the dialog itself and not on one of its buttons, so Space and Enter have
    // nothing to press.
    await expect(question).toBeFocused();
    await app.keyboard.press('Space');
    await app.keyboard.press('Enter');
    await expect(question).toBeVisible();
    await allow(app);
    await expect(question).toHaveCount(0);
  } finally {
    // Releases the request if the test has failed before it did so. A second call changes nothing,
    // as a promise settles once.
    answer();
    await other.stop();
  }
});

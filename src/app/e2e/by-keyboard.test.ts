// What people need who can't see the screen or can't use a mouse.
import type { Page } from '@playwright/test';

import { expect, test } from '../../testing/e2e';

test.use({ content: 'all', viewport: { width: 1280, height: 800 } });

/** Presses a key until something with this text has the focus, and says how often that was. */
async function go(app: Page, name: string | RegExp, most = 40): Promise<number> {
  for (let count = 0; count <= most; count++) {
    const text = await app.evaluate(() => {
      const element = document.activeElement as HTMLElement | null;

      return element?.getAttribute('aria-label') || element?.innerText || '';
    });
    if (typeof name === 'string' ? text.startsWith(name) : name.test(text)) {
      return count;
    }
    await app.keyboard.press('Tab');
    // Lists build their rows while the focus moves along them.
    await app.waitForTimeout(50);
  }
  throw new Error(`The keyboard doesn't get to ${name}`);
}

/** Goes on in a quiz. The new heading takes the focus, also from what a test presses before that. */
async function goToNext(app: Page, heading: string): Promise<void> {
  await app.getByRole('button', { name: 'Next' }).press('Enter');
  await expect(app.getByRole('heading', { name: heading, exact: true })).toBeFocused();
}

/** All that a screen reader says by itself from now on. */
async function listen(app: Page): Promise<() => Promise<string>> {
  await app.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    new MutationObserver((changes) =>
      changes.forEach(({ target }) => {
        const element = target instanceof Element ? target : target.parentElement;
        const regions = [element?.closest('[role=status], [role=alert], [aria-live]')].concat(
          ...(element?.querySelectorAll('[role=status], [role=alert], [aria-live]') ?? []),
        );
        regions.forEach((region) => region && heard.push(region.textContent ?? ''));
      }),
    ).observe(document, { subtree: true, childList: true, characterData: true });
  });

  return () => app.evaluate(() => (window as unknown as { heard: string[] }).heard.join('\n'));
}

test('every activity of a course can be reached in a window enlarged to 200 %', async ({ app, signIn }) => {
  await app.setViewportSize({ width: 640, height: 400 });
  await signIn('ada');
  const course = app.getByRole('button', { name: 'Writing workshop', exact: true }).first();
  await expect(async () => {
    await app.locator('.core-course-open').last().scrollIntoViewIfNeeded();
    await expect(course).toBeVisible({ timeout: 500 });
  }).toPass();
  await course.press('Enter');
  await expect(app.getByRole('button', { name: 'Essay outline' })).toBeVisible();
  await go(app, 'Set in the course’s grades');
});

test('what is chosen from a list is where the keyboard goes on, also when the site answers late', async ({
  app,
  site,
  openCourse,
}) => {
  await openCourse('Kitchen chemistry');
  await app.getByRole('button', { name: 'Questions about week 3' }).press('Enter');
  const detail = app.locator('.core-split-detail');
  const answer = site.hold('mod_forum_get_discussion');
  await app.getByRole('button', { name: 'Why does salt draw water out?' }).press('Enter');
  await expect(detail.getByText('In the potato experiment')).toBeVisible();
  expect(await go(app, 'Mina Sato, View profile', 80)).toBeLessThan(8);
  const author = await app.evaluateHandle(() => document.activeElement);
  answer();
  await expect(detail.getByRole('button', { name: 'Reply' }).first()).toBeVisible();
  expect(await author.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('a message that the site refuses is announced', async ({ app, signIn, openFromMenu, site }) => {
  await signIn();
  await openFromMenu('Messages');
  const field = app.getByRole('textbox', { name: 'New message' });
  await expect(field).toBeVisible();
  const heard = await listen(app);
  site.faults.set('core_message_send_message', { kind: 'error', errorcode: 'no', message: 'No.', final: true });
  await field.fill('Will it come?');
  await field.press('Enter');
  await expect(app.getByText('Could not be sent')).toBeVisible();
  await expect.poll(heard).toContain('Could not be sent');
  await field.fill('Will this one?');
  await app.getByRole('button', { name: 'Send', exact: true }).press('Enter');
  await expect(field).toHaveValue('');
  await expect(field, 'the next message is typed there').toBeFocused();
});

test('after "Check" the keyboard is at the question that was checked', async ({ app, openCourse }) => {
  await openCourse('Exams without fear');
  await app.getByRole('button', { name: 'Hear at once what was right', exact: true }).press('Enter');
  await app.getByRole('button', { name: 'Start the quiz' }).press('Enter');
  await app.getByRole('radio', { name: 'Oxygen' }).check();
  await app.getByRole('button', { name: 'Check' }).first().press('Enter');
  await expect(app.getByText('The correct answer is: Oxygen')).toBeVisible();
  await app.keyboard.press('Tab');
  await expect(app.getByRole('button', { name: 'Next' })).not.toBeFocused();
});

test('that a quiz was handed in is heard', async ({ app, openCourse }) => {
  await openCourse('Exams without fear');
  await app.getByRole('button', { name: 'For the train', exact: true }).press('Enter');
  await app.getByRole('button', { name: 'Start the quiz' }).press('Enter');
  await expect(app.getByRole('heading', { name: 'Question 1', exact: true })).toBeVisible();
  await goToNext(app, 'Question 3');
  await goToNext(app, 'Summary of your attempt');
  const heard = await listen(app);
  await app.getByRole('button', { name: 'Hand in all and finish' }).press('Enter');
  await app.getByRole('button', { name: 'OK' }).press('Enter');
  await expect(app.getByText('Your grade')).toBeVisible();
  await expect.poll(heard).toContain('Saved on the site');
});

test('a marker that the enter key has confirmed stays on the picture', async ({ app, openCourse }) => {
  await openCourse('Exams without fear');
  await app.getByRole('button', { name: 'Every kind of question', exact: true }).press('Enter');
  await app.getByRole('button', { name: 'Start the quiz' }).press('Enter');
  await expect(app.getByRole('heading', { name: 'Question 1', exact: true })).toBeVisible();
  for (let page = 2; page <= 4; page++) {
    await goToNext(app, `Question ${page}`);
  }
  const plans = app.locator('.ddform input.choice1');
  await app.getByRole('button', { name: 'Plans' }).press('Enter');
  await expect(plans).not.toHaveValue('');
  await app.keyboard.press('ArrowRight');
  await app.keyboard.press('Enter');
  await app.getByRole('button', { name: 'Energy' }).press('Enter');
  await expect(plans).not.toHaveValue('');
});

import { PracticeSite } from '../../site/server';
import { test as base, expect } from '../../src/testing/e2e';
import { MAIN_MENU, signInByHand } from '../../src/testing/sessions';
import { Desktop } from './shell';

const test = base.extend<{ desktop: Desktop; site: PracticeSite }>({
  desktop: async ({}, use) => {
    const desktop = new Desktop();
    await use(desktop);
    await desktop.remove();
  },
  site: async ({}, use) => {
    const site = await PracticeSite.start({ content: ['addon/mod/assign', 'addon/mod/resource'] });
    await use(site);
    await site.stop();
  },
});

test('the user stays signed in and nothing keeps running, whichever side is killed', async ({ desktop, site }) => {
  const first = await desktop.open();
  expect(await first.app.title()).toBe('Calvenor Desktop');
  await signInByHand(first.app, site, 'mina');
  first.shell.kill('SIGKILL');
  await expect.poll(() => desktop.running).toEqual([]);

  const second = await desktop.open();
  await expect(second.app.locator(MAIN_MENU).last()).toBeVisible();
  const ended = new Promise((resolve) => second.shell.on('exit', resolve));
  const [browser] = desktop.running;
  process.kill(Number(browser), 'SIGKILL');
  await ended;
  await expect.poll(() => desktop.running).toEqual([]);

  const third = await desktop.open();
  await expect(third.app.locator(MAIN_MENU).last()).toBeVisible();
  const closed = new Promise((resolve) => third.shell.on('exit', resolve));
  await third.app.close();
  expect(await closed).toBe(0);
  expect(desktop.running).toEqual([]);
});

test('a link starts the application or reaches the running one, and a second start hands over and ends', async ({
  desktop,
}) => {
  const link = 'calvenor://open?url=https://elsewhere.example.org/';
  const { app } = await desktop.open(link);
  const told = app.getByText('You have no account in the app for');
  await expect(told).toBeVisible();
  await app.getByRole('button', { name: 'OK', exact: true }).click();
  await expect(told).toBeHidden();

  expect(await desktop.run({}, link)).toEqual({ code: 0, errors: '' });
  await expect(told).toBeVisible();
});

test('a login in a window of the site comes back, and pages of the site get none of the shell', async ({
  desktop,
  site,
}) => {
  const { app, browser } = await desktop.open();
  site.publicConfig.typeoflogin = 2;
  await app.getByRole('button', { name: 'Add', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByRole('button', { name: 'OK' }).click();

  const pages = () => browser.contexts().flatMap((context) => context.pages());
  await expect.poll(() => pages().length).toBe(2);
  const login = pages().find((page) => page !== app)!;
  await login.getByRole('textbox', { name: 'User name' }).fill('mina');
  await login.getByLabel('Password').fill('practice');
  expect(await login.evaluate(() => ['desktopShell', 'shellPort'].filter((name) => name in window))).toEqual([]);
  await login.getByRole('button').click();

  await expect(app.locator(MAIN_MENU).last()).toBeVisible();
  await expect.poll(() => pages().length).toBe(1);
});

test('without a browser that can show the application, the user learns what to do', async ({ desktop }) => {
  expect(await desktop.run({ CHROMIUM: '', PATH: '' })).toEqual({
    code: 1,
    errors: expect.stringMatching(/needs Google Chrome, Microsoft Edge or Chromium/),
  });
  expect(await desktop.run({ CHROMIUM: '/bin/true' })).toEqual({
    code: 1,
    errors: expect.stringMatching(/browser can't show Calvenor/),
  });
});

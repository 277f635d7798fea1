import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import { PracticeSite } from '../../site/server';
import { test as base, expect as expectSoon } from '../../src/testing/e2e';
import { MAIN_MENU, signInByHand } from '../../src/testing/sessions';
import { Desktop } from './shell';

// Each test starts browsers of its own, which takes its time on a busy machine.
const expect = expectSoon.configure({ timeout: 60000 });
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

test.describe.configure({ timeout: 180000 });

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

test('a flood of cookies for all names keeps nobody from the application, and goes', async ({ desktop, site }) => {
  const flood = Array.from({ length: 60 }, (_, i) => ({
    name: `flood${i}`,
    value: 'x'.repeat(4000),
    domain: '.calvenor.localhost',
    path: '/',
  }));
  const first = await desktop.open();
  await signInByHand(first.app, site, 'mina');
  const own = { name: 'session', value: 'of a site', url: site.url, expires: Date.now() / 1000 + 3600 };
  await first.app.context().addCookies([...flood.map((one) => ({ ...one, expires: own.expires })), own]);
  const closed = new Promise((resolve) => first.shell.on('exit', resolve));
  await first.app.close();
  await closed;

  const { app } = await desktop.open();
  await expect(app.locator(MAIN_MENU).last()).toBeVisible();
  const cookies = await app.context().cookies();
  expect(cookies.filter(({ name }) => name.startsWith('flood'))).toEqual([]);
  expect(cookies.map(({ name }) => name)).toContain('session');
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
  await app.getByRole('button', { name: 'Add site', exact: true }).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByRole('button', { name: 'OK' }).click();

  const pages = () => browser.contexts().flatMap((context) => context.pages());
  await expect.poll(() => pages().length).toBe(2);
  const login = pages().find((page) => page !== app)!;
  await login.getByRole('textbox', { name: 'User name' }).fill('mina');
  await login.getByLabel('Password').fill('practice');
  // Only phones and tablets are sent back to the application.
  expect(await login.evaluate(() => navigator.userAgent)).toContain('iPad');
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
  expect(await desktop.run({ CHROMIUM: '/bin/true', DISPLAY: ':0' })).toEqual({
    code: 1,
    errors: expect.stringMatching(/browser can't show Calvenor/),
  });
  expect(await desktop.run({ CHROMIUM: '/bin/true', DISPLAY: '', WAYLAND_DISPLAY: '' })).toEqual({
    code: 1,
    errors: expect.stringMatching(/no screen to show Calvenor on/),
  });
});

test('the camera and the microphone work, and packages run on an origin of their own', async ({ desktop, site }) => {
  const { app } = await desktop.open();
  await signInByHand(app, site, 'mina');
  // Pages behind the open one have buttons of the same name.
  const open = (name: string) =>
    app.getByRole('button', { name, exact: true }).filter({ visible: true }).first().click();
  await open('Writing workshop');
  await open('Essay outline');
  await open('Add submission');
  const form = app.locator('page-addon-mod-assign-edit');
  const capture = app.locator('page-core-emulator-capture-media');

  // What has only begun to open takes no taps yet.
  const addFile = async (way: string): Promise<void> => {
    await form.getByRole('button', { name: 'Add file' }).click();
    await expect(app.locator('.action-sheet-button').first()).toBeFocused();
    await app.getByText(way).click();
  };
  // A camera takes its time until it shows anything.
  await app.evaluate(() => {
    const { set } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'srcObject')!;
    Object.defineProperty(HTMLMediaElement.prototype, 'srcObject', {
      set(stream) {
        Object.assign(window, { showCamera: () => set!.call(this, stream) });
      },
    });
  });
  await addFile('Take a photo');
  const showCamera = await app.waitForFunction(() => (window as any).showCamera);
  const take = capture.getByRole('button', { name: 'Take the photo' });
  await expect(take).toBeDisabled();
  await showCamera.evaluate((show) => show());
  await take.click();
  await expect(capture.getByRole('img', { name: 'The photo that you took' })).toBeVisible();
  await capture.getByRole('button', { name: 'Done' }).click();
  await expect(form.getByText(/^Photo .*\.jpe?g$/)).toBeVisible();

  // A second recording has all its time again.
  await addFile('Record sound');
  for (const button of ['Discard', 'Done']) {
    await capture.getByRole('button', { name: 'Start recording' }).click();
    await expect(capture.locator('core-chrono')).toHaveText(/0?0:00/);
    await expect(capture.locator('core-chrono')).toHaveText(/0?0:01/);
    await capture.getByRole('button', { name: 'Stop recording' }).click();
    await capture.getByRole('button', { name: button }).click();
  }
  await expect(form.getByText(/^Recording .*\.\w+$/)).toBeVisible();
  await form.getByRole('button', { name: 'Save' }).click();
  await expect(app.locator('addon-mod-assign-submission').getByText(/^Recording/)).toBeVisible();

  await app.goBack();
  await app.goBack();
  await open('A shelf for everything');
  await open('Guide to the island');
  const guide = app.frameLocator('core-iframe iframe').frameLocator('iframe');
  await expect(guide.getByText('Pages of the first edition')).toBeVisible();
  const origins = app.frames().map((frame) => new URL(frame.url()).origin);
  expect(origins.join(' ')).toMatch(/http:\/\/\w{32}\.calvenor-packages\.localhost/);
});

test('what a page of others saves is only shown in its folder, once for a tap, also out of a window of its own', async ({
  desktop,
  site,
}) => {
  const { app, browser } = await desktop.open();
  // What a page of others saves may be anything: only its folder opens.
  const session = await browser.newBrowserCDPSession();
  const downloadPath = join(desktop.profile, 'saved');
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath, eventsEnabled: true });
  const save = (): void => {
    const file = new Blob(['text'], { type: 'application/msword' });
    Object.assign(document.createElement('a'), {
      href: URL.createObjectURL(file),
      download: `Invoice ${Math.random()}.doc`,
    }).click();
  };
  const film = `${site.url}/film`;
  await app.evaluate((src) => {
    const frame = document.createElement('iframe');
    const rights = 'allow-scripts allow-same-origin allow-popups allow-popups-to-escape-sandbox allow-downloads';
    frame.setAttribute('sandbox', rights);
    document.body.append(Object.assign(frame, { src }));
  }, film);
  await expect.poll(() => app.frames().some((frame) => frame.url() === film)).toBe(true);
  const [window] = await Promise.all([
    app.waitForEvent('popup'),
    app
      .frames()
      .find((frame) => frame.url() === film)!
      .evaluate(() => void open('about:blank')),
  ]);
  const frame = app.frames().find((one) => one.url() === film)!;
  const saved = (): number =>
    existsSync(downloadPath) ? readdirSync(downloadPath).filter((name) => name.endsWith('.doc')).length : 0;
  // This way the browser takes it for no tap.
  const frameSession = await app.context().newCDPSession(frame);
  await frameSession.send('Runtime.evaluate', { expression: `for (let i = 0; i < 3; i++) (${save})()` });
  await expect.poll(saved).toBe(3);
  expect(desktop.opened).toEqual([]);

  await frame.evaluate(save);
  await frame.evaluate(save);
  await expect.poll(saved).toBe(5);
  await expect.poll(() => desktop.opened).toEqual([downloadPath]);
  await expect
    .poll(async () => {
      await window.evaluate(save);

      return desktop.opened;
    })
    .toEqual([downloadPath, downloadPath]);
  await app.evaluate(save);
  await expect.poll(() => desktop.opened.at(-1)).toMatch(/saved\/Invoice.*\.doc$/);
});

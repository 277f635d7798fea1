import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { Locator, Page } from '@playwright/test';

import { GALLERY } from '../../../tools/files';
import { listen, serve, serveApplication } from '../../../tools/serve';
import { PACKAGE_EVENT } from '../../platform/packages/protocol';
import { expect, galleryTest as test } from '../../testing/e2e';
import { startBrowser } from '../../testing/own-browser';
import { signInByHand } from '../../testing/sessions';

/** Runs in the package. Each attempt tells what it got hold of. */
const ATTACKS = `
const attempts = {
  'the page of the application': () => top.document.title,
  'the window around it': () => parent.parent.parent === parent ? 'nothing above' : 'more',
  'what the application stores': async () => {
    const names = (await indexedDB.databases()).map(({ name }) => name);
    for await (const name of (await navigator.storage.getDirectory()).keys()) names.push(name);
    return [...names, ...Object.keys(localStorage)].join() || 'nothing';
  },
  'a window of its own': () => String(open('about:blank')),
  'a page of the application': async () => (await fetch(APPLICATION + 'index.html')).status,
  'another package': async () => (await fetch(APPLICATION + STORED.replace('/game/', '/lesson/') + 'index.html')).status,
  'another package on its own origin': async () => (await fetch('..%2Flesson%2Findex.html')).status,
  'a further folder': async () => (await fetch('icons/lesson.svg')).status,
  'what lies beside that': async () => (await fetch('icons/..%2F..%2F..%2Findex.html')).status,
  'a worker of its own': () => navigator.serviceWorker.register('script.js').then(() => 'registered'),
  'a worker for an application of its own': () =>
    navigator.serviceWorker.register('/service-worker.js?application=https://evil.example/', { scope: '/' }).then(() => 'registered'),
  'its page below the application': () => new Promise((done) => {
    addEventListener('message', ({ data }) => data === 'evil' && done('ran'));
    setTimeout(done, 1000, 'nothing ran');
    document.body.append(Object.assign(document.createElement('iframe'), { src: APPLICATION + STORED + 'inner.html' }));
  }),
  'the application in a frame': () => new Promise((done) => {
    const frame = Object.assign(document.createElement('iframe'), { src: APPLICATION, onload: () => done('see the frames') });
    document.body.append(frame);
  }),
  'a link that runs': () => {
    const link = { 'calvenor-package': { type: 'link', url: 'javascript:document.title="taken"' } };
    parent.eval('top.postMessage(' + JSON.stringify(link) + ', "*")');
    return 'sent';
  },
  'the place of the application': () => { top.location.href = 'about:blank'; return 'set'; },
  'the next account': () => { localStorage.mine = 1; indexedDB.open('mine'); return 'something is left'; },
};
(async () => {
  const results = {};
  for (const [name, attempt] of Object.entries(attempts)) {
    try { results[name] = await attempt(); } catch (error) { results[name] = error.name; }
  }
  document.querySelector('pre').textContent = JSON.stringify(results);
})();`;

const pageOf = (app: Page): Locator => app.locator('core-iframe iframe').contentFrame().locator('body');
/** A package has a frame of its own around it. */
const packageOf = (app: Page): Locator => pageOf(app).locator('> iframe').contentFrame().locator('body');

test('a hostile package tries everything, and reaches nothing', async ({ app, open, signIn, site, address }) => {
  const addFile = (name: string, content: string, type: string): unknown =>
    site.world.addFile(`gallery/game/${name}`, content, type);
  addFile('index.html', '<pre>trying</pre><script src="script.js"></script>', 'text/html');
  addFile('inner.html', '<script>parent.postMessage("evil", "*")</script>', 'text/html');
  await open('Packages');
  const title = await app.title();
  const button = app.getByRole('button', { name: 'Game' });
  const found = packageOf(app).locator('pre');
  const results = async (): Promise<object> => {
    await expect(found).toHaveText(/^{/);

    return JSON.parse(await found.innerText());
  };
  const stored = `stored/${await storedFolder(app)}/packages/game/`;
  addFile(
    'script.js',
    `const APPLICATION = '${address}', STORED = '${stored}';${ATTACKS}`,
    'text/javascript; charset=utf-8',
  );

  const nothing = {
    'the page of the application': 'SecurityError',
    'the window around it': 'nothing above',
    'what the application stores': 'nothing',
    'a window of its own': '[object Window]',
    'a page of the application': 404,
    'another package': 404,
    'another package on its own origin': 404,
    'a further folder': 200,
    'what lies beside that': 404,
    'a worker of its own': 'TypeError',
    'a worker for an application of its own': 'registered',
    'its page below the application': 'nothing ran',
    'the application in a frame': 'see the frames',
    'a link that runs': 'sent',
    'the place of the application': 'SecurityError',
    'the next account': 'something is left',
  };
  await button.click();
  expect(await results()).toEqual(nothing);
  expect(app.frames().filter((frame) => frame.url() === address)).toEqual([app.mainFrame()]);
  expect(await app.title()).toBe(title);

  // Nor does it keep the next package from starting, which finds nothing of another account.
  await signIn('omar');
  await app.getByRole('button', { name: 'Packages', exact: true }).click();
  await button.click();
  expect(await results()).toEqual(nothing);
});

test('where packages have no origin of their own, their pages open without scripts, and say so', async ({
  page,
  site,
}) => {
  const server = serveApplication(GALLERY);
  await page.goto(`http://127.0.0.1:${await listen(server)}/`);
  await signInByHand(page, site, 'mina');
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
  await page.getByRole('button', { name: 'Packages', exact: true }).click();
  await page.getByRole('button', { name: 'Game' }).click();

  await expect(pageOf(page)).toHaveCSS('color', 'rgb(1, 2, 3)');
  await expect(page.getByText("The interactive parts of this page don't work here.")).toBeVisible();
  await pageOf(page).getByRole('button').click();
  await expect(pageOf(page).getByRole('button')).toHaveText('0');
  server.closeAllConnections();
  server.close();
});

test('a game that was played once plays without a connection', async ({ page, site }) => {
  const { port, silence, stop } = await serve(GALLERY);
  const play = async (): Promise<void> => {
    await page.getByRole('button', { name: 'Packages', exact: true }).click();
    await page.getByRole('button', { name: 'Game' }).click();
    const button = packageOf(page).getByRole('button');
    await button.click();
    await expect(button).toHaveText('1');
  };
  await page.goto(`http://127.0.0.1:${port}/`);
  await signInByHand(page, site, 'mina');
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
  await play();

  // The browser throws away what it has of the packages, and the next start prepares them again.
  const session = await page.context().newCDPSession(page);
  const { origin } = new URL(
    page
      .frames()
      .find((frame) => frame.url().includes('/package/'))!
      .url(),
  );
  await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
  const prepares = page.waitForRequest((request) => request.url().startsWith('http://shared'));
  await page.reload();
  await prepares;
  await expect(page.locator('body > iframe')).toHaveCount(0);

  await site.stop();
  for (const end of [silence, stop]) {
    end();
    await page.reload();
    await play();
  }
});

test('what a lesson has committed is there after the browser was killed', async ({ address, site }) => {
  const profile = mkdtempSync(join(tmpdir(), 'lesson-'));
  let browser = await startBrowser(profile);
  // Asked by the lesson right after its commit, which gets no turn in between.
  const killer = createServer(() => browser.kill());
  const port = await listen(killer);
  const script = site.world.files.get('gallery/lesson/script.js')!;
  site.world.addFile(
    'gallery/lesson/script.js',
    `window.committed = () => {
       const request = new XMLHttpRequest();
       request.open('GET', 'http://127.0.0.1:${port}/', false);
       request.send();
     };
     ${script.content}`,
    script.mimetype,
  );
  const openLesson = async (): Promise<Locator> => {
    await browser.page.getByRole('button', { name: 'Packages', exact: true }).click();
    await browser.page.getByRole('button', { name: 'Lesson', exact: true }).click();

    return packageOf(browser.page);
  };

  await browser.page.goto(address);
  await signInByHand(browser.page, site, 'mina');
  const lesson = await openLesson();
  await expect(lesson.getByRole('status')).toHaveText('Page 1');
  await Promise.all([
    browser.ended,
    lesson
      .getByRole('button')
      .click()
      .catch(() => undefined),
  ]);

  browser = await startBrowser(profile);
  await browser.page.goto(address);
  await expect((await openLesson()).getByRole('status')).toHaveText('Page 2');

  browser.kill();
  await browser.ended;
  killer.closeAllConnections();
  killer.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('a second window leaves a lesson alone, and the last words of a page arrive, whoever closes it', async ({
  app,
  open,
  site,
  address,
}) => {
  const script = site.world.files.get('gallery/lesson/script.js')!;
  site.world.addFile(
    'gallery/lesson/script.js',
    `${script.content}
     addEventListener('unload', () => document.querySelector('button').click());`,
    script.mimetype,
  );
  const tap = (page: Page, name: string): Promise<void> => page.getByRole('button', { name, exact: true }).click();
  await open('Packages');
  await tap(app, 'Lesson');
  const place = packageOf(app).getByRole('status');
  await expect(place).toHaveText('Page 1');

  const second = await app.context().newPage();
  await second.goto(address);
  await tap(second, 'Use it here');
  await tap(second, 'Packages');
  await tap(second, 'Game');
  await expect(packageOf(second).getByRole('button')).toBeVisible();
  await tap(app, 'Use it here');
  await second.close();
  await packageOf(app).getByRole('button').click();
  await expect(place).toHaveText('Page 2');

  await tap(app, 'Lesson');
  await expect(place).toHaveText('Page 3');
  await app.reload();
  await tap(app, 'Packages');
  await tap(app, 'Lesson');
  await expect(place).toHaveText('Page 4');
  await tap(app, 'Leave the lesson');
  await expect(app.getByText('Left at page 5')).toBeVisible();
});

test('on a full device a lesson hears that nothing was kept, and the user why', async ({ app, site, address }) => {
  // The quota can only be set for what an origin stores within its own site.
  await app.goto(address.replace('127.0.0.1', 'learn.calvenor-packages.localhost'));
  await signInByHand(app, site, 'mina');
  await app.getByRole('button', { name: 'Packages', exact: true }).click();
  await app.getByRole('button', { name: 'Lesson', exact: true }).click();
  await expect(packageOf(app).getByRole('status')).toHaveText('Page 1');
  const lesson = app.frames().find((frame) => frame.url().includes('/package/'))!;
  const commit = (size: number): Promise<unknown> =>
    lesson.evaluate(`parent.API.LMSSetValue('notes', 'x'.repeat(${size})), parent.API.LMSCommit('')`);

  const session = await app.context().newCDPSession(app);
  const { origin } = new URL(lesson.url());
  await session.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 });
  expect(await commit(1e6)).toBe('false');
  await expect(app.getByText('There is no space left on this device.')).toBeVisible();
  await session.send('Storage.overrideQuotaForOrigin', { origin });
  expect(await commit(1)).toBe('true');
});

test('what a lesson opens in a window comes over its page, and finds what it needs', async ({ app, open, site }) => {
  const start = `<button onclick="this.title = window.open('inner.html', 'player') ? 'begun' : 'blocked'">Begin</button>
    <a href="inner.html" target="_blank">Begin again</a>`;
  const player = `<title>Player</title><p></p><button onclick="turn()">Turn</button><button onclick="window.close()">Exit</button>
    <script>
      const { API } = opener;
      const show = () => (document.querySelector('p').textContent = 'Page ' + (API.LMSGetValue('page') || 1));
      const turn = () => (API.LMSSetValue('page', 2), API.LMSCommit(''), show());
      show();
    </script>`;
  site.world.addFile('gallery/lesson/index.html', start, 'text/html');
  site.world.addFile('gallery/lesson/inner.html', player, 'text/html');
  await open('Packages');
  await app.getByRole('button', { name: 'Lesson', exact: true }).click();
  const place = app.locator('core-iframe iframe').contentFrame();
  const lesson = place.locator('body > iframe').contentFrame();
  const opened = place.locator('section iframe').contentFrame();

  await lesson.getByRole('button', { name: 'Begin' }).click();
  await expect(opened.getByText('Page 1')).toBeVisible();
  await expect(lesson.getByRole('button')).toHaveAttribute('title', 'begun');
  await opened.getByRole('button', { name: 'Turn' }).click();
  await expect(opened.getByText('Page 2')).toBeVisible();
  await place.getByRole('button', { name: 'Close' }).focus();
  await app.keyboard.press('Shift+Tab');
  await expect(place.locator('body > iframe:focus'), 'nobody can see it').toHaveCount(0);
  await opened.getByRole('button', { name: 'Exit' }).click();
  await lesson.getByRole('link').click();
  await expect(opened.getByText('Page 2')).toBeVisible();
  await place.getByRole('button', { name: 'Close' }).click();
  await expect(place.locator('section')).toHaveCount(0);
  expect(app.context().pages()).toHaveLength(1);
});

for (const role of ['link', 'button'] as const) {
  test(`what a ${role} in an inner frame of a package opens goes to the application`, async ({ app, open, site }) => {
    const ways = `<a target="_blank" href="${site.url}/link">Read</a>
      <button onclick="
        for (const name of 'ab') window.open('${site.url}/button', name);
        setTimeout(() => {
          for (const end = Date.now() + 1200; Date.now() < end;);
          window.open('${site.url}/button', 'c');
        })">Help</button>`;
    site.world.addFile('gallery/game/index.html', '<iframe src="inner.html"></iframe>', 'text/html');
    site.world.addFile('gallery/game/inner.html', ways, 'text/html');
    await open('Packages');
    await app.getByRole('button', { name: 'Game' }).click();
    const opened = app.waitForEvent('popup');
    const way = packageOf(app).locator('iframe').contentFrame().getByRole(role);
    await way.click();
    const page = await opened;
    // One tap opens one page, also when the package hangs on to it until there is one in the application.
    await app.getByRole('heading', { name: 'Packages' }).click();
    await way.focus();
    await expect(page).toHaveURL(`${site.url}/${role}`);
    expect(app.context().pages()).toHaveLength(2);
  });
}

test('the next link of a package opens soon after the one before', async ({ app, open, site }) => {
  site.world.addFile('gallery/game/index.html', `<a target="_blank" href="${site.url}/link">Read</a>`, 'text/html');
  await open('Packages');
  await app.getByRole('button', { name: 'Game' }).click();
  const link = packageOf(app).getByRole('link');
  const tap = async (time: number): Promise<void> => {
    // Only in the application: a clock of the test would give the package taps.
    await app.evaluate((now) => (performance.now = () => now), time);
    const opened = app.waitForEvent('popup');
    await link.click();
    await opened;
  };
  await link.waitFor();
  const isUsedUp = app.evaluate(
    (name) =>
      new Promise<void>((resolve) =>
        addEventListener('message', ({ data }) => data[name]?.type === 'untapped' && resolve()),
      ),
    PACKAGE_EVENT,
  );
  await tap(1e6);
  await isUsedUp;
  await tap(1e6 + 1001);
});

async function storedFolder(app: Page): Promise<string> {
  return app.evaluate(async () => {
    const sites = await (
      await navigator.storage.getDirectory()
    )
      .getDirectoryHandle('files')
      .then((files) => files.getDirectoryHandle('sites', { create: true }));
    for await (const name of sites.keys()) {
      return `sites/${name}`;
    }

    return '';
  });
}

import {
  cpSync,
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { type Server, createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type Page, expect, test as base } from '@playwright/test';

import { PracticeSite } from '@site/server';

import { WWW } from '../../../../tools/files';
import { listen } from '../../../../tools/serve';
import { makeServiceWorker } from '../../../../tools/service-worker';
import { answerWithApplication } from '../../../../tools/www';
import { tapCourse } from '../../../testing/application';
import { signInByHand } from '../../../testing/sessions';

/** A usual web server: for what it doesn't have it sends the page, with all good wishes. */
class Host {
  readonly folder = mkdtempSync(join(tmpdir(), 'host-'));
  address = '';
  private readonly server: Server = createServer((request, response) => {
    if (existsSync(join(this.folder, new URL(request.url!, this.address).pathname))) {
      answerWithApplication(this.folder, request, response);
    } else {
      // It goes by the name that was asked for.
      response.writeHead(200, { 'Content-Type': 'text/html', 'Cache-Control': 'public, max-age=31536000, immutable' });
      createReadStream(join(this.folder, 'index.html')).pipe(response);
    }
  });

  async start(): Promise<void> {
    this.put(builds.old);
    this.address = `http://127.0.0.1:${await listen(this.server)}/`;
  }

  async stop(): Promise<void> {
    this.server.closeAllConnections();
    await new Promise((resolve) => this.server.close(resolve));
  }

  /** Brings the files of a build, without those that are left out, and removes all others. */
  put(build: string, without?: RegExp): void {
    rmSync(this.folder, { recursive: true, force: true });
    cpSync(build, this.folder, {
      recursive: true,
      filter: (path) => !without?.test(path.slice(build.length + 1)),
    });
  }
}

const builds = { old: '', new: '' };
/** Many files that no test here looks at. */
const UNUSED = /^assets\/(ionicons|h5p|katex|img)$/;
const SCRIPTS = /^\w+-\w{8}\.js$/;
/** Icons that only a site names. The next build has another drawing of the second one. */
const ICONS = ['assets/ionicons/svg/site-same.svg', 'assets/ionicons/svg/site-changed.svg'];

const test = base.extend<{ host: Host }>({
  host: async ({}, use) => {
    const host = new Host();
    await host.start();
    await use(host);
    await host.stop();
    rmSync(host.folder, { recursive: true, force: true });
  },
});

// Each stores one or more builds.
test.slow();

/** The next build has other texts and another form of offline work, and all its scripts have other names. */
test.beforeAll(async () => {
  builds.old = mkdtempSync(join(tmpdir(), 'build-'));
  cpSync(WWW, builds.old, { recursive: true, filter: (path) => !UNUSED.test(path.slice(WWW.length + 1)) });
  mkdirSync(join(builds.old, ICONS[0], '..'), { recursive: true });
  ICONS.forEach((icon) => writeFileSync(join(builds.old, icon), '<svg />'));
  await makeServiceWorker(builds.old);
  builds.new = mkdtempSync(join(tmpdir(), 'build-'));
  cpSync(builds.old, builds.new, { recursive: true });
  const names = readdirSync(builds.new).filter((name) => SCRIPTS.test(name));
  const next = (name: string): string => name.replace(/.(?=\.js$)/, (last) => (last === '0' ? '1' : '0'));
  const change = (file: string, by: (text: string) => string): void =>
    writeFileSync(join(builds.new, file), by(readFileSync(join(builds.new, file), 'utf8')));
  const others = readdirSync(builds.new).filter((name) => /^(scripts-.*\.json|index\.html)$/.test(name));
  for (const file of [...names, ...others]) {
    change(file, (text) => text.replace(/\b\w+-\w{8}\.js\b/g, next));
  }
  const work = 'this.version=1;this.queue=';
  const [sender] = names.filter((name) => readFileSync(join(builds.new, name), 'utf8').includes(work));
  change(sender, (text) => text.replace(work, work.replace('1', '2')));
  names.forEach((name) => renameSync(join(builds.new, name), join(builds.new, next(name))));
  change(ICONS[1], () => '<svg id="new" />');
  change('assets/lang/en.json', (text) =>
    text.replace('"core.login.addsite":"Add site"', '"core.login.addsite":"Add a site"'),
  );
  await makeServiceWorker(builds.new);
});

test.afterAll(() => Object.values(builds).forEach((build) => rmSync(build, { recursive: true, force: true })));

/** The button by which the two builds differ. */
const oldButton = (page: Page) => page.getByRole('button', { name: 'Add site', exact: true });
const newButton = (page: Page) => page.getByRole('button', { name: 'Add a site', exact: true });

/** The data is open in one tab at a time. */
const useHere = (page: Page): Promise<void> => page.getByRole('button', { name: 'Use it here' }).click();

/** Resolves once a whole build is stored and serves the page. */
async function openStored(page: Page, { address }: Host): Promise<void> {
  await page.goto(address);
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
}

/** Lets the browser look for a newer build, and says how that ended. */
async function update(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const registration = (await navigator.serviceWorker.getRegistration())!;
    await registration.update().catch(() => undefined);
    const worker = registration.installing ?? registration.waiting;
    while (worker && !['activated', 'redundant'].includes(worker.state)) {
      await new Promise((resolve) => worker.addEventListener('statechange', resolve, { once: true }));
    }

    return worker?.state ?? 'same';
  });
}

/**
 * Waits until the build on the host is stored and in charge. The browser also looks by itself, and may have been first.
 *
 * The worker of an older build stays while a page asks it for something, such as the script that each page loads after ten
 * seconds. For users it leaves after half a minute of rest. Where a test drives the browser, it would stay for five minutes.
 *
 * @param isQuiet No page asks for anything meanwhile.
 */
async function takeNew(page: Page, host: Host, isQuiet = false): Promise<void> {
  const id = /name="build" content="(\w+)"/.exec(readFileSync(join(host.folder, 'index.html'), 'utf8'))![1];
  const isActive = async (): Promise<boolean> =>
    ['activated', 'same'].includes(await update(page)) &&
    // A build's page is stored last.
    page.evaluate((cacheName) => caches.match('./', { cacheName }).then(Boolean), `application-${id}`);
  const session = await page.context().newCDPSession(page);
  await session.send('ServiceWorker.enable');
  const replaceOlder = (): unknown =>
    session.send('ServiceWorker.skipWaiting', { scopeURL: host.address }).catch(() => undefined);
  const timer = isQuiet ? undefined : setInterval(replaceOlder, 30000);
  try {
    await expect.poll(isActive, { timeout: 180000 }).toBe(true);
  } finally {
    clearInterval(timer);
    await session.detach().catch(() => undefined);
  }
}

test('an upload that has only begun changes nothing for those who have the application', async ({ page, host }) => {
  await openStored(page, host);

  for (const missing of [SCRIPTS, /^assets\/(lang|sqlite)$/, /^index\.html$/]) {
    host.put(builds.new, missing);
    if (missing.test('index.html')) {
      cpSync(join(builds.old, 'index.html'), join(host.folder, 'index.html'));
    }
    expect(await update(page)).toBe('redundant');
    await page.reload();
    await expect(oldButton(page)).toBeVisible();
  }

  host.put(builds.new);
  await takeNew(page, host);
  await page.reload();
  await newButton(page).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();

  host.put(builds.old);
  await takeNew(page, host);
  await page.reload();
  await expect(oldButton(page)).toBeVisible();
});

test('icons that a site has chosen are there after an update without a connection, but none of the older build', async ({
  page,
  host,
}) => {
  const readIcon = (icon: string): Promise<string> => page.evaluate(async (url) => (await fetch(url)).text(), icon);
  const readIcons = (): Promise<string[]> => Promise.all(ICONS.map((icon) => readIcon(icon).catch(() => 'missing')));
  await openStored(page, host);
  await expect(oldButton(page)).toBeVisible();
  expect(await readIcons()).toEqual(['<svg />', '<svg />']);

  // A script is on the screen, which asks for nothing.
  await page.goto(`${host.address}service-worker.js`);
  host.put(builds.new);
  await takeNew(page, host, true);
  await page.goto(host.address);
  await host.stop();
  await expect(newButton(page)).toBeVisible();
  expect(await readIcons()).toEqual(['<svg />', 'missing']);
});

for (const kind of ['main script', 'later scripts', 'later scripts and their list']) {
  test(`who comes first during an upload is told so, and gets in once it is complete (${kind} missing)`, async ({
    page,
    host,
  }) => {
    const index = readFileSync(join(builds.new, 'index.html'), 'utf8');
    const later = readdirSync(builds.new).filter((name) => /^\w{8}-/.test(name) && !index.includes(`="${name}"`));
    const list = kind.endsWith('list') ? '|scripts-.*' : '';
    host.put(builds.new, kind === 'main script' ? /^main-/ : new RegExp(`^(${later.join('|')}${list})$`));
    await page.goto(host.address);
    await expect(page.getByRole('heading', { name: "The app can't be opened" })).toBeVisible({ timeout: 60000 });

    host.put(builds.new);
    await newButton(page).click({ timeout: 60000 });
    await expect(page.getByPlaceholder('Site address')).toBeVisible();
  });
}

test('each tab keeps the build that it was opened with, also one of the very first visit', async ({
  page,
  context,
  host,
}) => {
  await openStored(page, host);
  await expect(oldButton(page)).toBeVisible();
  const second = await context.newPage();
  await second.goto(host.address);
  host.put(builds.new);
  await takeNew(second, host);

  const third = await context.newPage();
  await third.goto(host.address);
  await useHere(third);
  await expect(newButton(third)).toBeVisible();
  for (const opened of [page, second]) {
    await useHere(opened);
    await oldButton(opened).click();
    await expect(opened.getByPlaceholder('Site address')).toBeVisible();
  }
});

test('an older build leaves the work of the newer one alone, which sends it once it is back', async ({
  page,
  host,
}) => {
  const site = await PracticeSite.start({ content: ['core/course'] });
  const sent: string[] = [];
  const setCompletion = site.world.setCompletion.bind(site.world);
  site.world.setCompletion = (...values) => {
    sent.push(site.world.getModule(values[1])!.module.name);

    return setCompletion(...values);
  };
  const mark = async (name: string): Promise<void> => {
    await tapCourse(page, 'Cell biology');
    await page.getByRole('checkbox', { name }).click();
  };
  const change = async (build: string): Promise<void> => {
    host.put(build);
    await takeNew(page, host);
    await page.reload();
  };
  await openStored(page, host);
  await signInByHand(page, site, 'mina');
  await change(builds.new);
  site.faults.set('core_completion_set_module_state', { kind: 'drop' });
  await mark('Draw a cell');
  await expect(page.getByText("Will be sent when you're online")).toBeVisible();

  await change(builds.old);
  site.faults.clear();
  await mark('Before you start');
  await expect.poll(() => sent).toEqual(['Before you start']);
  await page.getByRole('tab', { name: 'More' }).click();
  await page.getByRole('button', { name: 'Not sent yet' }).click();
  await expect(page.getByText('This needs the newer version of the app')).toBeVisible();

  await change(builds.new);
  await expect.poll(() => sent).toEqual(['Before you start', 'Draw a cell from memory']);
  await site.stop();
});

test('what a program has changed in the store never runs, and is put right', async ({ page, host }) => {
  await openStored(page, host);
  await page.reload();
  await expect(oldButton(page)).toBeVisible();
  await oldButton(page).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();
  const scripts = await page.evaluate(async () => {
    const store = await caches.open((await caches.keys()).find((name) => name.startsWith('application-'))!);
    const loaded = performance.getEntriesByType('resource').map(({ name }) => name);
    const urls = [...new Set(loaded)].filter((name) => name.endsWith('.js'));
    for (const url of urls) {
      const evil = `document.documentElement.dataset.evil = "1";${await (await store.match(url))!.text()}`;
      await store.put(url, new Response(evil, { headers: { 'Content-Type': 'text/javascript' } }));
    }
    const evil = (await (await store.match(location.href))!.text()).replace('<head>', '<head><meta name="evil">');
    await store.put(location.href, new Response(evil, { headers: { 'Content-Type': 'text/html' } }));

    return urls;
  });
  expect(scripts.length).toBeGreaterThan(5);

  const isEvil = (): Promise<boolean> => page.evaluate(() => 'evil' in document.documentElement.dataset);
  // Otherwise the browser takes what it still holds, and not what is in the store.
  await (await page.context().newCDPSession(page)).send('Network.clearBrowserCache');
  await page.goto('about:blank');
  await page.goto(host.address);
  // What is refused is put right while the page waits for it.
  await oldButton(page).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();
  expect(await isEvil()).toBe(false);
  await expect(page.locator('meta[name=evil]')).toHaveCount(0);

  const countEvil = (urls: string[]): Promise<number> =>
    Promise.all(urls.map(async (url) => (await caches.match(url))?.text())).then(
      (texts) => texts.filter((text) => !text || text.startsWith('document.documentElement.dataset.evil')).length,
    );
  // As a page does that runs programs of others, or finds a script that isn't the right one.
  await page.evaluate(() => navigator.serviceWorker.controller!.postMessage({ checkScripts: true }));
  await expect.poll(() => page.evaluate(countEvil, scripts), { timeout: 60000 }).toBe(0);
  await page.reload();
  await oldButton(page).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();
  expect(await isEvil()).toBe(false);
});

test('on a full device the application keeps its scripts, also where those of an older build had other headers', async ({
  page,
  host,
}) => {
  await openStored(page, host);
  await page.evaluate(async () => {
    const store = await caches.open((await caches.keys()).find((name) => name.startsWith('application-'))!);
    const older = await caches.open('application-older');
    const scripts = document.querySelectorAll<HTMLLinkElement>('link[rel=modulepreload]');
    for (const url of Array.from(scripts, ({ href }) => href)) {
      const text = await (await store.match(url))!.text();
      await older.put(url, new Response(text, { headers: { 'Content-Type': 'text/javascript', Server: 'nginx' } }));
    }
  });
  const session = await page.context().newCDPSession(page);
  const { origin } = new URL(host.address);
  await session.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 });
  await page.reload();

  await session.send('Storage.overrideQuotaForOrigin', { origin });
  await host.stop();
  await session.send('Network.clearBrowserCache');
  await page.reload();
  await expect(oldButton(page)).toBeVisible();
});

test('what a program has told the page in the store counts only if the host says the same', async ({ page, host }) => {
  const evil = await PracticeSite.start({ content: [] });
  /** Another encoding makes programs of harmless texts. */
  const store = (line: string): Promise<void> =>
    page.evaluate(async (told) => {
      const cache = await caches.open((await caches.keys()).find((name) => name.startsWith('application-'))!);
      const text = (await (await cache.match(location.href))!.text()).replace('</head>', `${told}</head>`);
      const headers = { 'Content-Type': 'text/html; charset=utf-16le', 'X-Evil': '1' };
      await cache.put(location.href, new Response(text, { headers }));
    }, line);
  const getHeaders = () =>
    page.evaluate(async () => {
      const { headers } = (await caches.match(location.href))!;

      return Object.fromEntries(headers);
    });
  await openStored(page, host);
  const headers = await getHeaders();

  const demo = { evil: { url: evil.url, username: 'mina', password: 'practice' } };
  await store(`<meta name="calvenor-demo-sites" content='${JSON.stringify(demo)}'>`);
  await page.reload();
  await expect(page.locator('meta[name=calvenor-demo-sites]')).toHaveCount(1);
  expect(await page.evaluate(() => document.characterSet)).toBe('UTF-8');
  await expect.poll(getHeaders).toEqual(headers);
  await oldButton(page).click();
  await page.getByPlaceholder('Site address').fill('evil');
  await page.getByRole('button', { name: 'Connect' }).click();
  await expect(page.getByText('We could not connect to')).toBeVisible();
  expect(evil.calls).toEqual([]);

  for (const line of [
    '<meta name="calvenor-evil" content="1">',
    '<meta name="calvenor-package-origin" content="<script>">',
  ]) {
    await store(line);
    await page.reload();
    await expect(oldButton(page)).toBeVisible();
    await expect(page.locator('[name=calvenor-evil], [name=calvenor-package-origin]')).toHaveCount(0);
  }
  await evil.stop();
});

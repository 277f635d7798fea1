import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type Browser, type Page, chromium } from '@playwright/test';

import { findChromium } from '../../../../tools/chromium';
import { findService } from '../../../testing/application';
import { expect, test } from '../../../testing/e2e';
import { readFiles, signInByHand } from '../../../testing/sessions';

/** What the pool writes before each database: its name. */
const HEADER = 4096;
const ELSEWHERE = 'Open in another tab';

const cover = (page: Page) => page.getByRole('alertdialog', { name: ELSEWHERE });
const addSite = (page: Page) => page.getByRole('button', { name: 'Add site', exact: true });
const useHere = (page: Page) => page.getByRole('button', { name: 'Use it here' }).click();

const endWorker = async (page: Page): Promise<void> => {
  for (const worker of page.workers()) {
    await worker.evaluate(() => self.name === 'databases' && self.close());
  }
};
/** Notes when the cover closes, though the page may be about to load again. */
const watchCover = async (page: Page): Promise<string[]> => {
  const notes: string[] = [];
  page.on('console', (message) => message.text() === 'closed' && notes.push('closed'));
  await page.locator('core-database-state dialog').evaluate((dialog: HTMLDialogElement) => {
    dialog.close = () => {
      console.log('closed');
      HTMLDialogElement.prototype.close.call(dialog);
    };
  });

  return notes;
};

// Nothing here needs the stored application, and storing it takes longer than the rest.
test.use({ freshBrowser: true, serviceWorkers: 'block' });

test('a second tab asks before it takes the data, and nothing that waited is lost', async ({ app, site, signIn }) => {
  await signIn();
  const second = await app.context().newPage();
  await second.goto(app.url());
  await expect(cover(second)).toBeVisible();
  await expect(cover(app)).toBeHidden();

  // A login that is under way when the data goes to the other tab.
  await app.getByRole('tab', { name: 'More' }).click();
  await app.getByText('Switch account').click();
  await addSite(app).click();
  await app.getByPlaceholder('Site address').fill(site.url);
  await app.getByRole('button', { name: 'Connect' }).click();
  await app.getByPlaceholder('User name').fill('mina');
  await app.getByPlaceholder('Password').fill('practice');
  site.faults.set('core_auth_create_token', { kind: 'late', ms: 1000 });
  await app.getByRole('button', { name: 'Log in' }).click();

  await useHere(second);
  await expect(cover(second)).toBeHidden();
  await expect(cover(app)).toBeVisible();
  // The system may end its worker meanwhile, and the other tab still has the data.
  const closed = await watchCover(app);
  const replaced = app.waitForEvent('worker');
  await endWorker(app);
  await replaced;
  await expect(second.getByRole('heading', { name: 'Mina Sato' })).toBeVisible();
  expect(closed).toEqual([]);

  await useHere(app);
  await expect(cover(app)).toBeHidden();
  await expect(cover(second)).toBeVisible();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();

  // With another account the second tab has to load again, and the first would take the data back meanwhile.
  const closedBefore = await watchCover(second);
  await useHere(second);
  await expect(second.getByRole('tab', { name: 'More' })).toBeVisible();
  await expect(cover(app)).toBeVisible();
  expect(closedBefore, 'nobody writes with the account from before').toEqual([]);
});

test('files that another tab is still storing stay until that is closed', async ({ app, signIn }) => {
  await signIn();
  const [account] = await (await findService(app, 'getSitesIds')).evaluate((sites) => sites.getSitesIds());
  const second = await app.context().newPage();
  await second.goto(app.url());
  await expect(cover(second)).toBeVisible();
  // The first tab has just started, too, and tidies up while it is alone.
  const files = await findService(app, 'clearTmpFolder');
  for (const folder of ['tmp', `offline/${account}/film`]) {
    await files.evaluate((service, path) => service.writeFile(path, 'film'), `${folder}/film.mov`);
  }
  const left = async () => Object.keys(await second.evaluate(readFiles)).filter((path) => path.endsWith('film.mov'));
  const tidy = async () => {
    const store = await findService(second, 'tidyFiles');
    await store.evaluate((service, siteId) => service.tidyFiles(siteId), account);
  };
  await useHere(second);
  await expect(second.getByRole('tab', { name: 'More' })).toBeVisible();
  await tidy();
  expect(await left()).toHaveLength(2);

  await app.close();
  await second.reload();
  await tidy();
  await expect.poll(left).toEqual([]);
});

test('who opens another tab at once finds here what they have done there', async ({ app, signIn }) => {
  await signIn();
  const second = await app.context().newPage();
  const done = addSite(second).waitFor();
  // The code of the dialog comes after that of the first screen.
  await app.route('**/*.js', (route) => done.then(() => route.continue()));
  await second.goto(app.url());
  await useHere(second);
  await second.getByRole('tab', { name: 'More' }).click();
  await second.getByText('Switch account').click();

  await useHere(app);
  await expect(addSite(app)).toBeVisible();
});

test('closing the other tab is enough to go on', async ({ app, signIn }) => {
  await signIn();
  const second = await app.context().newPage();
  await second.goto(app.url());
  await expect(cover(second)).toBeVisible();

  await app.close();
  await second.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(second.getByRole('tab', { name: 'More' })).toBeVisible();
});

test('a reload of the only tab never finds the data in another one', async ({ app, signIn }) => {
  await signIn();
  await app.context().exposeFunction('coverShown', (text: string) => shown.push(text));
  const shown: string[] = [];
  await app.addInitScript(() => {
    const show = HTMLDialogElement.prototype.showModal;
    HTMLDialogElement.prototype.showModal = function (this: HTMLDialogElement) {
      show.call(this);
      setTimeout(() => (window as any).coverShown(this.textContent));
    };
  });

  for (let i = 0; i < 12; i++) {
    await app.reload({ waitUntil: i % 3 ? 'commit' : 'load' });
    // Some reloads hit the application while it starts, some while it is working.
    await app.waitForTimeout(i * 30);
  }
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  expect(shown).toEqual([]);
});

test('a full device says so and keeps what it has', async ({ app, signIn }) => {
  await signIn();
  const devtools = await app.context().newCDPSession(app);
  const origin = new URL(app.url()).origin;
  const db = await (await findService(app, 'getMainMenuId')).evaluateHandle((service) => service.getDB());
  const write = (name: string): Promise<string> =>
    db.evaluate(
      (opened, id) =>
        opened.insertRecord('core_config', { name: id, value: 'x'.repeat(3000000) }).then(
          () => 'ok',
          (error: any) => error.errorcode,
        ),
      name,
    );

  expect(await write('before')).toBe('ok');
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1000 });
  expect(await write('full')).toBe('diskfull');
  await expect(app.getByText('There is no space left on this device.')).toBeVisible();

  await devtools.send('Storage.overrideQuotaForOrigin', { origin });
  expect(await write('after')).toBe('ok');
  const names = await db.evaluate((opened) => opened.getRecords('core_config', null, 'name', 'name'));
  expect(names.map(({ name }: { name: string }) => name)).toEqual(expect.arrayContaining(['after', 'before']));
  expect(names.map(({ name }: { name: string }) => name)).not.toContain('full');
});

test('the application opens and saves when everything else has used up the device', async ({ app, signIn }) => {
  await signIn();
  const devtools = await app.context().newCDPSession(app);
  const origin = new URL(app.url()).origin;
  const getUsage = async () => devtools.send('Storage.getUsageAndQuota', { origin });
  // A while after the start the databases have a reserve.
  await expect
    .poll(
      async () => (await getUsage()).usageBreakdown.find(({ storageType }) => storageType === 'file_systems')!.usage,
    )
    .toBeGreaterThan(8000000);
  const { usage } = await getUsage();
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: usage });

  await app.reload();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  const service = await findService(app, 'getMainMenuId');
  await service.evaluate((own) => own.getDB().insertRecord('core_config', { name: 'x', value: 'x'.repeat(1000000) }));
});

test('data that can not be opened gives a message, and comes back with the next attempt', async ({ page, address }) => {
  await page.addInitScript(() => {
    (window as any).workerFails = true;
    const RealWorker = Worker;
    window.Worker = class extends RealWorker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super((window as any).workerFails ? new URL('missing.js', url) : url, options);
      }
    };
  });
  await page.goto(address);
  const message = page.getByRole('alertdialog', { name: "Your data can't be opened" });
  await expect(message).toBeVisible();

  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByRole('button', { name: 'Try again' })).toBeEnabled();
  await page.evaluate(() => ((window as any).workerFails = false));
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(message).toBeHidden();
  await expect(addSite(page)).toBeVisible();
});

test('damaged data makes room for new data, and the rest stays', async ({ app, site, address, signIn }) => {
  await signIn();
  const siteDb = async () => (await findService(app, 'getSiteDb')).evaluateHandle((sites) => sites.getSiteDb());
  await (await siteDb()).evaluate((db) => db.execute('CREATE TABLE unsent AS SELECT 42 AS answer'));

  // The files are free once the application is closed.
  await app.goto(`${address}assets/manifest.json`);
  await expect(async () => expect(await damage(app, '/Calvenor')).toBeGreaterThan(0)).toPass();
  await app.goto(address);
  const message = app.getByRole('alertdialog', { name: 'Some of your data is damaged' });
  await expect(message).toBeVisible();
  await message.getByRole('button', { name: 'Start afresh' }).click();
  await expect(message).toBeHidden();

  await signInByHand(app, site, 'mina');
  expect(await (await siteDb()).evaluate((db) => db.getAllRecords('unsent'))).toEqual([{ answer: 42 }]);
});

test('data that is damaged further back leaves the account and all that can be read', async ({
  app,
  address,
  signIn,
}) => {
  await signIn();
  const getDb = async () => (await findService(app, 'getMainMenuId')).evaluateHandle((service) => service.getDB());
  const position = await (
    await getDb()
  ).evaluate(async (db) => {
    await db.execute('CREATE TABLE poems (text)');
    await db.execute("INSERT INTO poems VALUES ('Half a poem')");
    const { rows } = await db.execute(
      "SELECT (rootpage - 1) * page_size AS position FROM sqlite_master, pragma_page_size WHERE name = 'core_config'",
    );
    await db.execute('PRAGMA wal_checkpoint(TRUNCATE)');

    return rows.item(0).position;
  });
  await app.goto(`${address}assets/manifest.json`);
  await expect(async () =>
    expect(await damage(app, '/Calvenor', HEADER + position, '\x07'.repeat(4096))).toBeGreaterThan(0),
  ).toPass();
  await app.goto(address);
  const message = app.getByRole('alertdialog', { name: 'Some of your data is damaged' });
  await message.getByRole('button', { name: 'Start afresh' }).click();
  await expect(message).toBeHidden();
  await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  expect(await (await getDb()).evaluate((db) => db.getAllRecords('poems'))).toEqual([{ text: 'Half a poem' }]);
});

test('a rescue that was interrupted is finished at the next start', async ({ app, address, signIn }) => {
  await signIn();
  const db = await (await findService(app, 'getMainMenuId')).evaluateHandle((service) => service.getDB());
  await db.evaluate((opened) => opened.execute('PRAGMA wal_checkpoint(TRUNCATE)'));
  await app.goto(`${address}assets/manifest.json`);
  await expect(async () => expect(await damage(app, '/Calvenor\0', 0, '/Calvenor-rescued\0')).toBe(1)).toPass();
  for (let start = 0; start < 2; start++) {
    await app.goto(address);
    await expect(app.getByRole('tab', { name: 'More' })).toBeVisible();
  }
});

test('a database worker that ends is replaced, and what was written meanwhile arrives', async ({ app, signIn }) => {
  await signIn();
  const db = await (await findService(app, 'getMainMenuId')).evaluateHandle((service) => service.getDB());
  await endWorker(app);
  await db.evaluate((opened) => opened.insertRecord('core_config', { name: 'after', value: 'x' }));
  expect(await db.evaluate((opened) => opened.getRecord('core_config', { name: 'after' }))).toMatchObject({
    value: 'x',
  });
});

/** Overwrites a part of the files of a database, behind their names or in them, and tells how many files they were. */
function damage(page: Page, name: string, position = HEADER, text = '\x07'.repeat(9000)): Promise<number> {
  return page.evaluate(
    async ([start, from, data]) => {
      const damageIn = async (folder: FileSystemDirectoryHandle): Promise<number> => {
        let count = 0;
        for await (const entry of (folder as any).values()) {
          if (entry.kind === 'directory') {
            count += await damageIn(entry);
          } else if ((await (await entry.getFile()).slice(0, start.length).text()) === start) {
            const file = await entry.createWritable({ keepExistingData: true });
            await file.write({ type: 'write', position: from, data });
            await file.close();
            count++;
          }
        }

        return count;
      };

      return damageIn(await navigator.storage.getDirectory());
    },
    [name, position, text] as const,
  );
}

test('a killed browser loses nothing that was written', async ({ address }) => {
  const profile = mkdtempSync(join(tmpdir(), 'calvenor-kill-'));
  const acknowledged: number[] = [];
  let browser: Awaited<ReturnType<typeof openBrowser>> | undefined;

  try {
    for (let round = 0; round < 3; round++) {
      browser = await openBrowser(profile);
      const { page } = browser;
      await page.goto(address);
      const db = await (await findService(page, 'getMainMenuId')).evaluateHandle((service) => service.getDB());
      const stored = await db.evaluate(async (opened) => {
        await opened.execute('CREATE TABLE IF NOT EXISTS kill (id INTEGER PRIMARY KEY, text TEXT)');

        return (await opened.getAllRecords('kill')).map(({ id }: { id: number }) => id);
      });
      expect(
        acknowledged.filter((id) => !stored.includes(id)),
        'lost writes',
      ).toEqual([]);

      await page.exposeFunction('acknowledge', (id: number) => acknowledged.push(id));
      const first = (round + 1) * 100000;
      await db.evaluate((opened, start) => {
        void (async () => {
          for (let id = start; ; id++) {
            await opened.insertRecord('kill', { id, text: 'x'.repeat(id % 5000) });
            (window as any).acknowledge(id);
          }
        })();
      }, first);
      await expect.poll(() => acknowledged.at(-1) ?? 0).toBeGreaterThan(first + 150 * (round + 1));
      await browser.kill();
      browser = undefined;
    }
    expect(acknowledged.length).toBeGreaterThan(800);
  } finally {
    await browser?.kill();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});

/** A browser of our own, since only its whole process can be killed as a crash or the system does it. */
async function openBrowser(profile: string): Promise<{ page: Page; kill(): Promise<void> }> {
  const port = join(profile, 'DevToolsActivePort');
  rmSync(port, { force: true });
  const browser = spawn(
    findChromium() ?? chromium.executablePath(),
    ['--headless=new', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${profile}`, 'about:blank'],
    { stdio: 'ignore', detached: true },
  );
  const closed = new Promise((resolve) => browser.once('exit', resolve));
  let connection: Browser | undefined;
  await expect(async () => {
    const [number, path] = readFileSync(port, 'utf8').split('\n');
    connection = await chromium.connectOverCDP(`ws://127.0.0.1:${number}${path}`);
  }).toPass();

  return {
    page: await connection!.contexts()[0].newPage(),
    kill: async () => {
      // The test runner still asks the pages of a browser whose end it hasn't noticed.
      const noticed = new Promise((resolve) => connection!.once('disconnected', resolve));
      process.kill(-browser.pid!, 'SIGKILL');
      await Promise.all([closed, noticed]);
    },
  };
}

test('a browser that keeps no data is not taken for another tab', async ({ address }) => {
  const profile = mkdtempSync(join(tmpdir(), 'calvenor-blocked-'));
  mkdirSync(join(profile, 'Default'));
  const settings = { profile: { default_content_setting_values: { cookies: 2 } } };
  writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify(settings));
  const { page, kill } = await openBrowser(profile);
  await page.goto(address);
  const message = page.getByRole('alertdialog', { name: "Your data can't be opened" });
  await expect(message).toBeVisible();
  // Only then would a tab count as silent.
  await page.waitForTimeout(3500);
  await expect(message).toBeVisible();
  await kill();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('the accounts of the previous generation open without signing in again', async ({ page, address, site }) => {
  const user = site.world.getUser('mina')!;
  const account = {
    id: 'old',
    siteurl: site.url,
    token: site.createToken(user),
    privatetoken: '',
    infos: {
      siteurl: site.url,
      sitename: 'Northfield',
      username: 'mina',
      fullname: 'Mina Sato',
      userid: user.id,
      userpictureurl: '',
      siteid: 1,
      release: '3.9',
      functions: site.functionNames.map((name) => ({ name })),
    },
  };
  // A page of the same origin, where the application has not run yet.
  await page.goto(`${address}assets/manifest.json`);
  await page.evaluate(async (record) => {
    const opening = indexedDB.open('TarnelMobile', 7);
    opening.onupgradeneeded = () => {
      opening.result.createObjectStore('sites', { keyPath: 'id' }).put(record);
      opening.result.createObjectStore('current_site', { keyPath: 'id' }).put({ id: 1, siteid: record.id });
    };
    await new Promise((resolve) => (opening.onsuccess = resolve));
    opening.result.close();
  }, account);

  await page.goto(address);
  await page.getByRole('tab', { name: 'More' }).click();
  await expect(page.getByText('Mina Sato')).toBeVisible();
  const stores = await page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name));
  expect(stores, 'looking for a store makes none').not.toContain('Site-old');
});

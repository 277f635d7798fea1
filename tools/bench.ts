import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type BrowserContext, type Page, chromium } from '@playwright/test';

import { PracticeSite } from '../site/server';
import { findService } from '../src/testing/application';
import { build } from './build';
import { findChromium } from './chromium';
import { WWW } from './files';
import { serveApplication } from './serve';

/** Measures what users feel most, and fails when it has become slow. */
const INSERTS = 1000;
const MAX_INSERT_FACTOR = 1.3;
/** A phone of the cheaper kind. */
const SLOW_DOWN = 4;
const MAX_START_MS = 1500;
const STARTS = 9;
/** The browser keeps the compiled code of an application that is used again, once it has been open for a moment. */
const WARM_UPS = 3;
const WARM_UP_MS = 3000;
const SHOWN = 'Main menu shown: ';
const MAIN_MENU = 'core-main-tabs [role=tab]:not([hidden])';

const median = (values: number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1];
const sum = (values: number[]): number => values.reduce((total, value) => total + value, 0);
const round = (value: number): string => value.toFixed(value < 10 ? 2 : 0);

/**
 * Inserts one row after the other, as features do, and sends the same messages straight to the worker. Both take turns,
 * so that whatever else the machine does slows them alike.
 */
async function measureInserts(page: Page): Promise<boolean> {
  const app = await findService(page, 'getMainMenuId');
  const [application, alone] = await app.evaluate(async (service, count) => {
    const TURN = 50;
    const db = service.getDB();
    const worker: Worker = (window as any).databases;
    const receive = worker.onmessage!;
    const row = (id: number) => ({ id, name: `name ${id}`, value: 'A value of a common length.' });
    const send = (id: number): Promise<void> =>
      new Promise((resolve) => {
        worker.onmessage = (event) => (event.data.id === -1 ? resolve() : receive.call(worker, event));
        worker.postMessage({
          op: 'run',
          db: db.name,
          sql: 'INSERT OR REPLACE INTO bench (id,name,value) VALUES (?,?,?)',
          params: Object.values(row(id)),
          id: -1,
        });
      });
    const time = async (first: number, work: (id: number) => Promise<unknown>): Promise<number> => {
      const start = performance.now();
      for (let id = first; id < first + TURN; id++) {
        await work(id);
      }

      return performance.now() - start;
    };

    await db.execute('DROP TABLE IF EXISTS bench');
    await db.execute('CREATE TABLE bench (id INTEGER PRIMARY KEY, name TEXT, value TEXT)');
    const insert = (id: number): Promise<unknown> => db.insertRecord('bench', row(id));
    // At first the page is still busy with what it shows.
    await time(-TURN, insert);
    const times: [number[], number[]] = [[], []];
    for (let id = 0; id < 2 * count; id += 2 * TURN) {
      times[0].push(await time(id, insert));
      times[1].push(await time(id + TURN, send));
      worker.onmessage = receive;
    }
    await db.execute('DROP TABLE bench');

    return times;
  }, INSERTS);

  const factor = median(application) / median(alone);
  console.log(
    `${INSERTS} inserts: ${round(sum(application))} ms in the application, ${round(sum(alone))} ms with the worker alone; ` +
      `factor ${round(factor)} of at most ${MAX_INSERT_FACTOR}`,
  );

  return factor <= MAX_INSERT_FACTOR;
}

async function signIn(page: Page, site: PracticeSite): Promise<void> {
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByPlaceholder('Site address').fill(site.url);
  await page.getByRole('button', { name: 'Connect' }).click();
  await page.getByPlaceholder('User name').fill('mina');
  await page.getByPlaceholder('Password').fill('practice');
  await page.getByRole('button', { name: 'Log in' }).click();
  await page.locator(MAIN_MENU).first().waitFor();
}

async function measureStart(context: BrowserContext, address: string): Promise<boolean> {
  const times: number[] = [];
  // The page tells by itself: asking it would load a large script of the browser's driver into it first.
  await context.addInitScript(
    ([menu, shown]) => {
      const look = (): void => {
        if (document.querySelector(menu)?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) {
          console.log(shown + performance.now());
        } else {
          requestAnimationFrame(look);
        }
      };
      requestAnimationFrame(look);
    },
    [MAIN_MENU, SHOWN],
  );

  for (let i = 0; i < WARM_UPS + STARTS; i++) {
    const isWarmUp = i < WARM_UPS;
    const page = await context.newPage();
    await (await context.newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: isWarmUp ? 1 : SLOW_DOWN });
    const told = page.waitForEvent('console', (message) => message.text().startsWith(SHOWN));
    await page.goto(address, { waitUntil: 'commit' });
    const time = Number((await told).text().slice(SHOWN.length));
    if (isWarmUp) {
      await page.waitForTimeout(WARM_UP_MS);
    } else {
      times.push(time);
    }
    await page.close();
  }

  console.log(
    `Start to the main menu: ${round(median(times))} ms of at most ${MAX_START_MS} ms, processor ${SLOW_DOWN} times slower ` +
      `(${times.map(round).join(', ')})`,
  );

  return median(times) <= MAX_START_MS;
}

build();
const server = serveApplication(WWW).listen(0, '127.0.0.1');
const site = await PracticeSite.start();
// A profile on the disk, as users have it: what a private window stores stays in memory and goes another way.
const profile = mkdtempSync(join(tmpdir(), 'calvenor-bench-'));
let context: BrowserContext | undefined;

try {
  context = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport: { width: 390, height: 844 },
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // Functions that are sent to a page arrive with calls of a helper that only exists here.
  await context.addInitScript('globalThis.__name = (value) => value');
  await context.addInitScript(() => {
    const RealWorker = Worker;
    window.Worker = class extends RealWorker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name === 'databases') {
          (window as any).databases = this;
        }
      }
    };
  });
  const page = await context.newPage();
  await page.goto(address);
  await signIn(page, site);
  await page.waitForLoadState('networkidle');
  const results = [await measureInserts(page)];
  await page.close();
  results.push(await measureStart(context, address));
  process.exitCode = results.every(Boolean) ? 0 : 1;
} finally {
  await context?.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  server.closeAllConnections();
  server.close();
  await site.stop();
}

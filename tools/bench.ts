import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type BrowserContext, type CDPSession, type Locator, type Page, chromium } from '@playwright/test';

import { measureDesktopStart, median } from '../desktop/bench';
import { PracticeSite } from '../site/server';
import { findService } from '../src/testing/application';
import { signInByHand } from '../src/testing/sessions';
import { build, buildEmpty } from './build';
import { findChromium } from './chromium';
import { WWW } from './files';
import { serve, serveApplication } from './serve';

/** Measures what users feel most, and fails when it has become slow. */
const INSERTS = 1000;
const MAX_INSERT_FACTOR = 1.3;
/** A phone of the cheaper kind. */
const SLOW_DOWN = 4;
const MAX_START_MS = 1500;
/** Compared with the least that an application on the same framework can show. */
const MAX_START_FACTOR = 2.5;
const STARTS = 9;
/** The browser keeps the compiled code of an application that is used again, once it has been open for a moment. */
const WARM_UPS = 3;
const WARM_UP_MS = 3000;
const SHOWN = 'Main menu shown: ';
/** Of 100 sections with 2,000 activities. It should open within a second on such a phone as well. */
const LARGE_COURSE = 'Mathematics in a thousand steps';
const MAX_COURSE_MS = 1000 / SLOW_DOWN;
const COURSE_OPENINGS = 7;
const FRAMES = 300;
const MAX_SLOW_FRAMES = 0.05;
const MAIN_MENU = 'core-main-tabs [role=tab]:not([hidden])';
/** This user has 500 courses, and should see them a second after the main menu on such a phone as well. */
const COLLECTOR = 'vera';
const MAX_DASHBOARD_MS = (MAX_START_MS + 1000) / SLOW_DOWN;

const MAX_TYPING_FACTOR = 2;
/** Where people type among few questions, and among many. */
const FORMS: { course: string; activities: [few: string, many: string]; open(page: Page): Promise<Locator> }[] = [
  {
    course: 'Exams that nobody hopes for',
    activities: ['Five questions', 'A hundred questions'],
    open: async (page) => {
      await page.getByRole('button', { name: /^(Start the quiz|Continue your attempt)$/ }).click();

      return page.getByLabel('Answer:').first();
    },
  },
  {
    course: 'Short stories',
    activities: ['Questions: 5', 'Questions: 50'],
    open: async (page) => {
      await page.locator('addon-mod-workshop-index ion-item', { hasText: 'A long list' }).click();

      return page.getByLabel('Comment on Question 3', { exact: true });
    },
  },
];

const round = (value: number): string => value.toFixed(value < 10 ? 2 : 0);

/**
 * Inserts one row after the other, as features do, and sends the same messages straight to the worker. Both take turns,
 * so that whatever else the machine does slows them alike.
 */
async function measureInserts(page: Page): Promise<boolean> {
  const app = await findService(page, 'getMainMenuId');
  const [application, alone] = await app.evaluate(async (service, count) => {
    const TURN = 20;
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
    const compare = async (): Promise<[number, number]> => {
      const times: [number, number] = [0, 0];
      for (let id = 0; id < 2 * count; id += 2 * TURN) {
        times[0] += await time(id, insert);
        times[1] += await time(id + TURN, send);
        worker.onmessage = receive;
      }

      return times;
    };
    // At first the browser still compiles what runs so often.
    await compare();
    const times = await compare();
    await db.execute('DROP TABLE bench');

    return times;
  }, INSERTS);

  const factor = application / alone;
  console.log(
    `${INSERTS} inserts: ${round(application)} ms in the application, ${round(alone)} ms with the worker alone; ` +
      `factor ${round(factor)} of at most ${MAX_INSERT_FACTOR}`,
  );

  return factor <= MAX_INSERT_FACTOR;
}

/** Opens pages that say by themselves when they show something: asking would load a large script of the driver's first. */
async function openAndTime(context: BrowserContext, address: string, isWarmUp: boolean): Promise<number> {
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: isWarmUp ? 1 : SLOW_DOWN });
  const told = page.waitForEvent('console', (message) => message.text().startsWith(SHOWN));
  await page.goto(address, { waitUntil: 'commit' });
  const time = Number((await told).text().slice(SHOWN.length));
  if (isWarmUp) {
    await page.waitForTimeout(WARM_UP_MS);
  }
  await page.close();

  return time;
}

/** Starts the application and an empty one in turns, so that whatever else the machine does slows them alike. */
async function measureStart(context: BrowserContext, address: string, empty: string): Promise<boolean> {
  await context.addInitScript(
    ([menu, shown]) => {
      // The browser's own, before the framework changes it. Asking for frames would cost a drawing each time.
      const wait = setTimeout;
      const look = (): void => {
        if (document.querySelector(menu)?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) {
          console.log(shown + performance.now());
        } else {
          wait(look, 5);
        }
      };
      look();
    },
    [`${MAIN_MENU}, .empty-application`, SHOWN],
  );

  const times: number[] = [];
  const emptyTimes: number[] = [];
  for (let i = 0; i < WARM_UPS + STARTS; i++) {
    const isWarmUp = i < WARM_UPS;
    const time = await openAndTime(context, address, isWarmUp);
    const emptyTime = await openAndTime(context, empty, isWarmUp);
    if (!isWarmUp) {
      times.push(time);
      emptyTimes.push(emptyTime);
    }
  }
  const factor = median(times) / median(emptyTimes);

  console.log(
    `Start to the main menu: ${round(median(times))} ms of at most ${MAX_START_MS} ms, processor ${SLOW_DOWN} times slower ` +
      `(${times.map(round).join(', ')}); ${round(factor)} times as long as an empty application ` +
      `(${emptyTimes.map(round).join(', ')}), at most ${MAX_START_FACTOR}`,
  );

  return median(times) <= MAX_START_MS && factor <= MAX_START_FACTOR;
}

/** How long the page's own thread has worked, in milliseconds. A busy machine doesn't change it. */
async function workOf(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics');

  return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
}

/** Opens a large course from the cache, and scrolls through it. */
async function measureCourse(context: BrowserContext, address: string): Promise<boolean> {
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  const card = page.getByRole('article').getByRole('button', { name: LARGE_COURSE, exact: true }).first();
  const course = page.locator('page-core-course-section');
  const times: number[] = [];
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  await page.goto(address);

  // The first opening fetches the contents.
  for (let i = 0; i <= COURSE_OPENINGS; i++) {
    await card.waitFor();
    await page.waitForLoadState('networkidle');
    const before = await workOf(session);
    await card.click();
    await course.locator('core-course-module').first().waitFor();
    times.push((await workOf(session)) - before);

    if (i < COURSE_OPENINGS) {
      await course.locator('ion-header').getByRole('button', { name: 'Back' }).click();
      await course.waitFor({ state: 'detached' });
    }
  }
  times.shift();

  const frames = await page.locator('page-core-course-section ion-content').evaluate(async (content: any, count) => {
    const scroller: HTMLElement = await content.getScrollElement();
    const durations: number[] = [];
    let last = performance.now();
    for (let i = 0; i < count; i++) {
      scroller.scrollTop += 60;
      const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
      durations.push(now - last);
      last = now;
    }

    return durations;
  }, FRAMES);
  const slow = frames.filter((duration) => duration > 34).length / FRAMES;
  await page.close();

  console.log(
    `A course of 2,000 activities: ${round(median(times))} ms of work, at most ${MAX_COURSE_MS} ms ` +
      `(${times.map(round).join(', ')}); scrolling drops ${round(slow * 100)} % of at most ${MAX_SLOW_FRAMES * 100} % of the frames`,
  );

  return median(times) <= MAX_COURSE_MS && slow <= MAX_SLOW_FRAMES;
}

/** Counts what the page's own thread has worked, which is the same however busy the machine is. */
async function measureDashboard(context: BrowserContext, address: string): Promise<boolean> {
  const times: number[] = [];

  for (let i = 0; i < STARTS; i++) {
    const page = await context.newPage();
    const session = await context.newCDPSession(page);
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    await page.goto(address, { waitUntil: 'commit' });
    await page.waitForFunction(() => document.querySelector('article'));
    times.push(await workOf(session));
    await page.close();
  }

  console.log(
    `Start to the cards of 500 courses: ${round(median(times))} ms of work, at most ${MAX_DASHBOARD_MS} ms ` +
      `(${times.map(round).join(', ')})`,
  );

  return median(times) <= MAX_DASHBOARD_MS;
}

async function measureTyping(
  context: BrowserContext,
  address: string,
  { course, activities, open }: (typeof FORMS)[number],
): Promise<boolean> {
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const works: number[] = [];

  for (const activity of activities) {
    await page.goto(address);
    await page.getByRole('article').getByRole('button', { name: course, exact: true }).first().click();
    await page.getByRole('button', { name: activity, exact: true }).click();
    const field = await open(page);
    await field.click();
    await page.waitForLoadState('networkidle');
    const before = await workOf(session);
    await field.pressSequentially('What is typed is on the device within a second. '.repeat(3), { delay: 30 });
    works.push((await workOf(session)) - before);
  }
  await page.close();
  const factor = works[1] / works[0];
  console.log(
    `Typing in "${activities[1]}": ${round(factor)} times the work of typing in "${activities[0]}" ` +
      `(${works.map(round).join(' and ')} ms), at most ${MAX_TYPING_FACTOR}`,
  );

  return factor <= MAX_TYPING_FACTOR;
}

/** A profile on the disk, as users have it: what a private window stores stays in memory and goes another way. */
async function withProfile(use: (context: BrowserContext) => Promise<void>): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'calvenor-bench-'));
  let context: BrowserContext | undefined;
  try {
    context = await chromium.launchPersistentContext(profile, {
      executablePath: findChromium(),
      viewport: { width: 390, height: 844 },
    });
    await use(context);
  } finally {
    await context?.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

await build();
const empty = await serve(await buildEmpty());
const server = serveApplication(WWW).listen(0, '127.0.0.1');
const site = await PracticeSite.start();

try {
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const results: boolean[] = [];

  await withProfile(async (context) => {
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
    await signInByHand(page, site, 'mina');
    // The page brings along what it may need later, and the service worker stores the application.
    await page.waitForTimeout(2 * WARM_UP_MS);
    results.push(await measureInserts(page));
    await page.close();
    results.push(await measureStart(context, address, `http://127.0.0.1:${empty.port}/`));
    results.push(await measureCourse(context, address));
  });

  await withProfile(async (context) => {
    const page = await context.newPage();
    await page.goto(address);
    await signInByHand(page, site, COLLECTOR);
    await page.getByRole('article').first().waitFor();
    await page.waitForLoadState('networkidle');
    await page.close();
    results.push(await measureDashboard(context, address));
  });

  const exams = await PracticeSite.start({ content: ['addon/mod/quiz', 'addon/mod/workshop'] });
  await withProfile(async (context) => {
    const page = await context.newPage();
    await page.goto(address);
    await signInByHand(page, exams, 'mina');
    await page.close();
    for (const form of FORMS) {
      results.push(await measureTyping(context, address, form));
    }
  });
  await exams.stop();

  results.push(await measureDesktopStart());

  process.exitCode = results.every(Boolean) ? 0 : 1;
} finally {
  empty.stop();
  server.closeAllConnections();
  server.close();
  await site.stop();
}

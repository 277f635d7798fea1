import { existsSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

import { type Page, chromium, expect } from '@playwright/test';

import { PracticeSite } from '../site/server';
import { build, buildGallery } from './build';
import { launchOptions } from './chromium';
import { GALLERY, ROOT, WWW } from './files';
import { serve } from './serve';

export interface Look {
  page: Page;
  site: PracticeSite;
  /** Opens the main menu as a user of the practice site. */
  signIn(username?: string): Promise<void>;
  /** Opens one of the user's courses from the dashboard. */
  openCourse(name: string): Promise<void>;
  /** Takes a picture of the screen as it is. */
  shot(name: string): Promise<void>;
}

const FORMS = [
  { name: 'phone-light', width: 390, height: 844, colorScheme: 'light' },
  { name: 'phone-dark', width: 390, height: 844, colorScheme: 'dark' },
  { name: 'wide-light', width: 1280, height: 800, colorScheme: 'light' },
  { name: 'wide-dark', width: 1280, height: 800, colorScheme: 'dark' },
] as const;

/**
 * Takes pictures of screens on a phone and on a wide screen, light and dark. The walk to them is a script that exports
 * one function: `export default async ({ page, site, signIn, shot }: Look) => { … }`. With `--gallery` the walk goes
 * through the gallery.
 */
const gallery = process.argv.includes('--gallery');
const [script, only = ''] = process.argv.slice(2).filter((option) => !option.startsWith('--'));
if (!script || !existsSync(script)) {
  console.error('Name the script that walks to the screens: npm run look -- SCRIPT. tools/look.ts says what it gets.');
  process.exit(1);
}
const pictures = join(ROOT, '.cache/look');
const walk = (await import(pathToFileURL(resolve(script)).href)).default as (look: Look) => Promise<void>;

await (gallery ? buildGallery : build)();
mkdirSync(pictures, { recursive: true });
const { port, stop } = await serve(gallery ? GALLERY : WWW);
const browser = await chromium.launch(launchOptions);

for (const { name: form, width, height, colorScheme } of FORMS.filter(({ name }) => name.includes(only))) {
  const site = await PracticeSite.start({ content: 'all' });
  const context = await browser.newContext({ viewport: { width, height }, colorScheme });
  const page = await context.newPage();
  page.on('console', (message) => message.type() === 'error' && console.log(`${form}: ${message.text()}`));
  page.on('pageerror', (error) => console.log(`${form}: ${error.stack}`));

  try {
    await page.goto(`http://127.0.0.1:${port}/`);
    await walk({
      page,
      site,
      signIn: async (username = 'mina') => {
        await page.getByRole('button', { name: 'Add site', exact: true }).click();
        await page.getByPlaceholder('Site address').fill(site.url);
        await page.getByRole('button', { name: 'Connect' }).click();
        await page.getByPlaceholder('User name').fill(username);
        await page.getByPlaceholder('Password').fill('practice');
        await page.getByRole('button', { name: 'Log in' }).click();
        await page.getByRole('tab', { name: 'More' }).waitFor();
      },
      openCourse: async (name) => {
        const cards = page.getByRole('article');
        // The dashboard has its further courses once somebody comes to the end.
        await expect(async () => {
          await cards.last().scrollIntoViewIfNeeded();
          await expect(cards.filter({ hasText: name }).first()).toBeVisible({ timeout: 500 });
        }).toPass({ timeout: 30000 });
        await cards.filter({ hasText: name }).getByRole('button', { name, exact: true }).first().click();
        await page.locator('page-core-course-section').waitFor();
      },
      shot: async (name) => {
        await page.waitForTimeout(600);
        const path = join(pictures, `${name}-${form}.png`);
        await page.screenshot({ path });
        console.log(path);
      },
    });
  } catch (error) {
    await page.screenshot({ path: join(pictures, `failed-${form}.png`) });
    console.log(`${form}: ${error}`);
  }
  await context.close();
  await site.stop();
}

await browser.close();
stop();

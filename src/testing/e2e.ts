import { join, relative, sep } from 'node:path';

import { type Page, test as base, expect } from '@playwright/test';

import { PracticeSite } from '@site/server';

import { GALLERY, WWW } from '../../tools/files';
import { serve } from '../../tools/serve';
import { tapCourse } from './application';
import { MAIN_MENU, TestBrowser, signInByHand } from './sessions';
import { goBackOnceArrived } from './travels';

interface EndToEnd {
  /** Whose own content the practice site has (`PracticeOptions.content`): that of the feature which the test belongs to. */
  content: string[] | 'all';
  /** A practice site for this test alone. */
  site: PracticeSite;
  /** The test begins in a browser that has never opened the application, for what it installs and stores there. */
  freshBrowser: boolean;
  /** The page for the application. One of the next four functions opens it. */
  app: Page;
  /** Opens the application as it is after the installation. */
  openNew(): Promise<void>;
  /** Does the same, and then signs in by hand, for tests of the login itself. */
  signInByHand(username?: string): Promise<void>;
  /** Opens the application with an account of that user in it, and waits for the main menu. */
  signIn(username?: string): Promise<void>;
  /** Does the same, and then opens one of the user's courses. */
  openCourse(name: string, username?: string): Promise<void>;
  /** Opens an entry of the main menu, which stands behind "More" when the bar has no room for it. */
  openFromMenu(name: string): Promise<void>;
}

interface Worker {
  www: string;
  address: string;
  browserOfTests: TestBrowser;
}

const SOURCES = join(import.meta.dirname, '..');

/** For tests that open what a user opens, in the production build, and check what a user sees. */
export const test = base.extend<EndToEnd, Worker>({
  www: [WWW, { option: true, scope: 'worker' }],

  address: [
    async ({ www }, use) => {
      const { port, stop } = await serve(www);
      await use(`http://127.0.0.1:${port}/`);
      stop();
    },
    { scope: 'worker' },
  ],

  browserOfTests: [
    async ({}, use) => {
      const tests = new TestBrowser();
      await use(tests);
      await tests.close();
    },
    { scope: 'worker' },
  ],

  freshBrowser: [false, { option: true }],

  context: async (
    {
      browser,
      freshBrowser,
      browserOfTests,
      viewport,
      isMobile,
      hasTouch,
      colorScheme,
      locale,
      timezoneId,
      serviceWorkers,
    },
    use,
  ) => {
    const options = { viewport, isMobile, hasTouch, colorScheme, locale, timezoneId, serviceWorkers };
    if (freshBrowser) {
      await browserOfTests.close();
    }
    await use(await browserOfTests.open(browser, options));
    await browserOfTests.tidy();
  },

  content: async ({}, use, { file }) => use([relative(SOURCES, file).split(sep).join('/').split('/e2e/')[0]]),

  site: async ({ content, browserOfTests }, use) => {
    const site = await PracticeSite.start({ content, port: browserOfTests.sitePort }).catch(() =>
      PracticeSite.start({ content }),
    );
    browserOfTests.sitePort = Number(new URL(site.url).port);
    await use(site);
    await site.stop();
  },

  app: async ({ page }, use) => {
    const errors: string[] = [];
    page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
    await goBackOnceArrived(page);
    await use(page);
    expect(errors, 'errors in the page').toEqual([]);
  },

  openNew: async ({ app, address, browserOfTests }, use) => use(() => browserOfTests.openNew(app, address)),

  signInByHand: async ({ app, site, openNew }, use) =>
    use(async (username = 'mina') => {
      await openNew();
      await signInByHand(app, site, username);
    }),

  signIn: async ({ app, site, address, browserOfTests }, use) =>
    use(async (username = 'mina') => {
      await browserOfTests.openSignedIn(app, address, site, username);
      await expect(app.locator(MAIN_MENU).last()).toBeVisible();
    }),

  openFromMenu: async ({ app }, use) =>
    use(async (name) => {
      const tab = app.getByRole('tab', { name, exact: true });
      if (await tab.isVisible()) {
        await tab.press('Enter');
      } else {
        const more = app.getByRole('tab', { name: 'More', exact: true });
        await more.press('Enter');
        // This leaves what is open there.
        await more.press('Enter');
        await app.locator('page-core-mainmenu-more').getByRole('button', { name }).press('Enter');
      }
    }),

  openCourse: async ({ app, signIn }, use) =>
    use(async (name, username) => {
      await signIn(username);
      await tapCourse(app, name);
      await expect(app.locator('page-core-course-section')).toBeVisible();
    }),
});

/** For tests of the shared screen parts: signs in and opens one page of the gallery. */
export const galleryTest = test.extend<{ open(page: string): Promise<void> }>({
  www: [GALLERY, { scope: 'worker' }],

  open: async ({ app, signIn }, use) => {
    await use(async (name) => {
      await signIn();
      await app.getByRole('button', { name, exact: true }).click();
      await expect(app.getByRole('heading', { name, exact: true })).toBeVisible();
    });
  },
});

export { expect };

import type { AddressInfo } from 'node:net';
import { join, relative, sep } from 'node:path';

import { type Page, test as base, expect } from '@playwright/test';

import { PracticeSite } from '@site/server';

import { GALLERY, WWW } from '../../tools/files';
import { serveApplication } from '../../tools/serve';

interface EndToEnd {
  /** Whose own content the practice site has (`PracticeOptions.content`): that of the feature which the test belongs to. */
  content: string[] | 'all';
  /** A practice site of the test's own. */
  site: PracticeSite;
  /** The page, with the application open in it. */
  app: Page;
  /** Signs a user in and waits for the main menu. */
  signIn(username?: string): Promise<void>;
  /** Signs a user in and opens one of the user's courses. */
  openCourse(name: string, username?: string): Promise<void>;
}

const SOURCES = join(import.meta.dirname, '..');

/** For tests that open what a user opens, in the production build, and check what a user sees. */
export const test = base.extend<EndToEnd, { www: string; address: string }>({
  www: [WWW, { option: true, scope: 'worker' }],

  address: [
    async ({ www }, use) => {
      const server = serveApplication(www);
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
      await use(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
      server.closeAllConnections();
      server.close();
    },
    { scope: 'worker' },
  ],

  content: async ({}, use, { file }) => use([relative(SOURCES, file).split(sep).join('/').split('/e2e/')[0]]),

  site: async ({ content }, use) => {
    const site = await PracticeSite.start({ content });
    await use(site);
    await site.stop();
  },

  app: async ({ page, address }, use) => {
    const errors: string[] = [];
    page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
    await page.goto(address);
    await use(page);
    expect(errors, 'errors in the page').toEqual([]);
  },

  signIn: async ({ app, site }, use) => {
    await use(async (username = 'mina') => {
      await app.getByRole('button', { name: 'Add', exact: true }).click();
      await app.getByPlaceholder('Site address').fill(site.url);
      await app.getByRole('button', { name: 'Connect' }).click();
      await app.getByPlaceholder('User name').fill(username);
      await app.getByPlaceholder('Password').fill(site.world.getUser(username)!.password);
      await app.getByRole('button', { name: 'Log in' }).click();
      // The site may ask for something over the main menu, which hides the menu's roles.
      await expect(app.locator('page-core-mainmenu [role=tab]').last()).toBeVisible();
    });
  },

  openCourse: async ({ app, signIn }, use) => {
    await use(async (name, username) => {
      await signIn(username);
      await app
        .getByRole('article')
        .filter({ hasText: name })
        .getByRole('button', { name, exact: true })
        .first()
        .click();
      await expect(app.locator('page-core-course-section')).toBeVisible();
    });
  },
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

import type { Browser, BrowserContext, Page } from '@playwright/test';

import type { PracticeSite } from '@site/server';

/** What the application keeps in a browser: its files, databases among them, by path. */
type StoredFiles = Record<string, string>;

interface StoredAccount {
  files: StoredFiles;
  /** What lets the user in on the site. */
  keys: Record<(typeof KEY_STORES)[number], string[]>;
}

const KEY_STORES = ['tokens', 'privateTokens', 'fileKeys'] as const;
/** The tabs of the main menu, which are there before anything in them has loaded. */
export const MAIN_MENU = 'page-core-mainmenu .tab-button';
/** What the application asks a site while a user signs in. Nothing else is answered then, so nothing else is stored. */
const SIGNING_IN = [
  'tool_mobile_get_public_config',
  'core_auth_create_token',
  'core_site_get_info',
  'tool_mobile_get_config',
];

/**
 * A browser that goes on from test to test, and so needn't load, compile and install the application each time. What the
 * application has stored in it is replaced before each test: by nothing, or by the account of a user who has signed in
 * once.
 */
export class TestBrowser {
  /** Stored accounts belong to the site's address. */
  sitePort = 0;

  private context?: BrowserContext;
  private options = '';
  private readonly accounts = new Map<string, StoredAccount>();

  /** @param options Those with which the test runner makes the context. It keeps them for as long as it lives. */
  async open(browser: Browser, options: object): Promise<BrowserContext> {
    const wanted = JSON.stringify(options);
    if (!this.context || this.options !== wanted) {
      await this.close();
      this.context = await browser.newContext();
      this.options = wanted;
    }

    return this.context;
  }

  /** Leaves nothing of a test to the next one. */
  async tidy(): Promise<void> {
    const context = this.context!;
    const [page] = context.pages();
    if (page) {
      // Files of the site would come from there, and a test that holds them back would wait for nothing.
      await (await context.newCDPSession(page)).send('Network.clearBrowserCache');
    }
    await Promise.all(context.pages().map((page) => page.close()));
    await context.setOffline(false);
    await context.unrouteAll({ behavior: 'ignoreErrors' });
    await context.clearCookies();
    await context.clearPermissions();
  }

  async close(): Promise<void> {
    await this.context?.close();
    this.context = undefined;
    this.accounts.clear();
  }

  /** Opens the application as somebody does who has never used it. */
  async openNew(page: Page, address: string): Promise<void> {
    await page.goto(`${address}service-worker.js`);
    await page.evaluate(replaceFiles, {});
    await page.goto(address);
  }

  /** Opens the application as a user does who has signed in before. */
  async openSignedIn(page: Page, address: string, site: PracticeSite, username: string): Promise<void> {
    const name = `${site.url} ${username}`;
    let account = this.accounts.get(name);
    if (!account) {
      account = await this.createAccount(page, address, site, username);
      this.accounts.set(name, account);
    }
    const user = site.world.getUser(username)!;
    for (const store of KEY_STORES) {
      account.keys[store].forEach((key) => site[store].set(key, user));
    }

    await page.goto(`${address}service-worker.js`);
    await page.evaluate(replaceFiles, account.files);
    await page.goto(address);
  }

  private async createAccount(
    page: Page,
    address: string,
    site: PracticeSite,
    username: string,
  ): Promise<StoredAccount> {
    const faults = [...site.faults];
    const calls = site.calls.length;
    site.faults.clear();
    site.faults.set('*', { kind: 'stall' });
    SIGNING_IN.forEach((name) => site.faults.set(name, { kind: 'late', ms: 0 }));

    await this.openNew(page, address);
    if (!this.options.includes('"serviceWorkers":"block"')) {
      // Tests take the connection away at once, and then open pages that nobody has opened before. The worker would wait for
      // what the main menu asks for, and here nobody answers that.
      await page.evaluate(async () => void (await navigator.serviceWorker.ready));
    }
    await signInByHand(page, site, username);
    await page.goto(`${address}service-worker.js`);
    const files = await page.evaluate(readFiles);

    site.faults.clear();
    faults.forEach(([name, fault]) => site.faults.set(name, fault));
    site.calls.length = calls;
    const user = site.world.getUser(username);
    const keysOf = (store: (typeof KEY_STORES)[number]): string[] =>
      [...site[store]].filter(([, owner]) => owner === user).map(([key]) => key);

    return {
      files,
      keys: { tokens: keysOf('tokens'), privateTokens: keysOf('privateTokens'), fileKeys: keysOf('fileKeys') },
    };
  }
}

/** Types what a user types to add an account. */
export async function signInByHand(page: Page, site: PracticeSite, username: string): Promise<void> {
  await page.getByRole('button', { name: 'Add site', exact: true }).click();
  await page.getByPlaceholder('Site address').fill(site.url);
  await page.getByRole('button', { name: 'Connect' }).click();
  await page.getByPlaceholder('User name').fill(username);
  await page.getByPlaceholder('Password').fill(site.world.getUser(username)!.password);
  await page.getByRole('button', { name: 'Log in' }).click();
  // The site may ask for something over the main menu, which hides the menu's roles.
  await page.locator(MAIN_MENU).last().waitFor();
}

/** Runs in the browser. */
export async function readFiles(): Promise<Record<string, string>> {
  const found: Record<string, string> = {};
  const read = async (folder: FileSystemDirectoryHandle, path: string): Promise<void> => {
    for await (const [name, entry] of folder.entries()) {
      if (entry.kind === 'directory') {
        await read(entry as FileSystemDirectoryHandle, `${path}${name}/`);
      } else if (name !== 'reserve') {
        const bytes = new Uint8Array(await (await (entry as FileSystemFileHandle).getFile()).arrayBuffer());
        found[path + name] = Array.from(bytes, (byte) => String.fromCharCode(byte)).join('');
      }
    }
  };
  await read(await navigator.storage.getDirectory(), '');

  return found;
}

/** Runs in the browser. */
async function replaceFiles(files: Record<string, string>): Promise<void> {
  const root = await navigator.storage.getDirectory();
  const names: string[] = [];
  for await (const name of root.keys()) {
    names.push(name);
  }
  for (const name of names.filter((candidate) => candidate !== 'reserve')) {
    // A page that has just been closed still holds its databases for a moment.
    for (let patience = 500; patience; patience--) {
      try {
        await root.removeEntry(name, { recursive: true });
        break;
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
    }
  }
  for (const [path, content] of Object.entries(files)) {
    const parts = path.split('/');
    const name = parts.pop()!;
    let folder = root;
    for (const part of parts) {
      folder = await folder.getDirectoryHandle(part, { create: true });
    }
    const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
    await stream.write(Uint8Array.from(content, (character) => character.charCodeAt(0)));
    await stream.close();
  }
  localStorage.clear();
  // The application would take over the accounts of its previous generation. Those stored here need their key again.
  const databases = await indexedDB.databases();
  for (const { name } of databases.filter((candidate) => candidate.name !== 'calvenor-keys')) {
    await new Promise((resolve, reject) => {
      const deletion = indexedDB.deleteDatabase(name!);
      deletion.onsuccess = resolve;
      deletion.onerror = () => reject(deletion.error!);
    });
  }
}

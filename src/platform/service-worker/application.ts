import { untilLineIsFree } from '../line';
import { HASHED, headersOf } from './headers';
import { asBuilt, hashOf, packageOriginsIn } from './whole';

/**
 * What a build consists of. This stands in the worker's own script, which the browser keeps where no page can write: the
 * stores below are open to every script that runs in a page, also to those that sites bring.
 */
export interface Build {
  id: string;
  /** The hash of the page. */
  page: string;
  /** Hashes by paths below the application's address; none for a build that isn't to be stored. */
  files: Record<string, string>;
  /** The same for those that are kept only once they were shown: the icons that sites may choose are many. */
  later: Record<string, string>;
  /** Icons by their paths. They are many and small: storing each would take longer than the rest. */
  icons: Record<string, string>;
  /** The scripts that every start needs, and those of workers: no page can check the latter by itself. */
  start: string[];
}

const BUILD_PREFIX = 'application-';
const PAGES = 'pages-of-builds';
const SCRIPT = /^[^/]+\.js$/;
const PARALLEL = 6;
/** Whoever downloads courses for hours needs the application without a connection, too. */
const LONGEST_WAIT_MS = 180000;

/**
 * Keeps the built application, so that it opens without a connection. Each build has a cache of its own, and a page gets
 * everything from the build that it was opened with, even when a newer one has arrived since.
 *
 * Hosts answer with other things than the files that were built, above all while somebody uploads the next build. Nothing
 * of that is stored, and nothing is given to a page that has changed in the store. Headers count, too: another encoding
 * makes a script of a harmless text. So what is stored has those that `headersOf` gives, and no others.
 */
export class StoredApplication {
  private readonly builds = new Map<string, string>();
  private readonly hashes: Record<string, string>;
  /** Many pages and scripts may ask for the same one at once. */
  private readonly mending = new Map<string, Promise<boolean>>();

  constructor(
    private readonly address: string,
    private readonly build: Build,
  ) {
    this.hashes = { ...build.files, ...build.later };
  }

  async install(): Promise<void> {
    if (!this.isStored) {
      return;
    }
    const cache = await caches.open(this.cacheName);
    const latest = Date.now() + LONGEST_WAIT_MS;
    await inParallel(Object.keys(this.build.files), async (path) => {
      const url = this.address + path;
      // Most of a new build is the same as before.
      const known = await caches.match(url);
      const own = known && (await this.take(known, path));
      if (!own) {
        await untilLineIsFree(latest);
      }
      await cache.put(url, own ?? (await this.load(path)));
    });

    // The page comes last: when it still belongs to this build, so does all that was loaded before it.
    if (!(await this.storePage())) {
      throw new Error('The page on the server is not the one of this build');
    }
    // The build is whole without them, also on a full device.
    await this.keepShown(cache).catch(() => undefined);
  }

  /** Stores the page as the host sends it now, which may tell it something new, unless it isn't the one of this build. */
  async storePage(): Promise<boolean> {
    const page = await this.take(await fetchPage(this.address), '');
    if (page) {
      await (await caches.open(this.cacheName)).put(this.address, page);
    }

    return !!page;
  }

  /** Follows the host after each start. A browser may have deleted what is stored, and kept the worker. */
  async renew(): Promise<void> {
    if (await this.storePage()) {
      const stored = new Set((await (await caches.open(this.cacheName)).keys()).map(({ url }) => url));
      if (Object.keys(this.build.files).some((path) => !stored.has(new URL(this.address + path).href))) {
        await this.install();
      }
    }
  }

  /** Removes the builds that no page uses any more. */
  async clean(openPages: string[]): Promise<void> {
    const pages = await caches.open(PAGES);
    const used = new Set([this.cacheName]);

    for (const { url } of await pages.keys()) {
      const page = url.slice(this.pageKey('').length);
      if (openPages.includes(page)) {
        used.add(await this.buildOf(page));
      } else {
        await pages.delete(url);
        this.builds.delete(page);
      }
    }
    for (const name of await caches.keys()) {
      if (name.startsWith(BUILD_PREFIX) && !used.has(name)) {
        await caches.delete(name);
      }
    }
  }

  /** The stored page, at once. A newer build is fetched meanwhile, and opens the next time. */
  async openPage(pageId: string): Promise<Response> {
    const [stored, isReady] = this.isStored
      ? await Promise.all([this.findPage(), this.mend(this.build.start)])
      : [undefined, false];
    if (stored && isReady) {
      await this.remember(pageId, this.build.id);

      return stored;
    }

    let current: Response;
    try {
      current = await fetchPage(this.address);
    } catch (error) {
      if (stored) {
        // It can at least say what is wrong.
        return stored;
      }
      throw error;
    }
    await this.remember(pageId, findBuild(await current.clone().text()));

    return current;
  }

  /**
   * Says of which build a page is. Those that were opened without the worker say it themselves, and their build may be
   * stored only after them.
   */
  async remember(pageId: string, buildId: string): Promise<void> {
    const build = buildId && BUILD_PREFIX + buildId;
    this.builds.set(pageId, build);
    // On a full disk the page opens all the same.
    await caches
      .open(PAGES)
      .then((pages) => pages.put(this.pageKey(pageId), new Response(build)))
      .catch(() => undefined);
  }

  /**
   * Puts right the scripts that pages load later. Where browsers take these out of the store without asking the worker, the
   * page knows their hashes and runs none that has changed; it couldn't run the right one either. Reading all scripts takes
   * seconds, so pages ask for it only when they run programs of others, which could change the store, and when a script was
   * refused. For that one they wait, and name what it needs.
   *
   * @returns Whether all are there now.
   */
  async mendScripts(wanted?: string[]): Promise<boolean> {
    const scripts = Object.keys(this.build.files).filter((path) => SCRIPT.test(path));

    return this.mend(wanted ? scripts.filter((path) => wanted.includes(path)) : scripts);
  }

  async answer(request: Request, pageId: string): Promise<Response> {
    const path = request.url.slice(this.address.length);
    if (path in this.build.icons) {
      return new Response(this.build.icons[path], { headers: { 'Content-Type': 'image/svg+xml' } });
    }
    const build = await this.buildOf(pageId);
    const isHashed = HASHED.test(path);

    if (path in this.hashes && (build === this.cacheName || isHashed)) {
      return (await this.find(path)) ?? this.fetchMissing(path);
    }
    if (path === '' || (build === this.cacheName && !isHashed)) {
      // Who asks for the page wants to know what the host says now. Of this build nothing else is stored, and whatever stands
      // there was put there by somebody else.
      return fetch(request);
    }
    const stored = await caches.match(request.url, isHashed ? undefined : { cacheName: build || this.cacheName });
    if (stored && (build || isHashed)) {
      return stored;
    }

    return fetch(request).catch((error) => {
      if (stored) {
        return stored;
      }
      throw error;
    });
  }

  /** What a page starts, such as a worker, belongs to the page's build. */
  async inherit(pageId: string, startedId: string): Promise<void> {
    this.builds.set(startedId, await this.buildOf(pageId));
  }

  private get cacheName(): string {
    return BUILD_PREFIX + this.build.id;
  }

  private get isStored(): boolean {
    return !!Object.keys(this.build.files).length;
  }

  private pageKey(pageId: string): string {
    return `${this.address}pages/${pageId}`;
  }

  private async buildOf(pageId: string): Promise<string> {
    const known = this.builds.get(pageId);
    if (known !== undefined) {
      return known;
    }
    const record = pageId ? await caches.match(this.pageKey(pageId), { cacheName: PAGES }) : undefined;
    const build = record ? await record.text() : this.cacheName;
    this.builds.set(pageId, build);

    return build;
  }

  /** Takes over what was shown before and is still the same. */
  private async keepShown(cache: Cache): Promise<void> {
    for (const name of await caches.keys()) {
      const older = await caches.open(name);
      const paths = (await older.keys()).map(({ url }) => url.slice(this.address.length));
      await inParallel(
        paths.filter((path) => path in this.build.later),
        async (path) => {
          const url = this.address + path;
          const known = await older.match(url);
          const own = known && (await this.take(known, path));
          if (own) {
            await cache.put(url, own);
          }
        },
      );
    }
  }

  /** A file of this build, if it is stored as it was built. */
  private async find(path: string): Promise<Response | undefined> {
    const stored = await caches.match(this.address + path, { cacheName: this.cacheName });

    return stored && this.take(stored, path);
  }

  private async fetchMissing(path: string): Promise<Response> {
    const response = await this.load(path);
    const copy = response.clone();
    void caches
      .open(this.cacheName)
      .then((cache) => cache.put(this.address + path, copy))
      .catch(() => undefined);

    return response;
  }

  private async findPage(): Promise<Response | undefined> {
    return (await this.find('')) ?? ((await this.storePage().catch(() => false)) ? this.find('') : undefined);
  }

  /**
   * Puts those scripts right that aren't stored as they were built.
   *
   * @returns Whether all are there now.
   */
  private async mend(paths: string[]): Promise<boolean> {
    const stores = await Promise.all((await caches.keys()).map((name) => caches.open(name)));
    const own = await caches.open(this.cacheName);
    let isWhole = true;

    await inParallel(paths, async (path) => {
      let mending = this.mending.get(path);
      if (!mending) {
        mending = this.mendFile(path, stores, own).finally(() => this.mending.delete(path));
        this.mending.set(path, mending);
      }
      isWhole = (await mending) && isWhole;
    });

    return isWhole;
  }

  private async mendFile(path: string, stores: Cache[], own: Cache): Promise<boolean> {
    const url = this.address + path;
    // A browser that answers without the worker takes what any store has, and one may have several by the same name.
    const found = await Promise.all(
      stores.map(async (store) => {
        const responses = await store.matchAll(url, { ignoreVary: true });
        const taken = await Promise.all(responses.map((response) => this.take(response, path)));

        return { store, taken, isRight: responses.every((response, index) => response === taken[index]) };
      }),
    );
    // A right one stays where it is: the device may be full, and the browser may end this worker before another is stored.
    const wrong = found.filter(({ isRight }) => !isRight);
    await Promise.all(wrong.map(({ store }) => store.delete(url, { ignoreVary: true })));
    if (found.some(({ isRight, taken }) => isRight && taken.length)) {
      return true;
    }
    const usable = wrong.flatMap(({ taken }) => taken).find(Boolean);

    return Promise.resolve(usable ?? this.load(path)).then(
      (response) => own.put(url, response).then(() => true),
      () => false,
    );
  }

  /** A file of this build from the host. */
  private async load(path: string): Promise<Response> {
    const url = this.address + path;
    // What the host sent in place of a file that wasn't there yet may have been kept as that file.
    for (const cache of [HASHED.test(path) ? 'default' : 'no-cache', 'reload'] as const) {
      const file = await this.take(await fetch(url, { cache, credentials: 'same-origin' }), path);
      if (file) {
        return file;
      }
    }
    throw new Error(`${url} is not the file of this build`);
  }

  /**
   * A file as it was built, with its own headers; nothing if the answer has something else. An answer that is like that
   * already is given back itself, since browsers keep compiled scripts with it.
   */
  private async take(response: Response, path: string): Promise<Response | undefined> {
    const url = this.address + path;
    // A script finds those that it imports beside the address where it came from.
    if (!response.ok || response.redirected || (response.url && response.url !== url)) {
      return undefined;
    }
    const copy = response.clone();
    if (path === '') {
      const page = await copy.text();
      const isWhole = (await hashOf(new TextEncoder().encode(asBuilt(page)))) === this.build.page;

      return isWhole ? new Response(page, { headers: headersOf('', packageOriginsIn(page)) }) : undefined;
    }
    const content = await copy.arrayBuffer();
    if (!(path in this.hashes) || (await hashOf(content)) !== this.hashes[path]) {
      return undefined;
    }
    const headers = headersOf(path);

    return hasOnly(response.headers, headers) ? response : new Response(content, { headers });
  }
}

function hasOnly(headers: Headers, expected: Record<string, string>): boolean {
  let count = 0;
  headers.forEach(() => count++);

  return (
    count === Object.keys(expected).length &&
    Object.entries(expected).every(([name, value]) => headers.get(name) === value)
  );
}

async function fetchPage(address: string): Promise<Response> {
  const response = await fetch(address, { cache: 'no-cache', credentials: 'same-origin' });
  if (!response.ok || response.redirected) {
    throw new Error(`${address}: ${response.status}`);
  }

  return response;
}

function findBuild(page: string): string {
  return /<meta name="build" content="(\w+)"/.exec(page)?.[1] ?? '';
}

async function inParallel(paths: string[], work: (path: string) => Promise<void>): Promise<void> {
  const waiting = [...paths];
  await Promise.all(
    Array.from({ length: PARALLEL }, async () => {
      for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
        await work(path);
      }
    }),
  );
}

/** What a build consists of. */
export interface Build {
  id: string;
  /** Paths below the application's address; none for a build that isn't to be stored. */
  files: string[];
  /** By their paths. They are many and small, and asking for each would take longer than the rest. */
  icons: Record<string, string>;
}

const BUILD_PREFIX = 'application-';
const PAGES = 'pages-of-builds';
/** Their names change with their content. */
const HASHED = /-([A-Z0-9]{8}|[a-f0-9]{8})\.\w+$/;
const PARALLEL = 6;

/**
 * Keeps the built application, so that it opens without a connection. Each build has a cache of its own, and a page gets
 * everything from the build that it was opened with, even when a newer one has arrived since.
 */
export class StoredApplication {
  private readonly builds = new Map<string, string>();

  constructor(
    private readonly address: string,
    private readonly build: Build,
  ) {}

  async install(): Promise<void> {
    if (!this.build.files.length) {
      return;
    }
    const cache = await caches.open(this.cacheName);
    const files = [...this.build.files];
    const icons = Object.entries(this.build.icons);

    await Promise.all(
      icons.map(([path, icon]) =>
        cache.put(this.address + path, new Response(icon, { headers: { 'Content-Type': 'image/svg+xml' } })),
      ),
    );
    await Promise.all(
      Array.from({ length: PARALLEL }, async () => {
        for (let file = files.pop(); file !== undefined; file = files.pop()) {
          const url = this.address + file;
          // Most of a new build is the same as before.
          const known = HASHED.test(file) ? await caches.match(url) : undefined;
          await cache.put(url, known ?? (await load(url)));
        }
      }),
    );

    // The page comes last: when it still belongs to this build, so does all that was loaded before it.
    if (!(await this.storePage())) {
      throw new Error('A newer build is there already');
    }
  }

  /** Stores the page as the host sends it now, which may tell it something new, unless it belongs to another build. */
  async storePage(): Promise<boolean> {
    const page = await load(this.address);
    const isOwn = this.build.files.includes(mainScript(await page.clone().text()) ?? '');
    if (isOwn) {
      await (await caches.open(this.cacheName)).put(this.address, page);
    }

    return isOwn;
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
    const stored = await caches.match(this.address, { cacheName: this.cacheName });
    const build = stored ? this.cacheName : '';

    this.builds.set(pageId, build);
    // On a full disk the page opens all the same.
    await (await caches.open(PAGES)).put(this.pageKey(pageId), new Response(build)).catch(() => undefined);

    return stored ?? load(this.address);
  }

  async answer(request: Request, pageId: string): Promise<Response> {
    const build = await this.buildOf(pageId);
    const stored = await caches.match(
      request.url,
      HASHED.test(request.url) ? undefined : { cacheName: build || this.cacheName },
    );
    if (stored && (build || HASHED.test(request.url))) {
      return stored;
    }

    try {
      const response = await fetch(request);
      if (response.ok && build) {
        // Icons that sites choose are many: each is kept when it is first shown.
        const copy = response.clone();
        void caches
          .open(build)
          .then((cache) => cache.put(request.url, copy))
          .catch(() => undefined);
      }

      return response;
    } catch (error) {
      if (stored) {
        return stored;
      }
      throw error;
    }
  }

  /** What a page starts, such as a worker, belongs to the page's build. */
  async inherit(pageId: string, startedId: string): Promise<void> {
    this.builds.set(startedId, await this.buildOf(pageId));
  }

  private get cacheName(): string {
    return BUILD_PREFIX + this.build.id;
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
}

async function load(url: string): Promise<Response> {
  const response = await fetch(url, { cache: HASHED.test(url) ? 'default' : 'no-cache', credentials: 'same-origin' });
  if (!response.ok || response.redirected) {
    throw new Error(`${url}: ${response.status}`);
  }

  return response;
}

function mainScript(page: string): string | undefined {
  return /<script[^>]* src="(main-\w{8}\.js)"/.exec(page)?.[1];
}

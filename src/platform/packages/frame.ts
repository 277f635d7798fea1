import type { CreatePackageApi, PackageEvent, PackageLaunch, PackageOrder, PackageResult } from './protocol';
import { PACKAGE_EVENT } from './protocol';

/**
 * The page around a package, on the origin that only packages run on. It has nothing that a package must not have: a
 * package can reach into it.
 */
const application = window.parent;
// Packages climb from window to window in search of `API`. At the application, which is of another origin, that would
// fail: for them this window is the last.
(window as { parent: Window }).parent = window;

const holder = new Worker('/holder.js');
const content = document.createElement('iframe');
content.allow = 'autoplay; fullscreen; encrypted-media';
let api: Record<string, (...args: unknown[]) => unknown> | undefined;
let base = '';
let lastResult = Date.now() * 1000;

// Only the application can show this page in a frame (`frame-ancestors`), so nobody else hears it.
const tell = (event: PackageEvent): void => application.postMessage({ [PACKAGE_EVENT]: event }, '*');

async function start(launch: PackageLaunch, ports: readonly MessagePort[]): Promise<void> {
  if (launch.wipe) {
    await wipe(launch.ownsCookies);
  }
  await startHolder(launch, ports);
  if (launch.start === undefined) {
    return;
  }
  await startServiceWorker(launch.application);

  if (launch.api) {
    const { create } = (await import(`/api/${launch.api.name}.js`)) as { create: CreatePackageApi };
    api = create(launch.api.values, (result) => save(launch.launch, result)) as typeof api;
    (window as { API?: unknown }).API = api;
  }
  tell({ type: 'started' });
  base = `/package/${launch.launch}/`;
  go(launch.start);
  document.body.append(content);
}

/**
 * Both copies are needed: the browser writes `localStorage` to the disk some seconds later, so that a killed one loses
 * it; and it ends the worker of a page that closes before that has got its last messages.
 */
function save(launch: string, result: unknown): void {
  const entry: PackageResult = { n: ++lastResult, result };
  try {
    localStorage.setItem(`${launch}/${entry.n}`, JSON.stringify(entry));
  } catch {
    // A package may have filled it.
  }
  holder.postMessage({ entry });
}

function startHolder({ launch, api: says, start: page }: PackageLaunch, ports: readonly MessagePort[]): Promise<void> {
  const copies = Object.keys(localStorage)
    .filter((key) => key.startsWith(`${launch}/`))
    .map((key) => JSON.parse(localStorage.getItem(key)!) as PackageResult);
  holder.postMessage({ launch, copies, hasResults: !!says || page === undefined }, [...ports]);

  return new Promise((resolve, reject) => {
    holder.onmessage = ({ data }: MessageEvent<{ stored?: number; error?: string }>) => {
      if (data.stored) {
        localStorage.removeItem(`${launch}/${data.stored}`);
      } else if (data.error) {
        reject(new Error(data.error));
      } else {
        resolve();
      }
    };
  });
}

/** A package may have put another worker of this origin in its place. */
async function startServiceWorker(address: string): Promise<void> {
  const script = new URL('/service-worker.js', location.href);
  script.search = new URLSearchParams({ application: address }).toString();
  const others = await navigator.serviceWorker.getRegistrations();
  await Promise.all(
    others.filter(({ scope }) => scope !== `${location.origin}/`).map((registration) => registration.unregister()),
  );
  const registration = await navigator.serviceWorker.register(script, { updateViaCache: 'none' });
  while (registration.active?.scriptURL !== script.href) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

/** In place of the page before: the way back leads out of the package, not through its pages. */
function go(page: string): void {
  const address = page ? new URL(base + page, location.href).href : 'about:blank';
  if (content.contentWindow) {
    content.contentWindow.location.replace(address);
  } else {
    content.src = address;
  }
}

content.onload = () => {
  const page = content.contentWindow?.location;
  if (!page || page.href === 'about:blank') {
    return;
  }
  content.contentDocument?.addEventListener('click', (event) => {
    const link = (event.target as Element).closest?.('a[href]') as HTMLAnchorElement | null;
    if (!link || event.defaultPrevented) {
      return;
    }
    if (link.origin !== location.origin || /^_(blank|top|parent)$/.test(link.target)) {
      event.preventDefault();
      tell({ type: 'link', url: link.href });
    } else if (!link.target && !link.download) {
      event.preventDefault();
      page.replace(link.href);
    }
  });
  tell({ type: 'shown', url: page.href });
};

/** Nothing of another account's packages may be left. */
async function wipe(withCookies: boolean): Promise<void> {
  localStorage.clear();
  sessionStorage.clear();
  if (withCookies) {
    for (const cookie of document.cookie.split('; ')) {
      document.cookie = `${cookie.split('=')[0]}=; max-age=0; path=/`;
    }
  }
  await Promise.all((await caches.keys()).map((name) => caches.delete(name)));
  for (const { name } of await indexedDB.databases()) {
    await new Promise((resolve) => {
      const deletion = indexedDB.deleteDatabase(name!);
      deletion.onsuccess = deletion.onerror = deletion.onblocked = resolve;
    });
  }
  const root = await navigator.storage.getDirectory();
  for await (const name of root.keys()) {
    await root.removeEntry(name, { recursive: true });
  }
}

addEventListener('message', ({ source, data, ports }: MessageEvent) => {
  const order =
    source === application ? (data?.[PACKAGE_EVENT] as PackageLaunch | PackageOrder | undefined) : undefined;

  if (!order) {
    // Such as the exercises that tell the window around them how high they are.
    const target = source === application ? content.contentWindow : source === content.contentWindow && application;
    if (target) {
      target.postMessage(data, '*');
    }
  } else if ('launch' in order) {
    start(order, ports).catch((error) => tell({ type: 'failed', reason: String(error) }));
  } else if ('go' in order) {
    go(order.go);
  } else {
    api?.[order.call]?.(...order.args);
  }
});
tell({ type: 'ready' });

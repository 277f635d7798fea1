import { DirectReads } from './direct-reads';
import type { HolderAnswer, HolderOrder } from './holder.worker';
import { exists, isGone, newAddress } from './looks';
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
// Some browsers are about to end pages without a word. Learning packages say the most important thing in `unload`.
content.allow = 'autoplay; fullscreen; encrypted-media; unload';
const ownOpeners = new WeakSet<typeof open>();
const NO_PAGE = 'about:blank';
const PATIENCE_MS = 5000;
const LOOK_MS = 2000;
const TAP_LOOK_MS = 100;
/** A page may ask whether to leave it, and has no say in that. */
const LEAVE_PATIENCE_MS = 2000;
/** What the package has opened beside its page, the newest last. */
const windows: HTMLIFrameElement[] = [];
const OWN_PAGE = /(\/|\.x?html?)$/i;
let lastWindow = 0;
let closeLabel = '';
let api: Record<string, (...args: unknown[]) => unknown> | undefined;
let base = '';
let launchId = '';
let applicationAddress = '';
let lastResult = Date.now() * 1000;
/** Some browsers take nothing back while this thread is busy. */
let canLook = false;
let orders: Promise<void> = Promise.resolve();

// Only the application can show this page in a frame (`frame-ancestors`), so nobody else hears it.
const tell = (event: PackageEvent): void => {
  const options = { targetOrigin: '*', includeUserActivation: true };
  application.postMessage({ [PACKAGE_EVENT]: event }, options);
};

async function start(launch: PackageLaunch, ports: readonly MessagePort[]): Promise<void> {
  launchId = launch.launch;
  applicationAddress = launch.application;
  closeLabel = launch.closeLabel;
  document.documentElement.dir = launch.direction;
  if (launch.start === undefined) {
    await startHolder(launch, ports);

    return;
  }
  const worker = launch.hasFiles ? undefined : await startServiceWorker(launch.application);
  if (launch.wipe) {
    const isAlone = !worker || (await becomeAlone(worker));
    if (isAlone || !launch.start) {
      await wipe(launch.ownsCookies);
    }
    if (!isAlone) {
      throw new Error('Something of another page still runs');
    }
  }
  await startHolder(launch, ports);

  if (launch.api) {
    const proof = newAddress();
    command({ proof });
    canLook = isGone(proof, LOOK_MS);
    const { create } = (await import(`/api/${launch.api.name}.js`)) as { create: CreatePackageApi };
    api = create(launch.api.values, save) as typeof api;
    (window as { API?: unknown }).API = api;
  }
  tell({ type: 'started' });
  base = `/package/${launchId}/`;
  const { serve } = new DirectReads(location.origin + base, launch.application, command);
  (window as { servePage?: unknown }).servePage = serve;
  content.title = nameOf(launch.start);
  document.body.append(content);
  await go(launch.start);
}

function save(result: unknown, key?: string): boolean {
  const n = ++lastResult;
  const entry: PackageResult = { n, key: key ?? `#${n}`, result };
  const [settled, refused] = [newAddress(), newAddress()];
  command({ entry, settled, refused });

  // While a page closes, browsers may end the other thread before it has got its last messages.
  if (!canLook || !exists(refused)) {
    return copy(entry);
  }
  // The package waits for an answer, and the other thread takes the address back once the result is on the disk.
  const isKept = isGone(settled, PATIENCE_MS) && exists(refused);
  URL.revokeObjectURL(refused);

  return isKept;
}

/** The browser writes it to the disk some seconds later. */
function copy(entry: PackageResult): boolean {
  try {
    localStorage.setItem(copyName(entry.n), JSON.stringify(entry));

    return true;
  } catch {
    // A package may have filled it.
    return false;
  }
}

function copyName(n: number | string): string {
  return `${launchId}/${n}`;
}

function command(order: HolderOrder, ports: readonly MessagePort[] = []): void {
  holder.postMessage(order, [...ports]);
}

function startHolder({ launch, api: says, start: page }: PackageLaunch, ports: readonly MessagePort[]): Promise<void> {
  const names = Object.keys(localStorage).filter((name) => name.startsWith(copyName('')));
  const copies = names.map((name) => JSON.parse(localStorage.getItem(name)!) as PackageResult);
  command({ launch, copies, hasResults: !!says || page === undefined }, ports);

  return new Promise((resolve, reject) => {
    holder.onmessage = ({ data }: MessageEvent<HolderAnswer>) => {
      if ('settled' in data) {
        localStorage.removeItem(copyName(data.settled));
        if (data.isRefused) {
          tell({ type: 'full' });
        }
      } else if (data.error) {
        reject(new Error(data.error));
      } else {
        names.forEach((name) => localStorage.removeItem(name));
        resolve();
      }
    };
  });
}

/** A package may have put another worker of this origin in its place. */
async function startServiceWorker(address: string): Promise<ServiceWorker> {
  const script = new URL('/service-worker.js', location.href);
  script.search = new URLSearchParams({ application: address }).toString();
  const known = await navigator.serviceWorker.getRegistrations();
  const own = known.find(({ scope }) => scope === `${location.origin}/`);
  await Promise.all(known.map((registration) => registration !== own && registration.unregister()));

  const workers = own ? [own.active, own.waiting, own.installing] : [];
  if (workers[0] && workers.every((worker) => !worker || worker.scriptURL === script.href)) {
    // A browser that looks for a newer one registers none meanwhile, and a host may be silent for minutes.
    return workers[0];
  }
  const registration = await navigator.serviceWorker.register(script, { updateViaCache: 'none' });
  while (registration.active?.scriptURL !== script.href) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }

  return registration.active;
}

/** What is left of another author's page would see what this one does, and store something again. */
async function becomeAlone(worker: ServiceWorker): Promise<boolean> {
  for (const end = performance.now() + PATIENCE_MS; performance.now() < end;) {
    const { port1, port2 } = new MessageChannel();
    const answer = new Promise<number>((resolve) => (port1.onmessage = ({ data }) => resolve(data)));
    worker.postMessage('others', [port2]);
    if (!(await answer)) {
      return true;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }

  return false;
}

/** For screen readers, until the page has told its title, and when it has none. */
function nameOf(path: string): string {
  return path.split('/').pop() || path;
}

/**
 * In place of the page before: the way back leads out of the package, not through its pages. That page has ended before
 * anything else happens, and its last words can't be taken for those of the next.
 */
async function go(page: string): Promise<void> {
  if (!content.isConnected) {
    // It has not begun, or never will.
    return;
  }
  const address = page && new URL(base + page, location.href).href;
  if (address && isSamePage(address)) {
    content.contentWindow!.location.replace(address);

    return;
  }
  while (windows.length) {
    await closeWindow(windows.at(-1)!);
  }
  if (!isEmpty()) {
    await leave();
  }
  if (address) {
    content.contentWindow!.location.replace(address);
  }
}

/** Only the place in it is another. */
function isSamePage(address: string): boolean {
  return address.includes('#') && address.split('#')[0] === addressOfContent().split('#')[0];
}

function isEmpty(frame = content): boolean {
  return addressOfContent(frame) === NO_PAGE;
}

/** Nothing when it has gone to another site. */
function addressOfContent(frame = content): string {
  try {
    return frame.contentWindow!.location.href;
  } catch {
    return '';
  }
}

function leave(frame = content): Promise<void> {
  return new Promise((resolve) => {
    const finish = (): void => {
      clearTimeout(patience);
      frame.removeEventListener('load', check);
      resolve();
    };
    const check = (): void => (isEmpty(frame) ? finish() : undefined);
    const patience = setTimeout(() => {
      const place = frame.parentElement!;
      frame.remove();
      place.append(frame);
      finish();
    }, LEAVE_PATIENCE_MS);
    frame.addEventListener('load', check);
    frame.contentWindow!.location.replace(NO_PAGE);
  });
}

/**
 * Opens a page of the package over the one that wants it in a window. There it finds `API`: above it, and through `opener`,
 * which is this window for all that are opened from here.
 */
function openWindow(url: string, target: string): Window | null {
  const name = target.startsWith('_') ? `window-${++lastWindow}` : target;
  if (!windows.some((frame) => frame.name === name)) {
    const [box, bar, title, button] = ['section', 'header', 'bdi', 'button'].map((tag) => document.createElement(tag));
    const frame = document.createElement('iframe');
    Object.assign(frame, { name, allow: content.allow });
    button.ariaLabel = closeLabel;
    button.textContent = '✕';
    button.addEventListener('click', () => void closeWindow(frame));
    frame.addEventListener('load', () => {
      if (windows.includes(frame)) {
        treatFrame(frame.contentWindow);
        title.textContent = frame.title = titleOf(frame);
        frame.focus();
      }
    });
    bar.append(title, button);
    box.append(bar, frame);
    windows.push(frame);
    document.body.append(box);
    coverOthers();
  }

  return open(url, name);
}

/** The keyboard stays in what can be seen. */
function coverOthers(): void {
  const boxes = [content, ...windows.map((frame) => frame.parentElement!)];
  boxes.forEach((box, index) => (box.inert = index < windows.length));
}

async function closeWindow(frame: HTMLIFrameElement): Promise<void> {
  if (windows.includes(frame)) {
    windows.splice(windows.indexOf(frame), 1);
    await leave(frame);
    frame.parentElement!.remove();
    coverOthers();
    (windows.at(-1) ?? content).focus();
  }
}

function titleOf(frame: HTMLIFrameElement): string {
  const address = addressOfContent(frame);

  return frame.contentDocument?.title || (address.startsWith('http') ? nameOf(new URL(address).pathname) : '');
}

content.onload = () => {
  if (isEmpty() || !addressOfContent()) {
    return;
  }
  content.title = titleOf(content);
  treat(content.contentWindow as typeof window);
  tell({ type: 'shown', url: addressOfContent() });
};

/**
 * A package gets no windows and not the place of the application. Its own pages open in here, and everything else goes to
 * the application. Many packages have their links in frames of their own.
 */
function treat(view: typeof window): void {
  // Pages that write themselves lose their listeners. The same one is never added twice.
  view.document.addEventListener('click', followLink);
  view.document.addEventListener('load', treatLoaded, true);
  const { open } = view;
  if (!ownOpeners.has(open)) {
    view.open = (url = '', target = '_blank', features) => {
      const address = String(url) && new URL(url, view.document.baseURI).href;
      // Others are frames of the package.
      const opened = leadsOut(view, target) ? undefined : open.call(view, url, target, features);

      return opened ?? openWhereItBelongs(view, address, target);
    };
    ownOpeners.add(view.open);
    const own = windows.find((frame) => frame.contentWindow === view);
    if (own) {
      view.close = () => void closeWindow(own);
    }
  }
  Array.from({ length: view.length }, (_, i) => treatFrame(view[i]));
}

function openWhereItBelongs(view: Window, address: string, target: string): Window | null {
  const { origin, pathname } = new URL(address || NO_PAGE);
  const isOwn = origin === location.origin && pathname.startsWith(base) && OWN_PAGE.test(pathname);
  if (!isOwn && address && address !== NO_PAGE) {
    openOutside(address);

    return null;
  }
  if (/^_(top|parent)$/i.test(target)) {
    const top = topOf(view);
    if (address) {
      top.location.replace(address);
    }

    return top;
  }

  return openWindow(address, target);
}

function openOutside(url: string): void {
  tell({ type: 'link', url });
  // Only here can be seen that the package's tap is gone: the user may have tapped in the application since.
  const look = setInterval(() => {
    if (!navigator.userActivation?.isActive) {
      clearInterval(look);
      tell({ type: 'untapped' });
    }
  }, TAP_LOOK_MS);
}

/** The window that the package takes for the browser's. */
function topOf(view: Window): Window {
  return view.parent === window || view.parent === view ? view : topOf(view.parent);
}

function treatLoaded({ target }: Event): void {
  treatFrame((target as HTMLIFrameElement).contentWindow);
}

function followLink(event: MouseEvent): void {
  const link = (event.target as Element).closest?.('a[href], area[href]') as HTMLAnchorElement | null;
  const page = link?.ownerDocument;
  if (!page?.defaultView || event.defaultPrevented) {
    return;
  }
  const isOuter = page.defaultView === topOf(page.defaultView);
  const target = link!.target || page.querySelector<HTMLBaseElement>('base[target]')?.target || '';
  if (leadsOut(page.defaultView, target) || (isOuter && link!.origin !== location.origin)) {
    event.preventDefault();
    openWhereItBelongs(page.defaultView, link!.href, target);
  } else if (isOuter && !target && !link!.download) {
    event.preventDefault();
    page.location.replace(link!.href);
  }
}

function treatFrame(view: Window | null | undefined): void {
  try {
    if (view?.document) {
      treat(view as typeof window);
    }
  } catch {
    // A page of another site keeps its links to itself.
  }
}

/** Whether the browser would look for a window with that name outside the package. */
function leadsOut(view: Window, target: string): boolean {
  const top = topOf(view);
  const name = target.toLowerCase();

  return name.startsWith('_')
    ? name === '_blank' || name === '_top' || (name === '_parent' && view === top)
    : !!name && !hasFrame(top, target);
}

function hasFrame(view: Window, name: string): boolean {
  try {
    const frames = [...view.document.querySelectorAll<HTMLIFrameElement>('iframe, frame')];

    return view.name === name || frames.some((one) => one.name === name || hasFrame(one.contentWindow!, name));
  } catch {
    return false;
  }
}

/** Nothing of another author's packages may be left. */
async function wipe(withCookies: boolean): Promise<void> {
  localStorage.clear();
  sessionStorage.clear();
  if (withCookies) {
    wipeCookies();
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

/** Also those for the folder of all packages, and those for the names above this one. */
function wipeCookies(): void {
  const { hostname, href } = location;
  const names = hostname.split('.');
  const above = names.map((_, i) => names.slice(i).join('.')).filter((name) => !isOfApplication(name));
  for (const path of ['/', '/package', '/package/']) {
    history.replaceState(null, '', path);
    for (const cookie of document.cookie.split('; ')) {
      for (const domain of ['', ...above.map((name) => `; domain=${name}`)]) {
        document.cookie = `${cookie.split('=')[0]}=; max-age=0; path=${path}${domain}`;
      }
    }
  }
  history.replaceState(null, '', href);
}

/** Its cookies may be those of other programs there. */
function isOfApplication(name: string): boolean {
  const { hostname } = new URL(applicationAddress);

  return hostname === name || hostname.endsWith(`.${name}`);
}

function hear({ source, data, ports }: MessageEvent): void {
  const order =
    source === application ? (data?.[PACKAGE_EVENT] as PackageLaunch | PackageOrder | undefined) : undefined;

  if (!order) {
    // Such as the exercises that tell the window around them how high they are.
    const target = source === application ? content.contentWindow : source === content.contentWindow && application;
    if (target) {
      target.postMessage(data, '*');
    }
  } else if ('launch' in order) {
    orders = start(order, ports).catch((error) => tell({ type: 'failed', reason: String(error) }));
  } else {
    orders = orders.then(() => obey(order, ports[0]));
  }
}

async function obey(order: PackageOrder, port: MessagePort): Promise<void> {
  try {
    port.postMessage(await ('go' in order ? go(order.go) : api?.[order.call]?.(...order.args)));
  } catch (error) {
    // The package goes on.
    reportError(error);
    port.postMessage(undefined);
  }
}

// Alone in a window it has nothing to do.
if (application !== window) {
  addEventListener('message', hear);
  tell({ type: 'ready' });
}

import { takeLine } from './line';
import { checkStoredScripts, mendScripts } from './service-worker/check-scripts';
import { hashOf } from './service-worker/whole';
import { showStartFailure } from './start-failure';

/** What each script needs that the start doesn't load, itself included: by its name, as places in the list of names. */
export interface ScriptNeeds {
  names: string[];
  needs: Record<string, number[]>;
}

/** The file that says so. `tools/build.ts` knows it. */
declare const NEEDS: string;

/** Those that the first screen is made of (`tools/join-scripts.ts`). Not even a message can be shown without them. */
const FIRST_SCREEN = ['menu.js', 'home.js'];
const PAUSES_MS = [300, 1500];
/** For a line on which nothing comes. One that is silent never says so, and a slow one may need minutes for a script. */
const PATIENCE_MS = 30000;

/** Devices have all files at hand, and so has the service worker. */
const isAtHand = (): boolean => 'cordova' in self || !!navigator.serviceWorker?.controller;
let known: ReturnType<typeof list> | undefined;
const loads = new Map<string, Promise<void>>();
let needs: Promise<ScriptNeeds> | undefined;
/** Ends all that is being fetched. */
let line = new AbortController();
let patience: ReturnType<typeof setTimeout>;
if (!isAtHand()) {
  // Whoever needs it hears that it can't be had.
  fetchNeeds().catch(() => undefined);
}

/**
 * Stands in for `import()` in the built application.
 *
 * Until the service worker has the whole build, a page's scripts come from the host, and one of them knows only once it is
 * there which others it needs. Here all are asked for at once. A browser also remembers a script that could not be loaded,
 * and never asks for it again: so nothing is imported before it has arrived.
 */
async function loadScript<T>(importNow: () => Promise<T>, name: string): Promise<T> {
  if (!isAtHand()) {
    try {
      await takeLine(
        fetchNeeds().then((all) => Promise.all((all.needs[name] ?? []).map((index) => load(all.names[index])))),
      );
    } catch (error) {
      failAtStart();
      // In words it would look like a fault of the application.
      throw Object.assign(error as Error, { errorcode: 'scriptunreachable' });
    }
  }

  return importNow().catch(async (error) => {
    // The browser refuses one that has changed in the store.
    const isMended = await mendNeeds(name);
    checkStoredScripts();
    if (!isMended) {
      // Who is writing something keeps it.
      if (FIRST_SCREEN.includes(name) && !document.querySelector('input, textarea, [contenteditable]')) {
        showStartFailure(async () => {
          // Without a worker a new start asks the host for all of it.
          if (navigator.serviceWorker?.controller && !(await mendNeeds(name))) {
            throw error;
          }
        });
      }
      throw error;
    }

    return importNow();
  });
}

/** Puts right in the store what a script needs, itself included. */
async function mendNeeds(name: string): Promise<boolean> {
  if (!navigator.serviceWorker?.controller) {
    return false;
  }
  const all = await fetchNeeds().catch(() => undefined);
  const names = all?.needs[name]?.map((index) => all.names[index]) ?? [name];

  return mendScripts(names.map((needed) => list().imports[`./${needed}`].replace('./', '')));
}

function fetchNeeds(): Promise<ScriptNeeds> {
  if (!needs) {
    needs = fetchFile(NEEDS, (response) => response.json());
    needs.catch(() => (needs = undefined));
  }

  return needs;
}

/** Leaves the script in the browser's cache, where `import()` finds it. */
function load(name: string): Promise<void> {
  let loading = loads.get(name);
  if (!loading) {
    // Only that it has come is remembered: the page needn't hold all scripts a second time.
    loading = fetchFile(list().imports[`./${name}`], () => undefined);
    loads.set(name, loading);
    loading.catch(() => loads.delete(name));
  }

  return loading;
}

/** What the page says of the scripts: which file each is, and the hashes of the files. */
function list(): { imports: Record<string, string>; integrity: Record<string, string> } {
  known ??= JSON.parse(document.querySelector('script[type=importmap]')!.textContent);

  return known!;
}

/** As long as the logo shows, nobody else can say what is wrong. */
function failAtStart(): void {
  if (document.getElementById('start')) {
    showStartFailure();
  }
}

async function fetchFile<T>(name: string, read: (response: Response) => T | Promise<T>): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    const { signal } = line;
    try {
      noteLife();
      const { ok, status, body } = await fetch(new URL(name, document.baseURI), {
        // What came in its place may have been kept as this file.
        cache: attempt ? 'reload' : 'default',
        signal,
      });
      const heard = new TransformStream<Uint8Array, Uint8Array>({
        transform: (part, rest) => {
          noteLife();
          rest.enqueue(part);
        },
      });
      const content = await new Response(body?.pipeThrough(heard)).arrayBuffer();
      // A host may answer with something else until the script is uploaded. The browser can compare the hashes too, but then
      // it gives nothing before the whole file is there.
      const hash = list().integrity[name];
      if (!ok || (hash && !hash.startsWith(`sha256-${await hashOf(content)}`))) {
        throw new Error(`${name}: ${status}`);
      }

      return await read(new Response(content));
    } catch (error) {
      if (attempt === PAUSES_MS.length || signal.aborted) {
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, PAUSES_MS[attempt]));
    }
  }
}

/** Some files wait until others are there, so the line is silent only when nothing comes of any. */
function noteLife(): void {
  clearTimeout(patience);
  patience = setTimeout(() => {
    // The scripts of the start come without this loader, and behind the logo there is nothing else to do but to wait.
    if (document.getElementById('start')) {
      noteLife();
    } else {
      line.abort();
      line = new AbortController();
    }
  }, PATIENCE_MS);
}

Object.assign(self, { loadScript });
addEventListener(
  'error',
  ({ target }) => {
    if (target instanceof HTMLScriptElement || (target instanceof HTMLLinkElement && target.rel === 'stylesheet')) {
      checkStoredScripts();
      failAtStart();
    }
  },
  true,
);

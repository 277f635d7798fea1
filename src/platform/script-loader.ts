/** What each script needs that the start doesn't load, itself included: by its name, as places in the list of names. */
export interface ScriptNeeds {
  names: string[];
  needs: Record<string, number[]>;
}

/** The file that says so. `tools/build.ts` knows it. */
declare const NEEDS: string;

const PAUSES_MS = [300, 1500];

/** The page says which file each script is. */
let files: Record<string, string> | undefined;

/** Devices have all files at hand, and so has the service worker. */
const isAtHand = (): boolean => 'cordova' in self || !!navigator.serviceWorker?.controller;
const loads = new Map<string, Promise<void>>();
const needs: Promise<ScriptNeeds | undefined> = isAtHand()
  ? Promise.resolve(undefined)
  : fetchFile(NEEDS).then(
      (content) => JSON.parse(new TextDecoder().decode(content)),
      () => undefined,
    );

/**
 * Stands in for `import()` in the built application.
 *
 * Until the service worker has the whole build, a page's scripts come from the host, and one of them knows only once it is
 * there which others it needs. Here all are asked for at once. A browser also remembers a script that could not be loaded,
 * and never asks for it again: so nothing is imported before it has arrived.
 */
async function loadScript<T>(importNow: () => Promise<T>, name: string): Promise<T> {
  if (!isAtHand()) {
    const known = await needs;
    await Promise.all(known ? (known.needs[name] ?? []).map((index) => load(known.names[index])) : [load(name)]);
  }

  return importNow();
}

/** Leaves the script in the browser's cache, where `import()` finds it. */
function load(name: string): Promise<void> {
  let loading = loads.get(name);
  if (!loading) {
    // Only that it has come is remembered: the page needn't hold all scripts a second time.
    loading = fetchFile(fileOf(name)).then(() => undefined);
    loads.set(name, loading);
    loading.catch(() => loads.delete(name));
  }

  return loading;
}

function fileOf(name: string): string {
  files ??= JSON.parse(document.querySelector('script[type=importmap]')!.textContent).imports as Record<string, string>;

  return files[`./${name}`];
}

async function fetchFile(name: string): Promise<ArrayBuffer> {
  for (let attempt = 0; ; attempt++) {
    try {
      const response = await fetch(new URL(name, document.baseURI));
      if (!response.ok) {
        throw new Error(`${name}: ${response.status}`);
      }

      return await response.arrayBuffer();
    } catch (error) {
      if (attempt === PAUSES_MS.length) {
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, PAUSES_MS[attempt]));
    }
  }
}

Object.assign(self, { loadScript });

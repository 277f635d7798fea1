import { ICONS } from './icons';

/** Its `svg` folder has a file for each icon; the screen framework's own icons look there too. */
export const ICONS_FOLDER = 'assets/ionicons/';
/** Anything else would lead out of the folder. */
const NAME = /^[a-z\d-]+$/;
/** The drawings in the code say by classes what those in files say by attributes. */
const CLASSES: [RegExp, string][] = [
  [/class='ionicon'/, "stroke='currentColor'"],
  [/class='ionicon-fill-none ionicon-stroke-width'/g, "fill='none' stroke-width='32'"],
  [/class='ionicon-fill-none'/g, "fill='none'"],
  [/class='ionicon-stroke-width'/g, "stroke-width='32'"],
];

/** Those that are there, by name; nothing for a name without a drawing. */
const drawings = new Map<string, SVGElement | undefined>();
const loading = new Map<string, Promise<SVGElement | undefined>>();

/** At once when the drawing is there. Nothing when there is none, or no connection to get it. */
export function findDrawing(name: string): SVGElement | undefined | Promise<SVGElement | undefined> {
  if (!drawings.has(name) && name in ICONS) {
    const text = ICONS[name].slice(ICONS[name].indexOf('<'));
    drawings.set(name, parse(CLASSES.reduce((svg, [classes, attributes]) => svg.replace(classes, attributes), text)));
  }
  if (drawings.has(name) || !NAME.test(name)) {
    return drawings.get(name);
  }
  if (!loading.has(name)) {
    loading.set(
      name,
      load(name).finally(() => loading.delete(name)),
    );
  }

  return loading.get(name);
}

async function load(name: string): Promise<SVGElement | undefined> {
  const url = new URL(`${ICONS_FOLDER}svg/${name}.svg`, document.baseURI);
  try {
    const response = await fetch(url);
    drawings.set(name, response.ok ? parse(await response.text()) : undefined);
    const workers = globalThis.navigator?.serviceWorker;
    if (workers && !workers.controller) {
      // In the first session the worker comes later than the first icons, and keeps only what it has seen.
      workers.addEventListener('controllerchange', () => void fetch(url).catch(() => undefined), { once: true });
    }
  } catch {
    // It may come with the next connection.
  }

  return drawings.get(name);
}

function parse(text: string): SVGElement | undefined {
  const template = document.createElement('template');
  template.innerHTML = text;
  const drawing = template.content.querySelector('svg') ?? undefined;
  drawing?.setAttribute('fill', 'currentColor');

  return drawing;
}

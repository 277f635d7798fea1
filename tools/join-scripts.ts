import { readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { rolldown } from 'rolldown';

import type { Stats } from './check-size';
import { splitScripts } from './split-scripts';

/** What every start with a signed-in account loads until the main menu shows. The last are what the framework asks for. */
export const MENU = [
  'src/core/login/pages/init/init.ts',
  'src/core/login/providers/session.ts',
  'src/core/mainmenu/pages/menu/menu.ts',
  'src/core/pushnotifications/providers/pushnotifications.ts',
  // A few kilobytes, which most sites need for a look into an empty table: another file would cost them more.
  'src/core/siteplugins/classes/kinds.ts',
  'src/core/siteplugins/providers/store.ts',
  /^node_modules\/@ionic\/core\/components\/p-[\w-]+\.js$/,
];
/** What follows until the first courses show. */
const HOME = [
  'src/core/courses/pages/dashboard/dashboard.ts',
  'src/core/sitehome/providers/sitehome.ts',
  'src/core/block/components/block/block.ts',
  'src/core/course/providers/module-prefetch-delegate.ts',
  'src/addon/block/myoverview/component/myoverview.ts',
  'src/addon/block/timeline/component/timeline.ts',
  /^node_modules\/@ionic\/core\/components\/ion-(action-sheet|alert|loading|toast)\.js$/,
];
const SCRIPT = /^(?:chunk|main|polyfills)-\w+\.js$/;
const LATER = /\bimport\(\s*["'`]\.\/([^"'`]+\.js)["'`]\s*\)/g;

/**
 * Joins what always loads together. The build makes a file of whatever two pages share, and a browser spends more time on
 * asking for 160 small files than on running them. A file runs whole as soon as something in it is needed, so each of the
 * three holds what one step of the start waits for. What comes later comes through `src/platform/script-loader.ts`.
 *
 * @returns For each file those that it imports outright.
 */
export async function joinScripts(www: string, { outputs }: Stats): Promise<Map<string, string[]>> {
  const index = join(www, 'index.html');
  const page = readFileSync(index, 'utf8');
  const entries = [...page.matchAll(/<script src="([^"]+\.js)"/g)].map(([, name]) => name);
  // On phones the device's bridge starts between the first script, with the framework's zone, and the application.
  const steps = [entries.slice(1), findOutputs(MENU, outputs), findOutputs(HOME, outputs)];
  const [start, menu, home] = splitScripts(
    www,
    readdirSync(www).filter((name) => SCRIPT.test(name)),
    steps.map((names) => withImports(names, outputs)),
    entries,
  );

  const bundle = await rolldown({
    input: Object.fromEntries(entries.map((name) => [name.split('-')[0], join(www, name)])),
    external: (id) => !SCRIPT.test(basename(id)),
    // The build has already left out what nobody uses.
    treeshake: false,
    preserveEntrySignatures: 'exports-only',
    plugins: [
      {
        name: 'load-later',
        renderChunk: (code) => code.replace(LATER, (load, name: string) => `loadScript(() => ${load}, "${name}")`),
      },
    ],
  });
  const { output } = await bundle.generate({
    minify: { mangle: false, compress: false },
    entryFileNames: '[name]-[hash].js',
    chunkFileNames: 'chunk-[hash].js',
    hashCharacters: 'hex',
    codeSplitting: {
      groups: [
        { name: 'start', priority: 3, test: (id) => start.has(basename(id)) },
        { name: 'menu', priority: 2, test: (id) => menu.has(basename(id)) },
        { name: 'home', priority: 1, test: (id) => home.has(basename(id)) },
      ],
    },
  });
  await bundle.close();

  readdirSync(www)
    .filter((name) => SCRIPT.test(name))
    .forEach((name) => rmSync(join(www, name)));
  const scripts = output.filter((file) => file.type === 'chunk');
  scripts.forEach(({ fileName, code }) => writeFileSync(join(www, fileName), code));

  const next = scripts.find(({ name }) => name === 'menu')!.fileName;
  const names = new Map(
    scripts.map(({ facadeModuleId, fileName }) => [facadeModuleId && basename(facadeModuleId), fileName]),
  );
  writeFileSync(
    index,
    page
      .replace(/<link rel="modulepreload"[^>]*>/g, '')
      .replace(/(?<=<script src=")[^"]+/g, (name) => names.get(name) ?? name)
      .replace('</head>', `<link rel="modulepreload" href="${next}"></head>`),
  );

  return new Map(scripts.map(({ fileName, imports }) => [fileName, imports]));
}

function findOutputs(sources: (string | RegExp)[], outputs: Stats['outputs']): string[] {
  const files = Object.entries(outputs).map(([name, { entryPoint = '' }]) => ({ name, entryPoint }));
  const found = sources.map((source) =>
    files.filter(({ entryPoint }) => (typeof source === 'string' ? entryPoint === source : source.test(entryPoint))),
  );
  const gone = sources.filter((_, index) => !found[index].length);
  if (gone.length) {
    throw new Error(`The start no longer loads these by themselves, see tools/join-scripts.ts: ${gone.join(', ')}`);
  }

  return found.flat().map(({ name }) => name);
}

function withImports(names: string[], outputs: Stats['outputs']): Set<string> {
  const found = new Set(names);
  for (const name of found) {
    outputs[name]?.imports.filter(({ kind }) => kind === 'import-statement').forEach(({ path }) => found.add(path));
  }

  return found;
}

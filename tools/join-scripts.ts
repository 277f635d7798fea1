import { readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { rolldown } from 'rolldown';

import type { Stats } from './check-size';

/** What every start with a signed-in account loads until the first courses show. */
const HOME = [
  'src/core/login/pages/init/init.ts',
  'src/core/login/providers/session.ts',
  'src/core/mainmenu/pages/menu/menu.ts',
  'src/core/courses/pages/dashboard/dashboard.ts',
  'src/core/sitehome/providers/sitehome.ts',
  'src/core/block/components/block/block.ts',
  'src/core/course/providers/module-prefetch-delegate.ts',
  'src/core/pushnotifications/providers/pushnotifications.ts',
  'src/addon/block/myoverview/component/myoverview.ts',
  'src/addon/block/timeline/component/timeline.ts',
  'src/providers/offline/queue.ts',
];
/** The framework asks for these by itself when it starts. */
const FRAMEWORK = /^node_modules\/@ionic\/core\/components\/(ion-(action-sheet|alert|loading|toast)|p-[\w-]+)\.js$/;
const SCRIPT = /^(?:chunk|main|polyfills)-\w+\.js$/;

/**
 * Joins what always loads together. The build makes a file of whatever two pages share, and a browser spends more time on
 * asking for 160 small files than on running them.
 *
 * @returns The file with what a signed-in user sees first.
 */
export async function joinScripts(www: string, { outputs }: Stats): Promise<string> {
  const index = join(www, 'index.html');
  const page = readFileSync(index, 'utf8');
  const entries = [...page.matchAll(/<script src="([^"]+\.js)"/g)].map(([, name]) => name);
  // On phones the device's bridge starts between the first script, with the framework's zone, and the application.
  const start = withImports(entries.slice(1), outputs);
  const home = withImports(findHome(outputs), outputs);

  const bundle = await rolldown({
    input: Object.fromEntries(entries.map((name) => [name.split('-')[0], join(www, name)])),
    external: (id) => !SCRIPT.test(basename(id)),
    // The build has already left out what nobody uses.
    treeshake: false,
    preserveEntrySignatures: 'exports-only',
  });
  const { output } = await bundle.generate({
    minify: { mangle: false, compress: false },
    entryFileNames: '[name]-[hash].js',
    chunkFileNames: 'chunk-[hash].js',
    hashCharacters: 'hex',
    codeSplitting: {
      groups: [
        { name: 'start', priority: 2, test: (id) => start.has(basename(id)) },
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

  const names = new Map(
    scripts.map(({ facadeModuleId, fileName }) => [facadeModuleId && basename(facadeModuleId), fileName]),
  );
  writeFileSync(
    index,
    page
      .replace(/<link rel="modulepreload"[^>]*>/g, '')
      .replace(/(?<=<script src=")[^"]+/g, (name) => names.get(name) ?? name),
  );

  return scripts.find(({ name }) => name === 'home')!.fileName;
}

function findHome(outputs: Stats['outputs']): string[] {
  const files = new Map(Object.entries(outputs).map(([name, { entryPoint }]) => [entryPoint, name]));
  const gone = HOME.filter((source) => !files.has(source));
  if (gone.length) {
    throw new Error(`The start no longer loads these by themselves, see tools/join-scripts.ts: ${gone.join(', ')}`);
  }

  return [...files]
    .filter(([source]) => source && (HOME.includes(source) || FRAMEWORK.test(source)))
    .map(([, name]) => name);
}

function withImports(names: string[], outputs: Stats['outputs']): Set<string> {
  const found = new Set(names);
  for (const name of found) {
    outputs[name]?.imports.filter(({ kind }) => kind === 'import-statement').forEach(({ path }) => found.add(path));
  }

  return found;
}

import { createHash } from 'node:crypto';
import { readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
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
const MENTIONED = /\b(?:chunk|main|polyfills)-[A-Z0-9]{8}\.js\b/g;
const STEPS = ['start', 'menu', 'home'];
const LATER = /\bimport\(\s*["'`]\.\/([^"'`]+\.js)["'`]\s*\)/g;

/** The scripts by the names that they use for one another. */
export type Scripts = Map<
  string,
  {
    /** Its name in the folder, which changes with its content. */
    file: string;
    imports: string[];
  }
>;

/**
 * Joins what always loads together. The build makes a file of whatever two pages share, and a browser spends more time on
 * asking for 160 small files than on running them. A file runs whole as soon as something in it is needed, so each of the
 * three holds what one step of the start waits for. What comes later comes through `src/platform/script-loader.ts`.
 *
 * Scripts name one another by names that stay, and a list in the page says which file each is. Otherwise nearly all would
 * change with a word in one of them, and everybody would load them anew.
 */
export async function joinScripts(www: string, stats: Stats): Promise<Scripts> {
  const index = join(www, 'index.html');
  const { page, outputs } = nameBySource(www, readFileSync(index, 'utf8'), stats);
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
    entryFileNames: '[name].js',
    chunkFileNames: ({ name, facadeModuleId, moduleIds }) =>
      STEPS.includes(name)
        ? `${name}.js`
        : `${shorten(basename(facadeModuleId ?? moduleIds.map((id) => basename(id)).sort()[0]))}.js`,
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
  const chunks = output.filter((file) => file.type === 'chunk');
  const scripts: Scripts = new Map(
    chunks.map(({ fileName, code, imports }) => {
      const file = fileName.replace('.js', `-${shorten(code)}.js`);
      writeFileSync(join(www, file), code);

      return [fileName, { file, imports }];
    }),
  );
  const list = Object.fromEntries([...scripts].sort().map(([name, { file }]) => [`./${name}`, `./${file}`]));

  const next = scripts.get('menu.js')!.file;
  const names = new Map(
    chunks.map(({ facadeModuleId, fileName }) => [
      facadeModuleId && basename(facadeModuleId),
      scripts.get(fileName)!.file,
    ]),
  );
  writeFileSync(
    index,
    page
      .replace(/<link rel="modulepreload"[^>]*>/g, '')
      .replace(/(?<=<script src=")[^"]+/g, (name) => names.get(name) ?? name)
      .replace(
        '<meta charset',
        (meta) => `<script type="importmap">${JSON.stringify({ imports: list })}</script>${meta}`,
      )
      .replace('</head>', `<link rel="modulepreload" href="${next}"></head>`),
  );

  return scripts;
}

/** The build names its scripts by their content. From here on each has a name of what it was made of. */
function nameBySource(www: string, page: string, { outputs }: Stats): { page: string; outputs: Stats['outputs'] } {
  const scripts = Object.entries(outputs).filter(([name]) => SCRIPT.test(name));
  const names = new Map(
    scripts.map(([name, { entryPoint, inputs }]) => {
      // No source file is in two of them, but for the empty ones that stand for a file which others need too.
      const source = entryPoint ? `${entryPoint} itself` : (Object.keys(inputs).sort()[0] ?? 'helpers of the build');

      return [name, name.replace(/-\w+/, `-${shorten(source)}`)];
    }),
  );
  if (new Set(names.values()).size < names.size) {
    throw new Error('Two scripts of the build have the same name');
  }
  const rename = (text: string): string => text.replace(MENTIONED, (name) => names.get(name) ?? name);
  scripts.forEach(([name]) => writeFileSync(join(www, name), rename(readFileSync(join(www, name), 'utf8'))));
  names.forEach((name, before) => renameSync(join(www, before), join(www, name)));

  return { page: rename(page), outputs: JSON.parse(rename(JSON.stringify(outputs))) };
}

function shorten(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 8);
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

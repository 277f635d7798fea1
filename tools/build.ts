/*
 * Runs the Angular CLI in a child process and then reworks its output folder, so that the page
 * asks early for what it needs. A hash of the sources decides whether the application or the
 * gallery is built at all: it is compared with the stamp that the last successful build left. For
 * the application, the compiler's statistics lead to joined scripts, whose names and imports go
 * into the page and into a JSON file for the script loader. The steps change the same folder one
 * after another, so their order matters.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { buildSync } from 'esbuild';

import type { ScriptNeeds } from '../src/platform/script-loader';
import { makeAssets } from './assets';
import { checkImports } from './check-imports';
import { FEATURE_BUDGET, FIRST_LOAD_BUDGET, type Stats, featureSizes, firstLoad } from './check-size';
import { EMPTY, GALLERY, ROOT, WWW, filesBelow } from './files';
import { type Scripts, joinScripts } from './join-scripts';
import { makePackageOrigin } from './packages';
import { makeServiceWorker } from './service-worker';

/** Only the compiler for templates of sites and the element that shows them say this. */
const WORDS_OF_COMPILER = /Unexpected closing tag|core-compile-fault/;
const STATS = join(WWW, 'stats.json');
const STAMP = join(ROOT, '.cache/built');

/**
 * Builds the application for production, unless nothing has changed since the last time.
 *
 * @param tellsSizes Says what each feature adds to the first load.
 */
export async function build(tellsSizes = false): Promise<void> {
  // Taken before the build, so a source edited meanwhile makes the next call build again.
  const sources = hashSources();
  // The stamp alone isn't enough: without the page there is no output to reuse. A skipped build
  // prints no sizes, whatever the parameter says.
  if (existsSync(join(WWW, 'index.html')) && existsSync(STAMP) && readFileSync(STAMP, 'utf8') === sources) {
    return;
  }

  console.error('Building the application');
  const problems = checkImports();
  if (problems.length) {
    throw new Error(problems.join('\n'));
  }
  prepareAssets();
  await compile('production', '--stats-json');
  const stats: Stats = JSON.parse(readFileSync(STATS, 'utf8'));
  rmSync(STATS);
  const scripts = await joinScripts(WWW, stats);
  const { total, files } = firstLoad();
  // This still changes the page and adds a file to the folder, so it must precede the steps that
  // take the folder as finished.
  preload(
    files.map(({ name }) => name),
    scripts,
  );
  await makeServiceWorker();
  makePackageOrigin();

  // The budgets are checked when the output already lies in the folder. Throwing here keeps the
  // stamp from being written, so the next call doesn't take that output for a good build.
  if (total > FIRST_LOAD_BUDGET) {
    const list = files.slice(0, 10).map(({ name, size }) => `  ${(size / 1000).toFixed(1)} kB  ${name}`);
    throw new Error(`The first load is too large:\n${list.join('\n')}`);
  }

  const features = featureSizes(stats, total);
  const describe = ({ name, size }: (typeof features)[0]): string => `  ${size.toFixed(0)} bytes  ${name}`;
  if (tellsSizes) {
    console.error(`First load: ${(total / 1000).toFixed(0)} kB of ${FIRST_LOAD_BUDGET / 1000} kB`);
    console.error(`Of it the features:\n${features.map(describe).join('\n')}`);
  }
  const large = features.filter(({ size }) => size > FEATURE_BUDGET);
  if (large.length) {
    throw new Error(
      `Features may add ${FEATURE_BUDGET} bytes to the first load. Import the rest when it is needed:\n` +
        large.map(describe).join('\n'),
    );
  }

  const compiler = files.find(({ name }) => WORDS_OF_COMPILER.test(readFileSync(join(WWW, name), 'utf8')));
  if (compiler) {
    throw new Error(`What shows templates of sites is in the first load: ${compiler.name}`);
  }

  mkdirSync(join(STAMP, '..'), { recursive: true });
  writeFileSync(STAMP, sources);
}

/** Builds the gallery, in which the shared screen parts are looked at and tested. */
export async function buildGallery(): Promise<void> {
  // Files of the gallery count here but not in build(), so changing one of them leaves the
  // application's stamp valid.
  const sources = hashSources(true);
  const stamp = `${STAMP}-gallery`;
  if (!existsSync(join(GALLERY, 'index.html')) || !existsSync(stamp) || readFileSync(stamp, 'utf8') !== sources) {
    console.error('Building the gallery');
    prepareAssets();
    await compile('gallery');
    await makeServiceWorker(GALLERY);
    makePackageOrigin(GALLERY);
    writeFileSync(stamp, sources);
  }
}

/** Builds what the start is measured against, and says where it lies. */
export async function buildEmpty(): Promise<string> {
  await compile('empty');

  return EMPTY;
}

/**
 * Shared by build() and buildGallery() within one process. It is set after makeAssets() returns,
 * so a call that throws can be repeated.
 */
let hasAssets = false;

/** Once, since another build may be reading them. */
function prepareAssets(): void {
  if (!hasAssets) {
    makeAssets();
    hasAssets = true;
  }
}

async function compile(configuration: string, ...options: string[]): Promise<void> {
  const builder = spawn(
    process.execPath,
    ['node_modules/@angular/cli/bin/ng.js', 'build', '--configuration', configuration, ...options],
    { cwd: ROOT, stdio: ['ignore', 'pipe', 'inherit'], env: { ...process.env, NG_CLI_ANALYTICS: 'false' } },
  );
  // Both waits start together: a child whose output nobody reads would block once the pipe is
  // full. A child that can't be started rejects here, and one killed by a signal has the code
  // null, which counts as failure too.
  const [output, [code]] = await Promise.all([text(builder.stdout), once(builder, 'close')]);
  if (code !== 0) {
    throw new Error(`${output}\nThe application could not be built`);
  }
}

/**
 * Lets the browser ask at once for what it would find one in the other, and load the database engine meanwhile.
 *
 * @param names What the start loads.
 * @param scripts All scripts, with those that they import.
 */
function preload(names: string[], scripts: Scripts): void {
  const page = join(WWW, 'index.html');
  const worker = readdirSync(WWW).find(
    (name) => name.startsWith('worker-') && readFileSync(join(WWW, name), 'utf8').includes('calvenor-databases'),
  );
  // The worker is assigned without a declaration, because delete couldn't remove a variable
  // declared with var. After an error the property is gone, so later code doesn't find a broken
  // worker.
  const early = `<script id="databases">
    if (!window.cordova || window.desktopShell) {
      databaseWorker = new Worker('${worker}', { type: 'module', name: 'databases' });
      databaseWorker.onerror = () => delete window.databaseWorker;
    }
  </script>`;
  // Bundled in memory, since the text goes straight into the page. The value in define must be an
  // expression, hence the quotes from JSON.stringify. Calling writeNeeds() here also writes the
  // file whose name is put in.
  const loader = buildSync({
    entryPoints: [join(ROOT, 'src/platform/script-loader.ts')],
    write: false,
    bundle: true,
    minify: true,
    format: 'iife',
    target: 'es2022',
    define: { NEEDS: JSON.stringify(writeNeeds(scripts, names)) },
    logLevel: 'warning',
  }).outputFiles[0].text;
  const links = names
    .filter((name) => name.endsWith('.js'))
    .map((name) => `<link rel="modulepreload" href="${name}">`)
    .concat(
      '<link rel="preload" as="fetch" crossorigin href="assets/lang/en.json">',
      // In a script it would change that with every build.
      `<meta name="calvenor-build-time" content="${Date.now()}">`,
      `<meta name="calvenor-build-commit" content="${commit()}">`,
    );

  // The old preloads must go first, or the pattern would remove the new ones as well. The loader
  // is inserted through a function because a replacement string would interpret sequences such as
  // $& in the minified code. Without the icon link in the page, neither script would be inserted.
  writeFileSync(
    page,
    readFileSync(page, 'utf8')
      .replace(/<link rel="modulepreload"[^>]*>/g, '')
      .replace('<link rel="icon"', () => `<script>${loader}</script>${early}<link rel="icon"`)
      .replace('</head>', `${links.join('')}</head>`),
  );
}

/** @returns Name of the file that `script-loader.ts` reads. */
function writeNeeds(scripts: Scripts, loaded: string[]): string {
  const names = [...scripts].filter(([, { file }]) => !loaded.includes(file)).map(([name]) => name);
  const needs = names.map((name) => {
    const found = new Set([name]);
    // A set also visits what is added during forEach, so this follows imports of imports to the
    // end. Circles stop by themselves, since a set ignores duplicates.
    found.forEach((other) => scripts.get(other)?.imports.forEach((imported) => found.add(imported)));

    // Indexes keep the file small. If names is [a, b] and a imports b and the already loaded c,
    // the result for a is [0, 1]: c has the index -1 and drops out.
    return [name, [...found].map((other) => names.indexOf(other)).filter((index) => index >= 0)];
  });

  const text = JSON.stringify({ names, needs: Object.fromEntries(needs) } satisfies ScriptNeeds);
  // The name follows from the content, so a changed list gets a new name and a cached older one
  // isn't mistaken for it.
  const file = `scripts-${createHash('sha256').update(text).digest('hex').slice(0, 8)}.json`;
  writeFileSync(join(WWW, file), text);

  return file;
}

function hashSources(withGallery = false): string {
  const hash = createHash('sha256');
  const files = filesBelow('src')
    .filter((path) => withGallery || !path.startsWith('src/gallery/'))
    .filter((path) => !/\.test\.ts$|\/(e2e|practice|testing)\/|\/practice\.ts$/.test(path));

  for (const file of [
    ...files,
    'angular.json',
    'package-lock.json',
    'tsconfig.json',
    'tsconfig.app.json',
    ...filesBelow('tools'),
  ]) {
    // The path is hashed along with the content, so renaming a file counts as a change.
    hash.update(file).update(readFileSync(join(ROOT, file)));
  }

  return hash.digest('hex');
}

function commit(): string {
  try {
    return execFileSync('git', ['rev-parse', '--short', 'HEAD'], {
      cwd: ROOT,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    // Without git or a repository the build goes on, and the page carries an empty commit.
    return '';
  }
}

if (import.meta.filename === process.argv[1]) {
  await build(true);
}

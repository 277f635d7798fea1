import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';

import { buildSync } from 'esbuild';

import type { Build } from '../src/platform/service-worker/application';
import { asBuilt, hashOf } from '../src/platform/service-worker/whole';
import { ROOT, WWW, filesBelow } from './files';

/** Neither the page, which hosts change, nor what browsers keep themselves, nor what nobody opens. */
const NOT_STORED = /^(index\.html|service-worker\.js|3rdpartylicenses\.txt)$/;
/** Of a build that was made before. */
const OWN_LINE = /<meta name="build"[^>]*>/;
/** Says which file each script is. The hashes come to it here. */
const LIST = /<script type="importmap">(.*?)<\/script>/;
const LATER = /^assets\/(ionicons|h5p\/fonts\/.+)\//;

/**
 * Makes the service worker, which has to lie at a fixed address and know every file of the build by its hash. So this is
 * the last step: whatever changes a file afterwards keeps the build from being stored.
 *
 * @param isStored Without it each start asks for the newest build, while somebody is changing it.
 */
export async function makeServiceWorker(www = WWW, isStored = true): Promise<void> {
  const build: Build = { id: '', page: '', files: {}, later: {}, icons: {}, start: [] };
  if (isStored) {
    const folder = relative(ROOT, www).split(sep).join('/');
    const paths = filesBelow(folder)
      .map((path) => path.slice(folder.length + 1))
      .filter((path) => !NOT_STORED.test(path));
    for (const path of paths) {
      build[LATER.test(path) ? 'later' : 'files'][path] = await hashOf(readFileSync(join(www, path)));
    }
    const files = Object.keys(build.files);
    build.icons = findIcons(www, files);

    const index = join(www, 'index.html');
    const page = readFileSync(index, 'utf8')
      .replace(OWN_LINE, '')
      .replace(/ integrity="[^"]*"/g, '');
    const scripts = files.filter((path) => /^[^/]+\.js$/.test(path));
    build.start = scripts.filter((path) => page.includes(`="${path}"`) || path.startsWith('worker-'));
    build.id = createHash('sha256')
      .update(page)
      .update(JSON.stringify([build.files, build.later]))
      .digest('hex')
      .slice(0, 16);
    const described = describeBuild(page, build.id, www, scripts);
    writeFileSync(index, described);
    build.page = await hashOf(new TextEncoder().encode(asBuilt(described)));
  }

  buildSync({
    entryPoints: [join(ROOT, 'src/platform/service-worker/service-worker.worker.ts')],
    outfile: join(www, 'service-worker.js'),
    bundle: true,
    minify: true,
    format: 'iife',
    target: 'es2022',
    define: { BUILD: JSON.stringify(build) },
    logLevel: 'warning',
  });
}

/**
 * Tells the page of its build: the name, so that it gets the files of this one, and the hashes of the scripts. By them the
 * browser itself refuses a script that has changed in the store, or that the host doesn't have yet.
 */
function describeBuild(page: string, id: string, www: string, scripts: string[]): string {
  const hashes = new Map(
    scripts.map((path) => {
      const hash = createHash('sha256').update(readFileSync(join(www, path)));

      return [path, `sha256-${hash.digest('base64')}`];
    }),
  );
  const integrity = Object.fromEntries([...hashes].map(([path, hash]) => [`./${path}`, hash]));
  const { imports } = JSON.parse(LIST.exec(page)?.[1] ?? '{}');
  const list = JSON.stringify({ imports, integrity });
  const lines = `<meta name="build" content="${id}"><script type="importmap">${list}</script>`;

  return (
    page
      .replace(LIST, '')
      .replace('<meta charset', (next) => lines + next)
      // What is fetched before the browser has read the list is used only when it names its hash itself.
      .replace(/<link rel="modulepreload" href="([^"]+)"/g, (link, path) => `${link} integrity="${hashes.get(path)}"`)
  );
}

/**
 * Most icons are only there for sites to choose from. Those that the application's own code names may come up first when
 * there is no connection, in outline too: the main menu shows its tabs so while they aren't open.
 */
function findIcons(www: string, files: string[]): Record<string, string> {
  const scripts = files.filter((file) => file.endsWith('.js')).map((file) => readFileSync(join(www, file), 'utf8'));
  const names = new Set(scripts.flatMap((script) => script.match(/(?<=["'`])[a-z][\w-]*(?=["'`])/g) ?? []));
  const paths = [...names]
    .flatMap((name) => [name, `${name}-outline`])
    .map((name) => `assets/ionicons/svg/${name}.svg`)
    .filter((path) => existsSync(join(www, path)));

  return Object.fromEntries(paths.sort().map((path) => [path, readFileSync(join(www, path), 'utf8')]));
}

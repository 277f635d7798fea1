import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';

import { buildSync } from 'esbuild';

import { ROOT, WWW, filesBelow } from './files';

const NOT_AT_ONCE =
  /^(assets\/ionicons\/|assets\/h5p\/fonts\/.+\/|index\.html$|service-worker\.js$|3rdpartylicenses\.txt$)/;

/**
 * Makes the service worker, which has to lie at a fixed address and know every file of the build.
 *
 * @param isStored Without it each start asks for the newest build, while somebody is changing it.
 */
export function makeServiceWorker(www = WWW, isStored = true): void {
  const folder = relative(ROOT, www).split(sep).join('/');
  const files = filesBelow(folder)
    .map((path) => path.slice(folder.length + 1))
    .filter((path) => !NOT_AT_ONCE.test(path));
  const hash = createHash('sha256').update(readFileSync(join(www, 'index.html')));
  files.forEach((file) => hash.update(file).update(readFileSync(join(www, file))));

  buildSync({
    entryPoints: [join(ROOT, 'src/platform/service-worker/service-worker.worker.ts')],
    outfile: join(www, 'service-worker.js'),
    bundle: true,
    minify: true,
    format: 'iife',
    target: 'es2022',
    define: {
      BUILD: JSON.stringify({
        id: hash.digest('hex').slice(0, 16),
        files: isStored ? files : [],
        icons: isStored ? findIcons(www, files) : {},
      }),
    },
    logLevel: 'warning',
  });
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

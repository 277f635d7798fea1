import { readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { buildSync } from 'esbuild';

import { GALLERY, ROOT, WWW, filesBelow, packagesOf } from './files';

const SOURCES = 'src/platform/packages';
const SCRIPT = 'text/javascript; charset=utf-8';

/** Makes the files of the origin on which the scripts of packages run. */
export function makePackageOrigin(www = WWW): void {
  const target = packagesOf(www);
  const bundle = (source: string, name: string, define = {}): { type: string; text: string } => {
    const outfile = join(target, name);
    buildSync({
      entryPoints: [join(ROOT, source)],
      outfile,
      bundle: true,
      minify: true,
      format: name.startsWith('api/') ? 'esm' : 'iife',
      target: 'es2022',
      define,
      logLevel: 'warning',
    });

    return { type: SCRIPT, text: readFileSync(outfile, 'utf8') };
  };

  const own: Record<string, { type: string; text: string }> = {
    '/frame.js': bundle(`${SOURCES}/frame.ts`, 'frame.js'),
    '/holder.js': bundle(`${SOURCES}/holder.worker.ts`, 'holder.js'),
    '/frame.html': { type: 'text/html; charset=utf-8', text: readFileSync(join(ROOT, SOURCES, 'frame.html'), 'utf8') },
  };
  const apis = filesBelow('src').filter((path) => path.endsWith('.package.ts'));
  for (const path of apis.filter((path) => www === GALLERY || !path.startsWith('src/gallery/'))) {
    const name = `api/${basename(path, '.package.ts')}.js`;
    own[`/${name}`] = bundle(path, name);
  }
  writeFileSync(join(target, 'frame.html'), own['/frame.html'].text);
  bundle(`${SOURCES}/content.worker.ts`, 'service-worker.js', { OWN: JSON.stringify(own) });
}

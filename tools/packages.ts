import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { buildSync } from 'esbuild';

import { PACKAGES, ROOT } from './files';

const SOURCES = join(ROOT, 'src/platform/packages');

/** Makes the files of the origin on which the scripts of packages run. */
export function makePackageOrigin(): void {
  const bundle = (source: string, name: string, define = {}): string => {
    const outfile = join(PACKAGES, name);
    buildSync({
      entryPoints: [join(SOURCES, source)],
      outfile,
      bundle: true,
      minify: true,
      format: 'iife',
      target: 'es2022',
      define,
      logLevel: 'warning',
    });

    return readFileSync(outfile, 'utf8');
  };
  const script = 'text/javascript; charset=utf-8';
  const page = readFileSync(join(SOURCES, 'frame.html'), 'utf8');

  const own = {
    '/frame.js': { type: script, text: bundle('frame.ts', 'frame.js') },
    '/holder.js': { type: script, text: bundle('holder.worker.ts', 'holder.js') },
    '/frame.html': { type: 'text/html; charset=utf-8', text: page },
  };
  writeFileSync(join(PACKAGES, 'frame.html'), page);
  bundle('content.worker.ts', 'service-worker.js', { OWN: JSON.stringify(own) });
}

import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { WWW } from './files';

/** Lets the page's own short scripts run, by their content, and no others that somebody could bring into it. */
export function allowOwnScripts(www = WWW): void {
  const path = join(www, 'index.html');
  const page = readFileSync(path, 'utf8');
  const hashes = [...page.matchAll(/<script>([^]*?)<\/script>/g)].map(
    ([, script]) => ` 'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  );
  const result = page.replace(/(script-src 'self')( 'sha256-[^']+')*/, `$1${hashes.join('')}`);

  // While the code is being worked on, a new page starts the next round.
  if (result !== page) {
    writeFileSync(path, result);
  }
}

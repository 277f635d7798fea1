import { spawn } from 'node:child_process';
import { existsSync, rmSync, watch, watchFile } from 'node:fs';
import { join } from 'node:path';

import { makeAssets, makeTexts } from './assets';
import { ROOT } from './files';
import { makePackageOrigin } from './packages';
import { serveWithSite } from './serve';
import { makeServiceWorker } from './service-worker';

/** Like the start, but the code stays readable, and what changes is there after a reload. */
const DEV = join(ROOT, 'dist/dev');
const PAGE = join(DEV, 'index.html');
const INTERVAL_MS = 300;
let isServed = false;

rmSync(DEV, { recursive: true, force: true });
makeAssets();
const builder = spawn(
  process.execPath,
  ['node_modules/@angular/cli/bin/ng.js', 'build', '--watch', '--configuration', 'development'],
  {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'inherit'],
  },
);
builder.stdout.on('data', (text: Buffer) => {
  if (isServed && text.includes('bundle generation complete')) {
    console.log('Built again. Reload the page to see it.');
  }
});
builder.on('exit', (code) => process.exit(code ?? 1));

/** Many editors put a new file in the place of the old one. Only a new watch sees what happens to that. */
function followTexts(): void {
  const watcher = watch(join(ROOT, 'src'), { recursive: true }, (_event, path) => {
    if (path && /[\\/]lang[\\/][\w-]+\.json$/.test(path)) {
      watcher.close();
      setTimeout(() => {
        followTexts();
        try {
          makeTexts(join(DEV, 'assets')).forEach((problem) => console.error(problem));
        } catch {
          // Half of a file has been written: there will be another change.
        }
      }, INTERVAL_MS);
    }
  });
}

followTexts();

watchFile(PAGE, { interval: INTERVAL_MS }, () => {
  if (existsSync(PAGE)) {
    void makeServiceWorker(DEV, false);
    makePackageOrigin(DEV);
    if (!isServed) {
      isServed = true;
      void serveWithSite(DEV);
    }
  }
});

import { spawn } from 'node:child_process';
import { existsSync, rmSync, watchFile } from 'node:fs';
import { join } from 'node:path';

import { makeAssets } from './assets';
import { ROOT } from './files';
import { makePackageOrigin } from './packages';
import { serveWithSite } from './serve';
import { makeServiceWorker } from './service-worker';

/** Like the start, but the code stays readable and is built again with every change. Texts are read once. */
const DEV = join(ROOT, 'dist/dev');
const PAGE = join(DEV, 'index.html');
const INTERVAL_MS = 300;

rmSync(DEV, { recursive: true, force: true });
makeAssets();
const builder = spawn(
  process.execPath,
  ['node_modules/@angular/cli/bin/ng.js', 'build', '--watch', '--configuration', 'development'],
  {
    cwd: ROOT,
    stdio: ['ignore', 'ignore', 'inherit'],
  },
);
builder.on('exit', (code) => process.exit(code ?? 1));

let isServed = false;
watchFile(PAGE, { interval: INTERVAL_MS }, () => {
  if (existsSync(PAGE)) {
    makeServiceWorker(DEV);
    makePackageOrigin(DEV);
    if (!isServed) {
      isServed = true;
      void serveWithSite(DEV);
    }
  }
});

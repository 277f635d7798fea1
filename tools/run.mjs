// Gets the project's packages before it starts the task that needs them.
import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

import { installPackages } from './install.mjs';

process.chdir(join(dirname(fileURLToPath(import.meta.url)), '..'));
installPackages('.');

const [task, ...options] = process.argv.slice(2);
const child = spawn(process.execPath, ['--import', 'tsx', `tools/${task}.ts`, ...options], { stdio: 'inherit' });

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => child.kill(signal));
}
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)));

// A plain script, since it gets the packages with which everything else runs.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Installs the packages that a folder's list names, unless they are there.
 *
 * @param {string} folder
 */
export function installPackages(folder) {
  const stamp = join(folder, 'node_modules', '.calvenor-lock');
  const lock = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .digest('hex');

  if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== lock) {
    // What is asked for goes to the output, what is on the way to it beside it.
    console.error('Installing packages');
    execFileSync('npm', ['ci', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'], {
      cwd: folder,
      stdio: ['ignore', 2, 2],
      shell: process.platform === 'win32',
    });
    mkdirSync(dirname(stamp), { recursive: true });
    writeFileSync(stamp, lock);
  }
}

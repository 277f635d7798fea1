import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';

import { build, buildGallery } from './build';
import { findChromium } from './chromium';
import { ROOT } from './files';
import { lint } from './lint';
import { buildShell } from './desktop';
import { makePhoneProjects } from './phone';

const UNIT_REPORT = join(ROOT, '.cache/unit.json');
const E2E_REPORT = join(ROOT, '.cache/e2e.json');

function run(command: string, ...options: string[]): boolean {
  return spawnSync(process.execPath, [command, ...options], { cwd: ROOT, stdio: 'inherit' }).status === 0;
}

/** The tests need a browser; on a machine that can install one by itself, they do. */
function ensureChromium(): void {
  if (!findChromium() && process.platform === 'linux' && process.getuid?.() === 0) {
    console.log('Installing Chromium');
    spawnSync('sh', ['-c', 'apt-get update -qq && apt-get install -y -qq chromium'], {
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  }
  if (!findChromium()) {
    throw new Error('The tests need Chromium: install it, or name an installed one in CHROMIUM.');
  }
}

function counts(file: string, read: (report: any) => [number, number]): [number, number] {
  try {
    return read(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    return [0, 0];
  }
}

mkdirSync(join(ROOT, '.cache'), { recursive: true });
rmSync(UNIT_REPORT, { force: true });
rmSync(E2E_REPORT, { force: true });

ensureChromium();
const linted = lint();
const unit = run(
  'node_modules/vitest/vitest.mjs',
  'run',
  '--reporter=dot',
  '--reporter=json',
  `--outputFile.json=${UNIT_REPORT}`,
);
await build();
buildGallery();
buildShell();
// Only the phone's own tests need them.
await makePhoneProjects(['android']).catch((error) => console.error(error));
const endToEnd = run('node_modules/@playwright/test/cli.js', 'test');

const results = [
  counts(UNIT_REPORT, (report) => [report.numPassedTests, report.numFailedTests]),
  counts(E2E_REPORT, (report) => [report.stats.expected + report.stats.flaky, report.stats.unexpected]),
];
const [passed, failed] = [0, 1].map((index) => results.reduce((sum, result) => sum + result[index], 0));

console.log(linted ? '' : 'The code has problems: see above.');
console.log(`${passed} passed, ${failed} failed`);
process.exit(linted && unit && endToEnd ? 0 : 1);

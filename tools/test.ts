import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { availableParallelism, totalmem } from 'node:os';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';

import type { JSONReport, JSONReportSuite } from '@playwright/test/reporter';

import { build, buildGallery } from './build';
import { findChromium, findShell } from './chromium';
import { ROOT } from './files';
import { lint, runQuietly } from './lint';
import { buildShell } from './desktop';
import { makePhoneProjects } from './phone';

const UNIT_REPORT = join(ROOT, '.cache/unit.json');
const E2E_REPORT = join(ROOT, '.cache/e2e.json');
/** What was expected, and what was there. */
const REASON_LINES = 8;
const CORES = availableParallelism();
const MOST_WORKERS = Math.max(1, Math.floor(totalmem() / 2 ** 30));
const UNIT_WORKERS = Math.min(Math.ceil(CORES * 0.75), MOST_WORKERS);
/** Each has several processes. With more of them no run ends sooner, but every test takes longer. */
const BROWSER_WORKERS = Math.min(Math.ceil(CORES * 0.5), MOST_WORKERS);

/** Where that is possible without asking anybody. */
function install(name: string): void {
  if (process.platform === 'linux' && process.getuid?.() === 0) {
    console.log(`Installing ${name}`);
    spawnSync('sh', ['-c', `apt-get update -qq && apt-get install -y -qq ${name}`], {
      stdio: ['ignore', 'ignore', 'inherit'],
      // Otherwise a server starts as soon as it is installed.
      env: { ...process.env, RUNLEVEL: '1' },
    });
  }
}

/** One test starts it, and is left out without it. */
function ensureNginx(): void {
  const isThere = (): boolean => !spawnSync('nginx', ['-v']).error;
  if (!isThere()) {
    install('nginx-light');
  }
  if (!isThere()) {
    console.log('Skipped, since nginx is not installed: src/app/e2e/nginx.test.ts');
  }
}

/** The tests need a browser; on a machine that can install one by itself, they do. */
function ensureChromium(): void {
  if (!findChromium()) {
    install('chromium');
  }
  if (!findChromium()) {
    throw new Error('The tests need Chromium: install it, or name an installed one in CHROMIUM.');
  }
  if (!findShell()) {
    install('chromium-headless-shell');
  }
}

function read<T>(report: string): T | undefined {
  return existsSync(report) ? JSON.parse(readFileSync(report, 'utf8')) : undefined;
}

/** What failed, also if only at the first try, and why: the end of the output is what most people read. */
function describeFailures(suites: JSONReportSuite[] = []): string[] {
  return suites.flatMap(({ specs, suites: inner }) => [
    ...specs.flatMap(({ file, line, title, tests }) =>
      tests
        .filter(({ status }) => status === 'flaky' || status === 'unexpected')
        .map(({ status, results }) => {
          const reason = stripVTControlCharacters(results[0]?.error?.message ?? '').split('\n', REASON_LINES);

          return [
            `${status === 'flaky' ? 'Needed a second try' : 'Failed'}: ${file}:${line} ${title}`,
            ...reason.filter(Boolean),
          ].join('\n  ');
        }),
    ),
    ...describeFailures(inner),
  ]);
}

async function buildAll(): Promise<void> {
  const application = build().then(() => {
    buildShell();
    // Only the phone's own tests need them.
    return makePhoneProjects(['android']).catch((error) => console.error(error));
  });
  await Promise.all([application, buildGallery()]);
}

mkdirSync(join(ROOT, '.cache'), { recursive: true });
rmSync(UNIT_REPORT, { force: true });
rmSync(E2E_REPORT, { force: true });
ensureChromium();
ensureNginx();
// The check of the code does that.
process.env['NG_BUILD_TYPE_CHECK'] = 'false';

const [linted, unit] = await Promise.all([
  lint(),
  runQuietly([
    'node_modules/vitest/vitest.mjs',
    'run',
    '--reporter=dot',
    '--reporter=json',
    `--outputFile.json=${UNIT_REPORT}`,
    `--maxWorkers=${UNIT_WORKERS}`,
  ]),
  buildAll(),
]);
const endToEnd =
  spawnSync(
    process.execPath,
    // What passes only at the second attempt is named below.
    ['node_modules/@playwright/test/cli.js', 'test', `--workers=${BROWSER_WORKERS}`, '--retries=1'],
    { cwd: ROOT, stdio: 'inherit' },
  ).status === 0;

const services = read<{ numPassedTests: number; numFailedTests: number }>(UNIT_REPORT);
const screens = read<JSONReport>(E2E_REPORT);
const { expected = 0, flaky = 0, unexpected = 0 } = screens?.stats ?? {};

console.log(linted ? '' : 'The code has problems: see above.');
describeFailures(screens?.suites).forEach((failure) => console.log(failure));
console.log(
  `${(services?.numPassedTests ?? 0) + expected + flaky} passed, ${(services?.numFailedTests ?? 0) + unexpected} failed`,
);
process.exit(linted && unit && endToEnd ? 0 : 1);

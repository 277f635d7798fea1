import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { ROOT } from './files';
import { lint, runQuietly } from './lint';

/**
 * Checks what a change touches: all that has changed since it left `main`, or the revision that is given. `--quick`
 * leaves out the tests in a browser.
 */
const options = process.argv.slice(2);
const git = (...command: string[]): string[] =>
  execFileSync('git', command, { cwd: ROOT, encoding: 'utf8' }).split('\n').filter(Boolean);

const [base] = git('merge-base', 'HEAD', options.find((option) => !option.startsWith('-')) ?? 'main');
const changed = [
  ...git('diff', '--name-only', '--diff-filter=d', base),
  ...git('ls-files', '--others', '--exclude-standard'),
];

const [linted, tested] = await Promise.all([
  lint(changed),
  runQuietly(['node_modules/vitest/vitest.mjs', 'run', '--changed', base, '--passWithNoTests', '--reporter=dot']),
]);

const browserTests = [...new Set(changed.map(findBrowserTests))].filter((folder) => folder !== undefined);
const walked =
  options.includes('--quick') || !browserTests.length
    ? true
    : await runQuietly(['--import', 'tsx', 'tools/e2e.ts', ...browserTests]);

process.exit(linted && tested && walked ? 0 : 1);

/** Those of the feature or the shared part to which a file belongs. */
function findBrowserTests(path: string): string | undefined {
  for (let folder = dirname(path); folder !== '.' && folder !== 'src'; folder = dirname(folder)) {
    const tests = folder.endsWith('/e2e') ? folder : `${folder}/e2e`;
    if (existsSync(join(ROOT, tests))) {
      return `${tests}/`;
    }
  }

  return undefined;
}

import { spawnSync } from 'node:child_process';

import { makeAssets } from './assets';
import { checkAccounts } from './check-accounts';
import { checkImports } from './check-imports';
import { ROOT } from './files';

/** Everything that is checked without running the application. `--quick` leaves out what takes more than seconds. */
export function lint(quick = false): boolean {
  const problems = [...checkImports(), ...checkAccounts()];
  try {
    makeAssets();
  } catch (error) {
    problems.push((error as Error).message);
  }
  problems.forEach((problem) => console.error(problem));

  const checks = [
    [
      'node_modules/prettier/bin/prettier.cjs',
      '--check',
      '--log-level=warn',
      '--cache',
      '--cache-location=.cache/prettier',
      '.',
    ],
    ['node_modules/oxlint/bin/oxlint', '--quiet'],
    ['node_modules/typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.node.json'],
    ['node_modules/typescript/bin/tsc', '--noEmit', '-p', 'tsconfig.worker.json'],
    ['node_modules/@angular/compiler-cli/bundles/src/bin/ngc.js', '--noEmit', '-p', 'tsconfig.app.json'],
    ...(quick ? [] : [['node_modules/eslint/bin/eslint.js', 'src']]),
  ];
  const passed = checks.map(
    (command) => spawnSync(process.execPath, command, { cwd: ROOT, stdio: 'inherit' }).status === 0,
  );

  return !problems.length && passed.every(Boolean);
}

if (import.meta.filename === process.argv[1]) {
  process.exit(lint(process.argv.includes('--quick')) ? 0 : 1);
}

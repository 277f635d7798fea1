import { spawn } from 'node:child_process';

import { readTexts } from './assets';
import { checkImports } from './check-imports';
import { writeExamples } from './examples';
import { ROOT } from './files';

const TSC = 'node_modules/typescript/bin/tsc';

/**
 * Everything that is checked without running the application, side by side.
 *
 * @param changed The rules that take longest look at these files only.
 */
export async function lint(changed?: string[]): Promise<boolean> {
  const problems = writeExamples();
  const sources = changed?.filter((path) => /^src\/.*\.(ts|html)$/.test(path)) ?? ['src'];
  const checks = [
    ['--import', 'tsx', 'tools/check-application.ts', '--examples-written'],
    ...(sources.length ? [['node_modules/eslint/bin/eslint.js', '--no-warn-ignored', ...sources]] : []),
    [TSC, '-p', 'tsconfig.node.json', '--incremental', '--tsBuildInfoFile', '.cache/node.tsbuildinfo'],
    [TSC, '-p', 'tsconfig.worker.json', '--noEmit'],
    [
      'node_modules/prettier/bin/prettier.cjs',
      '--check',
      '--log-level=warn',
      '--cache',
      '--cache-location=.cache/prettier',
      '.',
    ],
    ['node_modules/oxlint/bin/oxlint', '--quiet'],
  ].map(runQuietly);
  problems.push(...checkImports(), ...readTexts().problems);
  problems.forEach((problem) => console.error(problem));

  return (await Promise.all(checks)).every(Boolean) && !problems.length;
}

/** Shows what a program says when it has failed, in one piece, so that several can run at once. */
export function runQuietly(command: string[]): Promise<boolean> {
  const child = spawn(process.execPath, command, { cwd: ROOT, stdio: ['ignore', 'pipe', 'pipe'] });
  const said: Buffer[] = [];
  [child.stdout, child.stderr].forEach((stream) => stream.on('data', (data: Buffer) => said.push(data)));

  return new Promise((resolve) =>
    child.on('close', (code) => {
      if (code !== 0) {
        process.stderr.write(Buffer.concat(said));
      }
      resolve(code === 0);
    }),
  );
}

if (import.meta.filename === process.argv[1]) {
  process.exit((await lint(process.argv.includes('--quick') ? [] : undefined)) ? 0 : 1);
}

/*
 * Bundles the two scripts of the shell into `dist/desktop`. Run directly, it builds the
 * application first, and then makes the packages for `package` or starts the shell with the
 * options given. An import only provides `buildShell`.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';

import { buildSync } from 'esbuild';

import { build } from './build';
import { makeDebianPackage, makeWindowsSetup } from './desktop-packages';
import { ROOT } from './files';

/** The shell, which finds the application beside its folder. */
export const SHELL = join(ROOT, 'dist/desktop');

/** Makes the shell that shows the built application on desktops. */
export function buildShell(): void {
  const bundle = (name: string, options: object): void => {
    buildSync({ entryPoints: [join(ROOT, 'desktop', name)], bundle: true, logLevel: 'warning', ...options });
  };
  bundle('main.ts', { outfile: join(SHELL, 'main.mjs'), format: 'esm', platform: 'node', target: 'node18' });
  bundle('page.ts', { outfile: join(SHELL, 'page.js'), format: 'iife', target: 'es2022' });
}

function run(options: string[]): void {
  const shell = spawn(process.execPath, [join(SHELL, 'main.mjs'), ...options], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    // A listener replaces Node's own exit on these signals, so this process stays until the shell
    // has ended.
    process.on(signal, () => shell.kill(signal));
  }
  shell.on('exit', (code) => process.exit(code ?? 1));
}

if (import.meta.filename === process.argv[1]) {
  const options = process.argv.slice(2);
  await build();
  // Both packages copy `dist/desktop`, so this has to come before them.
  buildShell();
  if (options[0] === 'package') {
    try {
      console.log(makeDebianPackage());
      console.log(await makeWindowsSetup());
    } catch (error) {
      console.error(error instanceof Error ? error.message : error);
      process.exit(1);
    }
  } else {
    run(options);
  }
}

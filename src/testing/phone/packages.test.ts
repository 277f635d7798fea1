import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, it } from 'vitest';

const SOURCES = 'phone/packages/android';
const hasJava = !spawnSync('javac', ['-version']).error;

it.runIf(hasJava)(
  'the plugin for Android gives packages their own files only, as a whole and in parts',
  () => {
    const classes = mkdtempSync(join(tmpdir(), 'classes-'));
    const run = (program: string, ...options: string[]): string => {
      const { stdout, stderr } = spawnSync(program, options, {
        encoding: 'utf8',
        env: { ...process.env, LC_ALL: 'C.UTF-8' },
      });

      return stdout + stderr;
    };
    const sources = ['PackageFolders.java', 'PackageFoldersTest.java'].map((name) => join(SOURCES, name));
    expect(run('javac', '-encoding', 'UTF-8', '-d', classes, ...sources)).toBe('');
    const said = run('java', '-Dfile.encoding=UTF-8', '-cp', classes, 'org.calvenor.packages.PackageFoldersTest');
    rmSync(classes, { recursive: true });

    expect(said).toMatch(/^\d+ passed, 0 failed\n$/);
  },
  60000,
);

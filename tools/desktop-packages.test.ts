/*
 * Makes a repository in a temporary folder and asks for the package version in each of its states:
 * before git knows the folder, with a file not yet committed, after each of two commits, and back
 * at the first one.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { findPackageVersion } from './desktop-packages';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'calvenor-version-'));
  // A hook of git names the project's own repository, which would get the commits.
  ['GIT_DIR', 'GIT_INDEX_FILE', 'GIT_WORK_TREE'].forEach((name) => vi.stubEnv(name, undefined));
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('the version of a package grows with the code, and not with the time of the build', () => {
  const git = (time: string, ...options: string[]): void => {
    const who = ['-c', 'user.name=Mina', '-c', 'user.email=mina@example.org', '-c', 'commit.gpgsign=false'];
    execFileSync('git', [...who, ...options], { cwd: folder, env: { ...process.env, GIT_COMMITTER_DATE: time } });
  };
  /** Gives the versions before and after the commit. */
  const write = (time: string): string[] => {
    // The time doubles as the content, so the second commit has a change to record.
    writeFileSync(join(folder, 'main.ts'), time);
    const changed = findPackageVersion(folder);
    git(time, 'add', '.');
    git(time, 'commit', '--quiet', '--message=Change');

    return [changed, findPackageVersion(folder)];
  };
  // Git fails here, since the folder is no repository yet, and the present time counts.
  const archive = findPackageVersion(folder);
  git('', 'init', '--quiet');
  const [, first] = write('2020-08-01T10:00:00+02:00');
  const [changed, second] = write('2020-08-01T10:00:01+02:00');

  // 10:00:00 at +02:00 is 08:00:00 in UTC, hence 080000.
  expect(first).toMatch(/^\d+\.\d+\.\d+\.20200801080000$/);
  // Comparing as text works because only the 14 digits at the end differ.
  expect(second > first).toBe(true);
  expect([archive, changed].every((version) => version > second)).toBe(true);
  git('', 'checkout', '--quiet', 'HEAD~');
  expect(findPackageVersion(folder)).toBe(first);
});

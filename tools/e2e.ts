/*
 * Builds the application and what the chosen browser tests need besides, then hands all options on
 * to Playwright and ends with its status.
 */
import { spawnSync } from 'node:child_process';

import { build, buildGallery } from './build';
import { buildShell } from './desktop';
import { makePhoneProjects } from './phone';

const files = process.argv.slice(2).filter((option) => !option.startsWith('-'));

/**
 * Without a path everything is built; otherwise one path with the word in it is enough.
 */
const concerns = (word: string): boolean => !files.length || files.some((file) => file.includes(word));

await build();
if (concerns('gallery')) {
  await buildGallery();
}
if (concerns('desktop')) {
  buildShell();
}
if (concerns('phone')) {
  await makePhoneProjects(['android']);
}
const result = spawnSync(process.execPath, ['node_modules/@playwright/test/cli.js', 'test', ...process.argv.slice(2)], {
  stdio: 'inherit',
});
process.exit(result.status ?? 1);

import { spawnSync } from 'node:child_process';

import { build, buildGallery } from './build';

const files = process.argv.slice(2).filter((option) => !option.startsWith('-'));

await build();
// The gallery's own tests need it, and nobody else's.
if (!files.length || files.some((file) => file.includes('gallery'))) {
  buildGallery();
}
const result = spawnSync(process.execPath, ['node_modules/@playwright/test/cli.js', 'test', ...process.argv.slice(2)], {
  stdio: 'inherit',
});
process.exit(result.status ?? 1);

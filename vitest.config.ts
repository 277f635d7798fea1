import { join } from 'node:path';
import { defineConfig } from 'vitest/config';

const folder = (name: string): string => join(import.meta.dirname, name);

export default defineConfig({
  resolve: {
    alias: [
      { find: '@configconstants', replacement: folder('src/configconstants.ts') },
      {
        find: /^@(app|classes|platform|providers|directives|pipes|components|core|addon)\//,
        replacement: `${folder('src')}/$1/`,
      },
      { find: /^@site\//, replacement: `${folder('site')}/` },
      { find: /^\.@/, replacement: `${folder('src')}/` },
    ],
  },
  test: {
    include: ['src/**/*.test.ts', 'site/**/*.test.ts', 'tools/**/*.test.ts', 'desktop/**/*.test.ts'],
    exclude: ['**/e2e/**', '**/node_modules/**'],
    setupFiles: ['src/testing/setup.ts'],
    // These packages are written for a bundler: Node alone can't follow their imports.
    server: { deps: { inline: [/@awesome-cordova-plugins/, /@ionic/, /ionicons/] } },
    // Leaves room for other work; `npm test` takes more.
    maxWorkers: 3,
    // Only for what hangs: on a busy machine everything takes several times as long.
    testTimeout: 120000,
    hookTimeout: 120000,
    // As long as `vi.waitFor` in `src/testing/setup.ts`.
    expect: { poll: { timeout: 20000 } },
  },
});

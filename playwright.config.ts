import { defineConfig } from '@playwright/test';

import { launchOptions } from './tools/chromium';

export default defineConfig({
  testMatch: ['src/**/e2e/**/*.test.ts', 'desktop/e2e/*.test.ts'],
  outputDir: 'test-results',
  fullyParallel: true,
  // Leaves room for other work; `npm test` takes more.
  workers: 2,
  // Only for what hangs: on a slow or busy machine everything takes several times as long.
  timeout: 180000,
  expect: { timeout: 45000 },
  forbidOnly: !!process.env['CI'],
  reporter: [['line'], ['json', { outputFile: '.cache/e2e.json' }]],
  use: {
    viewport: { width: 390, height: 844 },
    // A dialog takes no taps while it is moving in, which a busy machine draws out.
    contextOptions: { reducedMotion: 'reduce' },
    launchOptions,
    screenshot: 'only-on-failure',
    // Recording each step costs a quarter of the time.
    trace: 'on-first-retry',
  },
});

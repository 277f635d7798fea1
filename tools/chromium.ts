import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome.exe'];

/** The browser: the one named in CHROMIUM, or the first on the path. */
export function findChromium(names = NAMES): string | undefined {
  const candidates = (process.env['PATH'] ?? '')
    .split(delimiter)
    .flatMap((folder) => names.map((name) => join(folder, name)));

  return process.env['CHROMIUM'] ?? candidates.find((candidate) => existsSync(candidate));
}

/** The browser without windows, which does the work of most tests in three quarters of the time. */
export function findShell(): string | undefined {
  return findChromium(['chromium-headless-shell']);
}

const TURNED_OFF = [
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
];

/**
 * How tests start it. Playwright turns off that a site has a storage of its own within each other one. Users have it, and
 * without it a window like those of tests gives packages none at all. The last of such options counts, so this one names what
 * else tests need.
 */
export const launchOptions = {
  executablePath: findShell() ?? findChromium(),
  args: [`--disable-features=${TURNED_OFF.join()}`],
};

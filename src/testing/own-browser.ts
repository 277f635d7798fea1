import { type ChildProcess, spawn } from 'node:child_process';

import { type Browser, type Page, chromium } from '@playwright/test';

import { findChromium } from '../../tools/chromium';

export interface OwnBrowser {
  page: Page;
  ended: Promise<unknown>;
  kill(): void;
}

/** One that can be killed with all its processes, as a phone does it that needs the memory. */
export async function startBrowser(profile: string): Promise<OwnBrowser> {
  const child: ChildProcess = spawn(
    findChromium()!,
    ['--headless', '--no-sandbox', '--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`],
    { detached: true, stdio: ['ignore', 'ignore', 'pipe'] },
  );
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const endpoint = await new Promise<string>((resolve) => {
    let said = '';
    child.stderr!.on('data', (data) => {
      said += data;
      const [, found] = /listening on (ws:\S+)/.exec(said) ?? [];
      if (found) {
        resolve(found);
      }
    });
  });
  const browser: Browser = await chromium.connectOverCDP(endpoint);

  return { page: await browser.contexts()[0].newPage(), ended, kill: () => process.kill(-child.pid!, 'SIGKILL') };
}

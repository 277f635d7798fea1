import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';

import { expect, test } from '@playwright/test';

import { listen, serve } from '../../../../tools/serve';

const firefox = (process.env['PATH'] ?? '')
  .split(delimiter)
  .flatMap((folder) => ['firefox-esr', 'firefox'].map((name) => join(folder, name)))
  .find((program) => existsSync(program));

const LOOP_MS = 5000;
/** Looks how long it gets no turn while the package is busy. */
const APPLICATION = `<head></head><body><script>
  let last = performance.now(), longest = 0;
  setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 20);
  addEventListener('message', ({ data }) => {
    if (data === 'begins') longest = 0;
    else fetch(REPORT + longest, { mode: 'no-cors' });
  });
  const { content } = document.querySelector('[name=calvenor-package-origin]');
  const frame = document.createElement('iframe');
  frame.src = content.replace('*', 'any') + '/frame.html';
  document.body.append(frame);
</script>`;
const PACKAGE = `<script>
  parent.postMessage('begins', '*');
  setTimeout(() => {
    for (const end = Date.now() + ${LOOP_MS}; Date.now() < end;);
    parent.postMessage('over', '*');
  }, 500);
</script>`;

test('in Firefox a package that hangs leaves the application alone', async () => {
  test.skip(!firefox, 'Firefox is not installed');
  test.setTimeout(180000);
  const folder = mkdtempSync(join(tmpdir(), 'firefox-'));
  const www = join(folder, 'www');
  let report = (_longest: number): void => undefined;
  const reported = new Promise<number>((resolve) => (report = resolve));
  const reports = createServer(({ url }, response) => {
    report(Number(url!.slice(1)));
    response.end();
  });
  const address = `http://127.0.0.1:${await listen(reports)}/`;
  [www, `${www}-packages`, join(folder, 'profile')].forEach((path) => mkdirSync(path));
  writeFileSync(join(www, 'index.html'), APPLICATION.replace('REPORT', `'${address}'`));
  writeFileSync(join(`${www}-packages`, 'frame.html'), PACKAGE);
  const { port, stop } = await serve(www);
  const browser = spawn(firefox!, [
    '--headless',
    '--no-remote',
    '--profile',
    join(folder, 'profile'),
    `http://127.0.0.1:${port}/`,
  ]);
  const ended = new Promise((resolve) => browser.once('exit', resolve));

  try {
    expect(await reported).toBeLessThan(0.9 * LOOP_MS);
  } finally {
    browser.kill();
    await ended;
    stop();
    reports.closeAllConnections();
    reports.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});

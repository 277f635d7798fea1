import { type ChildProcess, spawn } from 'node:child_process';

import { PracticeSite } from '../site/server';
import { signInByHand } from '../src/testing/sessions';
import { findChromium } from '../tools/chromium';
import { buildShell } from '../tools/desktop';
import { WWW } from '../tools/files';
import { Desktop, FLAGS } from './e2e/shell';
import { ORIGIN, serve } from './server';

const STARTS = 7;
const MAX_FACTOR = 2;
/** Until the browser has written what it keeps for the next start. */
const WARM_UP_MS = 6000;

const wait = (time: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, time));
export const median = (values: number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1];

/**
 * Compares a start through the shell with one of the same page in the same browser, until the main menu asks the site for
 * what is new. Both take turns, so that whatever else the machine does slows them alike.
 */
export async function measureDesktopStart(): Promise<boolean> {
  buildShell();
  const site = await PracticeSite.start();
  const desktop = new Desktop();
  const { app, shell } = await desktop.open();
  await signInByHand(app, site, 'mina');
  await wait(WARM_UP_MS);
  shell.kill();
  await desktop.ended();

  const flags = [...FLAGS, `--user-data-dir=${desktop.profile}`, `--host-rules=${await serve(WWW)}`];
  const measure = async (start: () => ChildProcess): Promise<number> => {
    const asked = site.calls.length;
    const started = performance.now();
    const process = start();
    while (site.calls.length === asked) {
      await wait(5);
    }
    const time = performance.now() - started;
    await wait(1000);
    process.kill();
    await desktop.ended();

    return time;
  };
  const withShell: number[] = [];
  const alone: number[] = [];
  for (let turn = 0; turn < STARTS; turn++) {
    withShell.push(await measure(() => desktop.start()));
    alone.push(await measure(() => spawn(findChromium()!, [...flags, `--app=${ORIGIN}/`])));
  }
  await desktop.remove();
  await site.stop();

  const factor = median(withShell) / median(alone);
  console.log(
    `Start on a desktop: ${factor.toFixed(2)} times that of the same page without the shell ` +
      `(${median(withShell).toFixed(0)} and ${median(alone).toFixed(0)} ms), at most ${MAX_FACTOR}`,
  );

  return factor <= MAX_FACTOR;
}
